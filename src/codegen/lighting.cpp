// Lights four vertices at once.
#include "codegen/blocks.h"
#include "geometry/exponent_tables.h"
#include "geometry/geometry.h"

// Lit colours are summed and stored on a scale from 0 to 255.
static constexpr Lanes Zero = Splat(0), One = Splat(1), Full = Splat(255), SignBit = SplatBits(0x80000000);
static constexpr Lanes Highest = Splat(HighestPower);

static constexpr VertexFlag ColorOfSide[2] = {VertexFrontColor, VertexBackColor};

template <class Body> static void ForNeededSides(Assembler& code, TnlConstantPool& pool, Body body) {
    // Both sides' code is written, each behind a test of its own when it runs. The second body
    // can't count on the first having run.
    for (int side = 0; side < 2; ++side) {
        code.IfBits(At(pool.needs), ColorOfSide[side], [&] { body(side); });
    }
}

// Between 0 and 255; a NaN gives 0.
static void EmitClamp(Assembler& code, Xmm color) {
    // Maxps has to come first, with the colour as first operand: for a NaN it gives the second, 0.
    // Minps in its place would turn the NaN into 255.
    code.Maxps(color, At(Zero));
    code.Minps(color, At(Full));
}

// ---- Materials that follow the colour ------------------------------------------------------------------------------

static void EmitTracking(Assembler& code, TnlConstantPool& pool, TnlMaterial& material) {
    // Expects the vertices' colours in X0 to X3 and leaves them there for the other side; X4 is
    // the only scratch register. The pool's material then holds a different value in each lane,
    // written anew for each group.
    const Mem tracked = At(material.tracked);
    const auto store = [&](MaterialComponent component, Lanes(&to)[3]) {
        code.IfBits(tracked, component, [&] {
            for (int i = 0; i < 3; ++i) {
                code.Movaps(At(to[i]), Xmm(i));
            }
        });
    };
    store(MaterialAmbient, material.ambient);
    store(MaterialDiffuse, material.diffuse);
    store(MaterialSpecular, material.specular);
    // A lit colour takes its alpha from the diffuse material. It is clamped here because
    // EmitStoreColors clamps just red, green and blue.
    code.IfBits(tracked, MaterialDiffuse, [&] {
        code.Movaps(Xmm::X4, Xmm::X3);
        code.Mulps(Xmm::X4, At(Full));
        EmitClamp(code, Xmm::X4);
        code.Movaps(At(material.alpha), Xmm::X4);
    });
    // Emission is added to the result without a light's colour to multiply it, so it is brought to
    // the scale of 0 to 255 here.
    code.IfBits(tracked, MaterialEmission, [&] {
        for (int i = 0; i < 3; ++i) {
            code.Movaps(Xmm::X4, Xmm(i));
            code.Mulps(Xmm::X4, At(Full));
            code.Movaps(At(material.emission[i]), Xmm::X4);
        }
    });
    // Has to follow the stores above, since it reads the new ambient and emission. If only one of
    // them follows the colour, the other is still the one TakeMaterial put in.
    code.IfBits(tracked, MaterialAmbient | MaterialEmission, [&] {
        for (int i = 0; i < 3; ++i) {
            code.Movaps(Xmm::X4, At(pool.modelAmbient[i]));
            code.Mulps(Xmm::X4, At(material.ambient[i]));
            code.Addps(Xmm::X4, At(material.emission[i]));
            code.Movaps(At(material.sceneColor[i]), Xmm::X4);
        }
    });
}

void EmitColorMaterial(Assembler& code, TnlConstantPool& pool) {
    code.Mov(Gpr::Eax, At(pool.materials[0].tracked));
    code.Or(Gpr::Eax, At(pool.materials[1].tracked));
    // Or sets the zero flag when neither side's material follows the colour, and then the load is
    // skipped as well.
    code.SkipIf(Condition::Zero, [&] {
        EmitLoadVectors(code, &Vertex::generic, GenericColor * sizeof(Vertex::generic[0]));
        ForNeededSides(code, pool, [&](int side) { EmitTracking(code, pool, pool.materials[side]); });
    });
}

// ---- One light -----------------------------------------------------------------------------------------------------

// The same field of the light at work: the register holds how many bytes it stands behind the first.
template <class T> static Mem Of(const T& fieldOfFirst) {
    return At(fieldOfFirst, Gpr::Ecx);
}

