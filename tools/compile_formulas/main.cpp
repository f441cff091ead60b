// compile_formulas SOURCES FILE: makes the file of the shipped formulas from their texts.
#include "formula/Compiler.h"
#include "formula/FormulaStore.h"
#include "formula/FormulaText.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

namespace {

struct Source
{
    std::filesystem::path path;
    FormulaText text;
    FormulaError error;
};

std::vector<Source> readSources (const std::filesystem::path& folder)
{
    std::vector<Source> sources;
    for (const auto& entry : std::filesystem::directory_iterator (folder))
        if (entry.path().extension() == ".txt")
        {
            std::ifstream stream (entry.path(), std::ios::binary);
            const std::string text ((std::istreambuf_iterator<char> (stream)), std::istreambuf_iterator<char>());
            sources.push_back ({ entry.path(), readFormulaText (entry.path().stem().string(), text), {} });
        }
    std::ranges::sort (sources, {}, &Source::path);
    return sources;
}

void addToStore (CFormulaMgr& store, const Source& source)
{
    auto& formula = *source.text.formula;
    if (source.text.dayOnly)
        formula.usageFlags |= CFormula::dayOnly;
    formula.getInitials();
    formula.isSystem = true;
    formula.changed = false;
    formula.modifiedTime = 0;                         // the same texts give the same file
    const auto groups = store.getTreeItems (formula.categoryId);
    const std::string group = formula.getGroupText();
    if (! group.empty() && ! formula.isHouseIndicator() && std::ranges::find (groups, group) == groups.end())
        store.addTreeItem (group, formula.categoryId);
    store.addFormula (source.text.formula);
}

}

int main (int argc, char** argv)
{
    if (argc != 3)
    {
        std::cerr << "usage: compile_formulas SOURCES FILE\n";
        return 2;
    }

    CFormulaMgr store (std::filesystem::path (argv[2]).parent_path().string());
    auto waiting = readSources (argv[1]);
    // A formula that refers to another one waits until that is there.
    for (bool progress = true; progress && ! waiting.empty();)
    {
        progress = false;
        for (auto& source : waiting)
        {
            source.error = FuncParser (*source.text.formula, &store).compile();
            if (! source.error.isError())
                addToStore (store, source);
            progress |= ! source.error.isError();
        }
        std::erase_if (waiting, [] (auto& source) { return ! source.error.isError(); });
    }

    for (const auto& source : waiting)
        std::cerr << source.path.string() << ":" << source.error.line + source.text.linesAboveSource + 1 << ":" << source.error.column + 1
                  << ": error: " << getFormulaMessage (source.error.code) << "\n";
    if (! waiting.empty())
        return 1;
    if (! store.writeFormulaFile (argv[2], true))
    {
        std::cerr << argv[2] << ": can't be written\n";
        return 1;
    }
    return 0;
}
