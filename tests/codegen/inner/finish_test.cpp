// What generated code computes for vertices, beside the procedures that take them one by one.
#include <GL/glext.h>

#include <array>
#include <random>

#include "block_runner.h"
#include "codegen/constants.h"
#include "geometry/geometry.h"
#include "support/software_context.h"

namespace {

// Sets random GL state in a test, then lets Compare finish the same random vertices twice, by
// FinishVertex and by the generated code. The runner is written once per test and reads all state
// from its pool, so new state needs no new code. The context and the table come from test, which
// has to be declared before them.
class GeneratedFinish : public testing::Test {
protected:
    static constexpr size_t Most = 13;
    SoftwareContext test;
    GLContext* context = test.context;
    DispatchTable& gl = test.gl;
    BlockRunner runner{[](Assembler& code, TnlConstantPool& pool) {
        EmitEyePositions(code, pool);
        EmitNormals(code, pool);
        EmitFog(code, pool);
        EmitTexCoords(code, pool);
        EmitColorMaterial(code, pool);
        EmitLighting(code, pool);
    }};
    // The default seed gives the same sequence in each run, so a failing round can be repeated.
    std::minstd_rand random;

    // Both ends can occur: from -3 to 3, a remainder of 0 gives -3, 5000 gives 0 and 10000 gives
    // 3.
    float Any(float low, float high) { return low + (high - low) * float(random() % 10001) / 10000; }
    template <size_t N = 4> std::array<float, N> AnyVector(float low, float high) {
        std::array<float, N> vector;
        for (float& component : vector) {
            component = Any(low, high);
        }
        return vector;
    }
    template <size_t N> GLenum OneOf(const GLenum (&values)[N]) { return values[random() % N]; }
    void Switch(GLenum capability) { (random() % 2 ? gl.Enable : gl.Disable)(capability); }
    // The axis has z = 1, so it can't have length zero. Scaling x alone makes the matrix more than
    // a rotation, and normals then change their length and direction in ways that the normal code
    // has to undo.
    void TurnModelView() {
        gl.MatrixMode(GL_MODELVIEW);
        gl.LoadIdentity();
        gl.Rotatef(Any(0, 360), Any(-1, 1), Any(-1, 1), 1);
        gl.Scalef(Any(0.5f, 2), 1, 1);
    }

    std::vector<Vertex> MakeVertices() {
        std::vector<Vertex> vertices(Most);
        for (Vertex& vertex : vertices) {
            // Copies 16 bytes, the four floats that AnyVector makes by default. The temporary
            // array lives until memcpy has returned.
            const auto fill = [&](float* to, float low, float high) { memcpy(to, AnyVector(low, high).data(), 16); };
            fill(vertex.object, -2, 2);
            // Half of the vertices have w = 1, the others a w that has to be taken into account.
            // It stays positive.
            vertex.object[3] = random() % 2 ? 1 : Any(0.5f, 2);
            fill(vertex.normal, -1, 1);
            fill(vertex.generic[GenericColor], -0.1f, 1.1f);
            for (auto& set : vertex.texCoord) {
                fill(set, -1, 1);
            }
            vertex.fogCoord = Any(-3, 3);
            vertex.flags = 0;
            vertex.colors = &vertex.frontColor;
        }
        // One normal without a length, for which normalizing must not divide by zero differently
        // on the two sides.
        memset(vertices[0].normal, 0, sizeof vertices[0].normal);
        return vertices;
    }

    // The rest of a record has to be as it was.
    static void ExpectEqual(const Vertex& expected, Vertex actual) {
        constexpr struct {
            const char* name;
            float (Vertex::*field)[4];
            float tolerance;
        } vectors[] = {{"normal", &Vertex::normal, 1e-5f},
                       {"front", &Vertex::frontColor, 1},
                       {"back", &Vertex::backColor, 1},
                       {"front highlight", &Vertex::frontSecondary, 1},
                       {"back highlight", &Vertex::backSecondary, 1}};
        for (const auto& [name, field, tolerance] : vectors) {
            for (int i = 0; i < (field == &Vertex::normal ? 3 : 4); ++i) {
                EXPECT_NEAR((actual.*field)[i], (expected.*field)[i], tolerance) << name << ' ' << i;
            }
            memcpy(actual.*field, expected.*field, sizeof(actual.*field));
        }
        EXPECT_NEAR(actual.fog, expected.fog, 1e-5);
        for (int unit = 0; unit < MaxTextureUnits; ++unit) {
            for (int i = 0; i < 4; ++i) {
                EXPECT_NEAR(actual.texCoord[unit][i], expected.texCoord[unit][i], 2e-5) << unit << ' ' << i;
            }
        }
        actual.fog = expected.fog;
        memcpy(actual.texCoord, expected.texCoord, sizeof actual.texCoord);
        memcpy(actual.eye, expected.eye, sizeof actual.eye);
        actual.flags = expected.flags;
        EXPECT_EQ(memcmp(&actual, &expected, sizeof actual), 0);
    }

