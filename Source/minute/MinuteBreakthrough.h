// 分时冲关: marks the minutes in which a stock breaks to a new high of the day on heavy volume (★一冲), or rises again after
// a narrow pause (★双冲). At most one of each a day.
#pragma once

#include "minute/MinuteIndicators.h"

class STZF final : public QZFormula
{
public:
    const std::vector<FormulaOutput>& compute() override;            // nothing before the third minute
};
