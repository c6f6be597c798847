// Powers of four numbers at once.
#include <cmath>

#include "codegen/blocks.h"

static constexpr Lanes One = Splat(1), Magnitude = SplatBits(0x7FFFFFFF), Mantissa = SplatBits(0x7FFFFF),
                       SmallestNormal = SplatBits(0x800000), ExponentBias = SplatBits(127);

// X0 times the sum of the factors, the last of them for the highest power of `of`; uses `sum`.
template <int N> static void EmitSeries(Assembler& code, const Lanes (&factors)[N], Xmm of, Xmm sum) {
    code.Movaps(sum, At(factors[N - 1]));
    for (int i = N - 2; i >= 0; --i) {
        code.Mulps(sum, of);
        code.Addps(sum, At(factors[i]));
    }
}

void EmitLog2(Assembler& code) {
    // log2((1 + z) / (1 - z)) by odd powers of z up to 1/3, within 4e-6.
    static constexpr Lanes factors[] = {Splat(2.8854649f), Splat(0.95655278f), Splat(0.66748888f)};
    code.Andps(Xmm::X0, At(Magnitude));
    code.Maxps(Xmm::X0, At(SmallestNormal));
    code.Movaps(Xmm::X2, Xmm::X0);
    code.Psrld(Xmm::X2, 23);
    code.Psubd(Xmm::X2, At(ExponentBias));
    code.Cvtdq2ps(Xmm::X2, Xmm::X2);
    code.Andps(Xmm::X0, At(Mantissa));
    code.Orps(Xmm::X0, At(One));
    code.Movaps(Xmm::X3, Xmm::X0);
    code.Subps(Xmm::X0, At(One));
    code.Addps(Xmm::X3, At(One));
    code.Divps(Xmm::X0, Xmm::X3);
    code.Movaps(Xmm::X3, Xmm::X0);
    code.Mulps(Xmm::X3, Xmm::X3);
    EmitSeries(code, factors, Xmm::X3, Xmm::X4);
    code.Mulps(Xmm::X0, Xmm::X4);
    code.Addps(Xmm::X0, Xmm::X2);
}

void EmitExp2(Assembler& code) {
    // From -1/2 to 1/2, within 3e-6.
    static constexpr Lanes factors[] = {One, Splat(0.69312153f), Splat(0.24022021f), Splat(0.055919701f),
                                        Splat(0.0096819107f)};
    static constexpr Lanes highest = Splat(127), lowest = Splat(-127);
    code.Minps(Xmm::X0, At(highest));
    code.Maxps(Xmm::X0, At(lowest));
    code.Cvtps2dq(Xmm::X2, Xmm::X0);
    code.Cvtdq2ps(Xmm::X3, Xmm::X2);
    code.Subps(Xmm::X0, Xmm::X3);
    EmitSeries(code, factors, Xmm::X0, Xmm::X3);
    code.Paddd(Xmm::X2, At(ExponentBias));
    code.Pslld(Xmm::X2, 23);
    code.Mulps(Xmm::X3, Xmm::X2);
    code.Movaps(Xmm::X0, Xmm::X3);
}

void EmitPow(Assembler& code) {
    EmitLog2(code);
    code.Mulps(Xmm::X0, Xmm::X1);
    EmitExp2(code);
}
