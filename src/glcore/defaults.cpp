// The life of a context's generic state: what is allocated when it is created, the GL defaults of its first
// make-current, and its end. A null pointer in the context is something that was never made.
#include "glcore/defaults.h"

#include "arrays/arrays.h"
#include "codegen/codegen.h"
#include "dlist/dlist.h"
#include "geometry/geometry.h"
#include "pixel/pixel.h"
#include "swrast/swrast.h"
#include "texture/texture.h"
#include "vprog/vprog.h"

// ---- Creation ------------------------------------------------------------------------------------------------------

// The procedures of a context that no chip draws for.
static void InstallSoftwareProcs(GLContext* context) {
    context->procs = {
        .finishEngine = Nop,
        .validate = Nop,
        .pickBlend = PickBlendProcs,
        .pickTextures = PickTextureProcs,
        .pickDrawBuffer = PickDrawBufferProcs,
        .pickDepth = PickDepthTestProc,
    };
    context->geometry.procs.colorMaterial = Nop;
}

bool InitGenericContextObjects(GLContext* context) {
    context->window.originXF = float(context->window.originX);
    context->window.originYF = float(context->window.originY);
    context->lifecycle.copyState = CopyContextState;
    InstallSoftwareProcs(context);
    SpanState& span = context->raster.span;
    SelectState& select = context->geometry.select;
    return Allocate(context, select.names, size_t(context->limits.nameStackDepth)) &&
           Allocate(context, span.fragmentColors, MaxSpan) && Allocate(context, span.maskWords, MaxSpan / 32) &&
           InitTextureState(context) && InitProgramState(context) && InitListState(context);
}

// ---- Defaults of the state groups ----------------------------------------------------------------------------------

static void SetColor(float color[4], float red, float green, float blue, float alpha) {
    color[0] = red;
    color[1] = green;
    color[2] = blue;
    color[3] = alpha;
}

static void InitCurrent(GLContext* context) {
    CurrentAttribs& current = context->state.current;
    SetColor(current.color, 1, 1, 1, 1);
    SetColor(current.scaledColor, 1, 1, 1, 1);
    current.index = 1;
    current.packedColor = 0xFFFFFFFF;
    current.normal[2] = 1;
    for (float* coord : current.texCoord) {
        coord[3] = 1;
    }
    context->geometry.edgeFlagBit = VertexEdge;

    Vertex& raster = context->state.rasterVertex;
    raster.window[0] = context->window.originXF;
    raster.window[1] = BiasWindowY(context, 0);
    raster.clip[3] = 1;
    raster.texCoord[0][3] = 1;
    raster.colors = &raster.frontColor;
    SetColor(raster.frontColor, 1, 1, 1, 1);
    context->state.rasterValid = true;
}

static void InitPrimitives(AttribState& state) {
    state.point = {.size = 1,
                   .quantizedSize = 1,
                   .integerSize = 1,
                   .sizeMin = FirstPointSizeMin,
                   .sizeMax = FirstPointSizeMax,
                   .fadeThreshold = 1,
                   .attenuation = {1, 0, 0}};
    state.line = {.width = 1, .quantizedWidth = 1, .integerWidth = 1, .stipplePattern = 0xFFFF, .stippleRepeat = 1};
    state.polygon = {.frontMode = GL_FILL, .backMode = GL_FILL, .cullFace = GL_BACK, .frontFace = GL_CCW};
    memset(&state.polygonStipple, 0xFF, sizeof state.polygonStipple);
    state.hint = {GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE};
}

static void InitLighting(LightingState& lighting) {
    lighting.colorMaterialFace = GL_FRONT_AND_BACK;
    lighting.colorMaterialMode = GL_AMBIENT_AND_DIFFUSE;
    lighting.shadeModel = GL_SMOOTH;
    lighting.model = {.ambient = {0.2f, 0.2f, 0.2f, 1}, .colorControl = GL_SINGLE_COLOR};
    lighting.front = lighting.back = {.ambient = {0.2f, 0.2f, 0.2f, 1},
                                      .diffuse = {0.8f, 0.8f, 0.8f, 1},
                                      .specular = {0, 0, 0, 1},
                                      .emission = {0, 0, 0, 1},
                                      .specularIndex = 1,
                                      .diffuseIndex = 1};
    for (LightParams& light : lighting.lights) {
        light = {.ambient = {0, 0, 0, 1},
                 .diffuse = {0, 0, 0, 1},
                 .specular = {0, 0, 0, 1},
                 .position = {0, 0, 1, 0},
                 .eyePosition = {0, 0, 1, 0},
                 .spotDirection = {0, 0, -1, 1},
                 .spotCutoff = 180,
                 .constantAttenuation = 1};
    }
    SetColor(lighting.lights[0].diffuse, 1, 1, 1, 1);
    SetColor(lighting.lights[0].specular, 1, 1, 1, 1);
}

