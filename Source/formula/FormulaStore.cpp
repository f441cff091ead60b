#include "formula/FormulaStore.h"

#include "formula/Text.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <utility>

namespace {

// Indicators of the minute chart are known under short names too.
struct MinuteFormula { const char *id, *name, *alias; };
constexpr std::array<MinuteFormula, 2> minuteFormulas { { { "10116", "分时冲关", "STZF" }, { "10117", "资金流入", "FIFLOW" } } };

std::string resolveAlias (const std::string& name)
{
    for (const auto& formula : minuteFormulas)
        if (name == formula.alias)
            return formula.name;
    return name;
}

std::mutex instanceMutex;
std::unique_ptr<CFormulaMgr> instance;
std::atomic<CFormulaMgr*> instancePointer { nullptr };
std::atomic<bool> instanceDeleted { false };

}

CFormulaMgr* CFormulaMgr::getInstance()
{
    if (auto* existing = instancePointer.load())
        return existing;
    const std::lock_guard lock (instanceMutex);
    if (instance == nullptr && ! instanceDeleted)
    {
        instance = std::make_unique<CFormulaMgr>();
        instancePointer = instance.get();
    }
    return instance.get();
}

void CFormulaMgr::deleteInstance()
{
    std::unique_ptr<CFormulaMgr> old;
    const std::lock_guard lock (instanceMutex);
    instanceDeleted = true;
    instancePointer = nullptr;
    old = std::move (instance);
}

CFormulaMgr::CFormulaMgr (std::string folderToUse) : folder (std::move (folderToUse))
{
    using namespace formula_types;
    for (const int id : { indicator, selection, trading, candleColours, house })
        groupTree[id] = { id, getGroupName (id), {} };
}

CFormulaMgr::~CFormulaMgr()
{
    if (isLoaded && getCommonNames() != savedCommonNames)
        saveCommonFormulas();
}

CFormulaMgr::Formulas::const_iterator CFormulaMgr::findFormula (const std::string& name) const
{
    const auto place = std::lower_bound (formulas.begin(), formulas.end(), name,
                                         [] (auto& formula, auto& text) { return formula->getName() < text; });
    return place != formulas.end() && (*place)->getName() == name ? place : formulas.end();
}

std::shared_ptr<CFormula> CFormulaMgr::getFormula (const std::string& name) const
{
    const std::shared_lock lock (mutex);
    const auto found = findFormula (name);
    return found == formulas.end() ? nullptr : *found;
}

CFormulaMgr::Formulas CFormulaMgr::collect (const std::function<bool (const CFormula&)>& condition) const
{
    const std::shared_lock lock (mutex);
    Formulas result;
    std::copy_if (formulas.begin(), formulas.end(), std::back_inserter (result), [&] (auto& formula) { return condition (*formula); });
    return result;
}

CFormulaMgr::Formulas CFormulaMgr::getAllFormulas() const
{
    return collect ([] (auto&) { return true; });
}

CFormulaMgr::Formulas CFormulaMgr::collectCommonFormulas() const
{
    return collect ([] (auto& formula) { return formula.isCommon; });
}

CFormulaMgr::Formulas CFormulaMgr::collectMainChartIndicators() const
{
    return collect ([] (auto& formula) { return formula.formulaType == formula_types::indicator && formula.onMainChart; });
}

CFormulaMgr::Formulas CFormulaMgr::collectFormulasOfTypeAndGroup (int type, const std::string& groupText) const
{
    return collect ([&] (auto& formula) { return formula.formulaType == type && formula.getGroupText() == groupText; });
}

CFormulaMgr::Formulas CFormulaMgr::searchFormulas (const std::string& keyword, bool all) const
{
    if (keyword.empty())
        return {};
    const auto listed = getListedFormulas();
    const std::string word = toUpperAscii (keyword);
    auto found = collect ([&] (auto& formula)
    {
        return (all || formula.isCommon) && toUpperAscii (formula.getName()).find (word) != std::string::npos
            && (! formula.isHouseIndicator()
                || std::any_of (listed.begin(), listed.end(), [&] (auto& other) { return other.get() == &formula; }));
    });
    std::stable_sort (found.begin(), found.end(), [] (auto& a, auto& b) { return a->getName().size() < b->getName().size(); });
    return found;
}

CFormulaMgr::Formulas CFormulaMgr::getListedFormulas() const
{
    Formulas result;
    for (const auto& record : formulaIdRecords)
        if (! record.hidden)
            if (auto formula = getFormula (record.formulaName))
                result.push_back (std::move (formula));
    return result;
}

bool CFormulaMgr::isListedFormula (const std::string& name) const
{
    const auto listed = getListedFormulas();
    return std::any_of (listed.begin(), listed.end(), [&] (auto& formula) { return formula->getName() == name; });
}

CFormulaMgr::Formulas CFormulaMgr::getFormulasOfGroup (const std::string& group) const
{
    Formulas result;
    if (const auto found = groupCatalogue.find (group); found != groupCatalogue.end())
        for (const auto& name : found->second)
            if (auto formula = getFormula (name))
                result.push_back (std::move (formula));
    return result;
}