// For a light that isn't infinitely far: the way there, and what is left of its strength.
static void EmitWayToLight(Assembler& code, TnlConstantPool& pool, const TnlLight& light) {
    // Both places are already divided by their w, the light's by TakeLight and the eye position by
    // EmitDivideEye. The difference is normalized in place, and its former length serves as the
    // distance.
    for (int i = 0; i < 3; ++i) {
        code.Movaps(Vector[i], Of(light.position[i]));
        code.Subps(Vector[i], At(pool.eye[i]));
    }
    EmitNormalize(code);
    const Xmm distance = Xmm::X0, weakening = Xmm::X1, strength = Xmm::X2, defined = Xmm::X3;
    // Computes (a2 * d + a1) * d + a0, which spares a square. With 1, 0.5 and 0.25 for a0 to a2
    // and a distance of 2 this is 3, and the strength 1/3.
    code.Movaps(weakening, Of(light.attenuation[2]));
    code.Mulps(weakening, distance);
    code.Addps(weakening, Of(light.attenuation[1]));
    code.Mulps(weakening, distance);
    code.Addps(weakening, Of(light.attenuation[0]));
    // A sum of 0 would make the strength infinite; the mask turns that into 0.
    code.Movaps(defined, At(Zero));
    code.Cmpps(Comparison::NotEqual, defined, weakening);
    code.Movaps(strength, At(One));
    code.Divps(strength, weakening);
    code.Andps(strength, defined);
    code.Movaps(At(pool.strength), strength);
}

static void EmitSpot(Assembler& code, TnlConstantPool& pool, const TnlLight& light) {
    const Xmm inside = Xmm::X6, cosine = Xmm::X7;
    EmitDot3(code, cosine, At(pool.toLight), Of(light.spotDirection));
    // toLight leads from the vertex to the light and the spot's direction away from the light, so
    // the product has the wrong sign for the cosine.
    code.Xorps(cosine, At(SignBit));
    code.Movaps(inside, Of(light.cosCutoff));
    code.Cmpps(Comparison::LessEqual, inside, cosine);
    code.Movaps(Xmm::X0, cosine);
    code.Movaps(Xmm::X1, Of(light.spotExponent));
    EmitPow(code);
    // EmitPow works with the absolute value, so even a vertex behind the spot gets a power. The
    // mask makes it 0 outside the cone.
    code.Andps(Xmm::X0, inside);
    // Multiplies what is there already: the distance's weakening, or the 1 from EmitIncidence for
    // a distant light.
    code.Mulps(Xmm::X0, At(pool.strength));
    code.Movaps(At(pool.strength), Xmm::X0);
}

// Finds pool.toLight, pool.halfVector and pool.strength for each vertex.
static void EmitIncidence(Assembler& code, TnlConstantPool& pool, const TnlLight& light) {
    code.Movaps(Xmm::X0, At(One));
    code.Movaps(At(pool.strength), Xmm::X0);
    // For a distant light this direction stays in the vector registers as the way to the light;
    // otherwise EmitWayToLight replaces it.
    EmitLoadVector(code, Of(light.direction));
    code.IfNoBits(Of(light.distantOn), 1, [&] { EmitWayToLight(code, pool, light); });
    EmitStoreVector(code, At(pool.toLight));
    // The sum of two unit vectors points halfway between them, and normalizing gives the half
    // vector. The registers still hold the way to the light after the store.
    for (int i = 0; i < 3; ++i) {
        code.Addps(Vector[i], At(pool.toViewer[i]));
    }
    EmitNormalize(code);
    EmitStoreVector(code, At(pool.halfVector));
    // Comes last because EmitSpot uses X6 and X7, which hold parts of the half vector until it is
    // stored, and because it reads toLight and strength from the pool.
    code.IfBits(Of(light.spotOn), 1, [&] { EmitSpot(code, pool, light); });
}

static constexpr Xmm Cosine = Xmm::X5, HighlightCosine = Xmm::X6;

