#include "selection/ConditionPanel.h"

#include "constants/Literals.h"
#include "widgets/Callback.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowGap = 18, lineHeight = 18;
constexpr int confirmWidth = 70, confirmHeight = 30, foldGap = 26, foldWidth = 60, rightMargin = 16;
constexpr int restoreWidth = 90, restoreGap = 30, saveWidth = 90, saveGap = 10;
constexpr int roomBesideRows = 361, roomBesideRowsWithST = 140;                  // panels that ask for ST shares have longer rows
constexpr int foldableHeight = 90, foldedHeight = 87;
constexpr int rangeCellWidth = 130, radioCellWidth = 185;
constexpr int behindButtons = 0;                         // place of the rows among the parts of the panel: their right end may lie below buttons

std::vector<ChoiceItem> getDefaultRanges()
{
    return { { .text = "沪深A股"_s, .key = "qz_1_sec_8" }, { .text = "上证A股"_s, .key = "SHind365" }, { .text = "深证A股"_s, .key = "SZI00051" },
             { .text = "创业板"_s, .key = "SZI00131" }, { .text = "科创板"_s, .key = "qz_1_sec_101" } };
}

// Gives each choice its own text as key: the plate beside the text doesn't count.
std::vector<ChoiceItem> withKeys (std::vector<ChoiceItem> items)
{
    for (auto& item : items)
        item.key = item.text;
    return items;
}

std::vector<ChoiceItem> getDefaultSignals (bool singleChoice)
{
    if (singleChoice)
        return withKeys ({ { "放量上攻"_s, "上涨状态"_s }, { "趋势共振"_s, "上涨状态"_s }, { "震荡突破"_s, "震荡状态"_s },
                           { "探底回升"_s, "震荡状态"_s }, { "趋势反转"_s, "下跌状态"_s }, { "背离反弹"_s, "下跌状态"_s } });
    return { { "orva", "蓝变粉"_s }, { "操盘提醒"_s, "站上中轨"_s }, { "多空资金"_s, "开始进场"_s }, { "底部出击"_s, "吸筹完毕"_s },
             { "中期彩带"_s, "蓝变粉"_s }, { "中期彩带"_s, "维持粉色"_s }, { "量能黄金"_s, "放量金柱"_s } };
}

std::vector<ChoiceItem> getDefaultOverlays()
{
    return withKeys ({ { "资金增持"_s, "资金"_s }, { "快速增持"_s, "资金"_s }, { "火速增持"_s, "资金"_s }, { "极速增持"_s, "资金"_s }, { "顺藤摸瓜"_s, "技术"_s },
                       { "空中加油"_s, "技术"_s }, { "双维优选1"_s, "组合"_s }, { "双维优选2"_s, "组合"_s }, { "双维优选3"_s, "组合"_s } });
}
}

// The conditions above a list of shares: rows of choices, 确定, a link that restores the usual choices, and a button that folds a high panel.
CSelectStockCondition::CSelectStockCondition() : confirm ("确定"_s), restore ("恢复默认"_s)
{
    confirm.setFont (makeYaHeiFont (20.0f));
    confirm.onClick = [this]
    {
        const SafePointer self (this);
        runCallback (onConfirm);
        if (self != nullptr)
            committed = getChoices();
    };
    addAndMakeVisible (confirm);

    restore.setFont (makeYaHeiFont (20.0f, juce::Font::underlined));
    restore.onClick = [this] { runCallback (onRestoreDefault); };
    addAndMakeVisible (restore);

    foldBox.onClick = [this] { foldOrUnfold(); };
    for (auto* arrow : { &unfoldedArrow, &foldedArrow })
    {
        arrow->setInterceptsMouseClicks (false, false);
        foldBox.addChildComponent (*arrow);
    }
    addChildComponent (foldBox);
    CSelectStockCondition::lookAndFeelChanged();
}

CSelectStockCondition::~CSelectStockCondition() = default;

