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

// Saves the user's formulas and his settings for them, and tells the rest of the program about the change.
bool FormulaChange::save()
{
    if (! write ({ &CFormulaMgr::saveCommonFormulas, &CFormulaMgr::saveCustomParams, &CFormulaMgr::saveCustomFormulas }))
        return false;
    if (store.onFormulasChanged)
        store.onFormulasChanged();
    return true;
}

// Writes files one after the other. If one can't be written, takes the change back, and writes the earlier files again without it.
bool FormulaChange::write (std::initializer_list<Writer> writers)
{
    std::vector<Writer> earlierWriters;
    for (const auto& writeFile : writers)
    {
        if (! writeFile (store))
        {
            failure = "公式未能保存：" + safe_file::getReason (errno);
            takeBack();
            writeAgain (earlierWriters);
            return false;
        }
        earlierWriters.push_back (writeFile);
    }
    isFinished = true;
    return true;
}

// Restores all formulas and groups as they were before the change.
void FormulaChange::takeBack()
{
    isFinished = true;
    const std::unique_lock lock (store.mutex);
    store.groupTree = formerGroupTree;
    store.formulas.clear();
    for (const auto& former : formerStates)
    {
        auto& formula = *former.formula;
        if (formula.getName() != former.name)         // a name that is still the same isn't written, as other threads may be reading it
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
