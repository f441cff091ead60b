// List of the entries that the user may see, at the left of a page. Choosing one opens its page, or asks the owner.
#pragma once

#include <deque>
#include <vector>

#include "QZ_Common/CallbackList.h"
#include "shell/framework/BaseComponent.h"
#include "widgets/Buttons.h"

class SidebarComponent : public BaseComponent
{
public:
    explicit SidebarComponent (const PanelContext& context, bool horizontalCaptions = false);

    int entryHeight = 33;                                                        // of horizontal captions

    // False: the former entry stays. Not set: a choice opens the page.
    std::function<bool (const juce::String& function, const juce::String& id)> onItemSelected;
    std::function<bool()> askWhetherPageFailed;                                  // true: a click on the chosen entry opens it again
    std::function<void (const juce::MouseEvent& event)> onItemMouse;             // each press on the list
    juce::String companyDataId;                                                  // id of the entry that is hidden for a market index

    // Positions count the entries of "FUNCLIST", sub-entries behind their heading. An entry that is left out keeps its position.
    void selectItem (int index, bool notifyAgain = false);                       // notifyAgain: reports an entry that is on already, too
    void selectItemByTitle (const juce::String& title);
    bool goBack();                                                               // to the entry before; the last 10 are kept
    int findItem (const juce::String& id) const;                                 // -1: no such entry
    int getSelectedIndex() const { return findItem (selectedId); }               // -1: none
    juce::String getSelectedId() const { return selectedId; }
    juce::String getSelectedTitle() const;
    juce::String getPreviousId() const { return idsToGoBackTo.empty() ? juce::String() : idsToGoBackTo.back(); }     // where goBack leads, or empty
    int getItemCount() const { return static_cast<int> (allEntries.size()); }
    void setEntries (const juce::var& list);                                     // a new "FUNCLIST"; keeps the chosen entry, reports nothing

    void applyLayoutParams (const juce::var& settings) override;                 // "current", "FUNCLIST"
    void refreshSelection() override;                                            // after a change of rights
    void commandArrived (const ComponentCommand& command) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void lookAndFeelChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override { placeEntries(); }

private:
    struct SidebarItem
    {
        juce::String id, title, function;
        std::vector<SidebarItem> children;
    };

    static std::vector<SidebarItem> parseItems (const juce::var& list);
    void readItems (const juce::var& list);
    void addToAllEntries (const std::vector<SidebarItem>& items);
    const SidebarItem* findEntry (const juce::String& id) const;
    CHvButton* findButton (const juce::String& id) const;
    void rebuildButtons();
    void addButtons (const std::vector<SidebarItem>& items, juce::Justification justification);
    CHvButton& addButton (const juce::String& title, juce::Justification justification);
    juce::String getFirstUsableId() const;                                       // empty: the user has no right to any entry
    void select (const juce::String& id, bool notifyAgain = false);              // the first selection opens no page
    void choose (juce::String id);                                               // by the user
    bool markUnlessRefused (const juce::String& id);
    bool opensPagesItself() const { return onItemSelected == nullptr; }          // otherwise the owner shows what was chosen
    int  findInitialEntry (const juce::var& settings) const;
    void beginWithEntry (const juce::String& id);
    void goToEntry (juce::String id);
    void addToHistory (const juce::String& id);
    void markSelected (const juce::String& id);
    bool tellOwner (const juce::String& id);                                     // false: he refuses the entry
    void openPage (const juce::String& id);
    void placeEntries();
    int  getHeightOf (const CHvButton& button) const;

    const bool horizontal;
    std::vector<SidebarItem> entryTree;
    std::vector<const SidebarItem*> allEntries;                                  // with the sub-entries, in the order of the list
    std::vector<std::unique_ptr<CHvButton>> buttons;                             // of those on show
    juce::String selectedId;
    std::deque<juce::String> idsToGoBackTo;                                      // chosen before, the latest last
    bool showsMarketIndex = false;
    CallbackHandle rightsCallback;
};

// The same with horizontal captions.
class CSideBarComponentHorizontal : public SidebarComponent
{
public:
    explicit CSideBarComponentHorizontal (const PanelContext& context) : SidebarComponent (context, true) {}
};
