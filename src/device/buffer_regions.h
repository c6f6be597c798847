#pragma once

// At process attach: the regions and their lock exist from the first call on.
void InitBufferRegions();
// At process detach, while DirectDraw is still there.
void FreeBufferRegions();
