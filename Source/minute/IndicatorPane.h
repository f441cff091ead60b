// A pane below the price line with one indicator: volume, amount, MACD or fund inflow.
#pragma once

#include "QZ_Common/FunctionRights.h"
#include "minute/MinuteIndicatorView.h"
#include "minute/PaneAxes.h"
#include "widgets/Buttons.h"

struct MinuteIndicatorName { const char *name, *caption, *functionCode; };       // the code of the right to use it; empty: free for all
constexpr MinuteIndicatorName minuteIndicators[] = { { "VOL", "成交量", "" }, { "CJE", "成交额", "" }, { "MACD", "MACD", "" },
                                                     { "FIFLOW", "资金流入", "10117" }, { breakthroughIndicator, "分时冲关", "10116" } };
juce::String findMinuteIndicator (const juce::String& anyName);                  // by name, caption or function code; empty: there is none

std::optional<FunctionRight> getIndicatorRight (const juce::String& name);       // nothing: the account's rights haven't been read yet
bool isIndicatorListed (const juce::String& name);       // offered, whether the account may use it or not

class SecondBlock final : public juce::Component
{
public:
    SecondBlock (const MinuteData& data, const XCoordinate& timeAxis, const juce::String& indicator, bool isInFullChart);
    ~SecondBlock() override;

    void setFormula (const juce::String& name);
    const juce::String& getFormulaName() const { return formulaData.getName(); }
    void dataChanged();
    void relayout();                                     // after a change of its size or of the time axis's days
    void refreshRight();                                 // the notice stands in place of figures the account may not see
    void showLegendAt (int64_t time);                    // or latestMinute

    void showValueAt (int y) { valueAxis.showValueAt (y); }
    void hideCursorValue() { valueAxis.hideCursorValue(); }

    void resized() override;

private:
    class View;
    class ViewTitle;
    class Level_TipComponent;

    MinFormulaData formulaData;
    FormulaNumberY valueAxis;
    std::unique_ptr<View> view;
    std::unique_ptr<ViewTitle> title;
    std::unique_ptr<Level_TipComponent> notice;
    LearnFormulaButton learnButton { LearnFormulaButton::learn };        // 学指标
    const bool isInFullChart;                                            // where the button has room
    int64_t legendTime = latestMinute;
};