    // Carries the current state into the pool and compares both ways of finishing. ValidatePending
    // has to come first, because the pool is filled from what the context holds after it.
    void Compare() {
        ValidatePending(context);
        TnlConstantPool& pool = runner.pool;
        for (const auto takeUp :
             {TakeUpPlaces, TakeUpNormals, TakeUpLights, TakeUpMaterials, TakeUpFog, TakeUpTexCoords}) {
            takeUp(context, pool);
        }
        // The needs of both faces are joined, and FinishVertex gets the same value, so that both
        // sides compute the same set of results.
        pool.needs = context->geometry.needs.front | context->geometry.needs.back;
        const std::vector<Vertex> vertices = MakeVertices();
        // One to four vertices give each possible filling of a single group; 13 make three full
        // groups and one vertex more.
        for (size_t count : {size_t(1), size_t(2), size_t(3), size_t(4), Most}) {
            std::vector<Vertex> expected = vertices, actual = vertices;
            for (size_t i = 0; i < Most; ++i) {
                // The copied pointers would still lead into the records of vertices. Null lets
                // both sides start alike for the bytewise comparison.
                expected[i].colors = actual[i].colors = nullptr;
                if (i < count) {
                    FinishVertex(context, &expected[i], pool.needs);
                }
            }
            runner.Run(actual.data(), int(count));
            // Goes beyond count on purpose: the records behind the run were finished by neither
            // side and have to be equal too.
            for (size_t i = 0; i < Most; ++i) {
                SCOPED_TRACE(i);
                ExpectEqual(expected[i], actual[i]);
            }
        }
    }
};

TEST_F(GeneratedFinish, LightsVertices) {
    gl.Enable(GL_LIGHTING);
    // State stays from round to round, so later rounds also test what earlier ones left. The loop
    // ends after the first round that fails, and the trace names it.
    for (int round = 0; round < 300 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        TurnModelView();
        for (GLenum capability : {GL_NORMALIZE, GL_RESCALE_NORMAL, GL_COLOR_MATERIAL}) {
            Switch(capability);
        }
        gl.ColorMaterial(OneOf({GL_FRONT, GL_BACK, GL_FRONT_AND_BACK}),
                         OneOf({GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION, GL_AMBIENT_AND_DIFFUSE}));
        gl.LightModeli(GL_LIGHT_MODEL_TWO_SIDE, random() % 2);
        gl.LightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, random() % 2);
        gl.LightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GLint(OneOf({GL_SINGLE_COLOR, GL_SEPARATE_SPECULAR_COLOR})));
        gl.LightModelfv(GL_LIGHT_MODEL_AMBIENT, AnyVector(0, 0.4f).data());
        for (GLenum face : {GL_FRONT, GL_BACK}) {
            for (GLenum color : {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION}) {
                gl.Materialfv(face, color, AnyVector(0, 0.5f).data());
            }
            // Zero makes the power 1 for any highlight, and 128 is the largest exponent that GL
            // accepts.
            gl.Materialf(face, GL_SHININESS, float(OneOf({0, 1, 3, 10, 128})));
        }
        for (GLenum light = GL_LIGHT0; light < GL_LIGHT0 + 3; ++light) {
            Switch(light);
            for (GLenum color : {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR}) {
                gl.Lightfv(light, color, AnyVector(0, 0.5f).data());
            }
            auto position = AnyVector(-3, 3);
            // A w of 0 makes the light directional, 1 places it at the point, and 2 at half the
            // given coordinates. GL transforms the position by the model view matrix of this
            // moment, so TurnModelView has to come before.
            position[3] = float(random() % 3);
            gl.Lightfv(light, GL_POSITION, position.data());
            gl.Lightfv(light, GL_SPOT_DIRECTION, AnyVector(-1, 1).data());
            // 180 means no cone at all; other cutoffs may not exceed 90.
            gl.Lightf(light, GL_SPOT_CUTOFF, random() % 2 ? 180 : Any(30, 90));
            // The exponent is 0, 2 or 4, and 0 leaves the light even within its cone.
            gl.Lightf(light, GL_SPOT_EXPONENT, float(random() % 3 * 2));
            gl.Lightf(light, GL_CONSTANT_ATTENUATION, Any(0.5f, 2));
            // A zero in half of the cases lets the attenuation terms occur alone, together or not
            // at all.
            gl.Lightf(light, GL_LINEAR_ATTENUATION, random() % 2 ? 0 : Any(0, 1));
            gl.Lightf(light, GL_QUADRATIC_ATTENUATION, random() % 2 ? 0 : Any(0, 1));
        }
        Compare();
    }
}

