// The setters of raster, fragment and framebuffer state. They check, store and mark; validation does the rest. A
// comparison lets a NaN through.
#include <algorithm>
#include <utility>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/entries.h"
#include "pixel/pixel.h"

static bool IsCompareFunc(GLenum func) {
    return func >= GL_NEVER && func <= GL_ALWAYS;
}

// Records an invalid enumerant unless it is valid; answers whether it is.
static bool CheckEnum(bool valid) {
    if (!valid) {
        SetGLError(GL_INVALID_ENUM);
    }
    return valid;
}

// ---- Alpha test and blending ---------------------------------------------------------------------------------------

void APIENTRY ExecAlphaFunc(GLenum func, GLclampf ref) {
    GLContext* context = GetContextOutsideBegin();
    if (!context || !CheckEnum(IsCompareFunc(func))) {
        return;
    }
    ColorBufferState& state = context->state.colorBuffer;
    ref = std::clamp(ref, 0.0f, 1.0f);
    if (state.alphaFunc != func || state.alphaRef != ref) {
        state.alphaFunc = func;
        state.alphaRef = ref;
        MarkDirty(context, DIRTY_BLEND);
    }
}

static bool IsBlendFactor(GLenum factor, GLenum lastColorFactor) {
    return factor == GL_ZERO || factor == GL_ONE || (factor >= GL_SRC_COLOR && factor <= lastColorFactor) ||
           (factor >= GL_CONSTANT_COLOR && factor <= GL_ONE_MINUS_CONSTANT_ALPHA);
}

void APIENTRY ExecBlendFunc(GLenum source, GLenum destination) {
    GLContext* context = GetContextOutsideBegin();
    if (!context || !CheckEnum(IsBlendFactor(source, GL_SRC_ALPHA_SATURATE)) ||
        !CheckEnum(IsBlendFactor(destination, GL_ONE_MINUS_DST_COLOR))) {
        return;
    }
    ColorBufferState& state = context->state.colorBuffer;
    if (state.blendSource != source || state.blendDestination != destination) {
        state.blendSource = source;
        state.blendDestination = destination;
        MarkDirty(context, DIRTY_BLEND);
    }
}

void APIENTRY ExecBlendColorEXT(GLclampf red, GLclampf green, GLclampf blue, GLclampf alpha) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ColorBufferState& state = context->state.colorBuffer;
    const float color[4] = {red, green, blue, alpha};
    float unit[4];
    ClampColorUnit(unit, color);
    ScaleColor(context, state.blendColor, unit);
    state.packedBlendColor = 0;
    for (float channel : unit) {
        state.packedBlendColor = state.packedBlendColor << 8 | Truncate<uint8_t>(channel * 255.0f);
    }
    MarkDirty(context, DIRTY_BLEND);
}

void APIENTRY ExecBlendEquationEXT(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (context && CheckEnum((mode >= GL_FUNC_ADD && mode <= GL_MAX) || mode == GL_FUNC_SUBTRACT ||
                             mode == GL_FUNC_REVERSE_SUBTRACT)) {
        context->state.colorBuffer.blendEquation = mode;
        MarkDirty(context, DIRTY_GENERIC | DIRTY_BLEND);  // the processor may have to draw
    }
}

void APIENTRY ExecLogicOp(GLenum opcode) {
    GLContext* context = GetContextOutsideBegin();
    if (context && CheckEnum(opcode >= GL_CLEAR && opcode <= GL_SET)) {
        context->state.colorBuffer.logicOp = opcode;
        MarkDirty(context, DIRTY_GENERIC);
    }
}

// ---- Clear values --------------------------------------------------------------------------------------------------

void APIENTRY ExecClearAccum(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha) {
    if (GLContext* context = GetContextOutsideBegin()) {
        const float color[4] = {red, green, blue, alpha};
        for (int i = 0; i < 4; ++i) {
            context->state.accumClear[i] = std::clamp(color[i], -1.0f, 1.0f);
        }
        MarkDirty(context, DIRTY_GENERIC);
    }
}

