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
    BaseComponent* getMainInnerPanel() const override { return pool.get(); }
    void showPool (int type);
    void rememberStateOfPool();

    std::vector<std::unique_ptr<CImageButton>> buttons;
    CIntroduceButton introduction { "目标股池" };
    InnerPanel pool { *this };
    int shownType = 0;
    std::map<int, juce::var> poolStates;                 // of the pools, by type
    bool hasRiskNotice = false;
};
