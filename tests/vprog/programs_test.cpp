// Vertex programs: their text, what each instruction computes, and the state that they read. The raster position runs a
// program on one vertex, and its texture coordinates tell the result.
#include <GL/glext.h>

#include <array>
#include <cmath>
#include <random>

#include "support/test_window.h"

namespace {

using Vector = std::array<float, 4>;
// ExpectNear finds this by exact comparison, so 12345 can't serve as a real expected value.
constexpr float Any = 12345;  // a component that may have any value

// Members are initialised in the order of their declaration, so the window exists before the entry
// points below are looked up. Keep it first. GoogleTest builds a new fixture for each test, so
// bindings and enables made in one test come with a window of its own.
struct Programs : testing::Test {
    TestWindow window{{.client = {0, 0, 64, 64}}};
    PFNGLPROGRAMSTRINGARBPROC programString = ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB");
    PFNGLGETPROGRAMIVARBPROC getProgram = ExtensionProc<PFNGLGETPROGRAMIVARBPROC>("glGetProgramivARB");
    PFNGLBINDPROGRAMARBPROC bindProgram = ExtensionProc<PFNGLBINDPROGRAMARBPROC>("glBindProgramARB");
    PFNGLPROGRAMENVPARAMETER4FVARBPROC env =
        ExtensionProc<PFNGLPROGRAMENVPARAMETER4FVARBPROC>("glProgramEnvParameter4fvARB");

    // Replaces the text of whichever program is bound; with nothing bound that is the default
    // program 0. The length goes along explicitly, so text may contain zero bytes. glGetError
    // returns a pending error first, so an error that an earlier call left behind would be taken
    // for the result of this load. Callers that provoke errors have to fetch them before the next
    // Load.
    GLenum Load(const std::string& text) {
        programString(GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(text.size()), text.data());
        return glGetError();
    }
    // The -1 is no possible count or name, so a query that fails without writing can't pass for a
    // real answer.
    int Get(GLenum name) {
        GLint value = -1;
        getProgram(GL_VERTEX_PROGRAM_ARB, name, &value);
        return value;
    }
    // A byte offset from the start of the text last loaded, or -1 if that load succeeded.
    static int ErrorPosition() {
        GLint position;
        glGetIntegerv(GL_PROGRAM_ERROR_POSITION_ARB, &position);
        return position;
    }
    // Returns a copy, so the message can still be compared after a later load.
    static std::string ErrorString() { return reinterpret_cast<const char*>(glGetString(GL_PROGRAM_ERROR_STRING_ARB)); }

