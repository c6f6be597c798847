/*
 * Checks that a loop emitted for groups of four vertices also takes runs that four does not
 * divide. The emitted body exchanges the first and the last component on the way from one field to
 * another, and plain loops check the stored records afterwards.
 */
#include "block_runner.h"

namespace {

// Swaps two components of a field, by way of lanes.
TEST(Blocks, TakeEveryVertexOfARun) {
    BlockRunner runner([](Assembler& code, TnlConstantPool&) {
        EmitLoadVectors(code, &Vertex::object);
        code.Movaps(Xmm::X4, Xmm::X0);
        code.Movaps(Xmm::X0, Xmm::X3);
        code.Movaps(Xmm::X3, Xmm::X4);
        EmitStoreVectors(code, &Vertex::texCoord, 16);
    });
    for (int count : {1, 2, 3, 4, 5, 6, 7, 8, 9, 108}) {
        std::vector<Vertex> records(size_t(count) + 1);
        for (int i = 0; i <= count; ++i) {
            const float values[4] = {float(i), 100, 200, 300};
            std::copy_n(values, 4, records[size_t(i)].object);
        }
        runner.Run(records.data(), count);
        for (int i = 0; i < count; ++i) {
            const float* result = records[size_t(i)].texCoord[1];
            EXPECT_EQ(std::vector<float>(result, result + 4), (std::vector<float>{300, 100, 200, float(i)}));
        }
        // The record behind the run keeps its zero: a last group that is not full stores nothing
        // past count.
        EXPECT_EQ(records[size_t(count)].texCoord[1][0], 0);
    }
}

}  // namespace
