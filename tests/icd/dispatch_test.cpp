// The tables and addresses through which OpenGL calls reach the driver.
#include <sstream>

#include "icd/driver_exports.h"

namespace {

// The number of argument words of each entry, a hexadecimal digit each.
constexpr char ArgumentWords[] =
    "20132111731613131313131314181414141414141110211111113161313131412121216131313181414141824242422111111141212121"
    "61313131814141414121212161313131814141412212222123333222221333312141333389333343333332101101114141214112110001"
    "86ea53a62111412131522213312222233315752220223333333222113333353344114c011111c008463634124134213113324437868222"
    "1379011533244556654332022432222222523232327242424292525252113222222252323232724242429252525251178979b341ab9611"
    "11315331633533224202233354475595222222222222222222222226114222a363a3633333333333122453161313131313131411213422"
    "21111633311112";
// The terminating zero of the literal is not an entry, hence the 1 taken off.
constexpr int EntryCount = sizeof ArgumentWords - 1;
// A digit dropped or doubled in the string would shift the word count of every slot behind it; the
// length check stops the build instead.
static_assert(EntryCount == 564);

// What one call left behind: the answer from eax, and how far the stack pointer ended from where
// it stood before the arguments.
struct CallResult {
    uint32_t value;
    uint32_t wordsLeft;  // on the stack
};

// Calls a procedure that removes its own arguments, with `words` words of them.
CallResult CallWithWords(uint32_t procedure, int words) {
    CallResult result;
    // The argument words are never written: esp is only lowered by 4 bytes for each, so the
    // procedure finds whatever lies there. The old esp waits in esi, which a callee preserves
    // under the Windows conventions. After the call esi minus esp is what was left on the stack,
    // and copying esi back repairs esp even when that is not 0. The address goes in through eax,
    // which the call may then overwrite with the answer.
    asm volatile(
        "mov %%esp, %%esi\n\t"
        "sub %[bytes], %%esp\n\t"
        "call *%[procedure]\n\t"
        "mov %%esi, %%edx\n\t"
        "sub %%esp, %%edx\n\t"
        "mov %%esi, %%esp"
        : "=a"(result.value), "=d"(result.wordsLeft)
        : [bytes] "D"(words * 4), [procedure] "a"(procedure)
        : "esi", "ecx", "memory", "cc");
    // From bytes to words. Given 3 words, or 12 bytes, a procedure that removes only 8 bytes
    // leaves 4, so 1 word. One that removes 16 gives -4, which is 0xFFFFFFFC unsigned and becomes
    // 0x3FFFFFFF: too many removed shows as well as too few.
    result.wordsLeft /= 4;
    return result;
}

// Without a context every call does nothing, answers 0 and leaves the stack as it was.
TEST(Dispatch, DoesNothingWithoutAContext) {
    FormatWindow window;
    // Context 0 stands for none, yet a table still comes back. It is asserted, as the loop would
    // otherwise read through a null pointer.
    const uint32_t* table = SetContext(window.dc, 0);
    ASSERT_TRUE(table);
    // The count at the front is 336, though the loop below calls 564 slots: the 228 behind the
    // counted ones must hold procedures too.
    EXPECT_EQ(table[0], 336u);
    for (int slot = 0; slot < EntryCount; ++slot) {
        const char digit = ArgumentWords[slot];
        // Slot n lies at table[1 + n], behind the count. The letters carry on from 9: 'e' makes
        // 'e' - 'a' + 10 = 14 words, or 56 bytes. A double takes two words, so an entry can need
        // more words than it has parameters.
        const CallResult result = CallWithWords(table[1 + slot], digit <= '9' ? digit - '0' : digit - 'a' + 10);
        EXPECT_EQ(result.value, 0u) << "slot " << slot;
        // This holds each digit to the procedure it belongs to: one that does nothing but pops the
        // wrong number of words would ruin the stack of its caller.
        EXPECT_EQ(result.wordsLeft, 0u) << "slot " << slot;
    }
}

// Names are parted by any whitespace, so the line breaks and the one after the opening parenthesis
// mean nothing. A name added or removed here changes the count that the test below expects.
constexpr char Names[] = R"(
wglGetExtensionsStringARB wglGetExtensionsStringEXT wglSwapIntervalEXT wglGetSwapIntervalEXT wglAllocateMemoryNV
wglFreeMemoryNV wglGetPixelFormatAttribivARB wglGetPixelFormatAttribfvARB wglChoosePixelFormatARB
wglGetPixelFormatAttribivEXT wglGetPixelFormatAttribfvEXT wglChoosePixelFormatEXT wglCreatePbufferARB
wglGetPbufferDCARB wglReleasePbufferDCARB wglDestroyPbufferARB wglQueryPbufferARB wglBindTexImageARB
wglReleaseTexImageARB wglSetPbufferAttribARB glArrayElementEXT glColorPointerEXT glDrawArraysEXT glEdgeFlagPointerEXT
glGetPointervEXT glIndexPointerEXT glNormalPointerEXT glTexCoordPointerEXT glVertexPointerEXT glColorSubTableEXT
glColorTableEXT glCopyColorTableEXT glGetColorTableEXT glGetColorTableParameterfvEXT glGetColorTableParameterivEXT
glLockArraysEXT glUnlockArraysEXT glAddSwapHintRectWIN glMultiTexCoord1dARB glMultiTexCoord1d glMultiTexCoord1dvARB
glMultiTexCoord1dv glMultiTexCoord1fARB glMultiTexCoord1f glMultiTexCoord1fvARB glMultiTexCoord1fv glMultiTexCoord1iARB
glMultiTexCoord1i glMultiTexCoord1ivARB glMultiTexCoord1iv glMultiTexCoord1sARB glMultiTexCoord1s glMultiTexCoord1svARB
glMultiTexCoord1sv glMultiTexCoord2dARB glMultiTexCoord2d glMultiTexCoord2dvARB glMultiTexCoord2dv glMultiTexCoord2fARB
glMultiTexCoord2f glMultiTexCoord2fvARB glMultiTexCoord2fv glMultiTexCoord2iARB glMultiTexCoord2i glMultiTexCoord2ivARB
glMultiTexCoord2iv glMultiTexCoord2sARB glMultiTexCoord2s glMultiTexCoord2svARB glMultiTexCoord2sv glMultiTexCoord3dARB
glMultiTexCoord3d glMultiTexCoord3dvARB glMultiTexCoord3dv glMultiTexCoord3fARB glMultiTexCoord3f glMultiTexCoord3fvARB
glMultiTexCoord3fv glMultiTexCoord3iARB glMultiTexCoord3i glMultiTexCoord3ivARB glMultiTexCoord3iv glMultiTexCoord3sARB
glMultiTexCoord3s glMultiTexCoord3svARB glMultiTexCoord3sv glMultiTexCoord4dARB glMultiTexCoord4d glMultiTexCoord4dvARB
glMultiTexCoord4dv glMultiTexCoord4fARB glMultiTexCoord4f glMultiTexCoord4fvARB glMultiTexCoord4fv glMultiTexCoord4iARB
glMultiTexCoord4i glMultiTexCoord4ivARB glMultiTexCoord4iv glMultiTexCoord4sARB glMultiTexCoord4s glMultiTexCoord4svARB
glMultiTexCoord4sv glActiveTextureARB glActiveTexture glClientActiveTextureARB glClientActiveTexture
glMultiTexCoord1dSGIS glMultiTexCoord1dvSGIS glMultiTexCoord1fSGIS glMultiTexCoord1fvSGIS glMultiTexCoord1iSGIS
glMultiTexCoord1ivSGIS glMultiTexCoord1sSGIS glMultiTexCoord1svSGIS glMultiTexCoord2dSGIS glMultiTexCoord2dvSGIS
glMTexCoord2fSGIS glMultiTexCoord2fSGIS glMultiTexCoord2fvSGIS glMultiTexCoord2iSGIS glMultiTexCoord2ivSGIS
glMultiTexCoord2sSGIS glMultiTexCoord2svSGIS glMultiTexCoord3dSGIS glMultiTexCoord3dvSGIS glMultiTexCoord3fSGIS
glMultiTexCoord3fvSGIS glMultiTexCoord3iSGIS glMultiTexCoord3ivSGIS glMultiTexCoord3sSGIS glMultiTexCoord3svSGIS
glMultiTexCoord4dSGIS glMultiTexCoord4dvSGIS glMultiTexCoord4fSGIS glMultiTexCoord4fvSGIS glMultiTexCoord4iSGIS
glMultiTexCoord4ivSGIS glMultiTexCoord4sSGIS glMultiTexCoord4svSGIS glMultiTexCoordPointerSGIS glSelectTextureSGIS
glSelectTextureCoordSetSGIS glCompressedTexImage1DARB glCompressedTexImage1D glCompressedTexImage2DARB
glCompressedTexImage2D glCompressedTexImage3DARB glCompressedTexImage3D glCompressedTexSubImage1DARB
glCompressedTexSubImage1D glCompressedTexSubImage2DARB glCompressedTexSubImage2D glCompressedTexSubImage3DARB
glCompressedTexSubImage3D glGetCompressedTexImageARB glGetCompressedTexImage glBlendColorEXT glBlendEquationEXT
glTexImage3DEXT glTexSubImage3DEXT glCopyTexSubImage3DEXT glDrawRangeElementsEXT glDrawRangeElements
glLoadTransposeMatrixfARB glLoadTransposeMatrixdARB glMultTransposeMatrixfARB glMultTransposeMatrixdARB
glNewObjectBufferATI glIsObjectBufferATI glUpdateObjectBufferATI glGetObjectBufferfvATI glGetObjectBufferivATI
glDeleteObjectBufferATI glFreeObjectBufferATI glArrayObjectATI glGetArrayObjectfvATI glGetArrayObjectivATI
glVariantArrayObjectATI glGetVariantArrayObjectfvATI glGetVariantArrayObjectivATI glElementPointerATI
glDrawElementArrayATI glDrawRangeElementArrayATI glVertexArrayRangeNV glFlushVertexArrayRangeNV glVertexAttrib1sARB
glVertexAttrib1fARB glVertexAttrib1dARB glVertexAttrib2sARB glVertexAttrib2fARB glVertexAttrib2dARB glVertexAttrib3sARB
glVertexAttrib3fARB glVertexAttrib3dARB glVertexAttrib4sARB glVertexAttrib4fARB glVertexAttrib4dARB
glVertexAttrib4NubARB glVertexAttrib1svARB glVertexAttrib1fvARB glVertexAttrib1dvARB glVertexAttrib2svARB
glVertexAttrib2fvARB glVertexAttrib2dvARB glVertexAttrib3svARB glVertexAttrib3fvARB glVertexAttrib3dvARB
glVertexAttrib4bvARB glVertexAttrib4svARB glVertexAttrib4ivARB glVertexAttrib4ubvARB glVertexAttrib4usvARB
glVertexAttrib4uivARB glVertexAttrib4fvARB glVertexAttrib4dvARB glVertexAttrib4NbvARB glVertexAttrib4NsvARB
glVertexAttrib4NivARB glVertexAttrib4NubvARB glVertexAttrib4NusvARB glVertexAttrib4NuivARB glVertexAttribPointerARB
glEnableVertexAttribArrayARB glDisableVertexAttribArrayARB glProgramStringARB glBindProgramARB glDeleteProgramsARB
glGenProgramsARB glProgramEnvParameter4dARB glProgramEnvParameter4dvARB glProgramEnvParameter4fARB
glProgramEnvParameter4fvARB glProgramLocalParameter4dARB glProgramLocalParameter4dvARB glProgramLocalParameter4fARB
glProgramLocalParameter4fvARB glGetProgramEnvParameterdvARB glGetProgramEnvParameterfvARB
glGetProgramLocalParameterdvARB glGetProgramLocalParameterfvARB glGetProgramivARB glGetProgramStringARB
glGetVertexAttribdvARB glGetVertexAttribfvARB glGetVertexAttribivARB glGetVertexAttribPointervARB glIsProgramARB
glPointParameterfARB glPointParameterfvARB glMultiDrawArraysEXT glMultiDrawElementsEXT glSecondaryColor3bEXT
glSecondaryColor3bvEXT glSecondaryColor3dEXT glSecondaryColor3dvEXT glSecondaryColor3fEXT glSecondaryColor3fvEXT
glSecondaryColor3iEXT glSecondaryColor3ivEXT glSecondaryColor3sEXT glSecondaryColor3svEXT glSecondaryColor3ubEXT
glSecondaryColor3ubvEXT glSecondaryColor3uiEXT glSecondaryColor3uivEXT glSecondaryColor3usEXT glSecondaryColor3usvEXT
glSecondaryColorPointerEXT glFogCoordfEXT glFogCoordfvEXT glFogCoorddEXT glFogCoorddvEXT glFogCoordPointerEXT
glWindowPos2dARB glWindowPos2fARB glWindowPos2iARB glWindowPos2sARB glWindowPos2dvARB glWindowPos2fvARB
glWindowPos2ivARB glWindowPos2svARB glWindowPos3dARB glWindowPos3fARB glWindowPos3iARB glWindowPos3sARB
glWindowPos3dvARB glWindowPos3fvARB glWindowPos3ivARB glWindowPos3svARB glSampleCoverageARB glBindTextureEXT
glPolygonOffsetEXT glAreTexturesResidentEXT glDeleteTexturesEXT glGenTexturesEXT glIsTextureEXT glPrioritizeTexturesEXT
glTexImage3D glTexSubImage3D glCopyTexSubImage3D glLoadTransposeMatrixf glLoadTransposeMatrixd glMultTransposeMatrixf
glMultTransposeMatrixd glSampleCoverage
glNewBufferRegion glDeleteBufferRegion glReadBufferRegion glDrawBufferRegion glBufferRegionEnabled
)";

