// The narrow list beside a chart: a watch-list group, or what the user looked at last. Name over code, price and change.
#pragma once

#include "RankList/Placeholders.h"
#include "RankList/QuotationData.h"
#include "shell/framework/BaseComponent.h"
#include "shell/framework/WatchListActions.h"

class CLiteQuotationComponent final : public BaseComponent,
                                      private juce::ListBoxModel,
                                      private ns_quote::CQuotationData::Listener
{
public:
    explicit CLiteQuotationComponent (const PanelContext& context);
    ~CLiteQuotationComponent() override;

    void commandArrived (const ComponentCommand& command) override;
    void reloadData() override;
    juce::String getStockCode() const override;
    bool keyPressed (const juce::KeyPress& key) override;

    void visibilityChanged() override;
    void lookAndFeelChanged() override;
    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    void load();
    void recentStocksChanged();
    void showGroup (const GroupName& newGroup);
    void groupsChanged (WatchListChange change, const GroupName& name, const GroupName& formerName);
    void repaintMarksOfWatchListShares() { list.repaint(); }
    void scrollAtNextSelection() { selectedCode.clear(); }
    void selectStock (const juce::String& code);
    void restoreSelection() { selectStock (codeOnPage); }
    int  findNextRow() const;
    void chooseRow (int row);
    juce::String codeAt (int row) const;
    void updateVisibleRange();

    void showRowMenu (const juce::String& code);
    void addRowItems (PopupMenu& menu, GroupMenus& groupMenus, const juce::String& code) const;
    void showBackgroundMenu();
    void changeGroup (const juce::String& code, const GroupName& changedGroup, GroupChange change);
    void openBatchOperation (const juce::String& marked);
    void openFullList (const juce::String& code = {});
    void paintPrice (juce::Graphics& g, const std::string& code, juce::Rectangle<int> area);

    // Called by the list box
    int  getNumRows() override;
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent& event) override;
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent& event) override;
    void backgroundClicked (const juce::MouseEvent& event) override;
    void listWasScrolled() override { updateVisibleRange(); }

    // Called by the model
    void listChanged() override;
    void rowChanged (const std::string& code) override;

    const bool listsRecentStocks;
    GroupName group;
    juce::String codeOnPage;                             // the security that the page shows
    juce::String selectedCode;                           // the same, while the list has it
    std::shared_ptr<ns_quote::CQuotationData> model = std::make_shared<ns_quote::CQuotationData>();
    juce::ListBox list { {}, this };
    CAddMyStockComponent placeholder;
    CallbackHandle recentChanges;
    CallbackHandle groupsCallback;
};