// Puts a row in the place of the one that the panel had before.
void CSelectStockCondition::setRow (std::unique_ptr<CResizableArea>& formerRow, std::unique_ptr<CResizableArea> row)
{
    formerRow = std::move (row);
    addAndMakeVisible (*formerRow, behindButtons);
}

void CSelectStockCondition::createRangeRow() { setRow (ranges, std::make_unique<CToggleChoice> ("选股范围 :"_s, getDefaultRanges(), rangeCellWidth)); }

// The row of signals. The page may name them; otherwise they are the usual ones.
void CSelectStockCondition::createConditionRow (bool singleChoice, const std::vector<ChoiceItem>& items)
{
    const auto& choices = items.empty() ? getDefaultSignals (singleChoice) : items;
    if (singleChoice)
        setRow (signals, std::make_unique<CRadioChoice> ("特色指标 :"_s, choices, radioCellWidth));
    else
        setRow (signals, std::make_unique<CToggleChoice> ("特色指标 :"_s, choices, toggleCellWidth));
}

// The row of conditions that narrow the pool further. The page may name them; otherwise a single choice has the usual ones.
void CSelectStockCondition::createOverlayRow (bool singleChoice, const std::vector<ChoiceItem>& items)
{
    if (singleChoice)
        setRow (overlays, std::make_unique<CRadioChoice> ("叠加条件 :"_s, items.empty() ? getDefaultOverlays() : items, radioCellWidth));
    else
        setRow (overlays, std::make_unique<CToggleChoice> ("叠加条件 :"_s, items, toggleCellWidth));
}

void CSelectStockCondition::createSTRow()
{
    includeST = std::make_unique<STCondition_Component>();
    addAndMakeVisible (*includeST, behindButtons);
}

void CSelectStockCondition::createSaveButton()
{
    save = std::make_unique<CHvButton> ("保存组合"_s);
    save->setFont (makeYaHeiFont (20.0f));
    save->onClick = [this] { runCallback (onSaveCombination); };
    addAndMakeVisible (*save);
    lookAndFeelChanged();
}

// The overlays stand in lines of six at most.
void CSelectStockCondition::setOverlayPerLine()
{
    if (overlays != nullptr)
        overlays->maxPerLine = 6;
}

//======================================================================================================================
SelectStockChoices CSelectStockCondition::getChoices() const
{
    SelectStockChoices choices;
    if (ranges != nullptr)
        choices.ranges = ranges->getChoices();
    if (signals != nullptr)
        choices.signals = signals->getChoices();
    if (overlays != nullptr)
        choices.overlays = overlays->getChoices();
    choices.includeST = includeST != nullptr && includeST->isIncludeST();
    return choices;
}

// Switches the buttons on and off without a report. With `commit`, the choices count as confirmed by the user, too.
void CSelectStockCondition::setChoices (const SelectStockChoices& choices, bool commit)
{
    const auto set = [commit] (CResizableArea* row, const juce::StringArray& chosen, juce::StringArray& committedInRow)
    {
        if (row == nullptr)                              // this panel doesn't have the row
            return;
        row->setChoices (chosen);
        if (commit)
            committedInRow = chosen;
    };
    set (ranges.get(), choices.ranges, committed.ranges);
    set (signals.get(), choices.signals, committed.signals);
    set (overlays.get(), choices.overlays, committed.overlays);
    if (includeST != nullptr)
    {
        includeST->setIncludeST (choices.includeST);
        if (commit)
            committed.includeST = choices.includeST;
    }
}

// For panels where only one signal can be on. An empty text switches it off. With `commit`, the signal counts as confirmed by the user, too.
void CSelectStockCondition::setSelectedConditions (const juce::String& signal, bool commit)
{
    if (signals == nullptr)
        return;
    const auto chosen = signal.isEmpty() ? juce::StringArray() : juce::StringArray (signal);
    signals->setChoices (chosen);
    if (commit)
        committed.signals = chosen;
}

