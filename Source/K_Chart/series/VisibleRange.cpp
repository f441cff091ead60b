#include "K_Chart/series/VisibleRange.h"

#include <algorithm>

namespace
{
constexpr int fewestOnShow = 10;

int roundUpHalf (int count) { return count - count / 2; }
}

// The number of bars that the user has set becomes one of the steps at which zooming stops.
void CalcKRang::addStep (int count)
{
    const auto place = std::lower_bound (steps.begin(), steps.end(), count);
    if (count > 0 && (place == steps.end() || *place != count))
        steps.insert (place, count);
}

// How many bars the chart shows after zooming out from so many. The largest step stays.
int CalcKRang::nextStep (int count) const
{
    const auto next = std::upper_bound (steps.begin(), steps.end(), count);
    return next != steps.end() ? *next : count;
}

// So many earlier bars have come in front of all others, which moves the indices.
void CalcKRang::moveWindows (int bars)
{
    for (auto& window : windowsToReturnTo)
    {
        window.first += bars;
        window.last += bars;
    }
}

// Shows fewer bars at a time: the next smaller step. Zooming out won't lead back to an earlier window after that.
bool CalcKRang::zoomIn (BarWindow& window, int barsHeld)
{
    if (window.size() <= steps.front())
        return false;
    clearWindows();
    const auto step = std::lower_bound (steps.begin(), steps.end(), window.count);
    if (step != steps.begin())
        window = narrower (window, *std::prev (step), barsHeld);
    return true;
}

// Shows more bars at a time: the window before the user zoomed to a span, else the next larger step.
bool CalcKRang::zoomOut (BarWindow& window, int barsHeld, int configuredCount)
{
    const bool hasFreeRoom = window.count > barsHeld;    // as for a young share
    const bool isAsWideAsUserWants = window.count >= configuredCount;
    if (hasFreeRoom && isAsWideAsUserWants)
        return false;
    if (hasWindows())
    {
        const auto former = windowsToReturnTo.back();
        const int anchor = window.anchor >= 0 ? window.anchor + window.first - former.first : -1;          // stays on its bar
        window = former;
        window.anchor = anchor;
        windowsToReturnTo.pop_back();
    }
    else
        window = wider (window, nextStep (window.count), barsHeld);
    return true;
}

// Shows only the slots that the user has marked with the mouse, counted from the first bar on show. Too few of them are made more.
bool CalcKRang::zoomToSlots (BarWindow& window, int first, int last, int barsHeld)
{
    if (window.size() <= fewestOnShow)
        return false;
    if (first > last)                                    // marked from right to left
        std::swap (first, last);
    if (last - first + 1 < fewestOnShow)
    {
        last = std::min (first + fewestOnShow, window.size()) - 1;
        first = last - fewestOnShow + 1;
    }

    windowsToReturnTo.push_back (window);
    const int start = window.first;
    window.first = std::clamp (start + first, 0, barsHeld - 1);
    window.last = std::clamp (start + last, 0, barsHeld - 1);
    window.count = window.size();
    if (window.anchor >= 0)
        window.anchor += start - window.first;
    return true;
}

// The window with fewer bars: around the bar under the cross-hair, at the newest bar, or around the middle.
BarWindow CalcKRang::narrower (const BarWindow& window, int count, int barsHeld)
{
    BarWindow result = window;
    result.count = count;
    if (count >= barsHeld)
    {
        result.first = 0;
        result.last = barsHeld - 1;
    }
    else if (window.anchor < 0 && window.last == barsHeld - 1)                      // the newest bar stays at the edge
        result.first = std::max (0, barsHeld - count);
    else
    {
        // Bars go first from the longer side of the cross-hair, until both sides are alike. Then they go from both sides.
        const int surplus = std::max (window.size() - count, 0);
        const int barsLeft = window.anchor, barsRight = window.size() - 1 - window.anchor;
        const int moreOnRight = window.anchor < 0 ? 0 : barsRight - barsLeft;
        const int offLongerSide = std::min (std::abs (moreOnRight), surplus);
        const int offBothSides = surplus - offLongerSide;
        result.first = window.first + roundUpHalf (offBothSides) + (moreOnRight < 0 ? offLongerSide : 0);
        result.last = window.last - offBothSides / 2 - (moreOnRight > 0 ? offLongerSide : 0);
    }
    if (window.anchor >= 0)
        result.anchor = window.first + window.anchor - result.first;
    return result;
}

// The window with more bars: half of them on each side, as long as there are some. The rest goes to the other side.
BarWindow CalcKRang::wider (const BarWindow& window, int count, int barsHeld)
{
    BarWindow result = window;
    result.count = count;
    const int more = std::max (count - window.size(), 0);
    if (count >= barsHeld)
    {
        result.first = 0;
        result.last = barsHeld - 1;
    }
    else if (window.last + more / 2 > barsHeld - 1)
    {
        result.last = barsHeld - 1;
        result.first = std::max (0, barsHeld - count);
    }
    else if (window.first - roundUpHalf (more) < 0)
    {
        result.first = 0;
        result.last = count - 1;
    }
    else
    {
        result.first = window.first - roundUpHalf (more);
        result.last = window.last + more / 2;
    }
    if (window.anchor >= 0)
        result.anchor = window.first + window.anchor - result.first;
    return result;
}
