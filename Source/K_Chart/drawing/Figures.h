// The figures of the drawing tools, by family.
#pragma once

#include "K_Chart/drawing/Figure.h"

namespace figures
{
using Points = std::vector<KeyPoint>;

// Lines
Figure segment (const FigureInput&);
Figure straight (const FigureInput&);
Figure arrow (const FigureInput&);
Figure ray (const FigureInput&);
Figure parallel (const FigureInput&);
Figure priceChannel (const FigureInput&);
Figure horizontal (const FigureInput&);
Figure vertical (const FigureInput&);

// Fitted to the bars
Figure regression (const FigureInput&);
Figure regressionBand (const FigureInput&);
Figure regressionChannel (const FigureInput&);
Figure deviationChannel (const FigureInput&);
Figure risingChannel (const FigureInput&);
Figure fallingChannel (const FigureInput&);
void fitRegression (Points& points, const FigureChart& chart);                   // both ends go onto the line through the closes

// Fans and grids
Figure gannAngles (const FigureInput&);
Figure gannBox (const FigureInput&);
Figure speedLines (const FigureInput&);
Figure andrewsFork (const FigureInput&);
Figure quarterChannels (const FigureInput&);
Figure fence (const FigureInput&);
Figure gannGrid (const FigureInput&);

// Price levels and measures
Figure goldenLevels (const FigureInput&);
Figure goldenMultiples (const FigureInput&);
Figure goldenSpan (const FigureInput&);
Figure percentLevels (const FigureInput&);
Points addPercentLevels (const FigureInput&);
Figure rangeRuler (const FigureInput&);
Figure waveRuler (const FigureInput&);
Figure measureTarget (const FigureInput&);
Figure solutionPoint (const FigureInput&);

// Times
Figure equalPeriods (const FigureInput&);
Figure fibonacciPeriods (const FigureInput&);
Figure freeFibonacci (const FigureInput&);
Figure fibonacciTimes (const FigureInput&);
Figure squarePeriods (const FigureInput&);
Figure timeRuler (const FigureInput&);
Figure periodRuler (const FigureInput&);
Figure symmetricTimes (const FigureInput&);
Figure symmetricAngle (const FigureInput&);

// Curves
Figure ellipse (const FigureInput&);
Figure arc (const FigureInput&);
Figure fibonacciEllipses (const FigureInput&);
Figure arcs (const FigureInput&);
Figure parabola (const FigureInput&);
Figure curveOfThree (const FigureInput&);
Figure sine (const FigureInput&);
Figure spiral (const FigureInput&);

// Boxes and waves
Figure rectangle (const FigureInput&);
Figure timePriceBox (const FigureInput&);
Figure fittedBox (const FigureInput&);
void fitBox (Points& points, const FigureChart& chart);                          // from the highest to the lowest price between the two points
Figure triangle (const FigureInput&);
Figure parallelogram (const FigureInput&);
Figure waves (const FigureInput&);                       // the tool in the data says how they go up and down
Points addWaves (const FigureInput&);

// Marks
Figure riseMark (const FigureInput&);
Figure fallMark (const FigureInput&);
Figure note (const FigureInput&);
}