//======================================================================================================================
void CSelectStockCondition::setRestoreText (const juce::String& text) { restore.setButtonText (text); }

// For pages where the server may choose in place of the user. Their panels have no other rows than these two.
void CSelectStockCondition::setChoicesEnabled (bool enabled)
{
    for (auto* row : { ranges.get(), signals.get() })
        if (row != nullptr)
            row->setChoicesEnabled (enabled);
    confirm.setEnabled (enabled);
    restore.setEnabled (enabled);
}

void CSelectStockCondition::setContentVisible (bool visible)
{
    for (auto* row : getRows())
        row->setVisible (visible);
    if (includeST != nullptr)
        includeST->setVisible (visible);
    confirm.setVisible (visible);
    restore.setVisible (visible);
}

void CSelectStockCondition::setSaveButtonVisible (bool visible)
{
    if (save != nullptr)
        save->setVisible (visible);
}

bool CSelectStockCondition::isSaveButtonVisible() const { return save != nullptr && save->isVisible(); }

// The rows that this panel has, from the top.
std::vector<CResizableArea*> CSelectStockCondition::getRows() const
{
    std::vector<CResizableArea*> rows;
    for (auto* row : { ranges.get(), signals.get(), overlays.get() })
        if (row != nullptr)
            rows.push_back (row);
    return rows;
}

// The width that a row of choices may take. Rows leave room free at their right: the first one at least that of the buttons beside it.
int CSelectStockCondition::getRowWidth (const CResizableArea& row, int width, bool hasFoldButton) const
{
    const int saveRoom = save != nullptr ? saveGap + saveWidth : 0;
    const int usualRoom = includeST != nullptr ? roomBesideRowsWithST : roomBesideRows + saveRoom;
    const bool isFirstRow = &row == getRows().front();
    if (! isFirstRow)
        return width - usualRoom;

    const int foldRoom = hasFoldButton ? rightMargin + foldWidth : 0;
    const int buttonsRoom = foldGap + foldRoom + confirmWidth + restoreGap + restoreWidth + saveRoom;
    return width - juce::jmax (usualRoom, buttonsRoom);
}

// The height of the whole panel, with all lines into which its rows wrap.
int CSelectStockCondition::getUnfoldedHeight (int width, bool hasFoldButton) const
{
    int height = rowGap;
    for (const auto* row : getRows())
        height += rowGap + row->getSizeForWidth (getRowWidth (*row, width, hasFoldButton)).y;
    return includeST != nullptr ? height + rowGap + lineHeight : height;
}

// A panel gets a button that folds it only if it is high. This button takes room from the first row, which may then need another line.
int CSelectStockCondition::getPreferredHeight (int width) const
{
    const int heightWithoutFoldButton = getUnfoldedHeight (width, false);
    const bool needsFoldButton = heightWithoutFoldButton > foldableHeight;
    return needsFoldButton ? getUnfoldedHeight (width, true) : heightWithoutFoldButton;
}

// Places the panel in its page, and returns the height that it takes there.
int CSelectStockCondition::setBoundsForWidth (int x, int y, int width)
{
    int height = getPreferredHeight (width);
    const bool canFold = height > foldableHeight;
    foldBox.setVisible (canFold);
    unfoldedArrow.setVisible (isUnfolded);
    foldedArrow.setVisible (! isUnfolded);
    if (canFold && ! isUnfolded)
        height = foldedHeight;
    setBounds (x, y, width, height);
    resized();                                           // the buttons move even if the bounds stay the same
    return height;
}

// The page places the panel anew, and gives the list below the rest of the height.
void CSelectStockCondition::foldOrUnfold()
{
    isUnfolded = ! isUnfolded;
    if (auto* page = getParentComponent())
        page->resized();
}

