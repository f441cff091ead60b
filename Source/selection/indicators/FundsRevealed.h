// 资金揭秘: which shares executives, large traders and other investors buy, and below them the shares that several of these buy.
#pragma once

#include "selection/ConditionPanel.h"
#include "selection/ListPanel.h"
#include "selection/PoolData.h"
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
    void showWarmPrompt (std::function<void()> onClick) override { lowerList->showWarmPrompt (std::move (onClick)); }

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
    void createLists();
    void shareSelected (CExtendSelectStockResult& list);
    void offerPastResults();
    void subscribeToPools();
    void restoreChoice (const juce::var& lastVisit);
    void restoreConditions (const juce::var& state);
    void fillSidebar (const juce::var& settings);
    bool chooseKind (const juce::String& name);
    void stopLettingServerChoose();
    void letServerChoose();
    void changeConditions (const CAppendCondition::State& state);
    void clearSignal();
    void updateButtons();
    void moveKeyboardToUpperList();
    void requestBothLists();
    void restoreSortOrders (const juce::var& lastVisit);
    void requestLowerList();
    PoolRequest buildRequest() const;
    void showPurchases (CExtendSelectStockResult& list, const PoolData& pool, const juce::Identifier& sumKey);
    void showUpdateTime();

    Choice userChoice;
    CSelectStockCondition signalButtons;
    SidebarComponent sidebar;
    CAppendCondition buttonsForKind;
    InnerPanel upperPanel { *this }, lowerPanel { *this };
    CExtendSelectStockResult *upperList = nullptr, *lowerList = nullptr;
    CExtendSelectStockResult* lastUsedList = nullptr;    // has the page's keys

    PoolData upperPools[kinds] { PoolData { Pool::executives }, PoolData { Pool::seats }, PoolData { Pool::mainForce } };
    PoolData lowerPool { Pool::contested };
    std::vector<CallbackHandle> callbacks;
};
