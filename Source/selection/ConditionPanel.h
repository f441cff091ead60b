// The conditions over a pool of shares: rows of choices with 确定 and a link that restores them. The page says which rows there
// are, gives the panel its place with setBoundsForWidth and asks for the shares.
#pragma once

#include "selection/ChoiceRows.h"
#include "widgets/Calendar.h"
#include "widgets/DoubleClicks.h"

struct SelectStockChoices
{
    juce::StringArray ranges {}, signals {}, furtherConditions {};
    bool includeST = false;

    bool operator== (const SelectStockChoices&) const = default;
};

std::vector<ChoiceItem> getDefaultOverlays();

class CSelectStockCondition : public juce::Component
{
public:
    CSelectStockCondition();

    // Rows, from the top
    void createRangeRow();                                                                       // 选股范围
    void createConditionRow (bool singleChoice);                                                 // 特色指标
    void createOverlayRow (bool singleChoice, const std::vector<ChoiceItem>& items = getDefaultOverlays());        // 叠加条件
    void createSTRow();
    void createSaveButton();                                                                     // hidden at first
    void setOverlayPerLine() { furtherConditionsRow->maxPerLine = 6; }                           // six further conditions in a line
    void setToggleCellWidth (int width) { toggleCellWidth = width; }                             // before the rows are made

    std::function<void()> onConfirm;                     // 确定; the choices are confirmed afterwards
    std::function<void()> onRestoreDefault;              // the link was clicked: the page restores its defaults
    std::function<void()> onSaveCombination;

    // Parts without a row are empty when read and left alone when set.
    SelectStockChoices getChoices() const;
    SelectStockChoices completeChoices();                // the confirmed ranges and signals are chosen again where there are none
    void setChoices (const SelectStockChoices& choices);
    void setCommittedChoices (const SelectStockChoices& choices);
    const SelectStockChoices& getCommittedChoices() const { return committedChoices; }

    // The same for the signal alone, where only one can be on. An empty text: none is
    juce::String getSelectedConditions() const { return getChoices().signals[0]; }
    void setSelectedConditions (const juce::String& signal) { signalRow->setChoices (signal); }
    juce::String getCommittedCondition() const { return committedChoices.signals[0]; }

    void setRestoreText (const juce::String& text) { restoreLink.setButtonText (text); }         // "恢复默认"
    void setChoicesEnabled (bool enabled);
    void setContentVisible (bool visible);
    void setSaveButtonVisible (bool visible) { saveLink->setVisible (visible); }
    bool isSaveButtonVisible() const { return saveLink->isVisible(); }

    int getPreferredHeight (int width) const;
    int setBoundsForWidth (int x, int y, int width);     // returns the height

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    int getRowWidth (const CResizableArea& row, int panelWidth, bool hasFoldButton) const;
    bool hasLongRows() const { return includeSTRow != nullptr; }
    int getButtonsWidth (bool hasFoldButton) const;
    int getUnfoldedHeight (int width, bool hasFoldButton) const;
    std::vector<CResizableArea*> getRows() const;
    void placeButtons();
    void foldOrUnfold();
    void confirmChoices();

    std::unique_ptr<CResizableArea> rangeRow, signalRow, furtherConditionsRow;
    std::unique_ptr<STCondition_Component> includeSTRow;
    CHvButton confirmButton;
    CFormulaHyperlinkButton restoreLink;
    std::unique_ptr<CHvButton> saveLink;
    DoubleClickCountsOnce<CHvButton> foldButton;
    CArrowButton arrowWhenUnfolded { "arrowBtn", ArrowDirection::down }, arrowWhenFolded { "arrowBtn", ArrowDirection::up };
    SelectStockChoices committedChoices;
    int toggleCellWidth = 160;
    static inline bool isUnfolded = true;                // for the panels of all pages, so that their lists have the same room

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
