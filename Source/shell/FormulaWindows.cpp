#include "shell/FormulaWindows.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "shell/framework/ComponentMgr.h"

namespace
{
// To the K-line chart, if it is on show.
void postToChart (HubCommand::Number command)
{
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (command).to ("KChart"));
}
}

// Opens 公式管理 when the key press or the menu that asked for it is over.
void FormulaWindows::openFormulaManager()
{
    callLater (*this, [this] { showFormulaManager (*this, ManagerMode::manage); });
}

// The user may have deleted a formula that is on show: the chart takes it away.
void FormulaWindows::managerClosed() { postToChart (HubCommand::checkFormulas); }

// A formula has joined the common ones, or left them. The chart offers these for a quick choice.
void FormulaWindows::commonFlagChanged (const CFormula&, bool) { postToChart (HubCommand::commonFormulasChanged); }

void FormulaWindows::formulasChanged() { postToChart (HubCommand::formulasChanged); }

// A formula computes an indicator, such as a curve, from the prices of a stock. The user wants to see what the formula
// in the editor looks like on the K-line chart, a price chart. False: it can't be shown, and errorText tells him why.
bool FormulaWindows::previewOnChart (const std::shared_ptr<CFormula>& formula, juce::String& errorText)
{
    // If another page or view is on show, the chart opens first.
    if (pages.getStockView() != StockView::kLine)
        pages.openPage ({ .file = "stock_detail.json", .params = pages.getParamsOfShownPage(),
                          .openingOptions = makeObject ({ { "DetailType", (int) StockView::kLine } }) });

    // A page doesn't open, for instance, if there is no room for its tab.
    const bool isChartOpen = pages.getStockView() == StockView::kLine;
    if (! isChartOpen)
        errorText = "K线图无法打开！"_s;
    else if (! pages.getContent().showFormula (formula))
        errorText = "K线图现在不能显示该公式！"_s;
    return errorText.isEmpty();
}
