// What the position page shows of today's advice: the weight as a filled house, and the reasons on four gauges.
#pragma once

#include "capital/PositionData.h"

enum class PositionAspect { sentiment, trend, capital, fundamentals };
struct PositionLevel { juce::String text {}; juce::Colour colour {}; };          // transparent: the score means nothing
PositionLevel getPositionLevel (PositionAspect aspect, int score);

class PositionImageCom final : public juce::Component    // a gauge
{
public:
    explicit PositionImageCom (PositionAspect aspect);

    void setScore (int newScore);                        // noScore: keeps the last one
    static juce::Point<int> getMarkerOffset (int score); // from the middle of the base line

    void paint (juce::Graphics& g) override;

private:
    void drawScore (juce::Graphics& g, juce::Rectangle<int> halfCircle, juce::Rectangle<int> areaBelow) const;

    const PositionAspect aspect;
    int score = noScore;
};

class PositionAnalysis final : public juce::Component
{
public:
    explicit PositionAnalysis (PositionData& data);

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    std::array<PositionImageCom, 4> gauges { PositionImageCom (PositionAspect::sentiment), PositionImageCom (PositionAspect::trend),
                                             PositionImageCom (PositionAspect::capital), PositionImageCom (PositionAspect::fundamentals) };
    const PositionData& data;
    CallbackHandle changes;
};

class PositionDiaplay final : public juce::Component     // the banner
{
public:
    explicit PositionDiaplay (PositionData& data);

    static int getPreferredHeight();
    static juce::Rectangle<int> getPlaceOfWindow (int window);                   // window: 1 to 9; the place is within the picture of the house
    void paint (juce::Graphics& g) override;

private:
    const PositionData& data;
    juce::String timeOfAdvice;                           // of the latest advice to hold something
    CallbackHandle changes;
};

// A title with a blue bar before it, as on each part of the page. The page is white in both skins.
void drawPositionTitle (juce::Graphics& g, const juce::String& title, int y);