// What one side throws back of a light, which may reach the vertices weakened, by pool.strength.
static void EmitReflection(Assembler& code, TnlConstantPool& pool, const TnlLight& light, int side, bool weakened) {
    // Must leave Cosine and HighlightCosine as they are, since EmitReflections negates them for
    // the back after the front has used them. X0 to X4 and X7 are free for work.
    const TnlMaterial& material = pool.materials[side];
    const auto weaken = [&](Xmm color) {
        if (weakened) {
            code.Mulps(color, At(pool.strength));
        }
    };
    const Xmm shining = Xmm::X7, factor = Xmm::X0;
    // A vertex has a highlight if its highlight cosine reaches the threshold and the light stands
    // in front of the surface, with a cosine above 0.
    code.Movaps(shining, At(material.threshold));
    code.Cmpps(Comparison::LessEqual, shining, HighlightCosine);
    code.Movaps(factor, At(Zero));
    code.Cmpps(Comparison::Less, factor, Cosine);
    code.Andps(shining, factor);
    // One bit for each vertex: if the first and third shine, Eax is 5. At 0 the power and the sums
    // are skipped for the group.
    code.Movmskps(Gpr::Eax, shining);
    code.Test(Gpr::Eax, 15);
    code.SkipIf(Condition::Zero, [&] {
        code.Movaps(factor, HighlightCosine);
        code.Movaps(Xmm::X1, At(material.shininess));
        EmitPow(code);
        code.Minps(factor, At(Highest));
        // The power was computed for four lanes if even one shines; the mask takes the others out.
        code.Andps(factor, shining);
        weaken(factor);
        for (int i = 0; i < 3; ++i) {
            code.Movaps(Xmm::X1, Of(light.specular[i]));
            code.Mulps(Xmm::X1, At(material.specular[i]));
            code.Mulps(Xmm::X1, factor);
            code.Addps(Xmm::X1, At(pool.highlight[side][i]));
            code.Movaps(At(pool.highlight[side][i]), Xmm::X1);
        }
    });
    code.Movaps(factor, Cosine);
    // A vertex turned away from the light gets no diffuse part, but still the ambient one.
    code.Maxps(factor, At(Zero));
    for (int i = 0; i < 3; ++i) {
        code.Movaps(Xmm::X1, Of(light.diffuse[i]));
        code.Mulps(Xmm::X1, At(material.diffuse[i]));
        code.Mulps(Xmm::X1, factor);
        code.Movaps(Xmm::X2, Of(light.ambient[i]));
        code.Mulps(Xmm::X2, At(material.ambient[i]));
        code.Addps(Xmm::X1, Xmm::X2);
        // Comes after the sum, so that distance and spot weaken the ambient part along with the
        // diffuse one.
        weaken(Xmm::X1);
        code.Addps(Xmm::X1, At(pool.color[side][i]));
        code.Movaps(At(pool.color[side][i]), Xmm::X1);
    }
}

static void EmitReflections(Assembler& code, TnlConstantPool& pool, const TnlLight& light, const Mem& toLight,
                            const Mem& halfVector, bool weakened) {
    EmitDot3(code, Cosine, At(pool.normal), toLight);
    EmitDot3(code, HighlightCosine, At(pool.normal), halfVector);
    ForNeededSides(code, pool, [&](int side) {
        // A front cosine of 0.6 becomes -0.6, which leaves the back just its ambient part. The
        // change stands inside the back's own test, so it also holds when the front isn't needed.
        if (side == 1) {  // its normal is the opposite one
            code.Xorps(Cosine, At(SignBit));
            code.Xorps(HighlightCosine, At(SignBit));
        }
        EmitReflection(code, pool, light, side, weakened);
    });
}

// ---- All lights ----------------------------------------------------------------------------------------------------

// Lights measure how far away the place itself is. One without a w lies infinitely far away.
static void EmitDivideEye(Assembler& code, TnlConstantPool& pool) {
    static constexpr Lanes least = Splat(1e-12f);
    code.IfBits(At(pool.needs), VertexEyePosition, [&] {
        const Xmm w = Xmm::X0, other = Xmm::X1;
        code.Movaps(w, At(pool.eye[3]));
        // Looks for lanes whose w isn't 1. If there are none, as with ordinary vertices, the
        // division is skipped.
        code.Movaps(other, At(One));
        code.Cmpps(Comparison::NotEqual, other, w);
        code.Movmskps(Gpr::Eax, other);
        code.Test(Gpr::Eax, 15);
        code.SkipIf(Condition::Zero, [&] {
            // Puts 1e-12 in the lanes where w is 0 and leaves the others' bits alone. An x of 3
            // then becomes about 3e12, far away but finite.
            code.Movaps(other, At(Zero));
            code.Cmpps(Comparison::Equal, other, w);
            code.Andps(other, At(least));
            code.Orps(w, other);
            for (int i = 0; i < 3; ++i) {
                code.Movaps(Vector[i], At(pool.eye[i]));
                code.Divps(Vector[i], w);
            }
            EmitStoreVector(code, At(pool.eye));
        });
    });
}

