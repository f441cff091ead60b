#include "formula/FormulaRunner.h"

#include "formula/Evaluator.h"

CFormulaRunner::CFormulaRunner (Listener* listener, const CFormulaMgr* store)
    : evaluator (std::make_unique<Evaluator> (listener, store))
{
}

CFormulaRunner::~CFormulaRunner() = default;

void CFormulaRunner::setSecurity (const std::string& code, int period) { evaluator->setSecurity (code, period); }
void CFormulaRunner::setBars (std::vector<v1::HisQuote> bars) { evaluator->setBars (std::move (bars)); }
int CFormulaRunner::runFormula (const CFormula& formula) { return evaluator->run (formula); }
int CFormulaRunner::getResultCode() const { return evaluator->getResultCode(); }
int CFormulaRunner::getBarCount() const { return evaluator->getBarCount(); }
const CResults& CFormulaRunner::getResults() const { return evaluator->getResults(); }

// Runs a formula over the market prices of a share, and hands the results, such as lines for a chart, to onResults().
// If there are no prices, or after an error, nothing is handed over.
void CFormulaExecuter::run (const std::shared_ptr<CFormula>& formula, const std::string& code, int period)
{
    if (formula == nullptr || code.empty())
        return;

    // Fetch the share's prices. They come in bars, each for one period, such as a day.
    runner.setSecurity (code, period);
    if (runner.getBarCount() == 0)
        return;
    const int errorCode = runner.runFormula (*formula);
    if (errorCode == 0)
        onResults (*formula, runner.getResults());
}
