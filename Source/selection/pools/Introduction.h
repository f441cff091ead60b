// What the strategy pages say of themselves: the strip on top of them, the page that explains a strategy, and its teachers.
#pragma once

#include "constants/ConstantText.h"
#include "widgets/Buttons.h"

// 查看策略介绍: opens the web page about a strategy.
class CIntroduceButton : public SubHvButton
{
public:
    explicit CIntroduceButton (ConstantText strategy);
    void placeAtRightEndOf (juce::Rectangle<int> strip);
    void lookAndFeelChanged() override;
};

// The strip at the top of a page: 策略精选 and the button.
class CTeacherChoiceIntroduce : public juce::Component
{
public:
    static constexpr int height = 50;

    explicit CTeacherChoiceIntroduce (ConstantText strategy) : introduction (strategy) { addAndMakeVisible (introduction); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    CIntroduceButton introduction;
};

void showTeacherInfoDialog();                            // 查看老师资质; modal
