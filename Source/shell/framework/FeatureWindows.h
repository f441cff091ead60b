// Windows of one feature that others open. Their folders fill this in at start; what is missing here is not offered.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

#include "widgets/Callback.h"

struct FeatureWindows
{
    // 学指标, 指标视频. Of a combination: its name, then its indicators
    std::function<void (const juce::StringArray& names)> showUsageFilms;
    std::function<void (const juce::String& link, bool isAnnouncement)> showArticle;
    std::function<void()> chooseBlocks;
};

inline FeatureWindows& getFeatureWindows()
{
    static FeatureWindows windows;
    return windows;
}
