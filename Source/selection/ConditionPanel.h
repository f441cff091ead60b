// The conditions over a pool of shares: rows of choices with 确定 and a link that restores them. The page says which rows there
// are, gives the panel its place with setBoundsForWidth and asks for the shares. What the buttons show is the choice; what was
// confirmed last, or set with `commit`, is the committed one.
#pragma once

#include "selection/ChoiceRows.h"
#include "widgets/Calendar.h"
#include "widgets/DoubleClicks.h"

struct SelectStockChoices
{
    juce::StringArray ranges {}, signals {}, overlays {};
    bool includeST = false;

    bool operator== (const SelectStockChoices&) const = default;
};

class CSelectStockCondition : public juce::Component
{
public:
    CSelectStockCondition();
    ~CSelectStockCondition() override;

    // Rows, from the top; one made again replaces the former. No items: the usual ones.
    void createRangeRow();                                                                       // 选股范围
    void createConditionRow (bool singleChoice, const std::vector<ChoiceItem>& items = {});      // 特色指标
    void createOverlayRow (bool singleChoice, const std::vector<ChoiceItem>& items = {});        // 叠加条件
    void createSTRow();
    void createSaveButton();
    void setOverlayPerLine();                            // at most six in a line
    void setToggleCellWidth (int width) { toggleCellWidth = width; }                             // before the rows are made

    std::function<void()> onConfirm;                     // 确定; the choice is committed afterwards
    std::function<void()> onRestoreDefault;              // the link was clicked: the page restores its defaults
    std::function<void()> onSaveCombination;

    // Parts without a row are empty when read and left alone when set.
    SelectStockChoices getChoices() const;
    void setChoices (const SelectStockChoices& choices, bool commit);
    const SelectStockChoices& getCommittedChoices() const { return committed; }

    // The same for the signal alone, where only one can be on
    juce::String getSelectedConditions() const { return getChoices().signals[0]; }
    void setSelectedConditions (const juce::String& signal, bool commit);                        // empty: none
    juce::String getCommittedCondition() const { return committed.signals[0]; }

    void setRestoreText (const juce::String& text);      // "恢复默认"
    void setChoicesEnabled (bool enabled);               // ranges, signals, 确定 and the link
    void setContentVisible (bool visible);
    void setSaveButtonVisible (bool visible);
    bool isSaveButtonVisible() const;

    virtual int getPreferredHeight (int width) const;
    int setBoundsForWidth (int x, int y, int width);     // returns the height it took; folded: at most 87

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

protected:
    juce::Rectangle<int> getConfirmBounds() const { return confirm.getBounds(); }

private:
    int getRowWidth (const CResizableArea& row, int width, bool hasFoldButton) const;
    int getUnfoldedHeight (int width, bool hasFoldButton) const;
    std::vector<CResizableArea*> getRows() const;        // those there are, from the top
    void setRow (std::unique_ptr<CResizableArea>& formerRow, std::unique_ptr<CResizableArea> row);
    void foldOrUnfold();

    std::unique_ptr<CResizableArea> ranges, signals, overlays;
    std::unique_ptr<STCondition_Component> includeST;
    CHvButton confirm;
    CFormulaHyperlinkButton restore;
    std::unique_ptr<CHvButton> save;
    DoubleClickCountsOnce<CHvButton> foldBox;
    CArrowButton unfoldedArrow { "arrowBtn", ArrowDirection::down }, foldedArrow { "arrowBtn", ArrowDirection::up };
    SelectStockChoices committed;
    int toggleCellWidth = 160;
    static inline bool isUnfolded = true;                // for all panels: the next pool, and the way back, leave the list the same room

    JUCE_DECLARE_NON_COPYABLE (CSelectStockCondition)
};

// With a date, for pools whose items have a day.
class CTargetSelectStockCondition : public CSelectStockCondition
{
public:
    CTargetSelectStockCondition();

    Day  getDate() const { return date.getDay(); }       // no day: 全部
    void setDate (Day day) { date.setDay (day); }        // reports nothing
    void setAllowedDays (const std::set<Day>& days);
    std::function<void()> onDateChanged;                 // by the user

    void resized() override;
    void lookAndFeelChanged() override;

private:
    CDateBar date;
};

// The question before 清空已选; true: clear.
bool confirmClearing();
