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
constexpr int buttonHeight = 30, confirmWidth = 70, confirmGap = 26, foldWidth = 60, rightMargin = 16;
constexpr int restoreWidth = 90, restoreGap = 30, saveWidth = 90, saveGap = 10;
constexpr int mostHeightWithoutFoldButton = 90, foldedHeight = 87;
constexpr int rangeCellWidth = 130, radioCellWidth = 185;

std::vector<ChoiceItem> getDefaultRanges()
{
    return { { .text = "沪深A股"_s, .key = "qz_1_sec_8" }, { .text = "上证A股"_s, .key = "SHind365" }, { .text = "深证A股"_s, .key = "SZI00051" },
             { .text = "创业板"_s, .key = "SZI00131" }, { .text = "科创板"_s, .key = "qz_1_sec_101" } };
}

// The feature indicators, each with the state of the market in which it helps.
std::vector<ChoiceItem> getIndicators()
{
    return { { "放量上攻"_s, "上涨状态"_s }, { "趋势共振"_s, "上涨状态"_s }, { "震荡突破"_s, "震荡状态"_s },
             { "探底回升"_s, "震荡状态"_s }, { "趋势反转"_s, "下跌状态"_s }, { "背离反弹"_s, "下跌状态"_s } };
}

// What indicators may signal: the name of the indicator, and its signal.
std::vector<ChoiceItem> getIndicatorSignals()
{
    return { { "orva", "蓝变粉"_s }, { "操盘提醒"_s, "站上中轨"_s }, { "多空资金"_s, "开始进场"_s }, { "底部出击"_s, "吸筹完毕"_s },
             { "中期彩带"_s, "蓝变粉"_s }, { "中期彩带"_s, "维持粉色"_s }, { "量能黄金"_s, "放量金柱"_s } };
}
}

// Conditions that narrow a list further, each with what it is about: funds, technique, or both.
std::vector<ChoiceItem> getDefaultOverlays()
{
    return { { "资金增持"_s, "资金"_s }, { "快速增持"_s, "资金"_s }, { "火速增持"_s, "资金"_s }, { "极速增持"_s, "资金"_s }, { "顺藤摸瓜"_s, "技术"_s },
             { "空中加油"_s, "技术"_s }, { "双维优选1"_s, "组合"_s }, { "双维优选2"_s, "组合"_s }, { "双维优选3"_s, "组合"_s } };
}

// The conditions above a list of shares: rows of choices, 确定, a link that restores the usual choices, and a button that folds a high panel.
CSelectStockCondition::CSelectStockCondition() : confirmButton ("确定"_s), restoreLink ("恢复默认"_s)
{
    confirmButton.setFont (makeYaHeiFont (20.0f));
    confirmButton.onClick = [this] { confirmChoices(); };
    addAndMakeVisible (confirmButton);

    restoreLink.setFont (makeYaHeiFont (20.0f, juce::Font::underlined));
    restoreLink.onClick = [this] { runCallback (onRestoreDefault); };
    addAndMakeVisible (restoreLink);

    foldButton.onClick = [this] { foldOrUnfold(); };
    for (auto* arrow : { &arrowWhenUnfolded, &arrowWhenFolded })
    {
        arrow->setInterceptsMouseClicks (false, false);
        foldButton.addChildComponent (*arrow);
    }
    addChildComponent (foldButton);
    lookAndFeelChanged();
}

void CSelectStockCondition::createRangeRow()
{
    rangeRow = std::make_unique<CToggleChoice> ("选股范围 :"_s, getDefaultRanges(), rangeCellWidth);
    addAndMakeVisible (*rangeRow);
}

