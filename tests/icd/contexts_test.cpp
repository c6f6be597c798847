// Contexts by their handles: what the driver's exports answer to the loader, and to callers that break its rules.
#include <atomic>
#include <climits>
#include <thread>

#include "icd/driver_exports.h"

namespace {

// ERROR_INVALID_HANDLE, which is 6, thus arrives as 0xC0070006. Refusal alone stands for a refusal
// without a system code.
constexpr DWORD Refusal = 0xC0070000;  // added to a system error code

// Runs a call and answers the last error that it left; 1 when it left none.
template <class Call> DWORD ErrorOf(Call call) {
    // The 1 is a mark that no expected refusal uses, so finding it again shows that the call
    // failed without setting an error. Calls may return a flag or a table, as null counts as false
    // too.
    SetLastError(1);
    EXPECT_FALSE(call());
    return GetLastError();
}

TEST(Contexts, HaveHandlesThatNeverComeBack) {
    FormatWindow window;
    EXPECT_EQ(CreateContext(window.dc), 1u);
    EXPECT_EQ(CreateContext(window.dc), 2u);
    EXPECT_TRUE(DeleteContext(1));
    // Not 1 again, though that is free: an old handle must not come to name a newer context.
    EXPECT_EQ(CreateContext(window.dc), 3u);
}

TEST(Contexts, RefuseWrongCalls) {
    FormatWindow window(2), otherFormat(6);
    HDC dc = window.dc;
    // 99 lies above the handles made here, so it names nothing.
    const ULONG context = CreateContext(dc), other = CreateContext(dc), unknown = 99;

    EXPECT_EQ(ErrorOf([&] { return SetContext(dc, unknown); }), Refusal | ERROR_INVALID_HANDLE);
    EXPECT_EQ(ErrorOf([&] { return SetContext(otherFormat.dc, context); }), Refusal | ERROR_INVALID_PIXEL_FORMAT);
    // GetObjectType is made to answer that the device context is none at all, or a metafile's.
    // Setting a context then fails without an error of its own, while creating one reports a bare
    // Refusal.
    for (DWORD type : {0, OBJ_METADC, OBJ_ENHMETADC}) {
        Sim::Fail("GetObjectType", 0, 2, type);
        EXPECT_EQ(ErrorOf([&] { return SetContext(dc, context); }), 1u);
        EXPECT_EQ(ErrorOf([&] { return CreateContext(dc); }), Refusal);
        Sim::StopFailing("GetObjectType");
    }
    // The mask is the first bit above GL_ALL_ATTRIB_BITS, 0x000FFFFF.
    EXPECT_EQ(ErrorOf([&] { return CopyContext(context, other, 0x00100000); }), Refusal | ERROR_INVALID_PARAMETER);
    // Handle 0 names no context, also not the one that threads without a context have.
    for (ULONG handle : {0ul, unknown}) {
        EXPECT_EQ(ErrorOf([&] { return DeleteContext(handle); }), Refusal | ERROR_INVALID_HANDLE);
        EXPECT_EQ(ErrorOf([&] { return ShareLists(handle, context); }), Refusal | ERROR_INVALID_HANDLE);
        EXPECT_EQ(ErrorOf([&] { return ShareLists(context, handle); }), Refusal | ERROR_INVALID_HANDLE);
        EXPECT_EQ(ErrorOf([&] { return CopyContext(handle, context, 1); }), Refusal | ERROR_INVALID_HANDLE);
        EXPECT_EQ(ErrorOf([&] { return CopyContext(context, handle, 1); }), Refusal | ERROR_INVALID_HANDLE);
    }
    // Sharing with itself is no error.
    EXPECT_TRUE(ShareLists(context, context));

    ASSERT_TRUE(SetContext(dc, context));
    // The second handle is the one copied to, and a context that is current cannot be overwritten,
    // whether by its own thread or, as below, by another.
    EXPECT_EQ(ErrorOf([&] { return CopyContext(other, context, 1); }), Refusal | ERROR_ACCESS_DENIED);
    EXPECT_FALSE(ReleaseContext(other));
    Sim::RunThread([&] {
        EXPECT_EQ(ErrorOf([&] { return SetContext(dc, context); }), Refusal | ERROR_INVALID_PARAMETER);
        EXPECT_EQ(ErrorOf([&] { return CopyContext(other, context, 1); }), Refusal | ERROR_ACCESS_DENIED);
        // Deleting a context that is current in another thread is refused, but leaves the last
        // error alone.
        EXPECT_EQ(ErrorOf([&] { return DeleteContext(context); }), 1u);
        EXPECT_TRUE(ReleaseContext(context));  // none is current here
    });
    EXPECT_TRUE(ReleaseContext(context));
    EXPECT_TRUE(DeleteContext(context));
}

// A drawable made for the refused context would keep that context's buffers.
TEST(Contexts, WorkAfterOneOfAnotherFormatWasRefused) {
    FormatWindow window(2), otherFormat(6);
    const ULONG wrong = CreateContext(otherFormat.dc), right = CreateContext(window.dc);
    // The refused call has to come first, while the window has not yet had a context set.
    EXPECT_FALSE(SetContext(window.dc, wrong));
    EXPECT_TRUE(SetContext(window.dc, right));
}

TEST(Contexts, MayBeSetAgainWithoutARelease) {
    // Without CS_OWNDC each GetDC gives another device context.
    const WNDCLASSA sharedClass = {.lpfnWndProc = DefWindowProcA, .lpszClassName = "SharedDC"};
    ASSERT_TRUE(RegisterClassA(&sharedClass));
    FormatWindow window(2, {.className = "SharedDC"});
    HDC otherDC = GetDC(window.window);
    ASSERT_NE(otherDC, window.dc);

    const ULONG first = CreateContext(window.dc), second = CreateContext(window.dc);
    const uint32_t* table = SetContext(window.dc, first);
    ASSERT_TRUE(table);
    // The same table must come back, also through another device context of the same window.
    EXPECT_EQ(SetContext(window.dc, first), table);
    EXPECT_EQ(SetContext(otherDC, first), table);
    EXPECT_TRUE(SwapWindow(window.dc));  // goes through all contexts of the window
    ASSERT_TRUE(SetContext(window.dc, second));
    // Setting the second context took the first from this thread without a release; only so can
    // another thread delete it. The swap that follows must cope with its absence.
    Sim::RunThread([&] { EXPECT_TRUE(DeleteContext(first)); });
    EXPECT_TRUE(SwapWindow(otherDC));
    ReleaseDC(window.window, otherDC);
}

// A new device context may get the handle of one that went with its window.
TEST(Contexts, OutliveTheWindowTheyWereMadeFor) {
    Sim::SetHandleReuse(true);
    const WNDCLASSA sharedClass = {.lpfnWndProc = DefWindowProcA, .lpszClassName = "SharedDC"};
    ASSERT_TRUE(RegisterClassA(&sharedClass));
    auto older = std::make_unique<FormatWindow>(6, WindowOptions{.className = "SharedDC"});
    HGLRC context = wglCreateContext(older->dc);
    FormatWindow newer(6, {.className = "SharedDC"});
    // The older window goes before GetDC is called, so that its handle is free to be given out
    // again.
    older.reset();
    HDC dc = GetDC(newer.window);
    EXPECT_TRUE(wglMakeCurrent(dc, context));
    // The context stays current without this device context; the swap goes through the window's
    // other one.
    ReleaseDC(newer.window, dc);
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    EXPECT_TRUE(SwapBuffers(newer.dc));
    EXPECT_EQ(newer.ScreenPixel(9, 9), 0x00FF00u);
    EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
    EXPECT_TRUE(wglDeleteContext(context));
}

// It keeps the context until glEnd; a thread that ends there still gives it back.
TEST(Contexts, StayInsideAPrimitive) {
    TestWindow window;
    const ULONG other = CreateContext(window.dc);
    glBegin(GL_TRIANGLES);
    EXPECT_FALSE(wglMakeCurrent(nullptr, nullptr));
    EXPECT_FALSE(wglDeleteContext(window.context));
    EXPECT_FALSE(SetContext(window.dc, other));
    glEnd();
    // The refused calls left the primitive open and no GL error behind.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    // Released here so that the other thread can take the context.
    EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
    Sim::RunThread(
        [&] {
            EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
            // No glEnd follows: the thread ends inside the primitive, and only if the driver takes
            // the context back can it be set below.
            glBegin(GL_TRIANGLES);
        },
        true, false);
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
}

TEST(Contexts, AreDeletedOnceByManyThreads) {
    FormatWindow window;
    for (int i = 0; i < 20; ++i) {
        const ULONG context = CreateContext(window.dc);
        // The threads count this down and spin until it is 0, so that all three delete at nearly
        // the same time.
        std::atomic<int> waiting = 3, deleted = 0;
        std::vector<std::thread> threads;
        // The count is copied once at the start, as threads already running lower waiting while
        // this loop still goes on.
        for (int thread = waiting; thread > 0; --thread) {
            threads.emplace_back([&] {
                for (--waiting; waiting;) {
                    std::this_thread::yield();
                }
                deleted += DeleteContext(context);
            });
        }
        for (std::thread& thread : threads) {
            thread.join();
        }
        // One success among three: a second would mean a double deletion, none a lost context.
        EXPECT_EQ(deleted, 1);
    }
}

TEST(Contexts, MayBeOlderThanTheDisplayMode) {
    // Without a context the window leaves the pixel format to the test, which sets it before
    // creating its own.
    TestWindow window({.context = false});
    ASSERT_TRUE(SetPixelFormat(window.dc, 6, nullptr));
    const HGLRC older = wglCreateContext(window.dc);
    Sim::ChangeScreenMode(1600, 1200, Sim::ScreenFormat::Rgb565);
    const HGLRC newer = wglCreateContext(window.dc);
    // The older context comes last, set over the newer one without a release.
    for (HGLRC context : {newer, older}) {
        ASSERT_TRUE(wglMakeCurrent(window.dc, context));
        GLint greenBits = 0;
        glGetIntegerv(GL_GREEN_BITS, &greenBits);
        // Rgb565 has 6 bits of green, so both contexts must report the present mode, also the one
        // made before the change.
        EXPECT_EQ(greenBits, 6);
        glColor3f(0, 1, 0);
        glRectf(-1, -1, 1, 1);
        EXPECT_TRUE(SwapBuffers(window.dc));
        EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
    }
    // The older context is still current in this thread, which wglDeleteContext allows.
    EXPECT_TRUE(wglDeleteContext(older) && wglDeleteContext(newer));
}

TEST(Contexts, ComeBackAfterHandleZero) {
    FormatWindow window;
    const ULONG context = CreateContext(window.dc);
    const uint32_t* table = SetContext(window.dc, context);
    ASSERT_TRUE(table);
    // Entries come after the table's first value, so number 7 is at index 8.
    const uint32_t begin = table[1 + 7];
    EXPECT_NE(SetContext(window.dc, 0), table);
    EXPECT_EQ(SetContext(window.dc, context), table);
    // The table is the same memory as before, so its content is compared too: a detour over handle
    // 0 must not leave other entries in it.
    EXPECT_EQ(table[1 + 7], begin);
}

// Every allocation on the way to a current context fails once.
TEST(Contexts, LeaveNothingWhenMemoryRunsOut) {
    // Makes and deletes one context while the allocation numbered failing, counted from 0, goes
    // wrong, and returns how many were asked for. Its own window lets each run start alike.
    auto countAllocations = [](int failing) {
        FormatWindow window;
        const int before = Sim::CallCount("GlobalAlloc");
        Sim::Fail("GlobalAlloc", failing);
        const ULONG context = CreateContext(window.dc);
        if (context) {
            SetContext(window.dc, context);
        }
        Sim::StopFailing("GlobalAlloc");
        // A context that was created must be deletable even if setting it failed halfway.
        EXPECT_TRUE(!context || DeleteContext(context));
        return Sim::CallCount("GlobalAlloc") - before;
    };
    // No run gets as far as INT_MAX, so this one succeeds and yields the number of allocations to
    // fail in turn.
    const int allocations = countAllocations(INT_MAX);
    // Noted after a full run, so that whatever stays open after first use does not count as a
    // leak.
    const std::string open = Sim::Describe(Sim::Open());
    for (int i = 0; i < allocations; ++i) {
        countAllocations(i);
        EXPECT_EQ(Sim::Describe(Sim::Open()), open) << "allocation " << i;
    }
}

}  // namespace