static void InitFragments(GLContext* context) {
    AttribState& state = context->state;
    const Visual& visual = context->visual;
    state.fog = {.mode = GL_EXP, .coordinateSource = GL_FRAGMENT_DEPTH, .density = 1, .end = 1, .linearScale = 1};
    state.depth = {.func = GL_LESS, .writeMask = GL_TRUE, .clear = 1};
    const auto stencilMask = uint16_t((1u << visual.stencilBits) - 1);
    state.stencil = {.func = GL_ALWAYS,
                     .valueMask = stencilMask,
                     .writeMask = stencilMask,
                     .fail = GL_KEEP,
                     .depthFail = GL_KEEP,
                     .depthPass = GL_KEEP};
    const GLenum drawBuffer = visual.doubleBuffer ? GL_BACK : GL_FRONT;
    state.colorBuffer = {.alphaFunc = GL_ALWAYS,
                         .blendSource = GL_ONE,
                         .blendDestination = GL_ZERO,
                         .blendEquation = GL_FUNC_ADD,
                         .logicOp = GL_COPY,
                         .indexMask = uint32_t(context->buffers.front.redMax),
                         .colorMask = {GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE},
                         .drawBuffer = drawBuffer,
                         .requestedDrawBuffer = drawBuffer};
    state.pixel.readBuffer = state.pixel.requestedReadBuffer = drawBuffer;
    state.enable.bits = EnableDither;
}

// ---- Derived constants ---------------------------------------------------------------------------------------------

// The spacing of floats at the window origin.
static float FloatStepAt(float origin) {
    float step = 1;
    for (float next = step / 2; origin + next != origin; next /= 2) {
        step = next;
    }
    return step;
}

static void InitScales(GLContext* context) {
    ColorScales& scales = context->colorScales;
    for (int i = 0; i < 4; ++i) {
        scales.inverse[i] = 1 / scales.scale[i];
    }
    FollowColorFormat(context);
    context->window.epsilon = FloatStepAt(context->window.originXF);
}

// The clipper makes its vertices here.
static bool InitClipPool(GLContext* context) {
    constexpr int count = 2 * (MaxClipPlanes + 6);
    Vertex*& pool = context->geometry.clipPool;
    if (!pool && !Allocate(context, pool, count)) {
        return false;
    }
    for (int i = 0; i < count; ++i) {
        pool[i].colors = &pool[i].frontColor;
    }
    return true;
}

bool InitGenericContext(GLContext* context) {
    if (!context->strings.extensions && !InitStrings(context)) {
        return false;
    }
    InitScales(context);
    context->renderMode = GL_RENDER;
    context->validation = {NeedsValidation, DIRTY_ALL};
    context->geometry.select.nameTop = context->geometry.select.names;
    context->geometry.feedback.type = GL_2D;
    context->cullVertex = {.eyePosition = {0, 0, 1, 0}, .objectPosition = {0, 0, 1, 0}};

    InitCurrent(context);
    InitPrimitives(context->state);
    InitLighting(context->state.lighting);
    InitFragments(context);
    PolygonStippleChanged(context);
    if (!AllocMatrixStacks(context)) {
        return false;
    }
    SetDepthRange(context, 0, 1);
    InitGeneratedCode(context);
    InitBatchPath(context);
    InitTextureUnits(context);
    InitLightingState(context);
    InitVertexArrayState(context);
    return InitClipPool(context) && InitEvaluatorState(context) && InitPixelState(context);
}

void ScaleStoredColors(GLContext* context) {
    AttribState& state = context->state;
    auto scale = [context](float color[4]) { ScaleColor(context, color, color); };
    if (context->visual.rgba) {
        scale(state.rasterVertex.frontColor);
        scale(state.current.scaledColor);
    }
    scale(state.lighting.model.ambient);
    for (LightParams& light : state.lighting.lights) {
        scale(light.ambient);
        scale(light.diffuse);
        scale(light.specular);
    }
    scale(state.lighting.front.emission);
    scale(state.lighting.back.emission);
}

// ---- End -----------------------------------------------------------------------------------------------------------

void FreeContextData(GLContext* context) {
    FreeAttribStacks(context);
    Release(context, context->geometry.select.names);
    SpanState& span = context->raster.span;
    Release(context, span.fragmentColors);
    Release(context, span.maskWords);
    Release(context, context->strings.extensions);
    Release(context, context->geometry.clipPool);
    FreeMatrixStacks(context);
    FreeGeneratedCode(context);
    FreeLightingState(context);
    FreeEvaluatorState(context);
    FreePixelState(context);
    FreeVertexArrayState(context);
    FreeTextureState(context);
    FreeListState(context);
    FreeProgramState(context);
}
