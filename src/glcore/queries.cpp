// glGet: one line for each name. Queries read the stored state and never validate.
#include "glcore/matrix.h"
#include "glcore/query_result.h"
#include "icd/entries.h"

// ---- Switches ------------------------------------------------------------------------------------------------------

// The switches answer glGet as well as glIsEnabled, but for two. Those of the imaging subset, which nothing can turn
// on, read FALSE.
static bool GetSwitchState(GLContext* context, GLenum name, QueryResult& result) {
    switch (name) {
        case GL_ELEMENT_ARRAY_ATI:
        case GL_VERTEX_ARRAY_RANGE_NV: return false;
        case GL_CONVOLUTION_1D:
        case GL_CONVOLUTION_2D:
        case GL_SEPARABLE_2D:
        case GL_HISTOGRAM:
        case GL_MINMAX:
        case GL_COLOR_TABLE:
        case GL_POST_CONVOLUTION_COLOR_TABLE:
        case GL_POST_COLOR_MATRIX_COLOR_TABLE: return result.Bool(false);
        default: return GetSwitch(context, name, result);
    }
}

// ---- Current attributes and the raster position --------------------------------------------------------------------

static bool GetCurrent(const GLContext* context, GLenum name, QueryResult& result) {
    const CurrentAttribs& current = context->state.current;
    const Vertex& raster = context->state.rasterVertex;
    const uint32_t unit = context->state.texture.activeUnit;
    const bool rgba = context->visual.rgba;
    static constexpr float White[4] = {1, 1, 1, 1};
    switch (name) {
        case GL_CURRENT_COLOR: return result.Color(current.color);
        case GL_CURRENT_SECONDARY_COLOR_EXT: return result.Color(current.secondaryColor);
        case GL_CURRENT_INDEX: return result.Float(current.index);
        case GL_CURRENT_NORMAL: return result.Color(current.normal, 3);
        case GL_CURRENT_TEXTURE_COORDS: return result.Floats(current.texCoord[unit], 4);
        case GL_CURRENT_FOG_COORDINATE_EXT: return result.Float(current.fogCoord);
        case GL_EDGE_FLAG: return result.Bool(context->geometry.edgeFlagBit);
        case GL_CURRENT_RASTER_COLOR:
            return rgba ? result.UnscaledColor(context, raster.frontColor) : result.Color(White);
        case GL_CURRENT_RASTER_INDEX: return result.Float(rgba ? 1 : raster.frontColor[0]);
        case GL_CURRENT_RASTER_TEXTURE_COORDS: return result.Floats(raster.texCoord[unit], 4);
        case GL_CURRENT_RASTER_POSITION: {
            const float position[4] = {UnbiasWindowX(context, raster.window[0]),
                                       UnbiasWindowY(context, raster.window[1]), raster.window[2], raster.clip[3]};
            return result.Floats(position, 4);
        }
        case GL_CURRENT_RASTER_DISTANCE: return result.Float(raster.eye[2]);
        case GL_CURRENT_RASTER_POSITION_VALID: return result.Bool(context->state.rasterValid);
        default: return false;
    }
}

// ---- Matrices ------------------------------------------------------------------------------------------------------

static const MatrixStack* FindStack(GLContext* context, GLenum name) {
    const MatrixState& matrices = context->matrices;
    switch (name) {
        case GL_MODELVIEW_MATRIX:
        case GL_TRANSPOSE_MODELVIEW_MATRIX:
        case GL_MODELVIEW_STACK_DEPTH: return &matrices.modelView;
        case GL_PROJECTION_MATRIX:
        case GL_TRANSPOSE_PROJECTION_MATRIX:
        case GL_PROJECTION_STACK_DEPTH: return &matrices.projection;
        case GL_TEXTURE_MATRIX:
        case GL_TRANSPOSE_TEXTURE_MATRIX:
        case GL_TEXTURE_STACK_DEPTH: return &matrices.texture[context->state.texture.activeUnit];
        case GL_COLOR_MATRIX:
        case GL_TRANSPOSE_COLOR_MATRIX: return &matrices.color;
        case GL_CURRENT_MATRIX_ARB:
        case GL_TRANSPOSE_CURRENT_MATRIX_ARB:
        case GL_CURRENT_MATRIX_STACK_DEPTH_ARB: return StackOfMode(context);
        default: return nullptr;
    }
}

