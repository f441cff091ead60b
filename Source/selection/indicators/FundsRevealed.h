// 资金揭秘: what executives, seats at the exchange and the main force are buying. The upper list shows the shares that one of these kinds of
// funds buys, narrowed by a signal and by conditions. The lower list shows the shares that several of them buy.
#pragma once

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
    void showWarmPrompt (std::function<void()> onClick) override { contestedList->showWarmPrompt (std::move (onClick)); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    static constexpr int kinds = 3;                      // as sharePools::StrategyPool: 0 executives, 1 seats, 2 main force

    // All that the user has chosen. The controls only show it.
    struct Choice
    {
        int kind = 1;
        CAppendCondition::State conditions[kinds] {};
        juce::String signal {};
    };

    BaseComponent* getMainInnerPanel() const override { return lastUsedList; }
    bool chooseKind (const juce::String& name);
    void changeConditions (const CAppendCondition::State& state);
    void requestChosenFunds();
    void restoreChoice (const juce::var& state);
    void fillSidebar (const juce::var& settings);
    void clearSignal();
    void showChoice();
    void requestBothLists();
    void requestContested();
    PoolRequest buildRequest() const;
    void showFunds (int kind);
    void showContested();
    void showUpdateTime();

    Choice userChoice;
    CSelectStockCondition signals;
    SidebarComponent sidebar;
    CAppendCondition conditions;
    InnerPanel upperPanel { *this }, lowerPanel { *this };
    CExtendSelectStockResult *fundsList = nullptr, *contestedList = nullptr;     // the upper and the lower list
    CExtendSelectStockResult* lastUsedList = nullptr;                            // has the page's keys

    PoolData fundsPools[kinds] { PoolData { Pool::executives }, PoolData { Pool::seats }, PoolData { Pool::mainForce } };
    PoolData contestedPool { Pool::contested };
    std::vector<CallbackHandle> callbacks;
};
