// The best and the worst members of a sector, live, and two such lists side by side.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/InnerPanel.h"

// The highest members by the sorted field, then the lowest, the very lowest last. A small sector is one list.
class CTopCountComponent : public CQuotationViewBase
{
public:
    explicit CTopCountComponent (const PanelContext& context);
    ~CTopCountComponent() override;

    void applyLayoutParams (const juce::var& settings) override;
    void setBlock (const juce::String& block, const juce::String& codeToSelect = {}, int rowToSelect = noRow) override;
    void sortByColumn (int columnId, bool descending) override;
    void tabChanged (const TabEvent& tab) override;
    void visibilityChanged() override;
    bool hasFailed() const override;

private:
    struct FirstMembers;
    enum class Order { highestFirst, lowestFirst };

    void requestMembers();
    std::unique_ptr<FirstMembers> requestFirstMembers (Order order);
    void listHighestAndLowest();

    int topCount = 10;
    std::unique_ptr<FirstMembers> highestMembers, lowestMembers;        // null: all members are shown
};

// On the home page, it also tells the usage records what is looked at.
class BlockTopListComponnet final : public CTopCountComponent
{
public:
    using CTopCountComponent::CTopCountComponent;

    void openStock (const juce::String& code) override;
    void tabChanged (const TabEvent& tab) override;

protected:
    void rowSelected (int row) override;
};

class BlockTopDoubleComponnet final : public BaseComponent
{
public:
    explicit BlockTopDoubleComponnet (const PanelContext& context) : BaseComponent (context) {}

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;             // of both lists, and which has the marked row
    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    BaseComponent* getMainInnerPanel() const override { return listHolders[listWithSelection].get(); }
    CTopCountComponent& getList (size_t number) const { return *static_cast<CTopCountComponent*> (listHolders[number].get()); }
    void makeList (size_t number, const juce::var& settings, const juce::var& formerState);
    PanelContext describeList (size_t number, const juce::var& formerState) const;
    void showSelectedShareInOtherPanels (size_t list);
    void deselectOther (size_t list);

    std::array<InnerPanel, 2> listHolders { InnerPanel { *this }, InnerPanel { *this } };
    size_t listWithSelection = 0;                        // the only one with a selected row
};
