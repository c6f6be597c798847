// What a triangle interpolates, as planes over the window.
#pragma once

#include "swrast/corners.h"

struct TriangleSetup {
    GLContext* context;
    const VaryingQuads varying;
    Corner corners[3];  // half a pixel further than the vertices: rounded down, they name the first pixel to draw
    const Corner *top, *middle, *bottom;
    bool longEdgeLeft;  // the edge from top to bottom
    double zDy;

    explicit TriangleSetup(GLContext* context) : context(context), varying(context) {}
    // False: there is nothing to draw.
    bool Place(const Vertex* a, const Vertex* b, const Vertex* c);
    // Finds the planes, and the steps of spans.
    void Interpolate(const Vertex* a, const Vertex* b, const Vertex* c);
    // Gives the span the values of a place, counted from one of the corners. A pixel's centre lies at (x + 1, y + 1).
    void SetStart(const Corner& from, float x, float y);
    // Has the span start at a pixel.
    void StartSpan(const Corner& from, int x, int y);
};
