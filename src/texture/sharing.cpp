// Textures that several contexts use.
#include "glcore/glcore.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

TextureReading::TextureReading(GLContext* context) : SharedTexturesLock(context) {
    if (!IsMarkedOutside(context, DIRTY_TEXTURE)) {
        return;
    }
    PickTextureProcs(context);
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        if (!IsTextureComplete(context->textures.current[unit])) {
            context->raster.procs.unitSample[unit] = FindTextureSampler(nullptr);
        }
    }
}

TextureChange::~TextureChange() {
    if (!context->textures.shared) {
        return;
    }
    ForEachContext([this](const WglContextRecord* record) {
        if (record->context != context && record->context->textures.names == context->textures.names) {
            MarkDirtyOutside(record->context, DIRTY_TEXTURE);
        }
    });
}

void ShareTextures(GLContext* context, GLContext* source) {
    if (context == source) {
        return;
    }
    NameTable* shared = ShareNameTable(source->textures.names);
    ReleaseNameTable(context, context->textures.names);
    context->textures.names = shared;
    context->textures.shared = source->textures.shared = true;
}
