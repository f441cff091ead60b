// What the fuzzers do with an input.
#pragma once

#include "formula/Archive.h"
#include "formula/Evaluator.h"
#include "formula/FormulaStore.h"

#include <filesystem>
#include <fstream>
#include <unistd.h>

class FuzzListener : public CFormulaRunner::Listener
{
public:
    explicit FuzzListener (int barCount)
    {
        for (int i = 0; i < barCount; ++i)
        {
            auto& bar = bars.emplace_back();
            bar.time = 1514908800 + i * 86400ll;
            bar.open = 10 + i % 3;
            bar.high = 13;
            bar.low = 9;
            bar.close = 10 + i % 4;
            bar.volume = i % 5 * 100;
        }
    }
    std::vector<v1::HisQuote> getBarSeries (const std::string&, int) override { return bars; }
    SecurityRecord getSecurityInfo (const std::string& code) override { return { code, "名称", "SH000001", 1e4 }; }

    std::vector<v1::HisQuote> bars;
};

inline CFormulaMgr& getFuzzStore()
{
    static CFormulaMgr store ("nowhere");
    if (store.getFormula ("MA") == nullptr)
    {
        auto formula = makeFormula (0);
        formula->setName ("MA");
        formula->setSource ("INPUT:N(2);X:MA(C,N);");
        formula->checkSource (&store);
        store.addFormula (formula);
    }
    return store;
}

inline void runFuzzed (const CFormula& formula)
{
    for (const int barCount : { 0, 1, 7 })
    {
        FuzzListener listener (barCount);
        Evaluator evaluator (&listener, &getFuzzStore());
        evaluator.setSecurity ("SH600000", 5);
        evaluator.run (formula, { .runningFormulas = {}, .instructionsLeft = 2000, .workLeft = 1e5, .memoryLeft = 1e6, .bars = {} });
    }
}

// The first byte is the type of the formula, the rest its source.
inline void fuzzSource (std::string_view input)
{
    if (input.empty())
        return;
    auto formula = makeFormula (input[0] & 3);
    formula->setName ("TEST");
    formula->setSource (std::string (input.substr (1)));
    if (! formula->checkSource (&getFuzzStore()).isError())
        runFuzzed (*formula);
}

// Instructions as they might stand in a damaged file.
inline void fuzzProgram (std::string_view input)
{
    auto formula = makeFormula (input.size() % 3 == 0 ? 2 : 0);
    formula->params.resize (1);
    formula->params[0].defaultValue = 2;
    formula->variableSlots = { 0, 0x10000, 1, 2 };
    formula->outputs.resize (3);
    formula->outputs[0].name = "ENTERLONG";
    formula->outputs[1].name = "EXITLONG";
    formula->texts = { "MA", "MA.X(3)", "" };
    formula->references = { { "MA", "X" }, { "SZ000001", "" } };
    formula->instructions.resize (input.size() / sizeof (Instruction));
    if (! formula->instructions.empty())
        std::memcpy (formula->instructions.data(), input.data(), formula->instructions.size() * sizeof (Instruction));
    runFuzzed (*formula);
}

// A file of the store, behind its header.
inline void fuzzFile (std::string_view input)
{
    static const std::string folder = "/dev/shm/formulas-" + std::to_string (getpid());
    std::filesystem::create_directories (folder);
    for (const char* name : { "sysFormula.dat", "commonFormula.dat", "customParamter.dat" })
        std::ofstream (folder + "/" + name, std::ios::binary) << getArchiveHeader() << input;
    CFormulaMgr store (folder);
    store.loadFormulas();
    for (const auto& formula : store.getAllFormulas())
        runFuzzed (*formula);
    std::filesystem::remove_all (folder);
}
