// What the indicator panes offer with the help of other folders, which fill it in at start. What is not filled in is not
// offered: no button.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

struct IndicatorServices
{
    // 换指标, 更多指标: what the user chooses there is shown by that K-line chart (command 204)
    std::function<void (const juce::String& chart)> chooseIndicator;
    std::function<void (const juce::String& chart)> manageCommonIndicators;      // 设置常用
    // 学指标, 指标视频. Title: of a combination, else empty
    std::function<void (const juce::StringArray& indicators, const juce::String& title)> showUsageFilms;
};
IndicatorServices& getIndicatorServices();