void CSelectStockCondition::resized()
{
    const auto rows = getRows();
    int y = rowGap;
    for (auto* row : rows)
    {
        const auto size = row->getSizeForWidth (getRowWidth (*row, getWidth(), foldBox.isVisible()));
        row->setBounds (0, y, size.x, size.y);
        y += size.y + rowGap;
    }
    if (includeST != nullptr)
        includeST->setBounds (0, y, 300, lineHeight);

    // The buttons stand beside the first row. Without rows, they are centred on the question for ST shares.
    int buttonY = 0;
    if (! rows.empty())
        buttonY = rowGap;
    else if (includeST != nullptr)
        buttonY = rowGap + (lineHeight - confirmHeight) / 2;

    const int foldRoom = foldBox.isVisible() ? rightMargin + foldWidth : 0;
    const int confirmRight = getWidth() - foldGap - foldRoom;
    confirm.setBounds (confirmRight - confirmWidth, buttonY, confirmWidth, confirmHeight);
    foldBox.setBounds (confirmRight + foldGap, buttonY, foldWidth, confirmHeight);
    for (auto* arrow : { &unfoldedArrow, &foldedArrow })
        arrow->setBounds (foldBox.getLocalBounds().withSizeKeepingCentre (15, 10));
    restore.setBounds (confirm.getX() - restoreGap - restoreWidth, confirm.getBounds().getCentreY() - 9, restoreWidth, lineHeight);
    if (save != nullptr)
        save->setBounds (restore.getX() - saveGap - saveWidth, restore.getY(), saveWidth, lineHeight);
}

void CSelectStockCondition::lookAndFeelChanged()
{
    const auto text = getSkinColour (skin::selection::text);
    restore.setColour (juce::HyperlinkButton::textColourId, text.withMultipliedAlpha (0.6f));
    for (const int id : { skin::button::fill, skin::button::fillHover })
        foldBox.setColour (id, getSkinColour (skin::selection::treeGroup));
    unfoldedArrow.setColour (text);
    foldedArrow.setColour (text);
    if (save != nullptr)
    {
        for (const int id : { skin::button::fill, skin::button::fillHover })
            save->setColour (id, juce::Colours::transparentWhite);
        save->setColour (skin::button::text, text);
        save->setColour (skin::button::textHover, getSkinColour (skin::selection::accent));
    }
}

void CSelectStockCondition::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

// The conditions above a list of shares that the server picks on certain days: the user can also choose the day.
CTargetSelectStockCondition::CTargetSelectStockCondition() : date ("全部"_s)
{
    date.clearable = true;
    date.onDateChanged = [this] { runCallback (onDateChanged); };
    addAndMakeVisible (date);
    CTargetSelectStockCondition::lookAndFeelChanged();
}

// The user can choose only days on which the server has picked shares.
void CTargetSelectStockCondition::setAllowedDays (const std::set<Day>& days)
{
    date.setAllowedDays (days);
    date.setDayLimits (days.empty() ? DayRange() : DayRange { *days.begin(), *days.rbegin() });
}

void CTargetSelectStockCondition::resized()
{
    CSelectStockCondition::resized();

    // The date stands at the right end: beside 确定 if there is room, else below.
    constexpr int dateWidth = 150, dateHeight = 30, margin = 15;
    const auto confirmArea = getConfirmBounds();
    const int dateX = getWidth() - margin - dateWidth;
    const bool hasRoomBesideConfirm = confirmArea.getRight() < dateX;
    const int dateY = hasRoomBesideConfirm ? (getHeight() - dateHeight) / 2 : confirmArea.getBottom() + 5;
    date.setBounds (dateX, dateY, dateWidth, dateHeight);
}

void CTargetSelectStockCondition::lookAndFeelChanged()
{
    CSelectStockCondition::lookAndFeelChanged();
    date.setColours (juce::Colour (0xff999999), juce::Colours::transparentWhite, getSkinColour (skin::selection::text));
}

// Asks whether all conditions may be cleared.
bool confirmClearing()
{
    return showMessageComponentDialog ({ .title = "塔恩维克"_s, .heading = "清空所有选股条件"_s, .cancelText = "取消"_s }) == dialogOk;
}
