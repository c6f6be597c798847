// Pbuffers, for the folder's own files.
#pragma once

// The windows of the calling thread end with it, without a message.
void ForgetPbuffersOfThread();
// At the library's end.
void DeleteAllPbuffers();