// Adds the row 特色指标 (special indicators) to the conditions for shares. An indicator is a formula that gives a signal
// when the latest prices and trade of a share fit a rule. The user chooses either a single indicator, or any number of
// signals.
void CSelectStockCondition::createConditionRow (bool singleChoice)
{
    if (singleChoice)
        signalRow = std::make_unique<CRadioChoice> ("特色指标 :"_s, getIndicators(), radioCellWidth);
    else
        signalRow = std::make_unique<CToggleChoice> ("特色指标 :"_s, getIndicatorSignals(), toggleCellWidth);
    addAndMakeVisible (*signalRow);
}

// Adds the row 叠加条件 (further conditions). They leave fewer of the shares that the other rows have found. The user can
// switch on either one of them, or any number.
void CSelectStockCondition::createOverlayRow (bool singleChoice, const std::vector<ChoiceItem>& items)
{
    if (singleChoice)
        furtherConditionsRow = std::make_unique<CRadioChoice> ("叠加条件 :"_s, items, radioCellWidth);
    else
        furtherConditionsRow = std::make_unique<CToggleChoice> ("叠加条件 :"_s, items, toggleCellWidth);
    addAndMakeVisible (*furtherConditionsRow);
}

void CSelectStockCondition::createSTRow()
{
    includeSTRow = std::make_unique<STCondition_Component>();
    addAndMakeVisible (*includeSTRow);
}

void CSelectStockCondition::createSaveButton()
{
    saveLink = std::make_unique<CHvButton> ("保存组合"_s);
    saveLink->setFont (makeYaHeiFont (20.0f));
    saveLink->onClick = [this] { runCallback (onSaveCombination); };
    addChildComponent (*saveLink);
    lookAndFeelChanged();
}

// What the user has chosen, whether he has confirmed it or not. Rows that this panel lacks are empty.
SelectStockChoices CSelectStockCondition::getChoices() const
{
    SelectStockChoices choices;
    if (rangeRow != nullptr)
        choices.ranges = rangeRow->getChoices();
    if (signalRow != nullptr)
        choices.signals = signalRow->getChoices();
    if (furtherConditionsRow != nullptr)
        choices.furtherConditions = furtherConditionsRow->getChoices();
    choices.includeST = includeSTRow != nullptr && includeSTRow->isIncludeST();
    return choices;
}

// Returns what the user has chosen for a search: the ranges of shares to look through, the signals that the shares must
// show, and more. If he has chosen no range or no signal, those that he confirmed last are chosen again.
SelectStockChoices CSelectStockCondition::completeChoices()
{
    auto choices = getChoices();
    if (choices.ranges.isEmpty())
        choices.ranges = committedChoices.ranges;
    if (choices.signals.isEmpty())
        choices.signals = committedChoices.signals;

    // The user sees in the panel what was added.
    setChoices (choices);
    return choices;
}

// Switches these choices on in the rows of the panel, and all others off. ST shares are those in special treatment.
void CSelectStockCondition::setChoices (const SelectStockChoices& choices)
{
    if (rangeRow != nullptr)
        rangeRow->setChoices (choices.ranges);
    if (signalRow != nullptr)
        signalRow->setChoices (choices.signals);
    if (furtherConditionsRow != nullptr)
        furtherConditionsRow->setChoices (choices.furtherConditions);
    if (includeSTRow != nullptr)
        includeSTRow->setIncludeST (choices.includeST);
}

// Shows these choices, which count as confirmed by the user.
void CSelectStockCondition::setCommittedChoices (const SelectStockChoices& choices)
{
    setChoices (choices);
    committedChoices = choices;
}

// 确定 was clicked. The page may still complete the choices, so they are remembered afterwards.
void CSelectStockCondition::confirmChoices()
{
    const SafePointer self (this);
    runCallback (onConfirm);
    if (self != nullptr)
        committedChoices = getChoices();
}

// While the server chooses the shares, the user can't change the conditions.
void CSelectStockCondition::setChoicesEnabled (bool enabled)
{
    for (auto* row : getRows())
        row->setChoicesEnabled (enabled);
    confirmButton.setEnabled (enabled);
    restoreLink.setEnabled (enabled);
}

