#include "glcore/name_table.h"

#include <atomic>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "icd/exports.h"
#include "support/test_window.h"

namespace {

struct Object : NamedObject {
    inline static std::atomic<int> alive = 0;
    Object() {
        refCount = 1;
        destroy = [](GLContext*, NamedObject* object) {
            --alive;
            delete static_cast<Object*>(object);
        };
        ++alive;
    }
};

struct NameTableTest : testing::Test {
    NameTableTest() {
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
        context = GetCurrentContextAttach();
        blocksAtStart = Sim::Open().globalBlocks;
        table = CreateNameTable(context);
    }
    ~NameTableTest() {
        ReleaseNameTable(context, table);
        EXPECT_EQ(table, nullptr);
        EXPECT_EQ(Object::alive, 0);
        EXPECT_EQ(Sim::Open().globalBlocks, blocksAtStart);
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
    }

    GLenum TakeError() { return std::exchange(context->error, GL_NO_ERROR); }
    uint32_t Reserve(uint32_t count) { return ReserveNames(context, table, count); }
    void Delete(uint32_t first, uint32_t count) { DeleteNameRange(context, table, first, count); }
    bool Store(uint32_t name) {
        auto object = new Object;
        const bool stored = StoreNamedObject(context, table, name, object);
        if (!stored) {
            UnlockNamedObject(context, object);
        }
        return stored;
    }
    bool HasObject(uint32_t name) {
        NamedObject* object = LockNamedObject(table, name);
        UnlockNamedObject(context, object);
        return object != nullptr;
    }
    // Every leaf as "first-last", with a star when it holds objects.
    std::string Ranges() {
        std::string text;
        uint64_t name = 0;
        while (NameTableNode* leaf = name <= 0xFFFFFFFF ? FindNameLeaf(table, uint32_t(name)) : nullptr) {
            text += std::to_string(leaf->first) + "-" + std::to_string(leaf->last) + (leaf->objects ? "* " : " ");
            name = leaf->last + 1ull;
        }
        return text;
    }

