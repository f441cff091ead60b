// 特色指标选股: the shares of a range that show the signal of one feature indicator for the first time. Pages dedicated to one
// signal have no list of indicators.
#pragma once

#include "selection/ConditionPanel.h"
#include "selection/PoolData.h"
#include "selection/ResultList.h"
#include "selection/indicators/IndicatorList.h"

class CFormulaSelectStock : public BaseComponent
{
public:
    explicit CFormulaSelectStock (const PanelContext& context);
    ~CFormulaSelectStock() override;

    void applyLayoutParams (const juce::var& settings) override;                 // "signalFormula" with "formulaId"; "shareButton"
    void reloadData() override;
    juce::var getPageState() const override;
    void showWarmPrompt (std::function<void()> onClick) override { list->showWarmPrompt (std::move (onClick)); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return list; }
    void rightsChanged();
    bool isUsable (const juce::String& indicator) const;
    void choose (const juce::String& indicator);
    void chooseNothing();
    void request();
    void restoreDefault();
    void showActivityButton (int state);
    void leaveUsagePage();

    const juce::String eventId;
    std::vector<IndicatorGroup> table;                   // all there are, whatever the rights
    juce::String chosen;                                 // the indicator on show; empty: none may be used
    juce::var kept;                                      // the page as it was left, until its indicator may be used

    CFormulaList indicators;
    InnerPanel explanation { *this }, listPanel { *this };
    CSelectStockCondition conditions;
    CHvButton historyButton;
    CSelectStockResult* list = nullptr;
    std::unique_ptr<juce::ImageButton> activityButton;
    juce::Rectangle<int> strip;                          // behind the button of past results
    PoolData data { Pool::featureIndicator };
    std::vector<CallbackHandle> callbacks;
};
