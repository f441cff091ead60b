// The figures of the drawing tools, by family.
#pragma once

#include "K_Chart/drawing/Figure.h"

namespace figures
{
using Points = std::vector<KeyPoint>;
using Bars = std::vector<_KLINEDATA>;
using Draw = Figure (const FigureInput& input);          // all functions that are declared as such

// Lines
Draw segment, straight, arrow, ray, parallel, priceChannel, horizontal, vertical;

// Fitted to the bars
const _KLINEDATA& findHighestBar (const Bars& bars);
const _KLINEDATA& findLowestBar (const Bars& bars);
Draw regression, regressionBand, regressionChannel, deviationChannel, risingChannel, fallingChannel;
void fitRegression (Points& points, const FigureChart& chart);                   // both ends go onto the line through the closes

// Fans and grids
Draw gannAngles, gannBox, speedLines, andrewsFork, quarterChannels, fence, gannGrid;

// Price levels and measures
Draw goldenLevels, goldenMultiples, goldenSpan, percentLevels, rangeRuler, waveRuler, measureTarget, triangleWithFixedAngles;
Points completePercentLevels (const FigureInput& input);

// Times
Draw equalPeriods, fibonacciPeriods, freeFibonacci, fibonacciTimes, squarePeriods, timeRuler, periodRuler, symmetricTimes, symmetricAngle;

// Curves
Draw ellipse, arc, fibonacciEllipses, arcs, parabola, curveOfThree, sine, spiral;

// Boxes and waves
Draw rectangle, timePriceBox, boxWithText, triangle, parallelogram;
void fitBox (Points& points, const FigureChart& chart);                          // from the highest to the lowest price between the two points
Draw waves;                                              // the tool in the data says how they go up and down
Points completeWaves (const FigureInput& input);

// Marks
Draw riseMark, fallMark, note;
}
