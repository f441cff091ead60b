#include "formula/Results.h"

#include <algorithm>

void CDataArray::fill (double value)
{
    std::fill (values.begin(), values.end(), value);
    firstValid = 0;
}

void CDataArray::setSize (int newSize, int first)
{
    newSize = std::max (newSize, 0);
    if (values.size() < static_cast<size_t> (newSize))
        values.resize (static_cast<size_t> (newSize));
    size = newSize;
    firstValid = first >= 0 && first < newSize ? first : -1;
}

double CDataArray::getValue (int index) const
{
    return ! isValid() || index < firstValid || index >= size ? invalidValue : values[static_cast<size_t> (index)];
}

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
        if (! (value > -DBL_MAX && value < DBL_MAX))
            continue;
        minimum = found ? std::min (minimum, value) : value;
        maximum = found ? std::max (maximum, value) : value;
        found = true;
    }
    return true;
}
