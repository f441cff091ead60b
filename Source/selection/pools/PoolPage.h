// A page of one pool: conditions on top, the shares below. A table in PoolPage.cpp says how the pages differ.
#pragma once

#include "constants/ConstantText.h"
#include "selection/ConditionPanel.h"
#include "selection/ListPanel.h"
#include "selection/PoolData.h"

struct PoolStyle
{
    enum class Conditions { none, signal, signalAndUsual, signalAndFunds, signalAndTechnique };

    Pool         pool;
    ConstantText title;
    ListKind     listKind;
    Conditions   conditions = Conditions::signal;
    ConstantText strategy = "";                          // which strategy the strip on top introduces; empty: no strip
    bool         hasDates = false;                       // its items have a day
    bool         hasTeachers = false;                    // a click on the risk notice tells who they are
    std::optional<sharePools::StrategyPool> strategyPool {};   // of which the server keeps past results; it also keeps those of the two lists below

    bool hasPastResults() const { return listKind == ListKind::marginTrading || listKind == ListKind::northbound || strategyPool.has_value(); }
};

const PoolStyle& findPoolStyle (Pool pool);

class PoolPage : public BaseComponent
{
public:
    PoolPage (const PanelContext& context, const PoolStyle& style);

    void applyLayoutParams (const juce::var& settings) override;                 // "realName": which holdings
    void reloadData() override;
    juce::var getPageState() const override;
    void showWarmPrompt (std::function<void()> onClick) override;

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return results; }
    void createShareList();
    bool isBoughtByFunds (const juce::String& code) const;
    void createConditions();
    void createFurtherConditions();
    void offerPastResults();
    void followPool (Pool pool);
    void restoreState();
    void restoreConditions (const juce::var& state);
    void requestShares();
    void clearConditions();
    void showShares (bool scrollsToTop = false);
    Day  getChosenDay() const { return datedConditions != nullptr ? datedConditions->getDate() : Day(); }
    bool isDayChosen() const { return ! getChosenDay().is_not_a_date(); }
    bool isOfChosenDay (const std::string& code) const { return ! findRecord (code).isVoid(); }
    juce::var findRecord (const std::string& code) const;
    bool fillCell (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell) const;
    bool openResearchPaperIfClicked (const juce::String& code, const juce::String& columnKey) const;

    const PoolStyle& style;
    juce::String nameOfList;                             // which list of the shares that funds hold the page shows; empty for other pools
    std::unique_ptr<juce::Component> introduction;
    std::unique_ptr<CSelectStockCondition> conditions;
    CTargetSelectStockCondition* datedConditions = nullptr; // `conditions`, if they have a date
    InnerPanel listPanel { *this };
    CExtendSelectStockResult* results = nullptr;
    std::unique_ptr<CHvButton> pastResultsButton;        // beside the conditions
    std::unique_ptr<PoolData> poolData;
    std::vector<CallbackHandle> dataCallbacks;
};
