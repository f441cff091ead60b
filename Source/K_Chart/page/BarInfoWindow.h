// The small window with every figure of the bar under the cross-hair. The user can drag it within the chart.
#pragma once

#include <dvex/records.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include "widgets/SkinColourIds.h"

class CK_Data;

struct BarFigure { juce::String title {}, text {}; int colourId = skin::kline::neutralValue; };

// The window's rows below the time.
std::vector<BarFigure> describeBar (const v1::HisQuote& bar, const v1::ObjInfo& security, bool isOldest);
juce::String describeBarTime (int64_t time, int period);                         // "2023/01/05,四", "14:35,四"

class CQZ_ReticleView final : public juce::Component
{
public:
    explicit CQZ_ReticleView (const CK_Data& series);

    void update();                                       // after the cross-hair, the bar or the security changed

    void paint (juce::Graphics&) override;
    void lookAndFeelChanged() override;
    void parentSizeChanged() override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;

private:
    void showBar (const v1::HisQuote& bar, bool isOldest);
    bool isShowingFormerSecurity() const;
    void clearFigures();
    void fitSize (bool mayBecomeNarrower);
    void keepOnChart();
    int getRowHeight() const { return (int) font.getHeight() + 6; }

    const CK_Data& series;
    juce::String time, shownCode;                        // shownCode: of the security whose figures these are
    std::vector<BarFigure> figures;
    juce::Font font;
    juce::ComponentBoundsConstrainer constrainer;
    juce::ComponentDragger dragger;
};