static bool GetMatrix(GLContext* context, GLenum name, QueryResult& result) {
    const MatrixStack* stack = FindStack(context, name);
    if (!stack) {
        return false;
    }
    if ((name >= GL_MODELVIEW_STACK_DEPTH && name <= GL_TEXTURE_STACK_DEPTH) ||
        name == GL_CURRENT_MATRIX_STACK_DEPTH_ARB) {
        result.Int(stack->top - stack->base + 1);
    } else if ((name >= GL_TRANSPOSE_MODELVIEW_MATRIX && name <= GL_TRANSPOSE_COLOR_MATRIX) ||
               name == GL_TRANSPOSE_CURRENT_MATRIX_ARB) {
        float transposed[16];
        TransposeMatrix(transposed, stack->top->matrix.m);
        result.Floats(transposed, 16);
    } else {
        result.Floats(stack->top->matrix.m, 16);
    }
    return true;
}

// ---- Primitives, fragments, buffers --------------------------------------------------------------------------------

static bool GetPrimitiveState(const GLContext* context, GLenum name, QueryResult& result) {
    const AttribState& state = context->state;
    switch (name) {
        case GL_POINT_SIZE: return result.Float(state.point.size);
        case GL_POINT_SIZE_MIN: return result.Float(state.point.sizeMin);
        case GL_POINT_SIZE_MAX: return result.Float(state.point.sizeMax);
        case GL_POINT_FADE_THRESHOLD_SIZE: return result.Float(state.point.fadeThreshold);
        case GL_POINT_DISTANCE_ATTENUATION: return result.Floats(state.point.attenuation, 3);
        case GL_LINE_WIDTH: return result.Float(state.line.width);
        case GL_LINE_STIPPLE_PATTERN: return result.Int(state.line.stipplePattern);
        case GL_LINE_STIPPLE_REPEAT: return result.Int(int16_t(state.line.stippleRepeat));
        case GL_POLYGON_MODE: {
            const int32_t modes[2] = {int32_t(state.polygon.frontMode), int32_t(state.polygon.backMode)};
            return result.Ints(modes, 2);
        }
        case GL_CULL_FACE_MODE: return result.Int(state.polygon.cullFace);
        case GL_FRONT_FACE: return result.Int(state.polygon.frontFace);
        case GL_POLYGON_OFFSET_FACTOR: return result.Float(state.polygon.offsetFactor);
        case GL_POLYGON_OFFSET_BIAS_EXT:
        case GL_POLYGON_OFFSET_UNITS: return result.Float(state.polygon.offsetUnits);
        case GL_SHADE_MODEL: return result.Int(state.lighting.shadeModel);
        case GL_COLOR_MATERIAL_FACE: return result.Int(state.lighting.colorMaterialFace);
        case GL_COLOR_MATERIAL_PARAMETER: return result.Int(state.lighting.colorMaterialMode);
        case GL_LIGHT_MODEL_AMBIENT: {
            float ambient[4];
            UnscaleColor(context, ambient, state.lighting.model.ambient);
            return result.Color(ambient);
        }
        case GL_LIGHT_MODEL_LOCAL_VIEWER: return result.Bool(state.lighting.model.localViewer);
        case GL_LIGHT_MODEL_TWO_SIDE: return result.Bool(state.lighting.model.twoSide);
        case GL_LIGHT_MODEL_COLOR_CONTROL: return result.Int(state.lighting.model.colorControl);
        case GL_FOG_MODE: return result.Int(state.fog.mode);
        case GL_FOG_COORDINATE_SOURCE_EXT: return result.Int(state.fog.coordinateSource);
        case GL_FOG_INDEX: return result.Float(state.fog.index);
        case GL_FOG_DENSITY: return result.Float(state.fog.density);
        case GL_FOG_START: return result.Float(state.fog.start);
        case GL_FOG_END: return result.Float(state.fog.end);
        case GL_FOG_COLOR: return result.UnscaledColor(context, state.fog.color);
        case GL_PERSPECTIVE_CORRECTION_HINT: return result.Int(state.hint.perspective);
        case GL_POINT_SMOOTH_HINT: return result.Int(state.hint.pointSmooth);
        case GL_LINE_SMOOTH_HINT: return result.Int(state.hint.lineSmooth);
        case GL_POLYGON_SMOOTH_HINT: return result.Int(state.hint.polygonSmooth);
        case GL_FOG_HINT: return result.Int(state.hint.fog);
        case GL_GENERATE_MIPMAP_HINT_SGIS: return result.Int(state.hint.generateMipmap);
        case GL_TEXTURE_COMPRESSION_HINT: return result.Int(state.hint.textureCompression);
        case GL_CULL_VERTEX_EYE_POSITION_EXT: return result.Floats(context->cullVertex.eyePosition, 4);
        case GL_CULL_VERTEX_OBJECT_POSITION_EXT: return result.Floats(context->cullVertex.objectPosition, 4);
        default: return false;
    }
}

