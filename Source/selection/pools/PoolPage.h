// A page of one pool: conditions on top, the shares below, and what keeps them fresh. A table in PoolPage.cpp says how
// the pages differ.
#pragma once

#include "constants/ConstantText.h"
#include "selection/ConditionPanel.h"
#include "selection/PoolData.h"
#include "selection/ResultList.h"

struct PoolStyle
{
    enum class Conditions { none, signal, signalAndOverlay, signalAndFunds, signalAndTechnique };

    Pool         pool;
    ConstantText title;
    ListKind     listKind;
    Conditions   conditions = Conditions::signal;
    ConstantText strategy = "";                          // which strategy the strip on top introduces; empty: no strip
    bool         hasDates = false;                       // its items have a day
    bool         namesAuthors = false;                   // the risk notice leads to the authors
    std::optional<sharePools::StrategyPool> pastResults {}; // of a strategy: which past results its button shows; none: no button
};

const PoolStyle& findPoolStyle (Pool pool);

class PoolPage : public BaseComponent
{
public:
    PoolPage (const PanelContext& context, const PoolStyle& style);
    ~PoolPage() override;

    void applyLayoutParams (const juce::var& settings) override;                 // "realName": which holdings
    void reloadData() override;
    juce::var getPageState() const override;
    void showWarmPrompt (std::function<void()> onClick) override;

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return list; }
    void createConditions();
    void offerPastResults();
    void restoreState();
    void requestShares();
    void clearConditions();
    void showShares (bool fromTop = false);
    Day  getChosenDate() const;
    juce::var findRecord (const std::string& code) const;
    bool provideValue (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item) const;

    const PoolStyle& style;
    juce::String holdingsTitle;                          // the title of the list, when the page shows one of several
    std::unique_ptr<juce::Component> introduction;
    std::unique_ptr<CSelectStockCondition> conditions;
    CTargetSelectStockCondition* datedConditions = nullptr; // `conditions`, if they have a date
    InnerPanel listPanel { *this };
    CExtendSelectStockResult* list = nullptr;
    std::unique_ptr<CHvButton> pastResultsButton;        // beside the conditions
    std::unique_ptr<PoolData> poolData;
    std::vector<CallbackHandle> dataCallbacks;
};
