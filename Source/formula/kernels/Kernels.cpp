#include "formula/kernels/Kernels.h"

#include "formula/FunctionTable.h"

#include <unordered_map>

// What computes a function of the formula language; null if nothing does. The shape tells which of its arguments are series, and which numbers.
const KernelRow* findKernel (int function, Shape shape)
{
    constexpr auto getKey = [] (int id, Shape shapeOfRow) { return id * 16 + static_cast<int> (shapeOfRow); };       // there are fewer than 16 shapes
    static const auto index = [=]
    {
        std::unordered_map<int, const KernelRow*> result;
        for (const auto rows : { getElementKernels(), getWindowKernels(), getSeriesWindowKernels(), getLogicKernels(),
                                 getStatisticsKernels(), getTurningKernels() })
            for (const auto& row : rows)
                result[getKey (getFunctionId (row.function), row.shape)] = &row;
        return result;
    }();
    const auto found = index.find (getKey (function, shape));
    return found == index.end() ? nullptr : found->second;
}