static bool GetFragmentState(const GLContext* context, GLenum name, QueryResult& result) {
    const AttribState& state = context->state;
    const ColorBufferState& buffer = state.colorBuffer;
    const StencilState& stencil = state.stencil;
    switch (name) {
        case GL_DEPTH_RANGE: {
            const float range[2] = {float(state.viewport.zNear), float(state.viewport.zFar)};
            return result.Color(range, 2);
        }
        case GL_DEPTH_CLEAR_VALUE: {
            const float clear = float(state.depth.clear);
            return result.Color(&clear, 1);
        }
        case GL_DEPTH_WRITEMASK: return result.Bool(state.depth.writeMask);
        case GL_DEPTH_FUNC: return result.Int(state.depth.func);
        case GL_ACCUM_CLEAR_VALUE: return result.Color(state.accumClear);
        // The 16-bit fields read with their sign.
        case GL_STENCIL_CLEAR_VALUE: return result.Int(int16_t(stencil.clear));
        case GL_STENCIL_FUNC: return result.Int(stencil.func);
        case GL_STENCIL_VALUE_MASK: return result.Int(int16_t(stencil.valueMask));
        case GL_STENCIL_FAIL: return result.Int(stencil.fail);
        case GL_STENCIL_PASS_DEPTH_FAIL: return result.Int(stencil.depthFail);
        case GL_STENCIL_PASS_DEPTH_PASS: return result.Int(stencil.depthPass);
        case GL_STENCIL_REF: return result.Int(int16_t(stencil.reference));
        case GL_STENCIL_WRITEMASK: return result.Int(int16_t(stencil.writeMask));
        case GL_ALPHA_TEST_FUNC: return result.Int(buffer.alphaFunc);
        case GL_ALPHA_TEST_REF: return result.Float(buffer.alphaRef);
        case GL_BLEND_SRC: return result.Int(buffer.blendSource);
        case GL_BLEND_DST: return result.Int(buffer.blendDestination);
        case GL_BLEND_COLOR: {
            float color[4];
            UnscaleColor(context, color, buffer.blendColor);
            return result.Color(color);
        }
        case GL_BLEND_EQUATION: return result.Int(buffer.blendEquation);
        case GL_LOGIC_OP_MODE: return result.Int(buffer.logicOp);
        case GL_DRAW_BUFFER: return result.Int(buffer.requestedDrawBuffer);
        case GL_COLOR_CLEAR_VALUE: return result.Color(buffer.clearColor);
        case GL_INDEX_CLEAR_VALUE: return result.Float(buffer.clearIndex);
        case GL_COLOR_WRITEMASK: return result.Bools(buffer.colorMask, 4);
        case GL_INDEX_WRITEMASK: return result.Int(buffer.indexMask);
        case GL_SAMPLE_COVERAGE_VALUE: return result.Float(1);
        case GL_SAMPLE_COVERAGE_INVERT: return result.Bool(false);
        default: return false;
    }
}

