// 分时冲关: marks the first two minutes of a day (★一冲, ★双冲) in which a stock breaks out on heavy volume, or rises again after a pause.
#pragma once

#include "minute/MinuteIndicators.h"

class STZF final : public QZFormula
{
public:
    const std::vector<FormulaOutput>& compute() override;            // nothing before the third minute
};