// Hides the rows and their buttons while the page has no conditions to show.
void CSelectStockCondition::setContentVisible (bool visible)
{
    for (auto* row : getRows())
        row->setVisible (visible);
    if (includeSTRow != nullptr)
        includeSTRow->setVisible (visible);
    confirmButton.setVisible (visible);
    restoreLink.setVisible (visible);
}

// The rows of choices that this panel has, from the top.
std::vector<CResizableArea*> CSelectStockCondition::getRows() const
{
    std::vector<CResizableArea*> rows;
    for (auto* row : { rangeRow.get(), signalRow.get(), furtherConditionsRow.get() })
        if (row != nullptr)
            rows.push_back (row);
    return rows;
}

// Finds how wide a row of choices may be in this panel. The panel has buttons at the right end of its first row.
int CSelectStockCondition::getRowWidth (const CResizableArea& row, int panelWidth, bool hasFoldButton) const
{
    // In a panel with short rows, all rows end at the same place, left of the buttons.
    constexpr int spaceBesideShortRows = 361;
    if (! hasLongRows())
        return panelWidth - spaceBesideShortRows;

    // In a panel with long rows, the first row ends at the buttons. The other rows may reach below the buttons.
    constexpr int spaceBesideLowerRows = 140;
    const bool isFirstRow = &row == getRows().front();
    return panelWidth - (isFirstRow ? getButtonsWidth (hasFoldButton) : spaceBesideLowerRows);
}

// The width of all buttons beside the first row, with the gaps between them.
int CSelectStockCondition::getButtonsWidth (bool hasFoldButton) const
{
    int width = restoreWidth + restoreGap + confirmWidth + confirmGap;
    if (saveLink != nullptr)
        width += saveWidth + saveGap;
    if (hasFoldButton)
        width += foldWidth + rightMargin;
    return width;
}

// The height of the panel with all its rows of choices. Some panels have one more line, about shares in special treatment (ST).
int CSelectStockCondition::getUnfoldedHeight (int width, bool hasFoldButton) const
{
    int height = rowGap;
    for (const auto* row : getRows())
        height += rowGap + row->getSizeForWidth (getRowWidth (*row, width, hasFoldButton)).y;
    return includeSTRow != nullptr ? height + rowGap + lineHeight : height;
}

// Finds how high this panel is if all its rows of choices are seen. A high panel gets a button that folds it. Beside
// this button, there is less room for the choices, so they may need more lines.
int CSelectStockCondition::getPreferredHeight (int width) const
{
    constexpr bool withoutFoldButton = false, withFoldButton = true;
    const int heightWithoutFoldButton = getUnfoldedHeight (width, withoutFoldButton);
    const bool needsFoldButton = heightWithoutFoldButton > mostHeightWithoutFoldButton;
    return needsFoldButton ? getUnfoldedHeight (width, withFoldButton) : heightWithoutFoldButton;
}

// Places this panel with rows of choices in its page, and returns its height. A high panel has a button that folds it,
// so that only its top is seen.
int CSelectStockCondition::setBoundsForWidth (int x, int y, int width)
{
    int height = getPreferredHeight (width);
    const bool hasFoldButton = height > mostHeightWithoutFoldButton;
    if (hasFoldButton && ! isUnfolded)
        height = foldedHeight;

    // Both arrows are inside the fold button, which shows one of them.
    foldButton.setVisible (hasFoldButton);
    arrowWhenUnfolded.setVisible (isUnfolded);
    arrowWhenFolded.setVisible (! isUnfolded);
    setBounds (x, y, width, height);
    return height;
}

// The page places the panel anew, and gives the list below the rest of the height.
void CSelectStockCondition::foldOrUnfold()
{
    isUnfolded = ! isUnfolded;
    if (auto* page = getParentComponent())
        page->resized();
}

