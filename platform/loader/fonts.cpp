// Fonts, and the lists of bitmaps that programs write their text with.
#define STB_TRUETYPE_IMPLEMENTATION
#define STBTT_STATIC
#include <stb/stb_truetype.h>

#include <GL/gl.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "os/user.h"

using namespace Os;

namespace {

// Stands in when no font is chosen in the device context and when a font was asked for with height
// 0.
constexpr int UsualHeight = 16;

// The file of the installed family that looks most like the face asked for.
std::string FontFile(std::string_view face, bool bold, bool italic) {
    // Names are compared with case, and any face not listed here becomes Sans. "Times New Roman"
    // in bold italic gives DejaVuSerif-BoldItalic.ttf, "Courier New" in italic gives
    // DejaVuSansMono-Oblique.ttf, and an empty face gives DejaVuSans.ttf.
    const bool serif = face.starts_with("Times") || face.starts_with("Georgia");
    const bool mono = face.starts_with("Courier") || face == "Fixedsys" || face == "Terminal";
    const std::string family = serif ? "Serif" : mono ? "SansMono" : "Sans";
    const std::string style = (bold ? "Bold" : "") + std::string(!italic ? "" : serif ? "Italic" : "Oblique");
    return "DejaVu" + family + (style.empty() ? "" : "-" + style) + ".ttf";
}

// `info` keeps a pointer into `bytes`, so the bytes must stay unchanged as long as letters are
// made from it.
class Font {
public:
    Font(const std::string& name, int height) {
        std::ifstream file("/usr/share/fonts/truetype/dejavu/" + name, std::ios::binary);
        bytes.assign(std::istreambuf_iterator<char>(file), {});
        // A missing file leaves `bytes` empty, and the parser must not run then, as it reads the
        // header without knowing the length.
        loaded = !bytes.empty() && stbtt_InitFont(&info, bytes.data(), 0);
        if (loaded) {  // a negative height leaves out the space between the lines
            scale = height < 0 ? stbtt_ScaleForMappingEmToPixels(&info, float(-height))
                               : stbtt_ScaleForPixelHeight(&info, float(height ? height : UsualHeight));
        }
    }
    bool IsLoaded() const { return loaded; }

    // Turns the grey picture of a letter into one of single bits and stores it in a display list.
    // Needs a loaded font, a current context and tightly packed unpack settings.
    void CompileLetter(GLuint list, int letter) const {
        int advance, bearing, left, top, right, bottom;
        stbtt_GetCodepointHMetrics(&info, letter, &advance, &bearing);
        stbtt_GetCodepointBitmapBox(&info, letter, scale, scale, &left, &top, &right, &bottom);
        const int width = right - left, height = bottom - top, rowBytes = (width + 7) / 8;
        std::vector<uint8_t> cover(size_t(width * height)), bits(size_t(rowBytes * height));
        stbtt_MakeCodepointBitmap(&info, cover.data(), width, height, width, scale, scale, letter);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                if (cover[size_t(y * width + x)] > 110) {
                    // The rows are turned over, since glBitmap starts at the bottom. The leftmost
                    // pixel is the highest bit: x = 10 sets 0x20 in byte 1.
                    bits[size_t((height - 1 - y) * rowBytes + x / 8)] |= uint8_t(0x80 >> x % 8);
                }
            }
        }
        glNewList(list, GL_COMPILE);
        // `bottom` counts downwards from the baseline, so 3 puts the lower edge 3 pixels below the
        // raster position. The advance is rounded to whole pixels, and even a blank letter moves
        // on by it.
        glBitmap(width, height, float(-left), float(bottom), float(int(float(advance) * scale + 0.5f)), 0, bits.data());
        glEndList();
    }

private:
    std::vector<uint8_t> bytes;
    stbtt_fontinfo info = {};
    float scale = 1;
    bool loaded;
};

}  // namespace

HFONT WINAPI CreateFontA(int height, int, int, int, int weight, DWORD italic, DWORD, DWORD, DWORD, DWORD, DWORD, DWORD,
                         DWORD, LPCSTR face) {
    if (FailsWith("CreateFontA", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    UserGuard guard(UserLock);
    GdiObject font = {};
    font.type = OBJ_FONT;
    font.fontHeight = height;
    // A weight of 400 stays regular, 600 and 700 become bold.
    font.fontFile = FontFile(face ? face : "", weight > 550, italic);
    return static_cast<HFONT>(AddGdiObject(std::move(font)));
}

BOOL WINAPI wglUseFontBitmapsA(HDC dc, DWORD first, DWORD count, DWORD listBase) {
    std::string file = FontFile("", false, false);
    int height = UsualHeight;
    {
        // File name and height are copied out here, so the lock is free again before the file is
        // read.
        UserGuard guard(UserLock);
        const DeviceContext* context = FindDeviceContext(dc);
        if (!context || !wglGetCurrentContext()) {
            SetLastError(ERROR_INVALID_HANDLE);
            return FALSE;
        }
        if (const GdiObject* chosen = FindGdiObject(context->font)) {
            file = chosen->fontFile;
            height = chosen->fontHeight;
        }
    }
    const Font font(file, height);
    if (!font.IsLoaded()) {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return FALSE;
    }
    // The bits are unpacked while a list is compiled, so the program's own settings would garble
    // them. They come back at the end.
    glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
    for (GLenum name : {GL_UNPACK_ROW_LENGTH, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_PIXELS, GL_UNPACK_LSB_FIRST}) {
        glPixelStorei(name, 0);
    }
    // With the default alignment of 4, rows of 2 bytes would be read 4 bytes apart.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (DWORD i = 0; i < count; ++i) {
        font.CompileLetter(listBase + i, int(first + i));
    }
    glPopClientAttrib();
    return TRUE;
}
