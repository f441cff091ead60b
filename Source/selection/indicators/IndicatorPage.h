// 特色指标选股: the shares that show the signal of one feature indicator. Some pages offer only one indicator.
#pragma once

#include "selection/ConditionPanel.h"
#include "selection/ListPanel.h"
#include "selection/PoolData.h"
#include "selection/indicators/IndicatorList.h"

class CFormulaSelectStock : public BaseComponent
{
public:
    explicit CFormulaSelectStock (const PanelContext& context);
    ~CFormulaSelectStock() override;

    void applyLayoutParams (const juce::var& settings) override;                 // "signalFormula" with "formulaId"; "shareButton"
    void reloadData() override;
    juce::var getPageState() const override;
    void showWarmPrompt (std::function<void()> onClick) override { results->showWarmPrompt (std::move (onClick)); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return results; }
    void createExplanation();
    void createConditions();
    void createButtons();
    void offerIndicators();
    void offerPromotionToTrialUsers();
    std::vector<IndicatorGroup> findListedIndicators() const;
    bool isUsable (const juce::String& indicator) const;
    void chooseIndicator (const juce::String& indicator);
    void showUsableIndicator();
    void showIndicator (const juce::String& indicator);
    void showExplanation();
    void listShares (const juce::var& lastVisit);
    void showNoIndicator();
    void requestShares();
    void showOrHidePromotion();
    void leaveUsagePage();

    const juce::String eventId;                          // of a promotion for trial users, to which the page may lead
    std::vector<IndicatorGroup> indicatorGroups;         // all there are, whatever the rights
    juce::String shownIndicator;                         // the indicator on show; empty: none may be used
    juce::var stateOfLastVisit;                          // the page as it was left, until its indicator may be used

    CFormulaList indicatorList;
    InnerPanel explanation { *this }, listPanel { *this };
    CSelectStockCondition conditions;
    CHvButton historyButton;
    CSelectStockResult* results = nullptr;
    juce::ImageButton promotionButton;
    PoolData sharesFromServer { Pool::featureIndicator };
    std::vector<CallbackHandle> subscriptions;
};
