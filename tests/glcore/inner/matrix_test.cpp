// Matrix arithmetic: a type may spare work, never change the result.
#include "glcore/matrix.h"

#include <gtest/gtest.h>

#include <random>

namespace {

constexpr MatrixType Types[] = {MATRIX_GENERAL, MATRIX_AFFINE, MATRIX_2D, MATRIX_SCALE_TRANSLATE, MATRIX_IDENTITY};

// A matrix that uses all the freedom of its type.
Matrix MatrixOfType(MatrixType type, std::mt19937& random) {
    Matrix matrix = {};
    MakeIdentityMatrix(&matrix);
    matrix.type = type;
    SetTransformProcs(&matrix);
    if (type == MATRIX_IDENTITY) {
        return matrix;
    }
    std::uniform_real_distribution<float> number(0.5f, 2);
    for (int i = 0; i < 16; ++i) {
        const int row = i % 4, column = i / 4;
        const bool diagonal = row == column, translation = column == 3, flat = row < 2 && column < 2;
        const bool free =
            type == MATRIX_GENERAL ||
            (row < 3 && (type == MATRIX_AFFINE || diagonal || translation || (type == MATRIX_2D && flat)));
        if (free) {
            matrix.m[i] = number(random) * (random() % 2 ? 1 : -1);
        }
    }
    return matrix;
}

void ExpectNear(const float* found, const double* expected, int count, const char* what) {
    for (int i = 0; i < count; ++i) {
        EXPECT_NEAR(found[i], expected[i], 2e-5 * std::max(1.0, std::abs(expected[i]))) << what << " " << i;
    }
}

TEST(MatrixArithmetic, TransformsOfEveryTypeAreWholeProducts) {
    std::mt19937 random(1);
    for (MatrixType type : Types) {
        const Matrix matrix = MatrixOfType(type, random);
        const float given[4] = {1.5f, -2, 3, 0.5f};
        const TransformProc procs[] = {matrix.transform3, matrix.transform4};
        for (int size = 3; size <= 4; ++size) {
            const double v[4] = {given[0], given[1], given[2], size > 3 ? given[3] : 1.0};
            double expected[4] = {};
            for (int i = 0; i < 16; ++i) {
                expected[i % 4] += matrix.m[i] * v[i / 4];
            }
            float out[4];
            procs[size - 3](out, given, &matrix);
            ExpectNear(out, expected, 4, "component");
        }
    }
}

TEST(MatrixArithmetic, AProductHasTheLessSpecialType) {
    std::mt19937 random(2);
    for (MatrixType first : Types) {
        for (MatrixType second : Types) {
            Matrix left = MatrixOfType(first, random), right = MatrixOfType(second, random);
            double product[16] = {};
            for (int n = 0; n < 64; ++n) {
                product[n / 4] += double(left.m[n % 4 * 4 + n / 4 % 4]) * right.m[n / 16 * 4 + n % 4];
            }
            MultMatrixTyped(&left, &right);
            EXPECT_EQ(left.type, std::min(first, second));
            ExpectNear(left.m, product, 16, "element");
        }
    }
}

TEST(MatrixArithmetic, InversesAreStoredTransposed) {
    std::mt19937 random(3);
    for (MatrixType type : Types) {
        const Matrix matrix = MatrixOfType(type, random);
        Matrix inverse = {};
        InvertMatrix(&inverse, &matrix);
        EXPECT_EQ(inverse.type, type);
        double product[16] = {}, identity[16] = {};
        float found[16];
        for (int n = 0; n < 64; ++n) {  // matrix x transposed(inverse)
            product[n / 4] += double(matrix.m[n % 4 * 4 + n / 4 % 4]) * inverse.m[n % 4 * 4 + n / 16];
        }
        for (int n = 0; n < 16; ++n) {
            identity[n] = n % 5 == 0;
            found[n] = float(product[n]);
        }
        ExpectNear(found, identity, 16, "element");
        if (type != MATRIX_GENERAL) {
            EXPECT_EQ(inverse.m[12], 0);
            EXPECT_EQ(inverse.m[13], 0);
            EXPECT_EQ(inverse.m[14], 0);
            EXPECT_EQ(inverse.m[15], 1);
        }
        const Matrix before = inverse, singular = {};
        InvertMatrix(&inverse, &singular);
        EXPECT_EQ(memcmp(inverse.m, before.m, sizeof inverse.m), 0);  // keeps the old one
    }
}

TEST(MatrixArithmetic, KnowsAnIdentityByItsBits) {
    Matrix matrix;
    MakeIdentityMatrix(&matrix);
    EXPECT_EQ(ClassifyIdentityMatrix(matrix.m), MATRIX_IDENTITY);
    matrix.m[1] = -0.0f;
    EXPECT_EQ(ClassifyIdentityMatrix(matrix.m), MATRIX_GENERAL);
}

TEST(MatrixArithmetic, Normalizes) {
    const float vectors[][6] = {
        {3, 4, 0, 0.6f, 0.8f, 0}, {0, 0, 0, 0, 0, 0},      {0, 0, 1, 0, 0, 1}, {1e-10f, 0, 0, 1, 0, 0},
        {0, -1e15f, 0, 0, -1, 0}, {1e-25f, 0, 0, 1, 0, 0},  // the squares are no floats any more
        {0, -1e25f, 0, 0, -1, 0}};
    for (const float* v : vectors) {
        float out[3];
        NormalizeVector3(out, v);
        for (int i = 0; i < 3; ++i) {
            EXPECT_NEAR(out[i], v[3 + i], 1e-5);
        }
    }
    const std::pair<uint32_t, int> logarithms[] = {{0, 0}, {1, 0}, {2, 1}, {3, 1}, {1024, 10}, {1025, 10}};
    for (const auto& [value, logarithm] : logarithms) {
        EXPECT_EQ(FloorLog2(value), logarithm);
    }
}

}  // namespace