std::vector<std::string> CFormulaMgr::getGroupNames() const
{
    std::vector<std::string> names;
    for (const auto& entry : groupCatalogue)
        names.push_back (entry.first);
    return names;
}

bool CFormulaMgr::hasGroup (const std::string& group) const
{
    return groupCatalogue.contains (group);
}

std::string CFormulaMgr::getFormulaId (const std::string& name) const
{
    for (const auto& record : formulaIdRecords)
        if (resolveAlias (record.formulaName) == resolveAlias (name))
            return record.formulaId;
    return "0";
}

int CFormulaMgr::getFormulaLevel (const std::string& name) const
{
    const std::string fullName = resolveAlias (name);
    for (const auto& record : formulaIdRecords)
        if (resolveAlias (record.formulaName) == fullName)
            return record.levelMask;
    return fullName == "资金流入" ? 96 : 0;              // has levels without a record, too
}

std::string CFormulaMgr::getGroupName (int categoryId)
{
    const auto* type = findRow (FormulaTypeNames, &stFormulaType::type, categoryId);
    return type != nullptr ? type->name.toStdString() : std::string();
}

bool CFormulaMgr::isMinuteChartFormula (const std::string& name)
{
    return std::any_of (minuteFormulas.begin(), minuteFormulas.end(),
                        [&] (auto& formula) { return name == formula.id || name == formula.name || name == formula.alias; });
}

bool CFormulaMgr::hasShippedText (const CFormula& formula) const
{
    const auto found = shippedFormulas.find (formula.getName());
    if (formula.isSystem || found == shippedFormulas.end())
        return formula.isSystem;
    const auto isSame = [] (const FormulaParam& a, const FormulaParam& b)
    {
        return a.name == b.name
            && a.defaultValue == b.defaultValue && a.minimum == b.minimum && a.maximum == b.maximum;       // NOLINT: written alike
    };
    const auto getText = [] (const CFormula& one)
    {
        return one.getSource().substr (0, one.getSource().find_last_not_of (" \r\n\t") + 1);      // the editor drops the rest
    };
    return getText (formula) == getText (*found->second) && std::ranges::equal (formula.params, found->second->params, isSame);
}

void CFormulaMgr::setFormulaIdRecords (std::vector<FormulaIdRecord> records)
{
    formulaIdRecords = std::move (records);
}

void CFormulaMgr::setGroupCatalogue (std::map<std::string, std::vector<std::string>> catalogue)
{
    if (! catalogue.empty())
        groupCatalogue = std::move (catalogue);
}

bool CFormulaMgr::addFormula (std::shared_ptr<CFormula> formula)
{
    if (formula == nullptr)
        return false;
    const std::unique_lock lock (mutex);
    const std::string name = formula->getName();
    std::erase_if (formulas, [&] (auto& other) { return other == formula || other->getName() == name; });
    const auto place = std::upper_bound (formulas.begin(), formulas.end(), name,
                                         [] (auto& text, auto& other) { return text < other->getName(); });
    formulas.insert (place, std::move (formula));
    return true;
}

bool CFormulaMgr::removeFormula (const std::string& name)
{
    const std::unique_lock lock (mutex);
    const auto found = findFormula (name);
    if (found == formulas.end())
        return false;
    formulas.erase (found);
    return true;
}

bool CFormulaMgr::renameFormula (const std::string& oldName, const std::string& newName)
{
    const std::unique_lock lock (mutex);
    const auto found = findFormula (oldName);
    if (found == formulas.end() || newName.empty())
        return false;
    if (oldName == newName)
        return true;
    if (findFormula (newName) != formulas.end())
        return false;
    (*found)->setName (newName);
    std::sort (formulas.begin(), formulas.end(), [] (auto& a, auto& b) { return a->getName() < b->getName(); });
    return true;
}

std::vector<std::string> CFormulaMgr::getTreeItems (int groupId) const
{
    const auto group = groupTree.find (groupId);
    if (group == groupTree.end())
        return {};
    auto items = group->second.items;
    for (const auto& formula : collect ([groupId] (auto& candidate) { return candidate.categoryId == groupId && ! candidate.isHouseIndicator(); }))
        if (auto item = formula->getGroupText(); ! item.empty() && std::find (items.begin(), items.end(), item) == items.end())
            items.push_back (std::move (item));
    return items;
}

bool CFormulaMgr::addTreeItem (const std::string& item, int groupId)
{
    const auto group = groupTree.find (groupId);
    if (group == groupTree.end())
        return false;
    group->second.items.push_back (item);
    return true;
}

bool CFormulaMgr::removeTreeItem (const std::string& item, int groupId)
{
    const auto known = getTreeItems (groupId);
    if (std::find (known.begin(), known.end(), item) == known.end())
        return false;
    std::erase (groupTree[groupId].items, item);
    return true;
}

bool CFormulaMgr::renameTreeItem (const std::string& oldItem, const std::string& newItem, int groupId)
{
    return removeTreeItem (oldItem, groupId) && addTreeItem (newItem, groupId);
}
