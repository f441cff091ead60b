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

// Shows the editor's formula on the K-line chart, which opens if it isn't on show. False: errorText tells the user what went wrong.
bool FormulaWindows::previewOnChart (const std::shared_ptr<CFormula>& formula, juce::String& errorText)
{
    if (pages.getStockView() != StockView::kLine)
        pages.openPage ({ .file = "stock_detail.json", .params = pages.getParamsOfShownPage(),
                          .openingOptions = makeObject ({ { "DetailType", (int) StockView::kLine } }) });

    const bool hasOpened = pages.getStockView() == StockView::kLine;
    if (! hasOpened)
        errorText = "K线图无法打开！"_s;
    else if (! pages.getContent().showFormula (formula))
        errorText = "K线图现在不能显示该公式！"_s;
    return errorText.isEmpty();
}
