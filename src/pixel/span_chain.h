// Puts the steps of a transfer together, once for a rectangle, and runs its rows through them.
#pragma once

#include "glcore/glcore.h"
#include "pixel/pixel.h"

// Describe an image of the application as InitUnpackSpanInfo and InitPackSpanInfo do, for a span whose size stands.
void DescribeClientImage(GLContext* context, PixelSpanInfo* span, GLenum format, GLenum type, const void* pixels);
void DescribePackedImage(GLContext* context, PixelSpanInfo* span, GLenum format, GLenum type, void* pixels);

enum class PixelOperation { Draw, Read, Copy, FramebufferToImage, ImageToImage };

// Chooses reader, modifiers and writer. Both ends are described and laid out.
void BuildSpanChain(GLContext* context, PixelSpanInfo* span, PixelOperation operation);

// Working memory of one operation: on the stack, or beyond N elements from the context's allocator.
template <class T, size_t N> class Scratch {
public:
    Scratch(GLContext* context, size_t count) : context(context), data(own) {
        if (count > N && !Allocate(context, data, count)) {
            SetGLError(GL_OUT_OF_MEMORY);
        }
    }
    ~Scratch() {
        if (data != own) {
            context->allocator.release(context, data);
        }
    }
    Scratch(const Scratch&) = delete;
    T* Data() { return data; }  // null when memory ran out

private:
    GLContext* context;
    T* data;
    T own[N];
};

constexpr int UsualRow = 2048;  // pixels; longer rows need memory from the heap

// The rows between two steps: floats, up to four for each pixel.
class RowBuffers {
public:
    RowBuffers(GLContext* context, int pixels);
    bool Valid() { return floats.Data(); }  // false: memory ran out, which is recorded
    float* First() { return rows[0]; }

    // Runs a row through all modifiers, and answers where it stands then: at `out` if that is given and there is any
    // modifier.
    const void* Run(GLContext* context, PixelSpanInfo* span, const void* in, void* out);

private:
    Scratch<float, size_t(UsualRow) * 8> floats;
    float* rows[2];
};

// Reads the rows of a rectangle of the framebuffer into the destination's memory, when the chain stands.
void MoveFramebufferRows(GLContext* context, PixelSpanInfo* span);
