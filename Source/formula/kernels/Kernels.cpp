#include "formula/kernels/Kernels.h"

#include "formula/FunctionTable.h"

#include <unordered_map>

const KernelRow* findKernel (int function, Shape shape)
{
    static const auto index = []
    {
        std::unordered_map<int, const KernelRow*> result;
        for (const auto rows : { getElementKernels(), getWindowKernels(), getSeriesWindowKernels(), getLogicKernels(),
                                 getStatisticsKernels(), getTurningKernels() })
            for (const auto& row : rows)
                result[getFunctionId (row.function) * 16 + static_cast<int> (row.shape)] = &row;
        return result;
    }();
    const auto found = index.find (function * 16 + static_cast<int> (shape));
    return found == index.end() ? nullptr : found->second;
}
