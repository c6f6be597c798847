// Stands in for procedures that the driver doesn't have yet: they do nothing. A real definition elsewhere replaces the
// weak one here.
#include "device/device.h"
#include "geometry/geometry.h"
#include "hwback/hwback.h"
#include "pixel/pixel.h"

#define MISSING __attribute__((weak))

MISSING void MarkTexUnitProjective(GLContext*, int) {}
MISSING void UpdateLineStippleTexture(GLContext*) {}
MISSING void UpdatePolygonStippleTexture(GLContext*) {}
MISSING void CreateSmoothPointTexture(GLContext*) {}
MISSING void UnpackStipple(GLContext*, const GLubyte*, PolygonStipple*) {}
MISSING void EnableStencilInDepthBuffer(GLContext*) {}
MISSING void UpdateMaterialState(GLContext*, uint32_t, uint32_t) {}
MISSING void SpotDirectionChanged(GLContext*, int) {}
MISSING void PickColorMaterialProcs(GLContext*) {}
MISSING void FlushImmediateBatch(GLContext*) {}