    GLContext* context;
    NameTable* table;
    int blocksAtStart;
};

TEST_F(NameTableTest, TakesTheLowestGapThatIsWideEnough) {
    EXPECT_EQ(Reserve(3), 1u);
    EXPECT_EQ(Reserve(2), 4u);
    Delete(2, 2);
    EXPECT_EQ(Reserve(3), 6u);
    EXPECT_EQ(Reserve(1), 2u);
    EXPECT_EQ(Reserve(1), 3u);
    EXPECT_EQ(Ranges(), "1-8 ");

    Delete(1, 0xFFFFFFFF);
    EXPECT_EQ(Ranges(), "");
    for (uint32_t name = 10; name <= 20; ++name) {
        StoreNamedObject(context, table, name, nullptr);
    }
    EXPECT_EQ(Reserve(3), 7u);  // a range without objects grows downward
    EXPECT_EQ(Ranges(), "7-20 ");
    EXPECT_TRUE(Store(9));
    EXPECT_EQ(Reserve(3), 1u);
    EXPECT_EQ(TakeError(), GLenum(GL_NO_ERROR));
}

TEST_F(NameTableTest, GivesRoomForObjectsAroundAName) {
    struct {
        uint32_t name;
        const char* ranges;
    } cases[] = {{50, "1-41 42-57* 58-100 "}, {5, "1-16* 17-100 "}, {99, "1-90 91-100* "}, {25, "1-16 17-32* 33-100 "}};
    for (const auto& test : cases) {
        EXPECT_EQ(Reserve(100), 1u);
        EXPECT_TRUE(Store(test.name));
        EXPECT_EQ(Ranges(), test.ranges);
        EXPECT_TRUE(HasObject(test.name));
        EXPECT_FALSE(HasObject(test.name + 1));
        EXPECT_TRUE(IsName(table, test.name + 1));
        Delete(1, 100);
    }
}

TEST_F(NameTableTest, ReachesTheLastName) {
    EXPECT_TRUE(Store(0xFFFFFFFF));
    EXPECT_TRUE(Store(0xFFFFFFF0));
    EXPECT_EQ(Reserve(0xFFFFFFF0), 0u);
    EXPECT_EQ(Reserve(0xFFFFFFEF), 1u);
    EXPECT_EQ(Reserve(15), 0u);
    EXPECT_EQ(TakeError(), GLenum(GL_NO_ERROR));  // a full name space is none,
    GLuint names[15] = {77};
    GenNames(context, table, 15, names);  // but names that aren't written are
    EXPECT_EQ(TakeError(), GLenum(GL_OUT_OF_MEMORY));
    EXPECT_EQ(names[0], 77u);
    EXPECT_EQ(Reserve(14), 0xFFFFFFF1);

    Delete(0xFFFFFFF0, 0x7FFFFFFF);  // ends at the last name
    EXPECT_EQ(Ranges(), "1-4294967279 ");
}

TEST_F(NameTableTest, ObjectsLiveWhileTheyAreUsed) {
    EXPECT_TRUE(Store(5));
    NamedObject* object = LockNamedObject(table, 5);
    Delete(5, 1);
    EXPECT_EQ(LockNamedObject(table, 5), nullptr);
    EXPECT_EQ(Object::alive, 1);
    UnlockNamedObject(context, object);
    EXPECT_EQ(Object::alive, 0);

    EXPECT_TRUE(Store(5));
    EXPECT_TRUE(Store(5));  // releases the first
    EXPECT_EQ(Object::alive, 1);
    NameTable* second = ShareNameTable(table);
    ReleaseNameTable(context, second);
    EXPECT_TRUE(HasObject(5));
}

TEST_F(NameTableTest, ReadsNamesOfEveryType) {
    const float fractions[] = {2.7f, -3.2f, 1e30f};
    const int8_t bytes[] = {1, 2, 3, -4};
    struct {
        GLenum type;
        uint32_t base;
        const void* names;
        std::vector<uint32_t> decoded;
    } cases[] = {
        {GL_BYTE, 100, bytes, {101, 102, 103, 96}},
        {GL_UNSIGNED_BYTE, 100, bytes, {101, 102, 103, 352}},
        {GL_SHORT, 100, bytes, {0x201 + 100, uint32_t(-0x3FD + 100)}},
        {GL_UNSIGNED_SHORT, 100, bytes, {0x201 + 100, 0xFC03 + 100}},
        {GL_INT, 100, bytes, {0xFC030201 + 100}},
        {GL_UNSIGNED_INT, 0x10000000, bytes, {0x0C030201}},
        {GL_FLOAT, 5, fractions, {7, 1, 0xFFFFFFFF}},
        {GL_2_BYTES, 0, bytes, {258, 0x3FC}},
        {GL_3_BYTES, 1, bytes, {0x10204}},
        {GL_4_BYTES, 1, bytes, {0x010203FD}},
    };
    for (const auto& test : cases) {
        for (uint32_t name : test.decoded) {
            EXPECT_TRUE(Store(name));
        }
        NamedObject* objects[4];
        LockNamedObjectBatch(table, uint32_t(test.decoded.size()), test.type, test.base, test.names, objects);
        for (size_t i = 0; i < test.decoded.size(); ++i) {
            NamedObject* expected = LockNamedObject(table, test.decoded[i]);
            EXPECT_EQ(objects[i], expected) << std::hex << test.type << " " << i;
            UnlockNamedObject(context, expected);
            UnlockNamedObject(context, objects[i]);
        }
        Delete(0, 0xFFFFFFFF);
        Delete(0xFFFFFFFF, 1);
    }
}

// Answers the tree's depth; every leaf lies there, and every node tells the largest name below it.
int CheckTree(const NameTableNode* node) {
    if (!node->children[0]) {
        return 0;
    }
    EXPECT_NE(node->children[1], nullptr);
    int depth = 0;
    uint32_t last = 0;
    for (const NameTableNode* child : node->children) {
        if (child) {
            EXPECT_EQ(child->parent, node);
            const int below = CheckTree(child);
            EXPECT_TRUE(child == node->children[0] || below == depth);
            depth = below;
            last = child->last;
        }
    }
    EXPECT_EQ(node->last, last);
    return depth + 1;
}

// Any order of calls, with memory running out now and then, against a plain map from names to whether they have
// objects.
TEST_F(NameTableTest, KeepsTheSameNamesAsAPlainMap) {
    std::mt19937 random(1);
    std::map<uint32_t, bool> names;
    int failures = 0, depth = 0;
    for (int step = 0; step < 60000; ++step) {
        const bool growing = step / 10000 % 2 == 0;
        const uint32_t name = 1 + random() % 6000 * (step < 30000 ? 3 : 1), count = 1 + random() % (growing ? 3 : 40);
        if (random() % 8 == 0) {
            Sim::Fail("GlobalAlloc", int(random() % 4));
        }
        bool failed = false;
        switch (random() % 4) {
            case 0:
                if (const uint32_t first = Reserve(count)) {
                    for (uint32_t i = 0; i < count; ++i) {
                        EXPECT_TRUE(names.emplace(first + i, false).second);
                    }
                } else {
                    failed = true;
                }
                break;
            case 1:
            case 2:
                if (Store(name)) {
                    names[name] = true;
                } else {
                    failed = true;
                }
                break;
            case 3:
                Delete(name, count);
                failed = context->error != GL_NO_ERROR;
                if (failed) {  // some of the names went
                    for (uint32_t i = 0; i < count; ++i) {
                        if (!IsName(table, name + i)) {
                            names.erase(name + i);
                        }
                    }
                } else {
                    names.erase(names.lower_bound(name), names.lower_bound(name + count));
                }
        }
        Sim::StopFailing("GlobalAlloc");
        failures += failed;
        ASSERT_EQ(TakeError(), GLenum(failed ? GL_OUT_OF_MEMORY : GL_NO_ERROR));
        if (step % 500 == 0 && table->root) {
            depth = std::max(depth, CheckTree(table->root));
            for (uint32_t i = 0; i < 20000; ++i) {
                const auto place = names.find(i);
                ASSERT_EQ(IsName(table, i), place != names.end()) << i;
                ASSERT_EQ(HasObject(i), place != names.end() && place->second) << i;
            }
        }
    }
    EXPECT_GT(failures, 100);
    EXPECT_GT(depth, 6);
}

TEST_F(NameTableTest, ThreadsTakeDifferentNames) {
    std::vector<GLuint> taken[2];
    auto take = [this](std::vector<GLuint>* names) {
        GLContext* own = GetCurrentContextAttach();
        for (int i = 0; i < 10000; ++i) {
            GLuint name = 0;
            GenNames(own, table, 1, &name);
            names->push_back(name);
            StoreNamedObject(own, table, name, new Object);
            UnlockNamedObject(own, LockNamedObject(table, name / 2));
        }
    };
    std::thread other([&] {
        Sim::RunThread(
            [&] {
                take(&taken[1]);
                DllMain(GetModuleHandleA(nullptr), DLL_THREAD_DETACH, nullptr);
            },
            false);
    });
    take(&taken[0]);
    other.join();
    std::set<GLuint> all(taken[0].begin(), taken[0].end());
    all.insert(taken[1].begin(), taken[1].end());
    EXPECT_EQ(all.size(), 20000u);
}

}  // namespace
