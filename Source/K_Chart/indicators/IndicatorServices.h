// What the indicator panes offer with the help of other folders, which fill it in at start. What is not filled in is not
// offered: no button.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

struct IndicatorServices
{
    // 学指标, 指标视频. Title: of a combination, else empty
    std::function<void (const juce::StringArray& indicators, const juce::String& title)> showUsageFilms;
};
IndicatorServices& getIndicatorServices();
