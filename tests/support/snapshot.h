// Queries for tests, one at a time or all at once.
#pragma once

#include <GL/gl.h>
#include <GL/glext.h>

#include <map>
#include <string>
#include <vector>

#include "support/test_window.h"

// What a query wrote, of glGetFloatv, glGetIntegerv and glGetDoublev; nothing when it recorded an error.
std::vector<float> Floats(GLenum name);
std::vector<int> Ints(GLenum name);
std::vector<double> Doubles(GLenum name);
int Int(GLenum name);

// Everything that glGet answers, and the lights, materials, clip planes, texture environments and coordinate
// generation. Keys are the names in hexadecimal, with the object's name before a slash.
using Snapshot = std::map<std::string, std::vector<float>>;
Snapshot TakeSnapshot();
// What differs, one line each; empty when nothing does.
std::string Differences(const Snapshot& before, const Snapshot& after);
