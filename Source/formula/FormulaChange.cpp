#include "formula/FormulaChange.h"

#include "platform/files/SafeFile.h"

#include <algorithm>
#include <cerrno>
#include <mutex>

FormulaChange::FormulaChange (CFormulaMgr& storeToChange) : store (storeToChange), groupTree (store.groupTree)
{
    for (const auto& formula : store.getAllFormulas())
        former.push_back ({ formula, formula->getName(), formula->getGroupText(), formula->categoryId, formula->isSystem, formula->isCommon,
                            formula->changed, formula->modifiedTime });
}

FormulaChange::~FormulaChange()
{
    if (isOpen)
        takeBack();
}

// The formulas come last: where there is no room for them, only small files have to be written again.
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

bool FormulaChange::write (std::initializer_list<Writer> writers)
{
    const auto failed = std::find_if (writers.begin(), writers.end(), [this] (Writer writer) { return ! (store.*writer)(); });
    if (failed != writers.end())
    {
        failure = "公式未能保存：" + safe_file::getReason (errno);
        takeBack();
        std::for_each (writers.begin(), failed, [this] (Writer writer) { (store.*writer)(); });
    }
    isOpen = false;
    return failed == writers.end();
}

void FormulaChange::takeBack()
{
    const std::unique_lock lock (store.mutex);
    store.groupTree = groupTree;
    store.formulas.clear();
    for (const auto& [formula, name, groupText, categoryId, isSystem, isCommon, changed, modifiedTime] : former)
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
