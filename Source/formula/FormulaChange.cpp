#include "formula/FormulaChange.h"

#include "platform/files/SafeFile.h"

#include <algorithm>
#include <cerrno>
#include <mutex>

// Notes the state of all formulas, so that the change can be taken back.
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

// The formulas come last. If the disk is too full for this large file, the two before are written again as they were, and they are small.
bool FormulaChange::save()
{
    if (! write ({ &CFormulaMgr::saveCommonFormulas, &CFormulaMgr::saveCustomParams, &CFormulaMgr::saveCustomFormulas }))
        return false;
    if (store.onFormulasChanged)
        store.onFormulasChanged();
    return true;
}

bool FormulaChange::saveCommonList()
{
    return write ({ &CFormulaMgr::saveCommonFormulas });
}

// Writes the files one after the other. If one can't be written, all is as before the change: so those written until then are written again.
bool FormulaChange::write (std::initializer_list<Writer> writers)
{
    const auto writeFile = [this] (Writer writer) { return (store.*writer)(); };
    const auto* failed = std::ranges::find_if_not (writers, writeFile);
    const bool isSaved = failed == writers.end();
    if (! isSaved)
    {
        failure = "公式未能保存：" + safe_file::getReason (errno);
        takeBack();
        std::for_each (writers.begin(), failed, writeFile);
    }
    isOpen = false;
    return isSaved;
}

// All is as before the change. Other threads may be reading names and groups of formulas, so these are only written if they differ.
void FormulaChange::takeBack()
{
    const std::unique_lock lock (store.mutex);
    store.groupTree = formerGroupTree;
    store.formulas.clear();
    for (const auto& [formula, name, groupText, categoryId, isSystem, isCommon, changed, modifiedTime] : formerStates)
    {
        if (formula->getName() != name)
            formula->setName (name);
        if (formula->getGroupText() != groupText)
            formula->setGroupText (groupText);
        formula->categoryId = categoryId;
        formula->isSystem = isSystem;
        formula->isCommon = isCommon;
        formula->changed = changed;
        formula->modifiedTime = modifiedTime;
        store.formulas.push_back (formula);
    }
}
