// The trees of the formula manager. Their items name formulas and hold none: the store has them.
#pragma once

#include "formula/editor/FormulaWidgets.h"

class CFormulaMgr;

enum FormulaLevel { rootLevel, categoryLevel, groupLevel, formulaLevel };

struct FormulaNode
{
    juce::String text;
    int level = rootLevel;
    int category = 0;                                    // of formula_types
    bool open = false;
    bool isUsersOwn = false;                             // a formula or group of the user
    bool isCommon = false;                               // a formula in his list
    std::vector<FormulaNode> children {};
};

FormulaNode makeGroupTree (const CFormulaMgr& store, bool withHouseIndicators);  // every formula by category and group
FormulaNode makeCommonTree (const CFormulaMgr& store, bool withHouseIndicators); // those marked as common, by category

bool isUsersOwnGroup (const CFormulaMgr& store, const juce::String& group, int category);

class CTreeViewItemMain final : public juce::TreeViewItem
{
public:
    class CListener
    {
    public:
        virtual ~CListener() = default;
        virtual void itemSelected() = 0;
        virtual void itemActivated() = 0;                // by a double click; it is selected
        virtual void contextMenuRequested() = 0;
    };

    CTreeViewItemMain (const FormulaNode& node, CListener& listener);

    const juce::String& getText() const { return text; }
    int getLevel() const { return level; }
    int getCategory() const { return category; }

    std::vector<CTreeViewItemMain*> getItemsOfBranch();  // this item and all below it
    CTreeViewItemMain* find (const juce::String& name, int wantedLevel);         // in this branch
    void openAll();                                      // with all items below it, as closing it closes them, too

    bool mightContainSubItems() override { return getNumSubItems() > 0; }
    juce::String getUniqueName() const override { return juce::String (level) + text; }
    int getItemHeight() const override { return 24; }
    void paintItem (juce::Graphics&, int width, int height) override;
    void paintOpenCloseButton (juce::Graphics&, const juce::Rectangle<float>& area, juce::Colour, bool over) override;
    void itemClicked (const juce::MouseEvent&) override;
    void itemDoubleClicked (const juce::MouseEvent&) override;
    void itemSelectionChanged (bool isNowSelected) override;
    void itemOpennessChanged (bool isNowOpen) override;

private:
    const juce::String text;
    const int level, category;
    const bool isUsersOwn, isCommon;
    CListener& listener;
};

// A tree that Return acts on.
class FormulaTreeView final : public juce::TreeView
{
public:
    explicit FormulaTreeView (CTreeViewItemMain::CListener& listener);
    ~FormulaTreeView() override { setRootItem (nullptr); }

    void show (const FormulaNode& root);                 // keeps what is open and selected
    CTreeViewItemMain* getSelected() const { return static_cast<CTreeViewItemMain*> (getSelectedItem (0)); }
    CTreeViewItemMain* getRoot() const { return root.get(); }
    bool select (const juce::String& name, int level);   // opens what it lies in, and closes everything else

    bool keyPressed (const juce::KeyPress&) override;
    void focusGained (FocusChangeType) override;

private:
    CTreeViewItemMain::CListener& listener;
    std::unique_ptr<CTreeViewItemMain> root;
};
