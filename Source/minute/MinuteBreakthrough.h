// 分时冲关: marks a minute in which a stock breaks to a new high of the day on heavy volume, or rises again after a narrow pause.
// The first mark of a day is ★一冲, the second ★双冲; there are no more.
#pragma once

#include "minute/MinuteIndicators.h"

class STZF final : public QZFormula
{
public:
    const std::vector<FormulaOutput>& compute() override;            // nothing before the third minute
};