// Creating a context is not enough to get an address: it has to be current. The lookups in the
// loop are expectations rather than assertions, so one run reports all the names that lack an
// address.
TEST(Dispatch, GivesTheAddressOfEveryName) {
    FormatWindow window;
    const ULONG context = CreateContext(window.dc);
    EXPECT_FALSE(GetProc("glActiveTexture"));
    // The error has the form that ReportSystemError gives to code 6: 0xC0070000 with the code in
    // the low half.
    EXPECT_EQ(GetLastError(), 0xC0070006);

    ASSERT_TRUE(SetContext(window.dc, context));
    std::istringstream names(Names);
    int count = 0;
    // The count goes up only after a name was read, so it finishes as the number of names. A list
    // that lost some would pass every lookup and fail there.
    for (std::string name; names >> name; ++count) {
        EXPECT_TRUE(GetProc(name.c_str())) << name;
    }
    EXPECT_EQ(count, 310);
    // Both spellings lead to one procedure, not to two that do the same.
    EXPECT_EQ(GetProc("glActiveTexture"), GetProc("glActiveTextureARB"));
    // The match is exact: another case or a mere beginning of a name finds nothing. glBegin
    // belongs to OpenGL 1.1 and gets no address here.
    for (const char* name :
         {"glactivetexture", "glActiveTex", "glCullParameterfvEXT", "glCullParameterdvEXT", "glBegin", ""}) {
        EXPECT_FALSE(GetProc(name)) << name;
    }
}

}  // namespace
