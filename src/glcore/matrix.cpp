// Arithmetic on typed matrices. A matrix's type promises which elements are 0 or 1; nothing here looks at those.
#include <algorithm>

#include "glcore/matrix.h"

static constexpr float IdentityElements[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

// The elements that are free in a type: Full rows and columns, the 3 x 3 part with a translation, x and y apart from z,
// or scale and translation alone.
enum class Shape { Full, Affine, Planar, ScaleTranslate };

// Point transforms for N given components; a missing w is 1.
template <int N, Shape shape> static void TransformPoint(float out[4], const float* in, const Matrix* matrix) {
    const float* m = matrix->m;
    const float x = in[0], y = in[1], z = in[2], w = N > 3 ? in[3] : 1;
    constexpr bool rotated = shape != Shape::ScaleTranslate;
    constexpr bool deep =
        shape == Shape::Full || shape == Shape::Affine;  // x and y depend on z and the other way round

    auto row = [&](int r) {
        double sum = 0;
        if (rotated || r == 0) {
            sum += double(m[r]) * x;
        }
        if (rotated || r == 1) {
            sum += double(m[4 + r]) * y;
        }
        if (deep) {
            sum += double(m[8 + r]) * z;
        }
        return float(sum + double(m[12 + r]) * w);
    };
    const float resultX = row(0), resultY = row(1);
    float resultZ, resultW = w;
    if constexpr (deep) {
        resultZ = row(2);
    } else {
        resultZ = float(double(m[10]) * z + double(m[14]) * w);
    }
    if constexpr (shape == Shape::Full) {
        resultW = row(3);
    }
    out[0] = resultX;
    out[1] = resultY;
    out[2] = resultZ;
    out[3] = resultW;
}

template <Shape shape> constexpr TransformProc TransformRow[2] = {TransformPoint<3, shape>, TransformPoint<4, shape>};
static constexpr const TransformProc* TransformsOfType[] = {
    TransformRow<Shape::Full>,           TransformRow<Shape::Affine>,         TransformRow<Shape::Planar>,
    TransformRow<Shape::ScaleTranslate>, TransformRow<Shape::ScaleTranslate>,
};

void SetTransformProcs(Matrix* matrix) {
    const TransformProc* row = TransformsOfType[matrix->type];
    matrix->transform3 = row[0];
    matrix->transform4 = row[1];
}

void SetInverseTransformProcs(Matrix* inverse) {
    // A stored inverse is transposed: its translation stands in the bottom row, so four components need all of it.
    inverse->transform4 = TransformPoint<4, Shape::Full>;
    inverse->transform3 =
        inverse->type == MATRIX_GENERAL ? TransformPoint<4, Shape::Full> : TransformsOfType[inverse->type][0];
}

void CopyMatrix(Matrix* destination, const Matrix* source) {
    std::copy_n(source->m, 16, destination->m);
    destination->type = source->type;
}

void MakeIdentityMatrix(Matrix* matrix) {
    std::copy_n(IdentityElements, 16, matrix->m);
    matrix->type = MATRIX_IDENTITY;
}

MatrixType ClassifyIdentityMatrix(const float elements[16]) {
    return memcmp(elements, IdentityElements, sizeof IdentityElements) == 0 ? MATRIX_IDENTITY : MATRIX_GENERAL;
}

void MultMatrix(Matrix* out, const Matrix* a, const Matrix* b) {
    float left[16];
    std::copy_n(b->m, 16, left);
    for (int column = 0; column < 4; ++column) {
        float* result = out->m + column * 4;
        const float* right = a->m + column * 4;
        const float x = right[0], y = right[1], z = right[2], w = right[3];  // as locals the rows become one vector
        for (int row = 0; row < 4; ++row) {
            result[row] = left[row] * x + left[4 + row] * y + left[8 + row] * z + left[12 + row] * w;
        }
    }
}

void MultMatrixTyped(Matrix* target, const Matrix* factor) {
    MultMatrix(target, factor, target);
    target->type = std::min(target->type, factor->type);
}

void InvertMatrix(Matrix* destination, const Matrix* source) {
    if (source->type == MATRIX_IDENTITY) {
        return MakeIdentityMatrix(destination);
    }
    destination->type = source->type;
    double a[4][4];  // a[column][row]
    for (int i = 0; i < 16; ++i) {
        a[i / 4][i % 4] = source->m[i];
    }
    auto minor = [&a](int i, int j, int row, int otherRow) {
        return a[i][row] * a[j][otherRow] - a[j][row] * a[i][otherRow];
    };
    // The 2 x 2 minors of the first and of the last two columns.
    const double s[6] = {minor(0, 1, 0, 1), minor(0, 1, 0, 2), minor(0, 1, 0, 3),
                         minor(0, 1, 1, 2), minor(0, 1, 1, 3), minor(0, 1, 2, 3)};
    const double c[6] = {minor(2, 3, 0, 1), minor(2, 3, 0, 2), minor(2, 3, 0, 3),
                         minor(2, 3, 1, 2), minor(2, 3, 1, 3), minor(2, 3, 2, 3)};
    const double determinant = s[0] * c[5] - s[1] * c[4] + s[2] * c[3] + s[3] * c[2] - s[4] * c[1] + s[5] * c[0];
    if (determinant == 0) {
        return;  // a singular matrix keeps the old inverse
    }
    const double scale = 1 / determinant;
    // Row r of the cofactors belongs to column r of the source: the inverse, transposed.
    const double cofactors[4][4] = {
        {a[1][1] * c[5] - a[1][2] * c[4] + a[1][3] * c[3], -a[0][1] * c[5] + a[0][2] * c[4] - a[0][3] * c[3],
         a[3][1] * s[5] - a[3][2] * s[4] + a[3][3] * s[3], -a[2][1] * s[5] + a[2][2] * s[4] - a[2][3] * s[3]},
        {-a[1][0] * c[5] + a[1][2] * c[2] - a[1][3] * c[1], a[0][0] * c[5] - a[0][2] * c[2] + a[0][3] * c[1],
         -a[3][0] * s[5] + a[3][2] * s[2] - a[3][3] * s[1], a[2][0] * s[5] - a[2][2] * s[2] + a[2][3] * s[1]},
        {a[1][0] * c[4] - a[1][1] * c[2] + a[1][3] * c[0], -a[0][0] * c[4] + a[0][1] * c[2] - a[0][3] * c[0],
         a[3][0] * s[4] - a[3][1] * s[2] + a[3][3] * s[0], -a[2][0] * s[4] + a[2][1] * s[2] - a[2][3] * s[0]},
        {-a[1][0] * c[3] + a[1][1] * c[1] - a[1][2] * c[0], a[0][0] * c[3] - a[0][1] * c[1] + a[0][2] * c[0],
         -a[3][0] * s[3] + a[3][1] * s[1] - a[3][2] * s[0], a[2][0] * s[3] - a[2][1] * s[1] + a[2][2] * s[0]},
    };
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
            destination->m[j * 4 + i] = float(cofactors[i][j] * scale);
        }
    }
}