static void EmitToViewer(Assembler& code, TnlConstantPool& pool) {
    // The viewer sits at the origin, so the way there is the negated eye position, which
    // EmitDivideEye must have divided by then. One computation for the group serves the whole loop
    // over the lights.
    code.IfBits(At(pool.localViewerOn), 1, [&] {
        for (int i = 0; i < 3; ++i) {
            code.Movaps(Vector[i], At(Zero));
            code.Subps(Vector[i], At(pool.eye[i]));
        }
        EmitNormalize(code);
        EmitStoreVector(code, At(pool.toViewer));
    });
}

static void EmitStartColors(Assembler& code, TnlConstantPool& pool, int side) {
    // The sums begin anew for each group: the colour with the part that needs no light, the
    // highlight with 0. EmitReflection only adds to them.
    code.Movaps(Xmm::X1, At(Zero));
    for (int i = 0; i < 3; ++i) {
        code.Movaps(Xmm::X0, At(pool.materials[side].sceneColor[i]));
        code.Movaps(At(pool.color[side][i]), Xmm::X0);
        code.Movaps(At(pool.highlight[side][i]), Xmm::X1);
    }
}

static void EmitStoreColors(Assembler& code, TnlConstantPool& pool, int side) {
    constexpr struct {
        float (Vertex::*color)[4], (Vertex::*secondary)[4];
    } fields[2] = {{&Vertex::frontColor, &Vertex::frontSecondary}, {&Vertex::backColor, &Vertex::backSecondary}};
    const auto load = [&](const Lanes(&from)[3]) {
        for (int i = 0; i < 3; ++i) {
            code.Movaps(Xmm(i), At(from[i]));
        }
    };
    const auto store = [&](float(Vertex::*field)[4], const Lanes& alpha) {
        for (int i = 0; i < 3; ++i) {
            EmitClamp(code, Xmm(i));
        }
        code.Movaps(Xmm::X3, At(alpha));
        EmitStoreVectors(code, field);
    };
    // The highlight is stored first, as storing uses up X0 to X5 and the main colour is loaded
    // afterwards.
    code.IfBits(At(pool.separateSpecularOn), 1, [&] {
        load(pool.highlight[side]);
        store(fields[side].secondary, Full);
    });
    load(pool.color[side]);
    // Added before the clamp, so 200 and a highlight of 100 give 255.
    code.IfNoBits(At(pool.separateSpecularOn), 1, [&] {
        for (int i = 0; i < 3; ++i) {
            code.Addps(Xmm(i), At(pool.highlight[side][i]));
        }
    });
    store(fields[side].color, pool.materials[side].alpha);
}

// The body is given the first light, whose fields stand for those of each.
template <class Body> static void EmitForEachLight(Assembler& code, TnlConstantPool& pool, Body body) {
    // The body is written once and run for each light, and must leave Ecx and Edx alone.
    // Subtracting before the test lets a count of 0 skip the body: 0 becomes -1 and the loop ends.
    Label next, end;
    code.Mov(Gpr::Ecx, 0);
    code.Mov(Gpr::Edx, At(pool.lightCount));
    code.Bind(&next);
    code.Sub(Gpr::Edx, 1);
    code.Jcc(Condition::Less, &end);
    body(pool.lights[0]);
    code.Add(Gpr::Ecx, sizeof(TnlLight));
    code.Jmp(&next);
    code.Bind(&end);
}

void EmitLighting(Assembler& code, TnlConstantPool& pool) {
    code.IfBits(At(pool.needs), VertexFrontColor | VertexBackColor, [&] {
        // Start colours and the viewer's direction must be ready before the loop, and colours are
        // stored only after the last light has added its share.
        ForNeededSides(code, pool, [&](int side) { EmitStartColors(code, pool, side); });
        EmitDivideEye(code, pool);
        EmitToViewer(code, pool);
        EmitForEachLight(code, pool, [&](const TnlLight& light) {
            code.IfBits(Of(light.followsVertexOn), 1, [&] {
                EmitIncidence(code, pool, light);
                EmitReflections(code, pool, light, At(pool.toLight), At(pool.halfVector), true);
            });
            // Directions that are the same for each vertex are read from the light itself, which
            // saves the normalizing and the weakening.
            code.IfNoBits(Of(light.followsVertexOn), 1, [&] {
                EmitReflections(code, pool, light, Of(light.direction), Of(light.halfVector), false);
            });
        });
        ForNeededSides(code, pool, [&](int side) { EmitStoreColors(code, pool, side); });
    });
}
