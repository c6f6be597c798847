#pragma once

// At process detach, while DirectDraw is still there.
void DeleteBufferRegions();