// The clear procedures read these two when they run.
void APIENTRY ExecClearColor(GLclampf red, GLclampf green, GLclampf blue, GLclampf alpha) {
    if (GLContext* context = GetContextOutsideBegin()) {
        const float color[4] = {red, green, blue, alpha};
        ClampColorUnit(context->state.colorBuffer.clearColor, color);
    }
}

void APIENTRY ExecClearIndex(GLfloat c) {
    if (GLContext* context = GetContextOutsideBegin()) {
        // Four fraction bits, wrapped to the range of the buffer's indices.
        const uint32_t mask = uint32_t(context->buffers.front.redMax) << 4 | 0xF;
        context->state.colorBuffer.clearIndex = float(uint32_t(Truncate<int32_t>(c * 16.0)) & mask) * 0.0625f;
    }
}

void APIENTRY ExecClearDepth(GLclampd depth) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.depth.clear = std::min(std::max(0.0, depth), 1.0);  // what is no number becomes 0
        MarkDirty(context, DIRTY_GENERIC);
    }
}

static uint32_t StencilMax(const GLContext* context) {
    return (1u << context->visual.stencilBits) - 1;
}

void APIENTRY ExecClearStencil(GLint s) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.stencil.clear = uint16_t(s & StencilMax(context));
        if (context->state.stencil.clear) {
            EnableStencilInDepthBuffer(context);
        }
        MarkDirty(context, DIRTY_GENERIC);
    }
}

// ---- Write masks ---------------------------------------------------------------------------------------------------

void APIENTRY ExecColorMask(GLboolean red, GLboolean green, GLboolean blue, GLboolean alpha) {
    if (GLContext* context = GetContextOutsideBegin()) {
        uint8_t* mask = context->state.colorBuffer.colorMask;
        mask[0] = red;
        mask[1] = green;
        mask[2] = blue;
        mask[3] = alpha;
        MarkDirty(context, DIRTY_GENERIC);
    }
}

void APIENTRY ExecIndexMask(GLuint mask) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.colorBuffer.indexMask = mask & uint32_t(context->buffers.front.redMax);
        MarkDirty(context, DIRTY_GENERIC);
    }
}

void APIENTRY ExecDepthMask(GLboolean flag) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.depth.writeMask = flag;
        MarkDirty(context, DIRTY_DEPTH);
    }
}

// ---- Depth and stencil test ----------------------------------------------------------------------------------------

void APIENTRY ExecDepthFunc(GLenum func) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (Config.zTestFunction) {  // one function for every call, whatever the application asks
        func = Config.zTestFunction + GL_NEVER - 1;
    }
    if (CheckEnum(IsCompareFunc(func))) {
        context->state.depth.func = func;
        MarkDirty(context, DIRTY_DEPTH);
    }
}

void APIENTRY ExecStencilFunc(GLenum func, GLint ref, GLuint mask) {
    GLContext* context = GetContextOutsideBegin();
    if (context && CheckEnum(IsCompareFunc(func))) {
        StencilState& state = context->state.stencil;
        const uint32_t max = StencilMax(context);
        state.func = func;
        state.reference = uint16_t(std::clamp<int64_t>(ref, 0, max));
        state.valueMask = uint16_t(mask & max);
        MarkDirty(context, DIRTY_GENERIC | DIRTY_DEPTH);
    }
}

void APIENTRY ExecStencilMask(GLuint mask) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.stencil.writeMask = uint16_t(mask & StencilMax(context));
        MarkDirty(context, DIRTY_GENERIC | DIRTY_DEPTH);
    }
}

void APIENTRY ExecStencilOp(GLenum fail, GLenum depthFail, GLenum depthPass) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    for (GLenum op : {fail, depthFail, depthPass}) {
        if (!CheckEnum(op == GL_ZERO || op == GL_INVERT || (op >= GL_KEEP && op <= GL_DECR) || op == GL_INCR_WRAP_EXT ||
                       op == GL_DECR_WRAP_EXT)) {
            return;
        }
    }
    StencilState& state = context->state.stencil;
    state.fail = fail;
    state.depthFail = depthFail;
    state.depthPass = depthPass;
    MarkDirty(context, DIRTY_GENERIC | DIRTY_DEPTH);
}

