// What display lists need of the evaluators' maps.
#pragma once

#include "context/context.h"

int MapTargetComponents(GLenum target);  // -1 for no target
