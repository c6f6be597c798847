// Stands in for procedures that the driver doesn't have yet: they do nothing. Whoever brings one deletes its line here.
#include "arrays/arrays.h"
#include "device/device.h"
#include "dlist/dlist.h"
#include "geometry/geometry.h"
#include "hwback/hwback.h"
#include "pixel/pixel.h"
#include "swrast/swrast.h"
#include "texture/levels.h"
#include "texture/texture.h"
#include "vprog/vprog.h"

void TransformLightsToObject(GLContext*) {}

void ReleaseProcessTextures() {}
