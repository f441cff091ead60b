#include "formula/Results.h"

#include <algorithm>

void CDataArray::fill (double value)
{
    std::fill (values.begin(), values.end(), value);
    firstValid = 0;
}

// Sets for how many bars there are values, and the first of them that is valid; any other number than a bar's, such as -1, means that none is.
// The storage grows and never shrinks.
void CDataArray::setSize (int newSize, int first)
{
    newSize = std::max (newSize, 0);
    if (values.size() < static_cast<size_t> (newSize))
        values.resize (static_cast<size_t> (newSize));
    size = newSize;
    firstValid = first >= 0 && first < newSize ? first : -1;
}

// The value of a bar; invalidValue where the series has none.
double CDataArray::getValue (int index) const
{
    const bool hasValue = isValid() && index >= firstValid && index < size;
    return hasValue ? values[static_cast<size_t> (index)] : invalidValue;
}

// Finds the smallest and largest value from start to end, both included. If all are missing, these are -DBL_MAX and DBL_MAX.
// False if this range isn't inside the part of the series that has values.
bool CDataArray::getMaxMin (double& minimum, double& maximum, int start, int end) const
{
    minimum = -DBL_MAX;
    maximum = DBL_MAX;
    if (! isValid() || start < firstValid || end < start || end >= size)
        return false;

    bool found = false;
    for (int i = start; i <= end; ++i)
    {
        const double value = values[static_cast<size_t> (i)];
        const bool isMissing = ! (value > -DBL_MAX && value < DBL_MAX);
        if (isMissing)
            continue;
        minimum = found ? std::min (minimum, value) : value;
        maximum = found ? std::max (maximum, value) : value;
        found = true;
    }
    return true;
}
