#include "shell/FormulaWindows.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "shell/framework/ComponentMgr.h"

namespace
{
void postToChart (HubCommand::Number command)
{
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (command).to ("KChart"));
}
}

// Waits until the key or the menu that asked for the window is done.
void FormulaWindows::openFormulaManager()
{
    callLater (*this, [this] { showFormulaManager (*this, ManagerMode::manage); });
}

void FormulaWindows::managerClosed() { postToChart (HubCommand::checkFormulas); }
void FormulaWindows::commonFlagChanged (const CFormula&, bool) { postToChart (HubCommand::commonFormulasChanged); }
void FormulaWindows::formulasChanged() { postToChart (HubCommand::formulasChanged); }

// On the K-line chart of the security that is on show.
bool FormulaWindows::previewOnChart (const std::shared_ptr<CFormula>& formula, juce::String& errorText)
{
    if (pages.getStockView() != StockView::kLine)
        pages.openPage ({ .file = "stock_detail.json", .params = pages.getShownParams(),
                          .extend = makeObject ({ { "DetailType", (int) StockView::kLine } }) });
    if (pages.getStockView() != StockView::kLine)
        errorText = "K线图无法打开！"_s;
    else if (! pages.getContent().showFormula (formula))
        errorText = "K线图现在不能显示该公式！"_s;
    return errorText.isEmpty();
}