// ---- Draw buffer ---------------------------------------------------------------------------------------------------

void APIENTRY ExecDrawBuffer(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const bool doubleBuffer = context->visual.doubleBuffer;
    GLenum effective;
    switch (mode) {
        case GL_NONE: effective = GL_NONE; break;
        case GL_FRONT_LEFT:
        case GL_FRONT: effective = GL_FRONT; break;
        case GL_BACK_LEFT:
        case GL_BACK:
            if (!doubleBuffer) {
                return SetGLError(GL_INVALID_OPERATION);
            }
            effective = GL_BACK;
            break;
        case GL_LEFT:
        case GL_FRONT_AND_BACK: effective = doubleBuffer ? GL_FRONT_AND_BACK : GL_FRONT; break;
        default: {
            // No visual has a right eye of its own or an auxiliary buffer.
            const bool known = mode == GL_FRONT_RIGHT || mode == GL_BACK_RIGHT || mode == GL_RIGHT ||
                               (mode >= GL_AUX0 && mode <= 0x4FF);
            return SetGLError(known ? GL_INVALID_OPERATION : GL_INVALID_ENUM);
        }
    }
    context->state.colorBuffer.drawBuffer = effective;
    context->state.colorBuffer.requestedDrawBuffer = mode;
    MarkDirty(context, DIRTY_GENERIC);
}

// ---- Points and lines ----------------------------------------------------------------------------------------------

static float Quantize(float value, const float range[2], float granularity) {
    if (!(value > range[0])) {
        return range[0];
    }
    if (value >= range[1]) {
        return range[1];
    }
    return range[0] + int((value - range[0]) / granularity + 0.5f) * granularity;
}

// In whole pixels; no window is larger than the largest.
static int32_t IntegerSize(float value) {
    return std::clamp(Truncate<int32_t>(value + 0.5f), 1, 4096);
}

// The size of points that neither their distance nor a program sizes. The first bounds don't count: smooth points may
// be fainter than a pixel, and others larger.
static void BoundPointSize(GLContext* context) {
    PointState& point = context->state.point;
    float size = point.size;
    if (point.sizeMin != FirstPointSizeMin) {
        size = std::max(size, point.sizeMin);
    }
    if (point.sizeMax != FirstPointSizeMax) {
        size = std::min(size, point.sizeMax);
    }
    point.integerSize = IntegerSize(size);
    point.quantizedSize = Quantize(size, context->limits.pointSizeRange, context->limits.pointSizeGranularity);
}

void APIENTRY ExecPointSize(GLfloat size) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (size <= 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    context->state.point.size = size;
    BoundPointSize(context);
    MarkDirty(context, DIRTY_POINT | DIRTY_PROGRAM);
}

// Stored as given, also the size below which points would fade; a name that isn't one is ignored.
void APIENTRY ExecPointParameterfvARB(GLenum pname, const GLfloat* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    PointState& point = context->state.point;
    switch (pname) {
        case GL_POINT_SIZE_MIN: point.sizeMin = params[0]; break;
        case GL_POINT_SIZE_MAX: point.sizeMax = params[0]; break;
        case GL_POINT_FADE_THRESHOLD_SIZE: point.fadeThreshold = params[0]; break;
        case GL_POINT_DISTANCE_ATTENUATION: memcpy(point.attenuation, params, sizeof point.attenuation); break;
        default: return;
    }
    BoundPointSize(context);
    MarkDirty(context, DIRTY_VERTICES | DIRTY_POINT | DIRTY_PROGRAM);
}

