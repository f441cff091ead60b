#include "K_Chart/page/IndicatorChooser.h"

#include "QZ_Common/MessageThread.h"
#include "formula/FormulaStore.h"

static constexpr int defaultTab = 0, userListTab = 1, houseTab = 2, groupTab = 3;

CK_FormulaTools& IndicatorChooser::createTabs()
{
    tabs = std::make_unique<CK_FormulaTools>();
    tabs->listener = this;
    return *tabs;
}

void IndicatorChooser::selectTab (int index)
{
    if (tabs == nullptr)                                 // small charts have no tabs
        return;
    tabs->selectTab (index);
    saveSelectedTab();
}

void IndicatorChooser::selectTabOf (const CFormula& formula)
{
    if (formula.isHouseIndicator())
        selectTab (houseTab);
    else
        selectTab (formula.isCommon ? userListTab : defaultTab);                 // isCommon: the user has put it on his own list
}

void IndicatorChooser::groupChosen (const juce::String& group)
{
    const bool isShown = indicators.showGroup (group);
    if (isShown && getSelectedTab() != groupTab)
        selectTab (groupTab);
}

// Shows an indicator, or a group of indicators, that the user has chosen in a menu or on another page.
void IndicatorChooser::show (const juce::String& name)
{
    // groupChosen() also selects the tab with the groups.
    if (CFormulaMgr::getInstance()->hasGroup (name.toStdString()))
        return groupChosen (name);

    // Below the chart, houseTab lists the house indicators, the program's own.
    indicators.showByName (name);
    selectTab (houseTab);
}

void IndicatorChooser::chooseIndicator() { callLater (*this, [this] { showFormulaManager (*this, ManagerMode::chooseAndMarkCommon); }); }

void IndicatorChooser::editFormula (const std::shared_ptr<CFormula>& formula)
{
    callLater (*this, [this, formula] { showFormulaEditorDialog ({ .formula = formula }, *this); });
}

void IndicatorChooser::previewFormula (const std::shared_ptr<CFormula>& formula)
{
    if (! indicators.preview (*formula))
        showTipDialog (TipKind::failure, { .heading = "预览失败"_s, .message = "K线图现在不能显示该公式！"_s });
}
