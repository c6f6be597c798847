#include "geometry/exponent_tables.h"

#include <algorithm>
#include <cmath>

constexpr int CacheSize = 32;  // it grows beyond only while all tables are in use

struct ExponentTableCache {
    int32_t count, capacity;
    ExponentTable* tables[1];  // by exponent
};

static void Free(GLContext* context, ExponentTable* table) {
    context->allocator.release(context, table);
}

void ReleaseExponentTable(GLContext* context, ExponentTable* table) {
    // Display lists that contexts share hold tables too.
    if (table && InterlockedDecrement(&table->refCount) <= 0) {
        Free(context, table);
    }
}

void DestroyExponentTableCache(GLContext* context) {
    ExponentTableCache*& cache = context->geometry.exponentTables;
    if (!cache) {
        return;
    }
    for (int i = 0; i < cache->count; ++i) {
        ReleaseExponentTable(context, cache->tables[i]);
    }
    context->allocator.release(context, cache);
    cache = nullptr;
}

static ExponentTable* CreateTable(GLContext* context, float exponent) {
    ExponentTable* table;
    if (!Allocate(context, table)) {
        return nullptr;
    }
    const double threshold = exponent == 0 ? 0 : pow(0.0007, 1.0 / exponent);
    const double scale = 255 / (1 - threshold);
    *table = {.refCount = 2, .threshold = float(threshold), .scale = float(scale), .exponent = exponent};
    double x = threshold;
    for (float& entry : table->entries) {
        entry = float(pow(x, double(exponent)));
        x += 1 / scale;
    }
    return table;
}

// Makes room in a full cache by a table that nobody else holds.
static void DropUnusedTable(GLContext* context, ExponentTableCache* cache) {
    ExponentTable** end = cache->tables + cache->count;
    ExponentTable** unused =
        std::find_if(cache->tables, end, [](const ExponentTable* table) { return table->refCount == 1; });
    if (unused != end) {
        Free(context, *unused);
        std::copy(unused + 1, end, unused);
        --cache->count;
    }
}

static bool MakeRoom(GLContext* context) {
    ExponentTableCache*& cache = context->geometry.exponentTables;
    if (cache && cache->count >= CacheSize) {
        DropUnusedTable(context, cache);
    }
    if (cache && cache->count < cache->capacity) {
        return true;
    }
    const int capacity = cache ? cache->capacity + 6 : 6;
    const size_t size = sizeof(ExponentTableCache) + size_t(capacity - 1) * sizeof(ExponentTable*);
    void* grown =
        cache ? context->allocator.reallocate(context, cache, size) : context->allocator.allocate(context, size);
    if (!grown) {
        return false;
    }
    cache = static_cast<ExponentTableCache*>(grown);
    cache->capacity = capacity;
    return true;
}

static ExponentTable** FindPlace(ExponentTableCache* cache, float exponent) {
    return std::lower_bound(cache->tables, cache->tables + cache->count, exponent,
                            [](const ExponentTable* table, float key) { return table->exponent < key; });
}

ExponentTable* AcquireExponentTable(GLContext* context, float exponent) {
    ExponentTableCache* cache = context->geometry.exponentTables;
    if (cache) {
        ExponentTable** place = FindPlace(cache, exponent);
        if (place != cache->tables + cache->count && (*place)->exponent == exponent) {
            InterlockedIncrement(&(*place)->refCount);
            return *place;
        }
    }
    ExponentTable* table = MakeRoom(context) ? CreateTable(context, exponent) : nullptr;
    if (!table) {
        return nullptr;
    }
    cache = context->geometry.exponentTables;
    ExponentTable** place = FindPlace(cache, exponent);
    std::copy_backward(place, cache->tables + cache->count, cache->tables + cache->count + 1);
    *place = table;
    ++cache->count;
    return table;
}

float PowerBeyondTable(const ExponentTable* table, float cosine) {
    return std::min(std::pow(cosine, table->exponent), HighestPower);
}