static bool GetVisual(const GLContext* context, GLenum name, QueryResult& result) {
    const Visual& visual = context->visual;
    switch (name) {
        case GL_RGBA_MODE: return result.Bool(visual.rgba);
        case GL_INDEX_MODE: return result.Bool(visual.colorIndex);
        case GL_DOUBLEBUFFER: return result.Bool(visual.doubleBuffer);
        case GL_STEREO: return result.Bool(false);
        case GL_INDEX_BITS: return result.Int(visual.colorIndex ? visual.indexBits : 0);
        case GL_RED_BITS: return result.Int(visual.redBits);
        case GL_GREEN_BITS: return result.Int(visual.greenBits);
        case GL_BLUE_BITS: return result.Int(visual.blueBits);
        case GL_ALPHA_BITS: return result.Int(visual.alphaBits);
        case GL_DEPTH_BITS: return result.Int(visual.depthBits);
        case GL_STENCIL_BITS: return result.Int(visual.stencilBits);
        case GL_ACCUM_RED_BITS: return result.Int(visual.accumRedBits);
        case GL_ACCUM_GREEN_BITS: return result.Int(visual.accumGreenBits);
        case GL_ACCUM_BLUE_BITS: return result.Int(visual.accumBlueBits);
        case GL_ACCUM_ALPHA_BITS: return result.Int(visual.accumAlphaBits);
        case GL_AUX_BUFFERS: return result.Int(0);
        case GL_SAMPLE_BUFFERS: return result.Int(visual.sampleBuffers);
        case GL_SAMPLES: return result.Int(visual.samples);
        default: return false;
    }
}

// ---- Pixels --------------------------------------------------------------------------------------------------------

// The scales and biases of a stage stand one after the other: red, green, blue and alpha scale, then the biases.
static bool GetFactors(const RgbaFactors& factors, GLenum first, GLenum name, QueryResult& result) {
    const GLenum index = name - first;
    if (index >= 8) {
        return false;
    }
    result.Float(index < 4 ? factors.scale[index] : factors.bias[index - 4]);
    return true;
}

static bool GetPixelStore(const PixelStoreState& store, GLenum first, GLenum name, QueryResult& result) {
    switch (name - first) {
        case GL_UNPACK_SWAP_BYTES - GL_UNPACK_SWAP_BYTES: return result.Bool(store.swapBytes);
        case GL_UNPACK_LSB_FIRST - GL_UNPACK_SWAP_BYTES: return result.Bool(store.lsbFirst);
        case GL_UNPACK_ROW_LENGTH - GL_UNPACK_SWAP_BYTES: return result.Int(store.rowLength);
        case GL_UNPACK_SKIP_ROWS - GL_UNPACK_SWAP_BYTES: return result.Int(store.skipRows);
        case GL_UNPACK_SKIP_PIXELS - GL_UNPACK_SWAP_BYTES: return result.Int(store.skipPixels);
        case GL_UNPACK_ALIGNMENT - GL_UNPACK_SWAP_BYTES: return result.Int(store.alignment);
        default: return false;
    }
}

