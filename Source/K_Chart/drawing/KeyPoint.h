// An anchor of a drawn object: a place on screen, and the bar and price it stands for.
#pragma once

#include <cfloat>
#include <cstdint>

struct KeyPoint
{
    float   x = -FLT_MAX, y = -FLT_MAX;                  // on screen
    double  price = -DBL_MAX;
    int64_t time = -1;
    int     barsAhead = 0, radius = 5;                   // barsAhead: of the newest bar, whose time the point has then
};
