#include "formula/FormulaChange.h"

#include "platform/files/SafeFile.h"

#include <algorithm>
#include <cerrno>
#include <mutex>

// The beginning of a change that the user makes. Keeps the state of all formulas, so that the change can be taken back.
FormulaChange::FormulaChange (CFormulaMgr& storeToChange) : store (storeToChange), formerGroupTree (store.groupTree)
{
    for (const auto& formula : store.getAllFormulas())
        formerStates.push_back ({ formula, formula->getName(), formula->getGroupText(), formula->categoryId, formula->isSystem,
                                  formula->isCommon, formula->changed, formula->modifiedTime });
}

FormulaChange::~FormulaChange()
{
    if (isOpen)
        takeBack();
}

// Saves all files of the user. The large file comes last: if the disk is too full for it, the small ones can still be written again as they were.
bool FormulaChange::save()
{
    if (! write ({ &CFormulaMgr::saveCommonFormulas, &CFormulaMgr::saveCustomParams, &CFormulaMgr::saveCustomFormulas }))
        return false;
    if (store.onFormulasChanged)
        store.onFormulasChanged();
    return true;
}

// Writes files one after the other. If a file can't be written, takes the change back, and writes the files before it once more, as they were.
bool FormulaChange::write (std::initializer_list<Writer> writers)
{
    const auto writeFile = [this] (Writer writer) { return (store.*writer)(); };
    const auto* failedWriter = std::ranges::find_if_not (writers, writeFile);
    const bool isSaved = failedWriter == writers.end();
    if (! isSaved)
    {
        failure = "公式未能保存：" + safe_file::getReason (errno);
        takeBack();
        std::for_each (writers.begin(), failedWriter, writeFile);
    }
    isOpen = false;
    return isSaved;
}

// Restores the state before the change. Names and groups are only written if they differ, because other threads may be reading them.
void FormulaChange::takeBack()
{
    const std::unique_lock lock (store.mutex);
    store.groupTree = formerGroupTree;
    store.formulas.clear();
    for (const auto& former : formerStates)
    {
        auto& formula = *former.formula;
        if (formula.getName() != former.name)
            formula.setName (former.name);
        if (formula.getGroupText() != former.groupText)
            formula.setGroupText (former.groupText);
        formula.categoryId = former.categoryId;
        formula.isSystem = former.isSystem;
        formula.isCommon = former.isCommon;
        formula.changed = former.changed;
        formula.modifiedTime = former.modifiedTime;
        store.formulas.push_back (former.formula);
    }
}
