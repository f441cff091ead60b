// The content of 公式管理, also used to choose a formula.
#pragma once

#include "formula/editor/FormulaEditor.h"
#include "formula/editor/FormulaManager.h"
#include "formula/editor/FormulaTree.h"
#include "formula/editor/ManagerParts.h"
#include "formula/editor/SearchBox.h"

class CBuryPopupMenu;
using PopupMenu = CBuryPopupMenu;
class FormulaChange;

class CFormulaMainComponent final : public FormulaPanel, private CTreeViewItemMain::CListener, private CFormulaEditorComponent::Listener
{
public:
    using Use = ManagerMode;
    CFormulaMainComponent (Use use, FormulaMainComponentListener* listener);
    ~CFormulaMainComponent() override;

    std::shared_ptr<CFormula> getSelectedFormula() const;
    FormulaTreeView& getTree() { return *trees[(size_t) head.getTab()]; }
    juce::Button* findButton (const juce::String& text) const;
    void showView (ManagerTab view) { head.setTab (view); }
    bool selectItem (const juce::String& name, int level);       // in the tree. False: there is none of this name
    juce::StringArray findMatches (const juce::String& keyword);

    void createNew();
    void modify();
    void remove();
    void toggleCommon();
    void preview();
    void confirm();

    // Changes of the store. False: the user has been told why, and nothing changed.
    bool createGroup (const juce::String& name, int category);
    bool renameGroup (const juce::String& name, const juce::String& newName, int category);
    bool removeGroup (const juce::String& name, int category);
    bool removeFormula (const juce::String& name);

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    enum ButtonIndex { newButton, modifyButton, deleteButton, commonButton, previewButton, okButton, cancelButton, numButtons };

    bool isChoosing() const { return use != Use::manage; }
    void addButton (ButtonIndex button, const juce::String& text, std::function<void()> action);
    void keepArrowKeysWorking (const juce::Button& clickedButton);
    void tabChanged();
    void reportChoice (const juce::String& formulaName);
    void refresh();                                      // the trees, after a change
    void updateButtons();
    void enable (ButtonIndex button, bool enabled);
    void showNote();
    void placeTrees();
    void placeButtons (juce::Rectangle<int> row);
    bool lacksCommonFormulas() const { return trees[commonFormulas]->getRoot()->getNumSubItems() == 0; }
    bool isInTree (const juce::String& text) const;
    bool save (FormulaChange& transaction, const juce::String& failure);
    bool fail (const juce::String& failure, const juce::String& reason);         // always false
    void askForNewGroup();
    void renameSelectedGroup();
    void fillMenu (PopupMenu& menu);
    void menuItemChosen (int id);

    void itemSelected() override;
    void itemActivated() override;
    void contextMenuRequested() override;

    bool isFormulaNameUsed (const juce::String& name) override { return isInTree (name); }
    void formulaAdded (const std::shared_ptr<CFormula>& formula) override;
    void formulaRenamed (const juce::String& name) override;
    void previewFormula (const std::shared_ptr<CFormula>& formula) override;
    void selectFormula (const juce::String& name) override { selectItem (name, formulaLevel); }
    void editCancelled() override;

    const UserChangeBlocker userChangeBlocker;
    const Use use;
    juce::WeakReference<FormulaMainComponentListener> listener;
    CHeadLabel head;
    juce::Component content;                             // clips the note that slides
    std::array<std::unique_ptr<FormulaTreeView>, 2> trees;   // by ManagerTab
    NoteComponent note;
    CLookComponent searchBox;
    std::array<std::unique_ptr<CFormulaDrawButton>, numButtons> buttons;
    bool isDraftOnChart = false;
};
