#include "K_Chart/series/VisibleRange.h"

#include <algorithm>

namespace
{
// Makes room for so many bars, and fills it, beginning at the wanted bar. If too few bars follow that one, earlier bars are shown, too.
void showBarsFrom (BarWindow& window, int wantedFirst, int capacity, int barsHeld)
{
    window.barCapacity = capacity;
    const int count = std::min (capacity, barsHeld);
    const int first = std::clamp (wantedFirst, 0, barsHeld - count);
    window.show (first, first + count - 1);
}

// Finds the first bar to show when the user zooms to so many bars, and the middle of the chart stays.
int findFirstAroundMiddle (const BarWindow& window, int count)
{
    const int barsToHide = window.size() - count;        // below 0: so many more are shown
    const int hiddenOnRight = barsToHide / 2;
    const int hiddenOnLeft = barsToHide - hiddenOnRight;
    return window.first + hiddenOnLeft;
}

// Finds the first bar to show when the user zooms in to so many bars around the cross-hair.
int findFirstAroundCrossHair (const BarWindow& window, int count)
{
    const int barsLeftOfMiddle = (count - 1) / 2;
    const int wantedFirst = window.getBarUnderCrossHair() - barsLeftOfMiddle;
    const int lastPossibleFirst = window.last - count + 1;
    return std::max (window.first, std::min (wantedFirst, lastPossibleFirst));
}

// Finds the first bar to show when the user zooms in to so many bars: those around the cross-hair, the newest ones, or those in the middle.
int findFirstBarForZoomIn (const BarWindow& window, int count, int barsHeld)
{
    const bool hasCrossHair = window.crossHairSlot >= 0, isNewestOnShow = window.last == barsHeld - 1;
    if (hasCrossHair)
        return findFirstAroundCrossHair (window, count);
    if (isNewestOnShow)
        return barsHeld - count;
    return findFirstAroundMiddle (window, count);
}
}

// Shows other bars. The cross-hair stays on its bar.
void BarWindow::show (int newFirst, int newLast)
{
    const bool isCrossHairOnBar = crossHairSlot >= 0 && size() > 0;
    if (isCrossHairOnBar)
        crossHairSlot = getBarUnderCrossHair() - newFirst;
    first = newFirst;
    last = newLast;
}

// How many bars fit into the chart after zooming out, if so many fit now. At the largest step, the number stays the same.
int CalcKRang::nextStep (int count) const
{
    const auto next = steps.upper_bound (count);
    return next != steps.end() ? *next : count;
}

// Keeps the bars to which the user can return, after so many others were put in front of them.
void CalcKRang::earlierBarsAdded (int count)
{
    for (auto& window : formerWindows)
        window = window.movedBy (count);
}

// Shows fewer bars. False: there are only a few on show already.
bool CalcKRang::zoomIn (BarWindow& window, int barsHeld)
{
    const int smallestStep = *steps.begin();
    if (window.size() <= smallestStep)
        return false;
    const int count = previousStep (window.barCapacity);
    const int first = findFirstBarForZoomIn (window, count, barsHeld);
    showBarsFrom (window, first, count, barsHeld);
    clearWindows();
    return true;
}

// Shows more bars, and makes them narrower. False: all are on show already, and no wider than usual.
bool CalcKRang::zoomOut (BarWindow& window, int barsHeld, int usualBarCount)
{
    const bool areAllOnShow = window.barCapacity > barsHeld, areBarsWide = window.barCapacity < usualBarCount;
    if (areAllOnShow && ! areBarsWide)
        return false;
    if (formerWindows.empty())
        showMoreBars (window, barsHeld);
    else
        returnToFormerBars (window);
    return true;
}

void CalcKRang::showMoreBars (BarWindow& window, int barsHeld) const
{
    const int count = nextStep (window.barCapacity);
    showBarsFrom (window, findFirstAroundMiddle (window, count), count, barsHeld);
}

// Shows the same bars as before the user zoomed to some of them.
void CalcKRang::returnToFormerBars (BarWindow& window)
{
    const auto former = formerWindows.back();
    formerWindows.pop_back();
    window.barCapacity = former.barCapacity;
    window.show (former.first, former.last);
}

// Shows only the bars that the user has marked, but at least ten. False: no more than ten are on show anyway.
bool CalcKRang::zoomToSlots (BarWindow& window, int firstSlot, int lastSlot)
{
    constexpr int fewestOnShow = 10;
    if (window.size() <= fewestOnShow)
        return false;
    formerWindows.push_back (window);
    const int count = std::max (lastSlot - firstSlot + 1, fewestOnShow);
    const int firstMarked = window.first + firstSlot, lastPossibleFirst = window.last - count + 1;
    const int first = std::min (firstMarked, lastPossibleFirst);
    window.fillWith (first, first + count - 1);
    return true;
}
