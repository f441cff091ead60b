#include "formula/kernels/Kernels.h"

#include "formula/FunctionTable.h"

#include <unordered_map>

static int getKey (int function, Shape shape) { return function * 16 + static_cast<int> (shape); }

// Lists the kernels: the code that computes the functions of the formula language. A shape says which arguments are series and which numbers.
static std::unordered_map<int, const KernelRow*> collectKernels()
{
    std::unordered_map<int, const KernelRow*> kernels;
    for (const std::span<const KernelRow> rows : { getElementKernels(), getWindowKernels(), getSeriesWindowKernels(), getLogicKernels(),
                                                  getStatisticsKernels(), getTurningKernels() })
        for (const auto& row : rows)
            kernels[getKey (getFunctionId (row.function), row.shape)] = &row;
    return kernels;
}

// Finds the code that computes a function of the formula language for these kinds of arguments.
const KernelRow* findKernel (int function, Shape shape)
{
    static const auto kernels = collectKernels();
    const auto found = kernels.find (getKey (function, shape));
    return found == kernels.end() ? nullptr : found->second;
}
