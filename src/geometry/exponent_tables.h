// Powers of cosines, for highlights and spot lights: a table for each exponent, shared by all that use it.
#pragma once

#include "context/context.h"

struct ExponentTable {
    int32_t refCount;  // one of them the cache's own
    float threshold;   // below it the power can't be seen in a colour of 8 bits
    float scale;
    float exponent;
    float entries[256];
};

// Null without memory: the light then has no highlight, or nothing in its cone.
ExponentTable* AcquireExponentTable(GLContext* context, float exponent);
void ReleaseExponentTable(GLContext* context, ExponentTable* table);
void DestroyExponentTableCache(GLContext* context);

// Highlights of normals that are too long get no further: it is white for any material, and finite in all products.
constexpr float HighestPower = 1e20f;

// Of a cosine above 1; apart, so that lighting keeps its registers.
[[gnu::cold]] float PowerBeyondTable(const ExponentTable* table, float cosine);

inline float LookUpPower(const ExponentTable* table, float cosine) {
    if (!table || !(cosine >= table->threshold)) {
        return 0;
    }
    const float place = (cosine - table->threshold) * table->scale + 0.5f;
    return place < 256 ? table->entries[int(place)] : PowerBeyondTable(table, cosine);
}
