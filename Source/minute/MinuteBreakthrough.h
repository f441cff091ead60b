// 分时冲关: marks the day's first two minutes (★一冲, ★双冲) in which a stock breaks to a new high of the day on heavy volume or
// rises again after a narrow pause.
#pragma once

#include "minute/MinuteIndicators.h"

class STZF final : public QZFormula
{
public:
    const std::vector<FormulaOutput>& compute() override;            // nothing before the third minute
};
