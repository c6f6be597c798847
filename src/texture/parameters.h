// How many values the vector forms take; -1 for what is no name. Display lists record as many.
#pragma once

#include "context/basics.h"

int TexEnvParamCount(GLenum pname);
int TexGenParamCount(GLenum pname);