TEST_F(GeneratedFinish, FogsVertices) {
    gl.Enable(GL_FOG);
    for (int round = 0; round < 50 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        TurnModelView();
        gl.Fogi(GL_FOG_MODE, GLint(OneOf({GL_LINEAR, GL_EXP, GL_EXP2})));
        gl.Fogf(GL_FOG_DENSITY, Any(0, 2));
        gl.Fogf(GL_FOG_END, Any(0, 3));
        // Start and end are drawn independently, so the ramp may also run backwards, with the
        // start behind the end.
        gl.Fogf(GL_FOG_START, Any(0, 3));
        // The fog follows either the random fogCoord of a record or its depth in eye space.
        gl.Fogi(GL_FOG_COORDINATE_SOURCE_EXT, GLint(OneOf({GL_FOG_COORDINATE_EXT, GL_FRAGMENT_DEPTH_EXT})));
        Compare();
    }
}

TEST_F(GeneratedFinish, GivesVerticesTextureCoordinates) {
    for (GLenum unit = 0; unit < MaxTextureUnits; ++unit) {
        gl.ActiveTextureARB(GL_TEXTURE0_ARB + unit);
        // The default filter wants mipmaps. With one level only, the texture would be incomplete
        // and the unit would count as off.
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        gl.TexImage2D(GL_TEXTURE_2D, 0, 3, 1, 1, 0, GL_RGB, GL_FLOAT, nullptr);
        gl.Enable(GL_TEXTURE_2D);
    }
    for (int round = 0; round < 100 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        TurnModelView();
        for (GLenum unit = 0; unit < MaxTextureUnits; ++unit) {
            gl.ActiveTextureARB(GL_TEXTURE0_ARB + unit);
            Switch(GL_TEXTURE_2D);
            for (GLenum coordinate = 0; coordinate < 4; ++coordinate) {
                Switch(GL_TEXTURE_GEN_S + coordinate);
                const GLenum mode =
                    OneOf({GL_OBJECT_LINEAR, GL_EYE_LINEAR, GL_SPHERE_MAP, GL_NORMAL_MAP_ARB, GL_REFLECTION_MAP_ARB});
                // A call that GL rejects changes nothing, so the coordinate keeps its earlier mode
                // and the round stays comparable.
                gl.TexGeni(GL_S + coordinate, GL_TEXTURE_GEN_MODE, GLint(mode));  // some are errors for r and q
                gl.TexGenfv(GL_S + coordinate, GL_OBJECT_PLANE, AnyVector(-1, 1).data());
                // GL takes the eye plane through the inverse of the current model view matrix,
                // another reason to turn that first.
                gl.TexGenfv(GL_S + coordinate, GL_EYE_PLANE, AnyVector(-1, 1).data());
            }
            // The active unit also selects which texture matrix is loaded. The mode stays at
            // GL_TEXTURE until TurnModelView sets it again in the next round.
            gl.MatrixMode(GL_TEXTURE);
            gl.LoadIdentity();
            // Otherwise the matrix remains the identity. Sixteen random numbers also give
            // coordinates a q other than 1.
            if (random() % 2) {
                gl.LoadMatrixf(AnyVector<16>(-1, 1).data());
            }
        }
        Compare();
    }
}

}  // namespace
