#include "K_Chart/series/VisibleRange.h"

#include <algorithm>

namespace
{
int roundUpHalf (int count) { return count - count / 2; }

// Shows as many bars as fit into the chart, beginning at the wanted one. If too few bars follow, earlier bars are shown, too.
void showBarsFrom (BarWindow& window, int wantedFirst, int barsHeld)
{
    const int count = std::min (window.barCapacity, barsHeld);
    const int first = std::clamp (wantedFirst, 0, barsHeld - count);
    window.show (first, first + count - 1);
}

// Finds the first bar to show when the user zooms in to so many bars. The bar under the cross-hair comes as close to the middle as the bars on
// show allow. Without a cross-hair, the newest bar stays at the right edge, and any other range keeps its middle.
int findFirstBarForZoomIn (const BarWindow& window, int count, int barsHeld)
{
    const int firstIfLastStays = window.last - count + 1;
    if (window.crossHairSlot >= 0)
    {
        const int firstIfCentred = window.first + window.crossHairSlot - (count - 1) / 2;
        return std::max (window.first, std::min (firstIfCentred, firstIfLastStays));
    }
    const bool isNewestOnShow = window.last == barsHeld - 1;
    return isNewestOnShow ? firstIfLastStays : window.first + roundUpHalf (window.size() - count);
}
}

// Shows other bars. The cross-hair stays on its bar, even if that bar leaves the chart.
void BarWindow::show (int newFirst, int newLast)
{
    const bool hasCrossHair = crossHairSlot >= 0 && size() > 0;
    if (hasCrossHair)
        crossHairSlot += first - newFirst;
    first = newFirst;
    last = newLast;
}

// How many bars fit into the chart after zooming out, if so many fit now. At the largest step, the number stays the same.
int CalcKRang::nextStep (int count) const
{
    const auto next = steps.upper_bound (count);
    return next != steps.end() ? *next : count;
}

// So many earlier bars were put in front of those held. The bars to which zooming out leads back have higher indices now.
void CalcKRang::earlierBarsAdded (int count)
{
    for (auto& window : windowsToReturnTo)
    {
        window.first += count;
        window.last += count;
    }
}

// Shows fewer bars. Their number goes down in steps, for instance from 80 to 50. False: it is at the smallest step.
bool CalcKRang::zoomIn (BarWindow& window, int barsHeld)
{
    const int smallestStep = *steps.begin();
    if (window.size() <= smallestStep)
        return false;

    const int nextSmallerStep = *std::prev (steps.lower_bound (window.barCapacity));
    const int first = findFirstBarForZoomIn (window, nextSmallerStep, barsHeld);
    window.barCapacity = nextSmallerStep;
    showBarsFrom (window, first, barsHeld);
    clearWindows();                                      // zooming out now follows the steps again
    return true;
}

// Leads back from bars that the user had marked and zoomed to, or shows the next larger number of bars. False: all bars are on show, and the chart
// has room for at least as many as when it was opened (configuredBarCount).
bool CalcKRang::zoomOut (BarWindow& window, int barsHeld, int configuredBarCount)
{
    const bool hasFreeRoom = window.barCapacity > barsHeld;
    if (hasFreeRoom && window.barCapacity >= configuredBarCount)
        return false;

    if (leadsBack())
    {
        const auto former = windowsToReturnTo.back();
        windowsToReturnTo.pop_back();
        window.barCapacity = former.barCapacity;
        window.show (former.first, former.last);
        return true;
    }
    window.barCapacity = nextStep (window.barCapacity);
    const int additionalBars = window.barCapacity - window.size();
    showBarsFrom (window, window.first - roundUpHalf (additionalBars), barsHeld);
    return true;
}

// Shows only the bars that the user has marked, but at least ten. Zooming out leads back. False: the chart shows no more than ten anyway.
bool CalcKRang::zoomToSlots (BarWindow& window, int firstSlot, int lastSlot)
{
    constexpr int fewestOnShow = 10;
    if (window.size() <= fewestOnShow)
        return false;

    windowsToReturnTo.push_back (window);
    const int count = std::max (lastSlot - firstSlot + 1, fewestOnShow);
    const int first = window.first + std::min (firstSlot, window.size() - count);
    window.barCapacity = count;
    window.show (first, first + count - 1);
    return true;
}
