// Runs a formula over the bars of a security. Runners share nothing: several may run at once on different threads.
#pragma once

#include "formula/Formula.h"

#include <dvex/records.h>

#include <ctime>

class CFormulaMgr;
class Evaluator;

// Two values per bar, oldest first; fitted to the bars at their newest end.
struct ExtraSeries
{
    std::vector<double> pe;                           // PE
    std::vector<double> industryPe;                   // INDEXMPE
};

struct SecurityRecord
{
    std::string code;
    std::string name;
    std::string indexCode;                            // its market's index, for INDEXO ... INDEXDEC
    double capital = 0;                               // circulating shares
};

class CFormulaRunner
{
public:
    // Where the data come from. Called on the thread of the run, only while it lasts.
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual std::vector<v1::HisQuote> getBarSeries (const std::string& code, int period) = 0;    // oldest first
        virtual ExtraSeries getExtraSeries (const std::string& /*code*/) { return {}; }
        virtual SecurityRecord getSecurityInfo (const std::string& /*code*/) { return {}; }
        virtual double getSystemValue (int /*type*/) { return 0; }                                   // SYSPARAM (1 to 6)
        virtual int64_t getTime() { return std::time (nullptr); }                                    // CURRENTDATE, CURRENTTIME
        virtual bool mayRead (const std::string& /*formula*/) { return true; }                       // false: references to it have no value
    };

    // store: where references to other formulas are looked up; null: the program's.
    explicit CFormulaRunner (Listener* listener = nullptr, const CFormulaMgr* store = nullptr);
    ~CFormulaRunner();

    void setSecurity (const std::string& code, int period);                  // asks the listener for everything
    void setBars (std::vector<v1::HisQuote> bars);

    // 0: done. Otherwise a run code, see getFormulaMessage, and no results.
    int runFormula (const CFormula& formula);

    int getResultCode() const;
    int getBarCount() const;

    // Outputs in the order of the formula's descriptions, then drawings of intermediate variables. A trading signal's
    // line carries its code as thickness: ENTERLONG 2, EXITLONG 4, ENTERSHORT 8, EXITSHORT 16.
    const CResults& getResults() const;

private:
    std::unique_ptr<Evaluator> evaluator;
};

class CFormulaExecuter : public CFormulaRunner::Listener
{
public:
    explicit CFormulaExecuter (const CFormulaMgr* store = nullptr) : runner (this, store) {}

    void run (const std::shared_ptr<CFormula>& formula, const std::string& code, int period);       // nothing without bars
    int getResultCode() const { return runner.getResultCode(); }

    // After success only. The results are the receiver's: the next run makes new ones.
    virtual void onResults (const CFormula& formula, const CResults& results) = 0;

private:
    CFormulaRunner runner;
};
