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

// Runs the formula over all bars of a security and hands the results to onResults. Nothing happens without bars or after an error.
void CFormulaExecuter::run (const std::shared_ptr<CFormula>& formula, const std::string& code, int period)
{
    if (formula == nullptr || code.empty())
        return;
    runner.setSecurity (code, period);
    if (runner.getBarCount() == 0)
        return;
    const int errorCode = runner.runFormula (*formula);
    if (errorCode == 0)
        onResults (*formula, runner.getResults());
}
