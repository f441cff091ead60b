#include "formula/Results.h"

#include <algorithm>
#include <cmath>

void CDataArray::fill (double value)
{
    std::fill (values.begin(), values.end(), value);
    firstValid = 0;
}

// A series has one value for each bar (such as a day) of a price chart. This sets the number of bars, and the first one
// with a valid value: an average of five days has none before the fifth. If there is no bar `first`, no value is valid.
void CDataArray::setSize (int newSize, int first)
{
    newSize = std::max (newSize, 0);

    // The storage never shrinks, so that the series can be used again without new memory.
    if (values.size() < static_cast<size_t> (newSize))
        values.resize (static_cast<size_t> (newSize));
    size = newSize;

    // -1 stands for no valid value.
    const bool isBar = first >= 0 && first < newSize;
    firstValid = isBar ? first : -1;
}

// The value of a bar; invalidValue where the series has none.
double CDataArray::getValue (int index) const
{
    const bool hasValue = isValid() && index >= firstValid && index < size;
    return hasValue ? values[static_cast<size_t> (index)] : invalidValue;
}

// Finds the smallest and largest value from start to end, both included. False if there are none, or if the range goes beyond the valid part.
bool CDataArray::getMaxMin (double& minimum, double& maximum, int start, int end) const
{
    if (! isValid() || start < firstValid || end >= size)
        return false;

    minimum = DBL_MAX;
    maximum = -DBL_MAX;
    for (int i = start; i <= end; ++i)
    {
        const double value = values[static_cast<size_t> (i)];
        const bool isMissing = ! (std::abs (value) < DBL_MAX);
        if (isMissing)
            continue;
        minimum = std::min (minimum, value);
        maximum = std::max (maximum, value);
    }
    return minimum <= maximum;
}