static bool GetPixelState(const GLContext* context, GLenum name, QueryResult& result) {
    const PixelModeState& mode = context->state.pixel;
    const PixelState& pixel = context->pixel;
    if (GetPixelStore(pixel.unpack, GL_UNPACK_SWAP_BYTES, name, result) ||
        GetPixelStore(pixel.pack, GL_PACK_SWAP_BYTES, name, result) ||
        GetFactors(mode.postConvolution, GL_POST_CONVOLUTION_RED_SCALE, name, result) ||
        GetFactors(mode.postColorMatrix, GL_POST_COLOR_MATRIX_RED_SCALE, name, result)) {
        return true;
    }
    if (name - GL_PIXEL_MAP_I_TO_I_SIZE < GLenum(PixelMapCount)) {
        return result.Int(pixel.maps[name - GL_PIXEL_MAP_I_TO_I_SIZE].size);
    }
    switch (name) {
        case GL_RED_SCALE: return result.Float(mode.color.scale[0]);
        case GL_GREEN_SCALE: return result.Float(mode.color.scale[1]);
        case GL_BLUE_SCALE: return result.Float(mode.color.scale[2]);
        case GL_ALPHA_SCALE: return result.Float(mode.color.scale[3]);
        case GL_RED_BIAS: return result.Float(mode.color.bias[0]);
        case GL_GREEN_BIAS: return result.Float(mode.color.bias[1]);
        case GL_BLUE_BIAS: return result.Float(mode.color.bias[2]);
        case GL_ALPHA_BIAS: return result.Float(mode.color.bias[3]);
        case GL_DEPTH_SCALE: return result.Float(mode.depthScale);
        case GL_DEPTH_BIAS: return result.Float(mode.depthBias);
        case GL_ZOOM_X: return result.Float(mode.zoomX);
        case GL_ZOOM_Y: return result.Float(mode.zoomY);
        case GL_INDEX_SHIFT: return result.Int(mode.indexShift);
        case GL_INDEX_OFFSET: return result.Int(mode.indexOffset);
        case GL_MAP_COLOR: return result.Bool(mode.mapColor);
        case GL_MAP_STENCIL: return result.Bool(mode.mapStencil);
        case GL_READ_BUFFER: return result.Int(mode.requestedReadBuffer);
        case GL_PACK_SKIP_IMAGES: return result.Int(pixel.pack.skipImages);
        case GL_PACK_IMAGE_HEIGHT: return result.Int(pixel.pack.imageHeight);
        case GL_UNPACK_SKIP_IMAGES: return result.Int(pixel.unpack.skipImages);
        case GL_UNPACK_IMAGE_HEIGHT: return result.Int(pixel.unpack.imageHeight);
        default: return false;
    }
}

// ---- Client arrays -------------------------------------------------------------------------------------------------