void TransposeMatrix(float out[16], const float in[16]) {
    for (int i = 0; i < 16; ++i) {
        out[i] = in[i % 4 * 4 + i / 4];
    }
}

void TransformPlane(float out[4], const float v[4], const Matrix& matrix) {
    float result[4];
    for (int j = 0; j < 4; ++j) {
        const float* column = matrix.m + j * 4;
        result[j] = float(double(v[0]) * column[0] + double(v[1]) * column[1] + double(v[2]) * column[2] +
                          double(v[3]) * column[3]);
    }
    std::copy_n(result, 4, out);
}

void NormalizeVector3(float out[3], const float in[3]) {
    const double lengthSquared = double(in[0]) * in[0] + double(in[1]) * in[1] + double(in[2]) * in[2];
    double factor = 0;
    if (lengthSquared == 1) {
        factor = 1;
    } else if (lengthSquared > 0 && !std::isnormal(float(lengthSquared))) {
        factor = 1 / std::sqrt(lengthSquared);
    } else if (lengthSquared > 0) {
        // A first guess at 1 / length from the float's bits, then two Newton steps in one expression.
        const double guess = BitsFloat(0x5F375A00 - (FloatBits(float(lengthSquared)) >> 1));
        const double t = lengthSquared * guess * guess, a = 3 - t;
        factor = (12 - a * a * t) * a * guess * 0.0625;
    }
    for (int i = 0; i < 3; ++i) {
        out[i] = float(in[i] * factor);
    }
}

int FloorLog2(uint32_t value) {
    return value < 2 ? 0 : 31 - __builtin_clz(value);
}
