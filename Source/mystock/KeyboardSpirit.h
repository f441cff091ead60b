// The list below a search field: what matches the typed text or, before anything is typed, what the user picked today.
#pragma once

#include "mystock/SearchHistory.h"
#include "widgets/RowHover.h"

struct SpiritOptions
{
    int  historyKind = statusBarHistory;
    bool showCategory = true;
    int  categoryMask = searchedEverything;              // of SearchedKinds
    juce::Colour background {}, text {};                 // transparent: the skin's
    bool clickableHistory = false;
    bool marksHistory = true;                            // the latest pick, which Return then takes again
    int  rowLimit = std::numeric_limits<int>::max();
    juce::String historyCaption { "搜索记录："_s };
};

class keyboardspirit : public juce::Component, private juce::ListBoxModel
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void onItemChosen (const v1::ObjInfo& item, const juce::String& typedText) = 0;
        virtual void onNothingChosen (const juce::String& /*typedText*/) {}      // Return without a match
        virtual void onTextCommitted (const juce::String& /*text*/) {}
    };

    explicit keyboardspirit (const SpiritOptions& options);
    ~keyboardspirit() override;

    virtual bool handleKey (const juce::KeyPress& key, const juce::String& newText);     // newText: after the key; true: the key was used
    void loadHistory (int kindMask);                     // and shows it; the mask is made of PickedKinds
    void search (const juce::String& text);

    // Beside its field: within the parent, or as a window of its own that stays on the screen.
    void place (const juce::Component& field, juce::Point<int> size, bool isAbove);
    void setTitleShown (bool shown) { showsTitle = shown; resized(); }
    void setHelpText (const juce::String& text) { helpText = text; }     // shown while there are no earlier picks; empty: the list then stays closed

    int  getNumRows() override;
    int  getSelectedRow() const { return list.getSelectedRow(); }
    const v1::ObjInfo& getRow (int row) const { return rows[(size_t) row]; }

    Listener* listener = nullptr;

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override { repaint(); }
    void mouseDoubleClick (const juce::MouseEvent&) override;

private:
    void placeOnScreen (juce::Rectangle<int> field, juce::Point<int> size, bool isAbove);
    bool handleKeyOfOpenList (int keyCode);
    void showMatches (const juce::String& text);
    void setRows (const std::vector<v1::ObjInfo>& newRows, bool selectsFirst);
    bool canClickRows() const { return showsHistory && options.clickableHistory; }
    void pickSelectedRow();
    static bool typesCharacter (int keyCode) { return keyCode > juce::KeyPress::spaceKey && keyCode < 127; }
    void pickSelectedRowAfterClick();
    juce::Colour getBackground() const;
    juce::Colour getTextColour() const;
    void paintNothingFound (juce::Graphics&, juce::Rectangle<int> area) const;
    void paintListBoxItem (int row, juce::Graphics&, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent&) override;
    juce::MouseCursor getMouseCursorForRow (int row) override;

    const SpiritOptions options;
    std::vector<v1::ObjInfo> rows;
    std::vector<juce::String> categories;                     // of the rows
    juce::String typedText, searchedText, helpText;
    bool showsTitle = true, showsHistory = false;
    juce::ListBox list;
    RowHover hover { list };
};

// For pages: Return in the closed list searches.
class CFundKeyboardspirit : public keyboardspirit
{
public:
    explicit CFundKeyboardspirit (const SpiritOptions& options);
    bool handleKey (const juce::KeyPress& key, const juce::String& text) override;
};
