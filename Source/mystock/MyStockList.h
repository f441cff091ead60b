// The list of one watch-list group, in the user's order: he drags rows, adds and removes securities here.
#pragma once

#include "RankList/QuotationView.h"

class CMyStockTabBarComponent;

class MyStockComponent : public CQuotationViewWithResult             // panel "MyStockList"
{
public:
    explicit MyStockComponent (const PanelContext& context);

    void showGroup (const GroupName& group);                         // an unknown one: the default group

    void applyLayoutParams (const juce::var& settings) override;
    void onLoginChanged() override;
    void reloadData() override;
    juce::String getStockCode() const override { return getSelectedCodes()[0]; }
    const ComponentParams& getComponentParams() override;
    juce::var getPageState() const override;                         // group, order and marked row
    void commandArrived (const ComponentCommand& command) override;
    void resized() override;

    void openStock (const juce::String& code) override;
    void openBatchOperation() override;
    bool isMyStockView() const override { return true; }
    GroupName getMyStockGroup() const override { return shownGroup; }
    void sortByColumn (int columnId, bool descending) override;

protected:
    void showInLinkedPanels (const juce::String& code) override;
    void backgroundClicked (const juce::MouseEvent& event) override;
    void rowMoved (int from, int to) override;

private:
    ComponentParams makeGroupParams (const juce::String& code) const;
    void setInitialOrderAndRow (const juce::var& layout);
    GroupName getGroupToBeginWith (const juce::var& layout) const;
    void groupChanged (WatchListChange change, const GroupName& group, const GroupName& previousName);
    bool isInUserOrder() const { return model->getRequest().sortField == 0; }
    void refreshCodes();
    void emptyLinkedPanels() { showInLinkedPanels ({}); }
    void updatePlaceholder();
    void addStock();
    void showBackgroundMenu();
    CMyStockTabBarComponent* findGroupTabs() const;

    GroupName shownGroup;
    const juce::String codeToSelect;                                 // of the share for which the page was opened
    const bool waitsForGroupCommand;                                 // shows nothing before that command
    bool isSmallList = false;                                        // on the home page
    CAddMyStockComponent placeholder;
    CallbackHandle changes;
};
