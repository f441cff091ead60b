// 目标股池: five pools, one at a time, each with the conditions that the user left it with.
#pragma once

#include "selection/pools/Introduction.h"
#include "selection/pools/PoolPage.h"

class TeacherTarget : public BaseComponent
{
public:
    explicit TeacherTarget (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    void showWarmPrompt (std::function<void()> onClick) override;
    juce::var getPageState() const override;

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    BaseComponent* getMainInnerPanel() const override { return poolPanel.get(); }
    void showPool (int type);
    void openPool (const PoolStyle& style, const juce::var& formerState);
    juce::var getStateOfShownPool() const;

    std::vector<std::unique_ptr<CImageButton>> buttons;
    CIntroduceButton introduction { "目标股池" };
    InnerPanel poolPanel { *this };
    int typeOfShownPool = 0;
    std::map<int, juce::var> formerStates;               // by the type of the pool, as the user left it
    bool hasRiskNotice = false;
};
