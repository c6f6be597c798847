// The levels of texture objects and the manager of texture memory, for the folder's own files.
#pragma once

#include "texture/surface_formats.h"

inline bool IsCubeFace(GLenum target) {
    return target - GL_TEXTURE_CUBE_MAP_POSITIVE_X < GLenum(TextureFaceCount);
}

inline int FaceCount(const TextureObject* object) {
    return object->dimension == 6 ? TextureFaceCount : 1;
}

// ---- Levels --------------------------------------------------------------------------------------------------------

// Describes a level anew and gives it room for its texels. Where it has this form already, texture memory keeps the old
// ones. False: there is none to fill, because the target is a proxy or because of an error, which is recorded.
bool AllocTexLevel(GLContext* context, TextureObject* object, TextureLevel* level, int number, GLenum internalFormat,
                   int width, int height, int depth, int border);
// Whether pixels of a format are of the level's kind: depths, indexes, or colours, which indexes may become.
inline bool FitsLevel(const TextureLevel& level, GLenum format) {
    return (level.baseFormat == GL_DEPTH_COMPONENT) == (format == GL_DEPTH_COMPONENT) &&
           (level.baseFormat != GL_COLOR_INDEX || format == GL_COLOR_INDEX);
}
// A level's texels as one end of a transfer.
void DescribeTexLevel(PixelImageDesc* image, const TextureObject* object, const TextureLevel& level);
// The largest level of an object that matters: the base level, or one above from which it follows. Of cube maps and
// 3D textures the chip takes the base level alone.
int FirstLevel(const TextureObject* object);
// Whether a level has the size and layout that the first one asks of it.
bool FitsFirstLevel(const TextureObject* object, int face, int number);
// Follows up a change of a level's texels. Where GL_GENERATE_MIPMAP is on, the smaller levels follow the first.
void LevelChanged(GLContext* context, TextureObject* object, int face, int number);
// Makes those levels that the application hasn't given, when GL_GENERATE_MIPMAP goes on.
void GenerateMissingLevels(GLContext* context, TextureObject* object);

// ---- Levels of blocks ----------------------------------------------------------------------------------------------

// Encodes an image of the application's, of the level's size.
void CompressLevel(GLContext* context, const TextureLevel& level, GLenum format, GLenum type, const void* pixels);
// For some applications the driver compresses textures unasked, until they change.
inline bool CompressesUnasked(const GLContext* context) {
    return context->appPatchFlags & (PatchCompressRgba4 | PatchCompressRgba8);
}
// What a format that is stored in blocks becomes where it can't be; any other stays as it is.
GLenum PlainFormat(const GLContext* context, GLenum calledFormat);
// The texels of a level for a change in place. Of blocks these are a copy of their corner, at least so large, and
// without data when memory ran out, which is recorded; closing it encodes them.
TextureLevel OpenTexels(GLContext* context, const TextureLevel& level, int width, int height);
void CloseTexels(GLContext* context, const TextureLevel& level, const TextureLevel& texels);
// Makes all levels of an object plain ones, as far as memory reaches.
void StoreDecompressedTexture(GLContext* context, TextureObject* object);
// Writes a level to the application's memory under the pack state.
void ReadCompressedLevel(GLContext* context, const TextureLevel& level, GLenum format, GLenum type, void* pixels);

// ---- The manager of texture memory ---------------------------------------------------------------------------------

// The texels change, or go: what lies in texture memory is old.
void InvalidateTexture(TextureObject* object);
// As MakeTextureResident, but makes sure at once that the texture isn't lost.
bool PlaceTexture(GLContext* context, TextureObject* object);
// A part of a level changed. True: texture memory follows it, and nothing else has to.
bool UploadSubImage(GLContext* context, TextureObject* object, int face, int number, const TexelBox& changed);

// ---- Colour tables -------------------------------------------------------------------------------------------------

void InitColorTables(GLContext* context);
void FreeColorTables(GLContext* context);

// ---- Checks --------------------------------------------------------------------------------------------------------

// The error of a format and a type of pixels in memory, or GL_NO_ERROR.
GLenum CheckPixelFormat(GLenum format, GLenum type);
