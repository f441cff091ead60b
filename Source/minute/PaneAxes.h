// The axes of the minute chart: its days, prices at the left and changes at the right of the price pane, and values of an indicator pane.
#pragma once

#include "QZ_Common/Text.h"
#include "minute/MinuteAxes.h"
#include "minute/MinuteFormulaData.h"

constexpr int axisWidth = 58;                                                    // at each side of the panes: fits 2199.94 and a fold handle

class XCoordinate final : public BasicXCoordinate
{
public:
    explicit XCoordinate (const MinuteData& minuteData) : data (minuteData) {}

    void refreshDates() override;
    std::vector<std::pair<int, int>> getTradingPeriods() const override { return data.getTradingPeriods(); }
    int getLeftMargin() const override { return axisWidth; }
    int getRightMargin() const override { return axisWidth; }

private:
    const MinuteData& data;
};

// Changes from the previous close. Its range takes in everything drawn in the pane, so it rules the price axis too.
class MainPercentY final : public BasicYCoodinate
{
public:
    explicit MainPercentY (const MinuteData& minuteData) : BasicYCoodinate (juce::Justification::right), data (minuteData) {}

    void computeRange() override;
    void buildMarks() override;
    void showValueAt (double y) override;
    double yOfPrice (double previousClose, double price) const;                  // of any security in the pane

    CalcMaxMinValue rangesOfLines;                                               // of all that is drawn in the pane

private:
    ValueRange getPriceRange() const;
    const MinuteData& data;
};

class MainNumberY final : public BasicYCoodinate
{
public:
    MainNumberY (const MinuteData& minuteData, const MainPercentY& axis)
        : BasicYCoodinate (juce::Justification::left), data (minuteData), percentAxis (axis) {}

    void computeRange() override;                                                // after the other axis, whose range it converts
    void buildMarks() override;
    void showValueAt (double y) override;

private:
    juce::String format (double price) const;
    const MinuteData& data;
    const MainPercentY& percentAxis;
};

class FormulaNumberY final : public BasicYCoodinate
{
public:
    explicit FormulaNumberY (const MinFormulaData& formulaData) : BasicYCoodinate (juce::Justification::left), data (formulaData) {}

    void computeRange() override;
    void buildMarks() override;
    void showValueAt (double y) override;

private:
    juce::String format (double value) const { return formatFixed (value / unit, data.getDecimals()); }
    const MinFormulaData& data;
    double unit = 1;                                                             // such as 1000, by which the values are divided
};