    // What a program that ends with the statements given leaves in result.texcoord.
    Vector Run(const std::string& statements) {
        // END follows the statements directly, so they must bring their own final semicolon. The
        // constant position {0,0,0,1} lies inside the clip volume whatever the statements compute;
        // a clipped raster position would be invalid and its texture coordinates undefined.
        // Statements write their answer to the name out.
        const std::string text =
            "!!ARBvp1.0\nOUTPUT out=result.texcoord;MOV result.position,{0,0,0,1};" + statements + "END";
        // An ASSERT can't be used in a function that returns a value, so after a failed load the
        // run goes on and the comparison in the caller is likely to fail too.
        EXPECT_EQ(Load(text), GLenum(GL_NO_ERROR)) << ErrorString() << " at " << ErrorPosition() << " of " << text;
        // The mode stays enabled after the return. ReadState relies on this when it calls
        // glRasterPos2f by itself to run the loaded program again.
        glEnable(GL_VERTEX_PROGRAM_ARB);
        // Four different values, so that swizzled or mixed up components show. Cases use them as
        // operands: POW takes z as its exponent, 2^3 = 8, and ARL takes y = 2 as an address.
        glRasterPos4f(1, 2, 3, 4);
        Vector result;
        glGetFloatv(GL_CURRENT_RASTER_TEXTURE_COORDS, result.data());
        return result;
    }
};

// The exact comparison comes first so that an expected infinity matches itself; the difference of
// two infinities is NaN. Otherwise the tolerance is relative with a small absolute part: about
// 5.8e-5 for 5.656854, and 1e-6 where zero is expected. A NaN found differs from everything and
// fails.
void ExpectNear(const Vector& found, const Vector& expected) {
    for (size_t i = 0; i < 4; ++i) {
        if (expected[i] != Any && found[i] != expected[i]) {
            EXPECT_NEAR(found[i], expected[i], std::fabs(expected[i]) * 1e-5 + 1e-6) << "component " << i;
        }
    }
}

// ---- Text ----------------------------------------------------------------------------------------------------------

TEST_F(Programs, TellWhereAndWhyTheirTextIsWrong) {
    // Positions count bytes from zero: in "!!ARBvp1.0 END MOV" the header fills 0 to 9 and MOV
    // starts at 15. Where the text ends too early, the position is the start of its last token,
    // hence 0 for a lone header and 36 for the unfinished mvp. The thirteen temporaries are
    // refused at END, 42, and not at the thirteenth name, 40. Messages are compared exactly,
    // capitals and full stops included.
    const struct {
        const char* text;
        int position;
        const char* message;
    } cases[] = {
        {"", 0, "invalid header"},
        {" !!ARBvp1.0 END", 0, "invalid header"},
        {"!!ARBvp1.1 END", 9, "invalid header"},
        {"!!ARBvp1.0 ", 0, "unexpected token"},
        {"!!ARBvp1.0 MOV", 11, "invalid destination register"},
        {"!!ARBvp1.0 end", 11, "invalid statement"},
        {"!!ARBvp1.0 END MOV", 15, "unexpected token"},
        {"!!ARBvp1.0 TEMP a;", 17, "unexpected token"},
        {"!!ARBvp1.0 OPTION fog;END", 18, "invalid option name"},
        {"!!ARBvp1.0 TEMP a!;END", 17, "invalid character"},
        {"!!ARBvp1.0 TEMP a,a;END", 18, "redeclared variable name"},
        {"!!ARBvp1.0 TEMP state;END", 16, "reserved variable name"},
        {"!!ARBvp1.0 TEMP 1;END", 16, "internal error"},
        {"!!ARBvp1.0 ALIAS a=a;END", 19, "undefined variable binding in alias"},
        {"!!ARBvp1.0 PARAM a=1e;END", 19, "Invalid scientific notation."},
        {"!!ARBvp1.0 PARAM a=1x;END", 19, "invalid suffix on number"},
        {"!!ARBvp1.0 PARAM a={1,2,3,4,5};END", 27, "unexpected token"},
        {"!!ARBvp1.0 PARAM a[0]={1};END", 19, "invalid parameter array size"},
        {"!!ARBvp1.0 PARAM a[3]={1,2};END", 26, "array size and binding count mismatch"},
        {"!!ARBvp1.0 PARAM a[2]={1,2,3};END", 27, "too many array initializers"},
        {"!!ARBvp1.0 PARAM a[2]={1,2,b};END", 27, "invalid parameter binding"},
        {"!!ARBvp1.0 PARAM a=state.matrix.mvp;END", 35, "missing matrix row selector"},
        {"!!ARBvp1.0 PARAM a[4]={state.matrix.mvp", 36, "unexpected token"},
        {"!!ARBvp1.0 PARAM a=state.matrix.palette[0].row[0];END", 40, "invalid palette matrix number"},
        {"!!ARBvp1.0 PARAM a=program.env[96];END", 31, "invalid program environment parameter number"},
        {"!!ARBvp1.0 PARAM a=state.light[8].ambient;END", 31, "invalid light number"},
        {"!!ARBvp1.0 ATTRIB a=vertex.normal;ATTRIB b=vertex.attrib[2];END", 59,
         "invalid vertex attribute binding pair"},
        {"!!ARBvp1.0 ATTRIB a=vertex.weight[1];END", 34, "invalid vertex weight number"},
        {"!!ARBvp1.0 MOV result.color.xyo,{1};END", 28, "invalid color result"},
        {"!!ARBvp1.0 MOV result.color.front.o,{1};END", 34, "invalid color type"},
        {"!!ARBvp1.0 MOV result.color.yx,{1};END", 28, "invalid writemask order"},
        {"!!ARBvp1.0 OUTPUT o=result.color.x;END", 32, "unexpected token"},
        {"!!ARBvp1.0 OPTION ARB_position_invariant;MOV result.position,{1};END", 52, "invalid result binding"},
        {"!!ARBvp1.0 TEMP a;MOV a.yx,a;END", 24, "invalid writemask order"},
        {"!!ARBvp1.0 TEMP a;MOV a,a.xy;END", 26, "invalid swizzle suffix"},
        {"!!ARBvp1.0 TEMP a;RCP a,a;END", 25, "unexpected token"},
        {"!!ARBvp1.0 TEMP a;MOV a,--a;END", 25, "invalid source register"},
        {"!!ARBvp1.0 TEMP a;MOV a,b;END", 24, "undefined variable"},
        {"!!ARBvp1.0 TEMP a;SWZ a,a,2,x,x,x;END", 26, "invalid extended swizzle selector"},
        {"!!ARBvp1.0 TEMP a;PARAM p[3]={1,2,3};MOV a,p[3];END", 45, "invalid array index"},
        {"!!ARBvp1.0 TEMP a;ADDRESS i;PARAM p[3]={1,2,3};MOV a,p[i.x+64];END", 59, "invalid relative offset"},
        {"!!ARBvp1.0 TEMP a,b,c,d,e,f,g,h,i,j,k,l,m;END", 42, "too many temporaries"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // A good load first resets the error position to -1 and leaves known counts: one
        // instruction, one temporary, no parameters. The checks after the failed load depend on
        // these, so a failure here ends the test.
        ASSERT_EQ(Load("!!ARBvp1.0 TEMP a;MOV a,a;END"), GLenum(GL_NO_ERROR));
        EXPECT_EQ(ErrorPosition(), -1);
        EXPECT_EQ(Load(c.text), GLenum(GL_INVALID_OPERATION));
        EXPECT_EQ(ErrorPosition(), c.position);
        EXPECT_EQ(ErrorString(), c.message);
        // The former program is gone, but for its counts.
        EXPECT_EQ(Get(GL_PROGRAM_INSTRUCTIONS_ARB), 1);
        EXPECT_EQ(Get(GL_PROGRAM_TEMPORARIES_ARB), 1);
        // Several of the wrong texts declare parameters before their error; none of these may be
        // counted.
        EXPECT_EQ(Get(GL_PROGRAM_PARAMETERS_ARB), 0);
        glEnable(GL_VERTEX_PROGRAM_ARB);
        glRasterPos2f(0, 0);
        // Fetching the error also clears it; otherwise the Load of the next round would return it.
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        // A new context starts with a valid raster position, so in the first round false shows
        // that the refused call changed this state and was not simply ignored.
        GLboolean valid;
        glGetBooleanv(GL_CURRENT_RASTER_POSITION_VALID, &valid);
        EXPECT_FALSE(valid);
        glDisable(GL_VERTEX_PROGRAM_ARB);
    }
}

// {1} is filled up to {1,0,0,1} and so equals the constant written in full. Together with the
// matrix row, which is named twice but counted once, that makes two parameters. The four uses of
// vertex.position count as one attribute.
TEST_F(Programs, ShareRegistersBetweenEqualBindings) {
    ASSERT_EQ(Load("!!ARBvp1.0 TEMP a;"
                   "DP4 a.x,vertex.position,state.matrix.mvp.row[0];DP4 a.y,vertex.position,state.matrix.mvp.row[0];"
                   "ADD a,vertex.position,{1,0,0,1};ADD a,vertex.position,{1};END"),
              GLenum(GL_NO_ERROR));
    EXPECT_EQ(Get(GL_PROGRAM_INSTRUCTIONS_ARB), 4);
    EXPECT_EQ(Get(GL_PROGRAM_TEMPORARIES_ARB), 1);
    EXPECT_EQ(Get(GL_PROGRAM_ATTRIBS_ARB), 1);
    EXPECT_EQ(Get(GL_PROGRAM_PARAMETERS_ARB), 2);
}

// Whatever comes in, the parser ends with a program or an error.
TEST_F(Programs, SurviveBrokenText) {
    // Mixes options, every kind of declaration, relative addressing, signs, swizzles and comments,
    // so that small changes reach many branches of the parser.
    const std::string good =
        "!!ARBvp1.0 # comment\nOPTION ARB_position_invariant;ATTRIB p=vertex.texcoord[1];PARAM m[4]={state.matrix.mvp};"
        "PARAM c={-1,.5,2e1,1};TEMP t,u;ADDRESS a;ALIAS v=t;ARL a.x,p.x;MAD t.xyz,-m[a.x+1],c,program.local[3];"
        "SWZ u,t,x,-y,0,-1;MOV result.color.front.secondary,u;END";
    // The changes should start from text that is accepted, or the loop would mostly test one early
    // error.
    ASSERT_EQ(Load(good), GLenum(GL_NO_ERROR)) << ErrorString() << ErrorPosition();
    // The fixed seed repeats the same texts from run to run. Another compiler may produce others,
    // since the two random numbers in the call of substr may be drawn in either order.
    std::mt19937 random(1);
    for (int i = 0; i < 4000; ++i) {
        std::string text = good;
        // One to four changes. The size check keeps the remainder below from dividing by zero once
        // erasing has cut the text down to the 10 bytes of the header.
        for (int changes = int(random() % 4) + 1; changes > 0 && text.size() > 10; --changes) {
            // Places start behind the header, which therefore stays whole; a damaged one would end
            // the parse before the rest was looked at.
            const size_t place = 10 + random() % (text.size() - 10);
            switch (random() % 4) {
                // May be any byte, zero and values beyond ASCII included.
                case 0: text[place] = char(random()); break;
                case 1: text.erase(place, random() % 20); break;
                case 2: text.insert(place, good.substr(10 + random() % (good.size() - 10), random() % 20)); break;
                // The text has at least 11 bytes here, so this can shorten it but not lengthen it.
                case 3: text.resize(std::max<size_t>(place, 11)); break;
            }
        }
        const GLenum error = Load(text);
        // Error code and position must agree: an error comes with a position of 0 or more, success
        // with -1.
        ASSERT_EQ(error != GL_NO_ERROR, ErrorPosition() >= 0) << text;
        // A position equal to the size, just behind the last byte, is still allowed.
        ASSERT_LE(ErrorPosition(), int(text.size()));
    }
}

// ---- Instructions --------------------------------------------------------------------------------------------------

TEST_F(Programs, Compute) {
    constexpr float infinity = INFINITY;
    // Operands are the vertex of Run, {1,2,3,4}, the colour set below and constants. DPH gives
    // 1+4+9+4 = 18. The nines in DST stand in components that it must not read. LIT raises 0.25 to
    // the power 2 for 0.0625, and takes 0^0 as 1. EXP of 2.5 gives 2^2, the fraction 0.5 and
    // 2^2.5.
    const struct {
        const char* statements;
        // The NaN cases make infinity times zero and expect SGE to give 1 and MAX to give the
        // other operand. In the first relative case a.x is 2, so p[a.x-1] is p[1], a scalar that
        // fills all four components. The address 1e10 doesn't fit in 32 bits and must not wrap
        // round to a parameter.
        Vector result;
    } cases[] = {
        {"MOV out,vertex.position;", {1, 2, 3, 4}},
        {"MOV out,vertex.attrib[0];", {1, 2, 3, 4}},
        {"MOV out,-vertex.position.wzyx;", {-4, -3, -2, -1}},
        {"MOV out,{1,2,3,4};MOV out.yw,{9,8,7,6};", {1, 8, 3, 6}},
        {"ABS out,{-1,2,-3,4};", {1, 2, 3, 4}},
        {"ADD out,vertex.position,{1,1,1,1};", {2, 3, 4, 5}},
        {"SUB out,vertex.position,{1,1,1,1};", {0, 1, 2, 3}},
        {"MUL out,vertex.position,vertex.position;", {1, 4, 9, 16}},
        {"MAD out,vertex.position,{2,2,2,2},{1,1,1,1};", {3, 5, 7, 9}},
        {"DP3 out,vertex.position,vertex.position;", {14, 14, 14, 14}},
        {"DP4 out,vertex.position,vertex.position;", {30, 30, 30, 30}},
        {"DPH out,vertex.position,vertex.position;", {18, 18, 18, 18}},
        {"DST out,{9,2,3,9},{9,4,9,5};", {1, 8, 3, 5}},
        {"EX2 out,{2.5}.x;", {5.656854f, 5.656854f, 5.656854f, 5.656854f}},
        {"FLR out,{-1.5,1.5,2,0};", {-2, 1, 2, 0}},
        {"FRC out,{-1.25,1.5,2,0};", {0.75f, 0.5f, 0, 0}},
        {"LIT out,{1,0,0,0};", {1, 1, 1, 1}},
        {"LIT out,{1,0,0,5};", {1, 1, 0, 1}},
        {"LIT out,{-1,2,0,3};", {1, 0, 0, 1}},
        {"LIT out,{0.5,0.25,0,2};", {1, 0.5f, 0.0625f, 1}},
        {"LIT out,{0.5,0.99,0,200};", {1, 0.5f, 0.276252f, 1}},  // the exponent ends at 128
        {"MAX out,{1,5,3,0},{2,4,3,0};", {2, 5, 3, 0}},
        {"MIN out,{1,5,3,0},{2,4,3,0};", {1, 4, 3, 0}},
        {"SGE out,{1,5,3,0},{2,4,3,0};", {0, 1, 1, 1}},
        {"SLT out,{1,5,3,0},{2,4,3,0};", {1, 0, 0, 0}},
        {"PARAM z=0;TEMP nan;RCP nan,z.x;MUL nan,nan,z;SGE out,nan,vertex.position;", {1, 1, 1, 1}},
        {"PARAM z=0;TEMP nan;RCP nan,z.x;MUL nan,nan,z;MAX out,nan,vertex.position;", {1, 2, 3, 4}},
        {"XPD out.xyz,{1,0,0},{0,1,0};", {0, 0, 1, Any}},
        {"SWZ out,{2,3,4,5},-x,0,1,-1;", {-2, 0, 1, -1}},
        {"SWZ out,-{2,3,4,5},-x,0,1,-1;", {2, 0, -1, 1}},
        // Components behind a colour, which may also have words there.
        {"MOV out,vertex.color.wzyx;", {0.5f, 0.75f, 0.5f, 0.25f}},
        {"MOV out,vertex.color.x;", {0.25f, 0.25f, 0.25f, 0.25f}},
        {"MOV out,vertex.color.primary.y;", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"ADD out,vertex.color . w,vertex.position;", {1.5f, 2.5f, 3.5f, 4.5f}},
        {"TEMP $a,b$1;MOV $a,{5};MOV b$1,$a;MOV out,b$1;", {5, 0, 0, 1}},
        {"PARAM p=2.5;EXP out,p.x;", {4, 0.5f, 5.656854f, 1}},
        {"PARAM p=-8;LOG out,p.x;", {3, 1, 3, 1}},
        {"PARAM p=1.862645149230957e-9;LOG out,p.x;", {-29, 1, -29, 1}},
        {"PARAM p=8;LG2 out,p.x;", {3, 3, 3, 3}},
        {"PARAM p=2;POW out,p.x,vertex.position.z;", {8, 8, 8, 8}},
        {"PARAM p=0;RCP out,p.x;", {infinity, infinity, infinity, infinity}},
        {"PARAM p=-4;RSQ out,p.x;", {0.5f, 0.5f, 0.5f, 0.5f}},
        // By the address register; outside of the parameters there is only zero.
        {"PARAM p[3]={1,2,3};ADDRESS a;ARL a.x,vertex.position.y;MOV out,p[a.x-1];", {2, 2, 2, 2}},
        {"PARAM p[2]={7,8};PARAM far=1e10;ADDRESS a;ARL a.x,far.x;MOV out,p[a.x];", {0, 0, 0, 0}},
        {"PARAM p[2]={7,8};PARAM far=-1e10;ADDRESS a;ARL a.x,far.x;MOV out,p[a.x];", {0, 0, 0, 0}},
    };
    // The current colour outlasts the loads and runs of the loop, so setting it once is enough.
    glColor4f(0.25f, 0.5f, 0.75f, 0.5f);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.statements);
        ExpectNear(Run(c.statements), c.result);
    }
}

