#include "formula/kernels/Kernels.h"

#include "formula/FunctionTable.h"

#include <unordered_map>

static int getKey (int function, Shape shape) { return function * 16 + static_cast<int> (shape); }

// Lists the kernels, which compute the functions of users' formulas for whole series of numbers. A function may have
// several kernels. They differ in their shape: which arguments are series, and which are single numbers.
static std::unordered_map<int, const KernelRow*> collectKernels()
{
    std::unordered_map<int, const KernelRow*> kernels;
    for (const std::span<const KernelRow> rows : { getElementKernels(), getWindowKernels(), getSeriesWindowKernels(), getLogicKernels(),
                                                  getStatisticsKernels(), getTurningKernels() })
        for (const auto& row : rows)
            kernels[getKey (getFunctionId (row.function), row.shape)] = &row;
    return kernels;
}

// Finds the kernel of a function, which is the code that computes the function for all days of a
// chart. The shape says which arguments are single numbers, and which have a value for each day.
// Returns null if there is no kernel for these.
const KernelRow* findKernel (int function, Shape shape)
{
    static const auto kernels = collectKernels();
    const auto found = kernels.find (getKey (function, shape));
    return found == kernels.end() ? nullptr : found->second;
}
