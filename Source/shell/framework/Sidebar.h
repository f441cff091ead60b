// List of entries at the left of a page. Choosing one opens its page, or asks the owner. Entries that the user has no right
// to are left out, and the list follows when his rights change.
#pragma once

#include <deque>
#include <vector>

#include "shell/framework/BaseComponent.h"

class CHvButton;

class SidebarComponent : public BaseComponent, private juce::KeyListener
{
public:
    explicit SidebarComponent (const PanelContext& context);
    ~SidebarComponent() override;

    int entryHeight = 33;                                                        // of horizontal captions

    // False: the former entry stays. Not set: a choice opens the page.
    std::function<bool (const juce::String& function, const juce::String& id)> onItemSelected;
    std::function<void (const juce::MouseEvent& event)> onItemMouse;             // each press on the list
    bool hideThirdForIndex = false;                                              // the stock page: an index has no company data

    // Positions count the entries of "FUNCLIST", sub-entries behind their heading. An entry that is left out keeps its position.
    void selectItem (int index, bool notifyAgain = false);                       // notifyAgain: reports also when it is on already
    void selectItemByTitle (const juce::String& title);
    bool goBack();                                                               // to the entry before; the last 10 are kept
    int findItem (const juce::String& id) const;                                 // -1: no such entry
    int getSelectedIndex() const;                                                // -1: none
    juce::String getSelectedId() const;
    juce::String getSelectedTitle() const;
    juce::String getPreviousId() const;                                          // the one goBack leads to, or empty
    int getItemCount() const;

    void applyLayoutParams (const juce::var& settings) override;                 // "current", "FUNCLIST"
    void refreshSelection() override;                                            // after a change of rights
    void handleMessage (const juce::Message& message) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void lookAndFeelChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override;
    using juce::Component::keyPressed;

protected:
    SidebarComponent (const PanelContext& context, bool horizontalCaptions);

private:
    struct SidebarItem
    {
        juce::String id, title, function;
        std::vector<SidebarItem> children;
    };

    static std::vector<SidebarItem> parseItems (const juce::var& list);
    static const SidebarItem* findRecord (const std::vector<SidebarItem>& items, const juce::String& id);
    juce::String buildButtons (const std::vector<SidebarItem>& items, juce::Justification justification);   // id of the first usable entry
    void select (const juce::String& id, bool notifyAgain);
    void markSelected (const juce::String& id);
    bool report (const juce::String& id);
    bool keyPressed (const juce::KeyPress& key, juce::Component* origin) override;

    const bool horizontal;
    std::vector<SidebarItem> entries;
    std::vector<std::unique_ptr<CHvButton>> buttons;                             // in the order shown
    juce::String selectedId;
    std::deque<juce::String> history;                                            // entries chosen before, newest last
    bool showsIndex = false;
    int rightsCallback = -1;
};

// The same with horizontal captions.
class CSideBarComponentHorizontal : public SidebarComponent
{
public:
    explicit CSideBarComponentHorizontal (const PanelContext& context) : SidebarComponent (context, true) {}
};
