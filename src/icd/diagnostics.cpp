#include "icd/diagnostics.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

static int ErrorLogLevel;
static std::atomic<HANDLE> LogFile = INVALID_HANDLE_VALUE;

static uint32_t ReadGenericOpenGLValue(const char* name) {
    HKEY key;
    if (RegOpenKeyExA(HKEY_LOCAL_MACHINE, "Software\\Generic\\OpenGL", 0, KEY_QUERY_VALUE, &key) != ERROR_SUCCESS) {
        return 0;
    }
    uint32_t value = ReadRegistryDword(key, name);
    return RegCloseKey(key) == ERROR_SUCCESS ? value : 0;
}

void ReadErrorLogLevel() {
    const char* level = getenv("__GL_ERROR_LOG");
    ErrorLogLevel = level ? atoi(level) : static_cast<int>(ReadGenericOpenGLValue("ErrorLog"));
}

// The log file, opened on first use; INVALID_HANDLE_VALUE without one. When two threads open it at once, one fails and
// leaves the other's handle alone.
static HANDLE OpenErrorLog() {
    if (ErrorLogLevel && LogFile == INVALID_HANDLE_VALUE) {
        SECURITY_ATTRIBUTES security = {sizeof security, nullptr, FALSE};
        HANDLE file =
            CreateFileA("OGLError.txt", GENERIC_WRITE, 0, &security, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
        if (file != INVALID_HANDLE_VALUE) {
            LogFile = file;
        }
    }
    return LogFile;
}

void CloseErrorLog() {
    HANDLE file = LogFile.exchange(INVALID_HANDLE_VALUE);
    if (file != INVALID_HANDLE_VALUE) {
        CloseHandle(file);
    }
}

// One line of output, cut to fit.
struct MessageLine {
    char text[260];
    DWORD length;

    MessageLine(const char* prefix, const char* message) {
        int wanted = snprintf(text, sizeof text, "%s:%s\n", prefix, message);
        length = std::clamp<int>(wanted, 0, sizeof text - 1);
        if (wanted > static_cast<int>(length)) {
            text[length - 1] = '\n';
        }
    }
    bool WriteToLog() const {
        HANDLE file = OpenErrorLog();
        DWORD written;
        if (file != INVALID_HANDLE_VALUE) {
            WriteFile(file, text, length, &written, nullptr);
        }
        return file != INVALID_HANDLE_VALUE;
    }
};

void WglMessage(const char* text) {
    MessageLine line("WGL Message", text);
    if (!line.WriteToLog()) {
        OutputDebugStringA(line.text);
    }
}

void OglErrorMessage(const char* text) {
    MessageLine line("OGL ERR", text);
    OutputDebugStringA(line.text);
    line.WriteToLog();
}

void ReportSystemError(const char* function, int32_t code) {
    char text[200];
    snprintf(text, sizeof text, "System Error: (%d):%s", code, function);
    WglMessage(text);
    SetLastError(static_cast<uint32_t>(code) | 0xC0070000);
}