static bool GetArrayState(const GLContext* context, GLenum name, QueryResult& result) {
    const ArrayState& arrays = context->arrays;
    const ClientArrayState& client = arrays.client;
    const VertexArrayRecord& texCoord = client.texCoord[client.clientActiveUnit];
    switch (name) {
        case GL_VERTEX_ARRAY_SIZE: return result.Int(client.vertex.size);
        case GL_VERTEX_ARRAY_TYPE: return result.Int(client.vertex.type);
        case GL_VERTEX_ARRAY_STRIDE: return result.Int(client.vertex.givenStride);
        case GL_VERTEX_ARRAY_COUNT_EXT: return result.Int(client.vertex.count);
        case GL_NORMAL_ARRAY_TYPE: return result.Int(client.normal.type);
        case GL_NORMAL_ARRAY_STRIDE: return result.Int(client.normal.givenStride);
        case GL_NORMAL_ARRAY_COUNT_EXT: return result.Int(client.normal.count);
        case GL_COLOR_ARRAY_SIZE: return result.Int(client.color.size);
        case GL_COLOR_ARRAY_TYPE: return result.Int(client.color.type);
        case GL_COLOR_ARRAY_STRIDE: return result.Int(client.color.givenStride);
        case GL_COLOR_ARRAY_COUNT_EXT: return result.Int(client.color.count);
        case GL_INDEX_ARRAY_TYPE: return result.Int(client.index.type);
        case GL_INDEX_ARRAY_STRIDE: return result.Int(client.index.givenStride);
        case GL_INDEX_ARRAY_COUNT_EXT: return result.Int(client.index.count);
        case GL_TEXTURE_COORD_ARRAY_SIZE: return result.Int(texCoord.size);
        case GL_TEXTURE_COORD_ARRAY_TYPE: return result.Int(texCoord.type);
        case GL_TEXTURE_COORD_ARRAY_STRIDE: return result.Int(texCoord.givenStride);
        case GL_TEXTURE_COORD_ARRAY_COUNT_EXT: return result.Int(texCoord.count);
        case GL_EDGE_FLAG_ARRAY_STRIDE: return result.Int(client.edgeFlag.givenStride);
        case GL_EDGE_FLAG_ARRAY_COUNT_EXT: return result.Int(client.edgeFlag.count);
        case GL_FOG_COORDINATE_ARRAY_TYPE_EXT: return result.Int(client.fogCoord.type);
        case GL_FOG_COORDINATE_ARRAY_STRIDE_EXT: return result.Int(client.fogCoord.givenStride);
        case GL_SECONDARY_COLOR_ARRAY_SIZE_EXT: return result.Int(client.secondaryColor.size);
        case GL_SECONDARY_COLOR_ARRAY_TYPE_EXT: return result.Int(client.secondaryColor.type);
        case GL_SECONDARY_COLOR_ARRAY_STRIDE_EXT: return result.Int(client.secondaryColor.givenStride);
        case GL_ELEMENT_ARRAY_TYPE_ATI: return result.Int(client.element.type);
        case GL_ARRAY_ELEMENT_LOCK_FIRST_EXT: return result.Int(arrays.lockedFirst);
        case GL_ARRAY_ELEMENT_LOCK_COUNT_EXT: return result.Int(arrays.lockedCount);
        case GL_CLIENT_ACTIVE_TEXTURE: return result.Int(GL_TEXTURE0 + client.clientActiveUnit);
        case GL_VERTEX_ARRAY_RANGE_VALID_NV: return result.Bool(arrays.varFlags & VarValid);
        case GL_VERTEX_ARRAY_RANGE_LENGTH_NV: return result.Int(int32_t(arrays.varMemory.size));
        case GL_MAX_VERTEX_ARRAY_RANGE_ELEMENT_NV: return result.Int(65536);
        default: return false;
    }
}

// ---- Limits and the rest -------------------------------------------------------------------------------------------

