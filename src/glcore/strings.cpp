// What glGetString answers.
#include <string_view>

#include "glcore/defaults.h"
#include "icd/entries.h"

// Every name ends with its blank, as in the string. Extensions that the driver knows without announcing them are
// absent.
static constexpr std::string_view Extensions[] = {
    "GL_ARB_depth_texture ",
    "GL_ARB_multisample ",
    "GL_ARB_multitexture ",
    "GL_ARB_point_parameters ",
    "GL_ARB_shadow ",
    "GL_ARB_texture_border_clamp ",
    "GL_ARB_texture_compression ",
    "GL_ARB_texture_cube_map ",
    "GL_ARB_texture_env_add ",
    "GL_ARB_texture_env_combine ",
    "GL_ARB_texture_env_crossbar ",
    "GL_ARB_texture_env_dot3 ",
    "GL_ARB_texture_mirrored_repeat ",
    "GL_ARB_transpose_matrix ",
    "GL_ARB_vertex_program ",
    "GL_ARB_window_pos ",
    "GL_EXT_abgr ",
    "GL_EXT_bgra ",
    "GL_EXT_blend_color ",
    "GL_EXT_blend_minmax ",
    "GL_EXT_blend_subtract ",
    "GL_EXT_compiled_vertex_array ",
    "GL_EXT_draw_range_elements ",
    "GL_EXT_fog_coord ",
    "GL_EXT_multi_draw_arrays ",
    "GL_EXT_packed_pixels ",
    "GL_EXT_polygon_offset ",
    "GL_EXT_rescale_normal ",
    "GL_EXT_secondary_color ",
    "GL_EXT_separate_specular_color ",
    "GL_EXT_shadow_funcs ",
    "GL_EXT_stencil_wrap ",
    "GL_EXT_swap_control ",
    "GL_EXT_texture3D ",
    "GL_EXT_texture_edge_clamp ",
    "GL_EXT_texture_env_add ",
    "GL_EXT_texture_env_combine ",
    "GL_EXT_texture_env_dot3 ",
    "GL_EXT_texture_lod_bias ",
    "GL_EXT_texture_object ",
    "GL_EXT_vertex_array ",
    "GL_KTX_buffer_region ",
    "GL_NV_blend_square ",
    "GL_SGIS_multitexture ",
    "GL_SGIS_texture_edge_clamp ",
    "GL_SGIS_texture_lod ",
    "GL_SGIX_depth_texture ",
    "GL_SGIX_shadow ",
    "GL_SUN_multi_draw_arrays ",
    "GL_WIN_swap_hint ",
    "WGL_ARB_extensions_string ",
    "WGL_ARB_pbuffer ",
    "WGL_ARB_pixel_format ",
    "WGL_ARB_render_texture ",
    "WGL_EXT_extensions_string ",
    "WGL_EXT_pixel_format ",
    "WGL_EXT_swap_control ",
};

static bool IsAnnounced(const GLContext* context, std::string_view name) {
    const bool multitexture = name == "GL_ARB_multitexture " || name == "GL_SGIS_multitexture ";
    return !(multitexture && context->appPatchFlags & PatchNoMultitexture);
}

bool InitStrings(GLContext* context) {
    ContextStrings& strings = context->strings;
    strcpy(strings.vendor, "Generic");
    strcpy(strings.renderer, "Generic");
    strcpy(strings.version, "1.1.3 Generic");
    size_t size = 1;
    for (std::string_view name : Extensions) {
        size += IsAnnounced(context, name) ? name.size() : 0;
    }
    strings.extensions = static_cast<char*>(context->allocator.allocate(context, size));
    if (!strings.extensions) {
        return false;
    }
    char* end = strings.extensions;
    for (std::string_view name : Extensions) {
        if (IsAnnounced(context, name)) {
            end = static_cast<char*>(memcpy(end, name.data(), name.size())) + name.size();
        }
    }
    *end = 0;
    return true;
}

const GLubyte* APIENTRY ExecGetString(GLenum name) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return nullptr;
    }
    const char* text = nullptr;
    switch (name) {
        case GL_VENDOR: text = context->strings.vendor; break;
        case GL_RENDERER: text = context->strings.renderer; break;
        case GL_VERSION: text = context->strings.version; break;
        case GL_EXTENSIONS: text = context->strings.extensions; break;
        case GL_PROGRAM_ERROR_STRING_ARB:
            text = context->programs.errorString ? context->programs.errorString : "";
            break;
        default: SetGLError(GL_INVALID_ENUM);
    }
    return reinterpret_cast<const GLubyte*>(text);
}
