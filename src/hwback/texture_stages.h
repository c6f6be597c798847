// How fragments are coloured by texels, on the way from GL's environments to the words of either chip family.
#pragma once

#include "context/context.h"

// The colours or the alpha of a stage, as GL_COMBINE describes them; every other environment is one of these.
struct StagePart {
    GLenum function;
    int32_t source[3], operand[3];  // as in TextureEnvState
    int32_t scale = 1;
};
enum StageSource : int32_t {
    SourceTexture,
    SourceConstant,
    SourcePrimary,
    SourcePrevious,
    SourceFirstUnit,  // and so on
};
constexpr StagePart PassOn = {GL_REPLACE, {SourcePrevious}};

struct TextureStage {
    StagePart color = PassOn, alpha = PassOn;
    int unit = 0;  // whose texture and constant it means
};

// The words of a stage in the order of StageRegister; family 1024 has two.
struct StageWords {
    uint32_t words[4];
};
constexpr int MaxStages = 8;
// Encode the stages of the units with textures; they answer how many the chip needs for them.
int EncodeStages1024(const GLContext* context, const TextureStage* stages, int count, StageWords* out);
int EncodeStages2048(const GLContext* context, const TextureStage* stages, int count, StageWords* out);