void APIENTRY ExecPointParameterfARB(GLenum pname, GLfloat param) {
    if (pname == GL_POINT_DISTANCE_ATTENUATION) {
        GetContextOutsideBegin();  // for its error alone
        return;
    }
    ExecPointParameterfvARB(pname, &param);
}

void APIENTRY ExecLineWidth(GLfloat width) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (width <= 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (Config.disableLineWidth) {
        return;
    }
    LineState& line = context->state.line;
    line.width = width;
    line.integerWidth = IntegerSize(width);
    line.quantizedWidth = Quantize(width, context->limits.lineWidthRange, context->limits.lineWidthGranularity);
    MarkDirty(context, DIRTY_LINE | DIRTY_POLYGON);
}

void APIENTRY ExecLineStipple(GLint factor, GLushort pattern) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.line.stippleRepeat = uint16_t(std::clamp(factor, 1, 256));
        context->state.line.stipplePattern = pattern;
        ForgetEmulationImage(context, Emulation::LineStipple);
        MarkDirty(context, DIRTY_LINE);
    }
}

// ---- Polygons ------------------------------------------------------------------------------------------------------

static bool IsFace(GLenum face) {
    return face == GL_FRONT || face == GL_BACK || face == GL_FRONT_AND_BACK;
}

void APIENTRY ExecCullFace(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context || !CheckEnum(IsFace(mode))) {
        return;
    }
    GLenum& cullFace = context->state.polygon.cullFace;
    if (cullFace != mode) {
        // Culling both faces puts another triangle procedure in place.
        const bool both = cullFace == GL_FRONT_AND_BACK || mode == GL_FRONT_AND_BACK;
        cullFace = mode;
        MarkDirty(context, both ? DIRTY_CULL | DIRTY_POLYGON : DIRTY_CULL);
    }
}

void APIENTRY ExecFrontFace(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (context && CheckEnum(mode == GL_CW || mode == GL_CCW)) {
        context->state.polygon.frontFace = mode;
        MarkDirty(context, DIRTY_CULL | DIRTY_POLYGON);
    }
}

void APIENTRY ExecShadeModel(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (context && CheckEnum(mode == GL_FLAT || mode == GL_SMOOTH)) {
        context->state.lighting.shadeModel = mode;
        MarkDirty(context, DIRTY_VERTICES);
    }
}

void APIENTRY ExecPolygonMode(GLenum face, GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context || !CheckEnum(mode >= GL_POINT && mode <= GL_FILL) || !CheckEnum(IsFace(face))) {
        return;
    }
    PolygonState& polygon = context->state.polygon;
    if (face != GL_BACK) {
        polygon.frontMode = mode;
    }
    if (face != GL_FRONT) {
        polygon.backMode = mode;
    }
    MarkDirty(context, DIRTY_POLYGON | (mode == GL_POINT  ? uint32_t(DIRTY_POINT)
                                        : mode == GL_LINE ? uint32_t(DIRTY_LINE)
                                                          : 0));
}

void APIENTRY ExecPolygonOffset(GLfloat factor, GLfloat units) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    PolygonState& polygon = context->state.polygon;
    if (polygon.offsetFactor != factor || polygon.offsetUnits != units) {
        polygon.offsetFactor = factor;
        polygon.offsetUnits = units;
        MarkDirty(context, DIRTY_POLYGON_OFFSET);
    }
}