static bool GetLimit(const GLContext* context, GLenum name, QueryResult& result) {
    const ImplementationLimits& limits = context->limits;
    switch (name) {
        case GL_MAX_LIGHTS: return result.Int(MaxLights);
        case GL_MAX_CLIP_PLANES: return result.Int(MaxClipPlanes);
        case GL_MAX_TEXTURE_SIZE:
        case GL_MAX_3D_TEXTURE_SIZE:
        case GL_MAX_CUBE_MAP_TEXTURE_SIZE: return result.Int(limits.textureSize);
        case GL_MAX_TEXTURE_UNITS: return result.Int(context->textureUnits);
        case GL_MAX_TEXTURE_LOD_BIAS: return result.Float(limits.lodBias);
        case GL_MAX_EVAL_ORDER: return result.Int(limits.evalOrder);
        case GL_MAX_PIXEL_MAP_TABLE: return result.Int(limits.pixelMapTable);
        case GL_MAX_ATTRIB_STACK_DEPTH:
        case GL_MAX_CLIENT_ATTRIB_STACK_DEPTH: return result.Int(AttribStackDepth);
        case GL_MAX_MODELVIEW_STACK_DEPTH: return result.Int(limits.modelViewStackDepth);
        case GL_MAX_PROJECTION_STACK_DEPTH: return result.Int(limits.projectionStackDepth);
        case GL_MAX_TEXTURE_STACK_DEPTH: return result.Int(limits.textureStackDepth);
        case GL_MAX_COLOR_MATRIX_STACK_DEPTH: return result.Int(limits.colorStackDepth);
        case GL_MAX_PROGRAM_MATRIX_STACK_DEPTH_ARB: return result.Int(limits.programStackDepth);
        case GL_MAX_NAME_STACK_DEPTH: return result.Int(limits.nameStackDepth);
        case GL_MAX_PROGRAM_MATRICES_ARB: return result.Int(MaxProgramMatrices);
        case GL_MAX_VERTEX_ATTRIBS_ARB: return result.Int(MaxGenericAttribs);
        case GL_MAX_LIST_NESTING: return result.Int(limits.listNesting);
        case GL_MAX_ELEMENTS_VERTICES:
        case GL_MAX_ELEMENTS_INDICES: return result.Int(0x7FFFFFFF);
        case GL_SUBPIXEL_BITS: return result.Int(limits.subpixelBits);
        case GL_POINT_SIZE_RANGE:
        case GL_ALIASED_POINT_SIZE_RANGE: return result.Floats(limits.pointSizeRange, 2);
        case GL_POINT_SIZE_GRANULARITY: return result.Float(limits.pointSizeGranularity);
        case GL_LINE_WIDTH_RANGE:
        case GL_ALIASED_LINE_WIDTH_RANGE: return result.Floats(limits.lineWidthRange, 2);
        case GL_LINE_WIDTH_GRANULARITY: return result.Float(limits.lineWidthGranularity);
        case GL_MAX_VIEWPORT_DIMS: {
            const int32_t size[2] = {limits.viewportWidth, limits.viewportHeight};
            return result.Ints(size, 2);
        }
        case GL_NUM_COMPRESSED_TEXTURE_FORMATS: return result.Int(0);
        case GL_COMPRESSED_TEXTURE_FORMATS: return result.Ints(nullptr, 0);
        default: return false;
    }
}

// Names of texture objects, by target.
static GLuint BoundName(const GLContext* context, int target) {
    const TextureObject* object = context->textures.bindings[context->state.texture.activeUnit][target];
    return object ? object->name : 0;
}

static bool GetMisc(const GLContext* context, GLenum name, QueryResult& result) {
    const AttribState& state = context->state;
    const EvalGrid& grid = state.evalGrid;
    switch (name) {
        case GL_MATRIX_MODE: return result.Int(state.transform.matrixMode);
        case GL_VIEWPORT: return result.Ints(&state.viewport.x, 4);
        case GL_SCISSOR_BOX: return result.Ints(&state.scissor.x, 4);
        case GL_RENDER_MODE: return result.Int(context->renderMode);
        case GL_ATTRIB_STACK_DEPTH: return result.Int(context->stacks.server.depth);
        case GL_CLIENT_ATTRIB_STACK_DEPTH: return result.Int(context->stacks.client.depth);
        case GL_NAME_STACK_DEPTH: return result.Int(context->geometry.select.nameTop - context->geometry.select.names);
        case GL_ACTIVE_TEXTURE: return result.Int(GL_TEXTURE0 + state.texture.activeUnit);
        case GL_TEXTURE_BINDING_1D: return result.Int(BoundName(context, 0));
        case GL_TEXTURE_BINDING_2D: return result.Int(BoundName(context, 1));
        case GL_TEXTURE_BINDING_3D: return result.Int(BoundName(context, 2));
        case GL_TEXTURE_BINDING_CUBE_MAP: return result.Int(BoundName(context, 3));
        case GL_LIST_MODE: return result.Int(context->lists.mode);
        case GL_LIST_BASE: return result.Int(state.listBase);
        case GL_LIST_INDEX: return result.Int(context->lists.openList);
        case GL_FEEDBACK_BUFFER_SIZE: return result.Int(context->geometry.feedback.size);
        case GL_FEEDBACK_BUFFER_TYPE: return result.Int(context->geometry.feedback.type);
        case GL_SELECTION_BUFFER_SIZE: return result.Int(context->geometry.select.size);
        case GL_PROGRAM_ERROR_POSITION_ARB: return result.Int(context->programs.errorPosition);
        case GL_MAP1_GRID_DOMAIN: return result.Floats(&grid.u1, 2);
        case GL_MAP1_GRID_SEGMENTS: return result.Int(grid.un);
        case GL_MAP2_GRID_DOMAIN: {
            const float domain[4] = {grid.map2.u1, grid.map2.u2, grid.map2.v1, grid.map2.v2};
            return result.Floats(domain, 4);
        }
        case GL_MAP2_GRID_SEGMENTS: {
            const int32_t segments[2] = {grid.map2.un, grid.map2.vn};
            return result.Ints(segments, 2);
        }
        default: return false;
    }
}

