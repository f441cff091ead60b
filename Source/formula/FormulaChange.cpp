#include "formula/FormulaChange.h"

#include "platform/files/SafeFile.h"

#include <algorithm>
#include <cerrno>
#include <mutex>

// Begins a change that the user makes to his formulas or their groups. If it isn't saved, it is taken back when this
// object is deleted. For that, the former state of all formulas and groups is kept here.
FormulaChange::FormulaChange (CFormulaMgr& storeToChange) : store (storeToChange), formerGroupTree (store.groupTree)
{
    for (const auto& formula : store.getAllFormulas())
        formerStates.push_back ({ formula, formula->getName(), formula->getGroupText(), formula->categoryId, formula->isSystem,
                                  formula->isCommon, formula->changed, formula->modifiedTime });
}

// Saves a change that the user has made to his formulas, and tells the rest of the program about it. If a file can't be
// written, everything is as before the change, and this returns false.
bool FormulaChange::save()
{
    // The largest file comes last. If the disk is too full for it, the small ones can
    // still get their former content back.
    if (! write ({ &CFormulaMgr::saveCommonFormulas, &CFormulaMgr::saveCustomParams, &CFormulaMgr::saveCustomFormulas }))
        return false;
    if (store.onFormulasChanged)
        store.onFormulasChanged();
    return true;
}

// Saves a change that the user has made to his formulas. Each writer writes one file. If one of them fails, the change
// is taken back, and this returns false.
bool FormulaChange::write (std::initializer_list<Writer> writers)
{
    std::vector<Writer> earlierWriters;
    for (const auto& writeFile : writers)
    {
        if (! writeFile (store))
        {
            // Tells the user that the formulas couldn't be saved, and why.
            failure = "公式未能保存：" + safe_file::getReason (errno);

            // The files that were already written contain the change, so they are written once more without it.
            takeBack();
            writeAgain (earlierWriters);
            return false;
        }
        earlierWriters.push_back (writeFile);
    }

    // Without this, the destructor would take the change back.
    isFinished = true;
    return true;
}

// Takes back what the user has changed in his formulas, because it couldn't be saved, for example. All
// formulas and their groups become as they were before.
void FormulaChange::takeBack()
{
    // Otherwise the destructor would do the same again.
    isFinished = true;

    // The list of formulas is made anew, as the user may have added or deleted some.
    const std::unique_lock lock (store.mutex);
    store.groupTree = formerGroupTree;
    store.formulas.clear();
    for (const auto& former : formerStates)
    {
        // A name that is still the same isn't written, as other threads may be reading it.
        auto& formula = *former.formula;
        if (formula.getName() != former.name)
            formula.setName (former.name);
        if (formula.getGroupText() != former.groupText)
            formula.setGroupText (former.groupText);

        // These come last, as setName() and setGroupText() change some of them.
        formula.categoryId = former.categoryId;
        formula.isSystem = former.isSystem;
        formula.isCommon = former.isCommon;
        formula.changed = former.changed;
        formula.modifiedTime = former.modifiedTime;
        store.formulas.push_back (former.formula);
    }
}