// ---- State ---------------------------------------------------------------------------------------------------------

TEST_F(Programs, ReadState) {
    const float position[] = {3, 0, 0, 0}, matrix[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
    // Must come before glLoadMatrixf: a light position is transformed by the modelview matrix
    // current at the call, here still the identity.
    glLightfv(GL_LIGHT0, GL_POSITION, position);
    // The spot direction binding carries the cosine of this angle in w: cos 60° = 0.5.
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 60);
    glFogf(GL_FOG_START, 0);
    glFogf(GL_FOG_END, 10);
    glFogf(GL_FOG_DENSITY, 0.5f);
    // Differs from the default material, which must stay at 0.8 because colour material is not
    // enabled.
    glColor4f(0.2f, 0.4f, 0.6f, 0.8f);
    const Vector first = {1, 0, 0.5f, 0}, second = {0, 1, 0, 1};
    // 95 is the last environment parameter; 96 is refused.
    env(GL_VERTEX_PROGRAM_ARB, 95, first.data());
    // OpenGL takes matrices by columns, so row[0] is 1, 5, 9, 13 and the first row of the
    // transpose is 1, 2, 3, 4.
    glLoadMatrixf(matrix);
    // The half vector is the light direction {1,0,0} plus {0,0,1}, normalised to 0.7071068. Fog
    // ends with 1/(10-0) = 0.1. The scene colour is 0.2 * 0.2 = 0.04 from the default ambient
    // values. This matrix is singular, and its own row is expected in place of an inverse.
    const struct {
        const char* binding;
        Vector value;
    } cases[] = {
        {"program.env[95]", first},
        {"state.light[0].half", {0.7071068f, 0, 0.7071068f, 1}},
        {"state.light[0].spot.direction", {0, 0, -1, 0.5f}},
        {"state.light[0].diffuse", {1, 1, 1, 1}},
        {"state.fog.params", {0.5f, 0, 10, 0.1f}},
        {"state.material.diffuse", {0.8f, 0.8f, 0.8f, 1}},
        {"state.lightmodel.scenecolor", {0.04f, 0.04f, 0.04f, 1}},
        {"state.lightprod[0].diffuse", {0.8f, 0.8f, 0.8f, 1}},
        {"state.point.size", {1, 0, 0, 1}},
        {"state.matrix.modelview.row[0]", {1, 5, 9, 13}},
        {"state.matrix.modelview[2].row[0]", {1, 5, 9, 13}},
        {"state.matrix.modelview.transpose.row[0]", {1, 2, 3, 4}},
        {"state.matrix.modelview.inverse.row[0]", {1, 5, 9, 13}},  // there is none
        {"state.matrix.projection.row[1]", {0, 1, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.binding);
        ExpectNear(Run(std::string("MOV out,") + c.binding + ";"), c.value);
    }
    // What changes alone reaches the loaded program.
    glRasterPos2f(0, 0);
    // Loads the program once; from here to the comparison just the state changes. The result must
    // be {0,1,0,1} + {1,0,0,0}. Values kept from this run would give {2,5,9.5,13}.
    Run("ADD out,program.env[95],state.matrix.modelview.row[0];");
    env(GL_VERTEX_PROGRAM_ARB, 95, second.data());
    glLoadIdentity();
    glRasterPos2f(0, 0);
    Vector result;
    glGetFloatv(GL_CURRENT_RASTER_TEXTURE_COORDS, result.data());
    ExpectNear(result, {1, 1, 0, 1});
    // Again the load comes before the change. Attenuation takes three numbers, so the fourth of
    // second is not used and the 1 expected in w comes from the binding itself.
    Run("MOV out,state.point.attenuation;");
    ExtensionProc<PFNGLPOINTPARAMETERFVARBPROC>("glPointParameterfvARB")(GL_POINT_DISTANCE_ATTENUATION_ARB,
                                                                         second.data());
    glRasterPos2f(0, 0);
    glGetFloatv(GL_CURRENT_RASTER_TEXTURE_COORDS, result.data());
    ExpectNear(result, {0, 1, 0, 1});
    // The modelview matrix is the identity by now, so the scale can be inverted and gives 1/0.5 =
    // 2.
    glScalef(0.5f, 1, 1);
    ExpectNear(Run("MOV out,state.matrix.modelview.inverse.row[0];"), {2, 0, 0, 0});
}

// ---- Objects -------------------------------------------------------------------------------------------------------

TEST_F(Programs, LiveAsLongAsTheyAreCurrent) {
    const auto deletePrograms = ExtensionProc<PFNGLDELETEPROGRAMSARBPROC>("glDeleteProgramsARB");
    const auto isProgram = ExtensionProc<PFNGLISPROGRAMARBPROC>("glIsProgramARB");
    const auto genPrograms = ExtensionProc<PFNGLGENPROGRAMSARBPROC>("glGenProgramsARB");
    GLuint names[5];
    genPrograms(5, names);
    // Generating reserves a name; it becomes a program when first bound.
    EXPECT_FALSE(isProgram(names[0]));
    // Repeated binding must not keep the program alive beyond the single deletion below.
    for (int i = 0; i < 3; ++i) {
        bindProgram(GL_VERTEX_PROGRAM_ARB, names[0]);
    }
    EXPECT_TRUE(isProgram(names[0]));
    EXPECT_EQ(Get(GL_PROGRAM_BINDING_ARB), int(names[0]));
    // Header and END are enough for a valid program.
    ASSERT_EQ(Load("!!ARBvp1.0 END"), GLenum(GL_NO_ERROR));

    // The list holds a duplicate, zero and a name that was never bound; all must be accepted
    // without an error.
    const GLuint listed[] = {names[0], names[0], 0, names[4]};
    deletePrograms(4, listed);
    EXPECT_FALSE(isProgram(names[0]));
    // Deleting the bound program binds the default one, which has had no text in this test.
    EXPECT_EQ(Get(GL_PROGRAM_BINDING_ARB), 0);
    EXPECT_EQ(Get(GL_PROGRAM_INSTRUCTIONS_ARB), 0);
    // No error was fetched since the deletion, so one of another kind raised there would turn up
    // in this check.
    bindProgram(GL_TEXTURE_2D, 1);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    programString(GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, -1, "");
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    env(GL_VERTEX_PROGRAM_ARB, 96, Vector{}.data());
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
}

TEST_F(Programs, TakeAttributesOfEveryType) {
    const auto read = ExtensionProc<PFNGLGETVERTEXATTRIBFVARBPROC>("glGetVertexAttribfvARB");
    // Reads back the current value of an attribute as floats, whatever type it was given in.
    const auto expect = [&](GLuint index, const Vector& value) {
        Vector found;
        read(index, GL_CURRENT_VERTEX_ATTRIB_ARB, found.data());
        ExpectNear(found, value);
    };
    // Signed bytes are normalised as (2c+1)/255, so -128 and 127 reach -1 and 1 exactly, while 0
    // becomes 1/255.
    const GLbyte bytes[] = {-128, 127, 0, -1};
    ExtensionProc<PFNGLVERTEXATTRIB4NBVARBPROC>("glVertexAttrib4NbvARB")(1, bytes);
    expect(1, {-1, 1, 1 / 255.0f, -1 / 255.0f});
    // Unsigned values have no such offset: 0 stays 0, also in w, because all four components are
    // given.
    const GLuint integers[] = {4294967295, 0, 0, 0};
    ExtensionProc<PFNGLVERTEXATTRIB4NUIVARBPROC>("glVertexAttrib4NuivARB")(2, integers);
    expect(2, {1.0000006f, 0, 0, 0});
    // 15 is the last index. The two components not given become 0 and 1.
    ExtensionProc<PFNGLVERTEXATTRIB2SARBPROC>("glVertexAttrib2sARB")(15, 5, -7);
    expect(15, {5, -7, 0, 1});
    ExtensionProc<PFNGLVERTEXATTRIB1FARBPROC>("glVertexAttrib1fARB")(16, 1);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    // The array is neither enabled nor drawn from, so just its description matters. Stride 0 means
    // tightly packed: three floats of 4 bytes make 12.
    const float packed[3] = {};
    ExtensionProc<PFNGLVERTEXATTRIBPOINTERARBPROC>("glVertexAttribPointerARB")(1, 3, GL_FLOAT, GL_FALSE, 0, packed);
    float stride;
    read(1, GL_VERTEX_ATTRIB_ARRAY_STRIDE_ARB, &stride);
    EXPECT_EQ(stride, 12);  // what lies between two elements, not what was given
}

}  // namespace