void PolygonStippleChanged(GLContext* context) {
    const PolygonStipple& pattern = context->state.polygonStipple;
    for (int row = 0; row < 32; ++row) {
        const uint8_t* bytes = pattern.rows[row];
        context->raster.span.stippleRows[row] = uint32_t(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    }
    ForgetEmulationImage(context, Emulation::PolygonStipple);
    MarkDirty(context, DIRTY_POLYGON);
}

void APIENTRY ExecPolygonStipple(const GLubyte* mask) {
    if (GLContext* context = GetContextOutsideBegin()) {
        UnpackStipple(context, mask, &context->state.polygonStipple);
        PolygonStippleChanged(context);
    }
}

// ---- Hints ---------------------------------------------------------------------------------------------------------

void APIENTRY ExecHint(GLenum target, GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context || !CheckEnum(mode >= GL_DONT_CARE && mode <= GL_NICEST)) {
        return;
    }
    static constexpr struct {
        GLenum target;
        GLenum HintState::*hint;
        uint32_t dirty;
    } Hints[] = {
        {GL_PERSPECTIVE_CORRECTION_HINT, &HintState::perspective, DIRTY_GENERIC},
        {GL_POINT_SMOOTH_HINT, &HintState::pointSmooth, DIRTY_POINT},
        {GL_LINE_SMOOTH_HINT, &HintState::lineSmooth, DIRTY_LINE},
        {GL_POLYGON_SMOOTH_HINT, &HintState::polygonSmooth, DIRTY_POLYGON},
        {GL_FOG_HINT, &HintState::fog, DIRTY_FOG | DIRTY_GENERIC},
        {GL_GENERATE_MIPMAP_HINT_SGIS, &HintState::generateMipmap, DIRTY_GENERIC},
        {GL_TEXTURE_COMPRESSION_HINT, &HintState::textureCompression, DIRTY_GENERIC},
    };
    for (const auto& row : Hints) {
        if (row.target == target) {
            if (std::exchange(context->state.hint.*row.hint, mode) != mode) {
                MarkDirty(context, row.dirty);
            }
            return;
        }
    }
    SetGLError(GL_INVALID_ENUM);
}

// ---- Texture units -------------------------------------------------------------------------------------------------

// Tells which unit the calls that follow are for; that alone changes no picture.
static void SelectUnit(const GLContext* context, uint32_t& activeUnit, GLenum texture) {
    if (texture - GL_TEXTURE0 >= GLenum(context->textureUnits)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    activeUnit = texture - GL_TEXTURE0;
}

void APIENTRY ExecActiveTextureARB(GLenum texture) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SelectUnit(context, context->state.texture.activeUnit, texture);
    }
}

void APIENTRY ExecClientActiveTextureARB(GLenum texture) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SelectUnit(context, context->arrays.client.clientActiveUnit, texture);
    }
}

void APIENTRY ExecSelectTextureSGIS(GLenum texture) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum unit = texture - FirstTextureSGIS;
    if (unit >= MaxTextureUnits) {
        SetGLError(GL_INVALID_ENUM);
    } else if (unit >= GLenum(context->textureUnits)) {
        SetGLError(GL_INVALID_OPERATION);
    } else {
        SelectUnit(context, context->state.texture.activeUnit, GL_TEXTURE0 + unit);
    }
}

void APIENTRY ExecSelectTextureCoordSetSGIS(GLenum texture) {
    ExecSelectTextureSGIS(texture);
}

// ---- Vertex culling ------------------------------------------------------------------------------------------------

void APIENTRY ExecCullParameterfvEXT(GLenum pname, GLfloat* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context ||
        !CheckEnum(pname == GL_CULL_VERTEX_EYE_POSITION_EXT || pname == GL_CULL_VERTEX_OBJECT_POSITION_EXT)) {
        return;
    }
    CullVertexState& cull = context->cullVertex;
    cull.useObject = pname == GL_CULL_VERTEX_OBJECT_POSITION_EXT;
    std::copy_n(params, 4, cull.useObject ? cull.objectPosition : cull.eyePosition);
    MarkDirty(context, DIRTY_GENERIC);
}

void APIENTRY ExecCullParameterdvEXT(GLenum pname, GLdouble* params) {
    if (CheckEnum(pname == GL_CULL_VERTEX_EYE_POSITION_EXT || pname == GL_CULL_VERTEX_OBJECT_POSITION_EXT)) {
        float values[4];
        std::transform(params, params + 4, values, [](double value) { return float(value); });
        ExecCullParameterfvEXT(pname, values);
    }
}

// Pixels have no samples that a fragment could miss.
void APIENTRY ExecSampleCoverageARB(GLfloat, GLboolean) {}
