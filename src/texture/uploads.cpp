// Changed parts of textures that lie in texture memory.
#include <algorithm>

#include "device/device.h"
#include "texture/levels.h"
#include "texture/texture_surfaces.h"

// The newer chips take stored rows of 16 bytes and their multiples from the command stream: others grow to the right,
// or to the left at the level's edge. False when the level is too narrow.
static bool WidenForStream(const TextureLevel& level, TexelBox* box) {
    if (ChipFamily < 2048 || box->width < 8 || box->width * level.format->bytesPerTexel % 16 == 0) {
        return true;
    }
    box->width = (box->width & ~7) + 8;
    box->x = std::min(box->x, level.width - box->width);
    return box->x >= 0;
}

// Has the engine copy a box in its turn among the drawing commands.
static bool CopyByEngine(GLContext* context, const TextureObject* object, const TextureLevel& level, TexelBox box) {
    if (object->dimension == 3 || BlocksOf(level) || level.placement.inAgp || !WidenForStream(level, &box)) {
        return false;
    }
    const HwTextureFormat& format = GetHwTextureFormatRecord(level.format->id);
    const int bytes = int(format.pixelFormat.dwRGBBitCount / 8);
    uint8_t* texels = CopyTexels(
        context, {level.placement.texels, level.placement.pitch, box.x, box.y, box.width, box.height, bytes});
    if (texels) {
        format.store(object, level, box, {texels, size_t(box.width * bytes), 0});
    }
    return texels;
}

bool UploadSubImage(GLContext* context, TextureObject* object, int face, int number, const TexelBox& changed) {
    const uint32_t placements = object->placements;
    const bool othersFollow = number == object->params.baseLevel && object->params.generateMipmap;
    const bool isPlaced = number >= object->firstPlaced && number < object->endPlaced;
    if (!object->surfaces || othersFollow || !isPlaced || !PlaceTexture(context, object) ||
        object->placements != placements) {
        return false;
    }
    const TextureLevel& level = object->faces[face][number];
    if (changed.width > 0 && changed.height > 0 && !CopyByEngine(context, object, level, changed)) {
        context->procs.finishEngine(context);
        const SectionLock guard(&TextureMemorySection);
        if (object->surfaces) {  // another thread's window may have their place by now
            StoreTexels(object, level, object->dimension == 3 ? WholeLevel(level) : changed);
        }
    }
    return true;
}
