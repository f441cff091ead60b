#include "K_Chart/series/VisibleRange.h"

#include <algorithm>

namespace
{
constexpr int fewest = 10;                               // bars on show

int roundUpHalf (int count) { return count - count / 2; }
}

void CalcKRang::addStep (int count)
{
    const auto place = std::lower_bound (steps.begin(), steps.end(), count);
    if (count > 0 && (place == steps.end() || *place != count))
        steps.insert (place, count);
}

int CalcKRang::nextStep (int count) const
{
    const auto next = std::upper_bound (steps.begin(), steps.end(), count);
    return next != steps.end() ? *next : count;
}

void CalcKRang::moveWindows (int bars)
{
    for (auto& window : saved)
    {
        window.first += bars;
        window.last += bars;
    }
}

bool CalcKRang::zoomIn (BarWindow& window, int total)
{
    if (window.size() <= steps.front())
        return false;
    clearWindows();
    const auto step = std::lower_bound (steps.begin(), steps.end(), window.count);
    if (step != steps.begin())
        window = narrower (window, *std::prev (step), total);
    return true;
}

bool CalcKRang::zoomOut (BarWindow& window, int total, int configuredCount)
{
    if (window.count >= configuredCount && window.count > total)
        return false;
    if (hasWindows())
    {
        const int anchor = window.anchor >= 0 ? window.anchor + window.first - saved.back().first : -1;
        window = saved.back();
        window.anchor = anchor;
        saved.pop_back();
    }
    else
        window = wider (window, nextStep (window.count), total);
    return true;
}

bool CalcKRang::zoomToSlots (BarWindow& window, int first, int last, int total)
{
    if (window.size() <= fewest)
        return false;
    if (first > last)
        std::swap (first, last);
    if (last - first + 1 < fewest)
    {
        last = first + fewest - 1;
        if (last > window.size() - 1)
        {
            last = window.size() - 1;
            first = last - fewest + 1;
        }
    }

    saved.push_back (window);
    const int start = window.first;
    window.first = std::clamp (start + first, 0, total - 1);
    window.last = std::clamp (start + last, 0, total - 1);
    window.count = window.size();
    if (window.anchor >= 0)
        window.anchor += start - window.first;
    return true;
}

BarWindow CalcKRang::narrower (const BarWindow& window, int count, int total)
{
    BarWindow result = window;
    result.count = count;
    if (count >= total)
    {
        result.first = 0;
        result.last = total - 1;
    }
    else if (window.anchor < 0 && window.last == total - 1)                      // the newest bar stays at the edge
        result.first = std::max (0, total - count);
    else
    {
        // The surplus goes off the longer side of the bar under the cross-hair until both sides are equal, then off both alike.
        const int surplus = std::max (window.size() - count, 0);
        const int sides = window.anchor < 0 ? 0 : (window.size() - 1 - window.anchor) - window.anchor;   // right minus left
        const int offLonger = std::min (std::abs (sides), surplus);
        const int rest = surplus - offLonger;
        result.first = window.first + roundUpHalf (rest) + (sides < 0 ? offLonger : 0);
        result.last = window.last - rest / 2 - (sides > 0 ? offLonger : 0);
    }
    if (window.anchor >= 0)
        result.anchor = window.first + window.anchor - result.first;
    return result;
}

BarWindow CalcKRang::wider (const BarWindow& window, int count, int total)
{
    BarWindow result = window;
    result.count = count;
    const int more = std::max (count - window.size(), 0);
    if (count >= total)
    {
        result.first = 0;
        result.last = total - 1;
    }
    else if (window.last + more / 2 > total - 1)
    {
        result.last = total - 1;
        result.first = std::max (0, total - count);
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
