// 资金揭秘: what seats, main force and executives are buying. The upper list shows one of them, narrowed by a signal and two
// conditions or left to the server's choice; the lower one ticks who buys which share.
#pragma once

#include <array>

#include "selection/ConditionPanel.h"
#include "selection/PoolData.h"
#include "selection/ResultList.h"
#include "selection/indicators/FundsConditions.h"
#include "shell/framework/Sidebar.h"

class CFundsRevealed : public BaseComponent
{
public:
    explicit CFundsRevealed (const PanelContext& context);
    ~CFundsRevealed() override;

    void applyLayoutParams (const juce::var& settings) override;                 // "siderBar", "ShowFundsTop"
    void reloadData() override;
    juce::var getPageState() const override;
    void showWarmPrompt (std::function<void()> onClick) override { lists[contestedList]->showWarmPrompt (std::move (onClick)); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    enum { fundsList = 0, contestedList = 1 };           // places of the lists
    static constexpr int kinds = 3;                      // as sharePools::StrategyPool: 0 executives, 1 seats, 2 main force

    // All that the user has chosen. The controls only show it.
    struct Choice
    {
        int kind = 1;
        CAppendCondition::State conditions[kinds] {};
        juce::String signal {};
    };

    BaseComponent* getMainInnerPanel() const override { return lists[lastUsedList]; }
    bool chooseKind (const juce::String& function);
    void changeConditions (const CAppendCondition::State& state);
    void requestChosenFunds();
    void restoreChoice (const juce::var& state);
    void markChosenKind (const juce::var& sidebarSettings);
    void clearSignal();
    void showChoice();
    void request();
    void requestContested();
    PoolRequest buildRequest() const;
    void showFunds (int kind);
    void showContested();
    FundsTable readPurchases (const PoolData& pool, const juce::Identifier& amount) const;
    void showUpdateTime();

    Choice userChoice;
    CSelectStockCondition signals;
    SidebarComponent sidebar;
    CAppendCondition conditions;
    InnerPanel upperPanel { *this }, lowerPanel { *this };
    std::array<CExtendSelectStockResult*, 2> lists {};
    size_t lastUsedList = fundsList;                     // the list used last, which has the page's keys

    PoolData fundsPools[kinds] { PoolData { Pool::executives }, PoolData { Pool::seats }, PoolData { Pool::mainForce } };
    PoolData contestedPool { Pool::contested };
    std::vector<CallbackHandle> callbacks;
};