template <class T> static void Get(GLenum name, T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    // The first that knows the name fills the result; without one it stays empty, which is an error.
    QueryResult result;
    GetCurrent(context, name, result) || GetMatrix(context, name, result) || GetPrimitiveState(context, name, result) ||
        GetFragmentState(context, name, result) || GetVisual(context, name, result) ||
        GetPixelState(context, name, result) || GetArrayState(context, name, result) ||
        GetLimit(context, name, result) || GetMisc(context, name, result) || GetSwitchState(context, name, result);
    result.Write(params);
}

void APIENTRY ExecGetBooleanv(GLenum pname, GLboolean* params) {
    Get(pname, params);
}
void APIENTRY ExecGetIntegerv(GLenum pname, GLint* params) {
    Get(pname, params);
}
void APIENTRY ExecGetFloatv(GLenum pname, GLfloat* params) {
    Get(pname, params);
}
void APIENTRY ExecGetDoublev(GLenum pname, GLdouble* params) {
    Get(pname, params);
}

// ---- Pointers ------------------------------------------------------------------------------------------------------

void APIENTRY ExecGetPointerv(GLenum pname, GLvoid** params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const ClientArrayState& client = context->arrays.client;
    const void* pointer;
    switch (pname) {
        case GL_FEEDBACK_BUFFER_POINTER: pointer = context->geometry.feedback.base; break;
        case GL_SELECTION_BUFFER_POINTER: pointer = context->geometry.select.base; break;
        case GL_VERTEX_ARRAY_POINTER: pointer = client.vertex.pointer; break;
        case GL_NORMAL_ARRAY_POINTER: pointer = client.normal.pointer; break;
        case GL_COLOR_ARRAY_POINTER: pointer = client.color.pointer; break;
        case GL_INDEX_ARRAY_POINTER: pointer = client.index.pointer; break;
        case GL_TEXTURE_COORD_ARRAY_POINTER: pointer = client.texCoord[client.clientActiveUnit].pointer; break;
        case GL_EDGE_FLAG_ARRAY_POINTER: pointer = client.edgeFlag.pointer; break;
        case GL_FOG_COORDINATE_ARRAY_POINTER_EXT: pointer = client.fogCoord.pointer; break;
        case GL_SECONDARY_COLOR_ARRAY_POINTER_EXT: pointer = client.secondaryColor.pointer; break;
        case GL_ELEMENT_ARRAY_POINTER_ATI: pointer = client.element.pointer; break;
        case GL_VERTEX_ARRAY_RANGE_POINTER_NV: pointer = context->arrays.varMemory.source; break;
        default: return SetGLError(GL_INVALID_ENUM);
    }
    *params = const_cast<void*>(pointer);
}

void APIENTRY ExecGetPointervEXT(GLenum pname, GLvoid** params) {
    ExecGetPointerv(pname, params);
}