// Places the rows of choices from the top. The last row asks whether shares in special treatment (ST) are picked, too.
void CSelectStockCondition::resized()
{
    placeButtons();
    int y = rowGap;
    for (auto* row : getRows())
    {
        const auto size = row->getSizeForWidth (getRowWidth (*row, getWidth(), foldButton.isVisible()));
        row->setBounds (0, y, size.x, size.y);
        y += size.y + rowGap;
    }

    constexpr int includeSTRowWidth = 300;
    if (includeSTRow != nullptr)
        includeSTRow->setBounds (0, y, includeSTRowWidth, lineHeight);
}

// The buttons stand beside the first row, and are placed from the right.
void CSelectStockCondition::placeButtons()
{
    auto area = juce::Rectangle<int> (0, rowGap, getWidth(), buttonHeight);
    if (foldButton.isVisible())
    {
        area.removeFromRight (rightMargin);
        foldButton.setBounds (area.removeFromRight (foldWidth));
        for (auto* arrow : { &arrowWhenUnfolded, &arrowWhenFolded })
            arrow->setBounds (foldButton.getLocalBounds().withSizeKeepingCentre (15, 10));
    }
    area.removeFromRight (confirmGap);
    confirmButton.setBounds (area.removeFromRight (confirmWidth));

    auto linkArea = area.withSizeKeepingCentre (area.getWidth(), lineHeight);
    linkArea.removeFromRight (restoreGap);
    restoreLink.setBounds (linkArea.removeFromRight (restoreWidth));
    if (saveLink != nullptr)
    {
        linkArea.removeFromRight (saveGap);
        saveLink->setBounds (linkArea.removeFromRight (saveWidth));
    }
}

void CSelectStockCondition::lookAndFeelChanged()
{
    const auto text = getSkinColour (skin::selection::text);
    restoreLink.setColour (juce::HyperlinkButton::textColourId, text.withMultipliedAlpha (0.6f));
    for (const int id : { skin::button::fill, skin::button::fillHover })
        foldButton.setColour (id, getSkinColour (skin::selection::treeGroup));
    arrowWhenUnfolded.setColour (text);
    arrowWhenFolded.setColour (text);
    if (saveLink != nullptr)
    {
        for (const int id : { skin::button::fill, skin::button::fillHover })
            saveLink->setColour (id, juce::Colours::transparentWhite);
        saveLink->setColour (skin::button::text, text);
        saveLink->setColour (skin::button::textHover, getSkinColour (skin::selection::accent));
    }
}

void CSelectStockCondition::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

// The conditions above a list of shares that the server picks on certain days: the user can also choose the day.
CTargetSelectStockCondition::CTargetSelectStockCondition() : date ("全部"_s)
{
    date.clearable = true;
    date.onDateChanged = [this] { runCallback (onDateChanged); };
    addAndMakeVisible (date);
    lookAndFeelChanged();
}

// The user can choose only days on which the server has picked shares.
void CTargetSelectStockCondition::setAllowedDays (const std::set<Day>& days)
{
    date.setAllowedDays (days);
    date.setDayLimits (days.empty() ? DayRange() : DayRange { *days.begin(), *days.rbegin() });
}

// The date stands at the right end, below the buttons.
void CTargetSelectStockCondition::resized()
{
    CSelectStockCondition::resized();
    constexpr int dateWidth = 150, dateHeight = 30, dateMargin = 15, dateY = rowGap + buttonHeight + 5;
    date.setBounds (getWidth() - dateMargin - dateWidth, dateY, dateWidth, dateHeight);
}

void CTargetSelectStockCondition::lookAndFeelChanged()
{
    CSelectStockCondition::lookAndFeelChanged();
    date.setColours (juce::Colour (0xff999999), juce::Colours::transparentWhite, getSkinColour (skin::selection::text));
}

bool confirmClearing()
{
    return showMessageComponentDialog ({ .title = "塔恩维克"_s, .heading = "清空所有选股条件"_s, .cancelText = "取消"_s }) == dialogOk;
}
