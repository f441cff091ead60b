// 历史涨跌统计: how the signals of "orva" did on one security.
#pragma once

#include <dvex/lookups.h>

#include "QZ_Common/MessageThread.h"

class selfStockIncome : public juce::Component
{
public:
    explicit selfStockIncome (const juce::String& code);

    bool hasFigures() const { return figures.isObject(); }
    juce::String getText (const juce::Identifier& key) const;            // as shown: "一" until there are figures

    void paint (juce::Graphics&) override;

private:
    void answerArrived (const std::string& json);
    enum Phase { falling, rising };                      // of the price: each has a table

    static juce::String getReasonForNoStatistics (const v1::ObjInfo& security);      // "不适用于B股"; empty: the security has statistics
    void paintSummary (juce::Graphics&, juce::Rectangle<int> area) const;
    void paintTotalGain (juce::Graphics&, juce::Rectangle<int> area) const;
    void paintTable (juce::Graphics&, juce::Rectangle<int> area, Phase phase) const;
    void paintFigure (juce::Graphics&, juce::Rectangle<int> area, const juce::Identifier& key, const juce::String& caption) const;

    v1::ObjInfo info;
    juce::var figures;
    juce::String requestError;                           // told to the user if the server has sent no figures
};
