// Windows of one feature that others open. Their folders fill this in at start; what is null here is not offered.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

struct FeatureWindows
{
    // 学指标, 指标视频. Of a combination: its name, then its indicators
    std::function<void (const juce::StringArray& names)> showVideosAboutIndicators;
    std::function<void (const juce::String& link, bool isAnnouncement)> showArticle;
    std::function<void()> chooseBlocks;
};

inline FeatureWindows& getFeatureWindows()
{
    static FeatureWindows windows;
    return windows;
}
