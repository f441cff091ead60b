#include "formula/FormulaStore.h"

#include "formula/Text.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <ranges>
#include <utility>

namespace {

struct MinuteFormula { const char *id, *name, *alias; };
constexpr MinuteFormula minuteFormulas[] { { "10116", "分时冲关", "STZF" }, { "10117", "资金流入", "FIFLOW" } };

// Two indicators of the minute chart also have a short name, such as FIFLOW for 资金流入. This gives the full one, and any other name as it is.
std::string getFullName (const std::string& name)
{
    const auto* formula = findRow (minuteFormulas, &MinuteFormula::alias, name);
    return formula != nullptr ? formula->name : name;
}

std::mutex instanceMutex;
std::unique_ptr<CFormulaMgr> instance;
std::atomic<CFormulaMgr*> availableInstance { nullptr };
std::atomic<bool> isProgramEnding { false };

}

// The formulas of the program, made at the first call. Null once they have been deleted at the program's end. May be called on every thread.
CFormulaMgr* CFormulaMgr::getInstance()
{
    if (auto* existing = availableInstance.load())
        return existing;
    const std::lock_guard lock (instanceMutex);
    if (instance == nullptr && ! isProgramEnding)
    {
        instance = std::make_unique<CFormulaMgr>();
        availableInstance = instance.get();
    }
    return instance.get();
}

// Takes the formulas away from all other code at the program's end. The caller deletes them without holding the mutex, as deleting them writes files.
static std::unique_ptr<CFormulaMgr> takeInstanceAtEnd()
{
    const std::lock_guard lock (instanceMutex);
    isProgramEnding = true;
    availableInstance = nullptr;                      // the copy of `instance` that other threads read without the mutex
    return std::move (instance);
}

// Saves and deletes the formulas at the end of the program.
void CFormulaMgr::deleteInstance() { takeInstanceAtEnd().reset(); }

CFormulaMgr::CFormulaMgr (std::string folderToUse) : folder (std::move (folderToUse))
{
    using namespace formula_types;
    for (const int id : { indicator, selection, trading, candleColours, house })         // house: formulas of the program's own services
        groupTree[id] = { id, getGroupName (id), {} };
}

// Saves the user's list of common formulas if it has changed. A store that never read the files must not write over them.
CFormulaMgr::~CFormulaMgr()
{
    if (isLoaded && getCommonNames() != savedCommonNames)
        saveCommonFormulas();
}

// The place of a formula in the list, which is sorted by name; its end if there is none.
CFormulaMgr::Formulas::const_iterator CFormulaMgr::findFormula (const std::string& name) const
{
    const auto place = std::ranges::lower_bound (formulas, name, {}, &CFormula::getName);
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

CFormulaMgr::Formulas CFormulaMgr::collectMainChartIndicators() const
{
    return collect ([] (auto& formula) { return formula.formulaType == formula_types::indicator && formula.onMainChart; });
}

CFormulaMgr::Formulas CFormulaMgr::collectFormulasOfTypeAndGroup (int type, const std::string& groupText) const
{
    return collect ([&] (auto& formula) { return formula.formulaType == type && formula.getGroupText() == groupText; });
}

// Keeps only the formulas whose names contain a keyword. Capital and small letters count as the same.
static void keepNamesWith (const std::string& keyword, std::vector<std::shared_ptr<CFormula>>& formulas)
{
    const std::string keywordInCapitals = toUpperAscii (keyword);
    std::erase_if (formulas, [&] (auto& formula) { return toUpperAscii (formula->getName()).find (keywordInCapitals) == std::string::npos; });
}

// Finds formulas by a part of their names, the shortest name first.
// It searches all formulas, or only the common ones, a list that the user makes.
CFormulaMgr::Formulas CFormulaMgr::searchFormulas (const std::string& keyword, bool amongAllFormulas) const
{
    if (keyword.empty())
        return {};
    auto found = amongAllFormulas ? getAllFormulas() : collectCommonFormulas();
    keepNamesWith (keyword, found);

    // House indicators are the formulas of the program's own services, which can hide some of these formulas.
    removeHiddenHouseIndicators (found);

    std::ranges::stable_sort (found, {}, [] (auto& formula) { return formula->getName().size(); });
    return found;
}

// Removes those formulas of the program's own services (house indicators) that the services hide or don't list.
void CFormulaMgr::removeHiddenHouseIndicators (Formulas& formulasToShow) const
{
    const auto visibleHouseIndicators = getListedFormulas();
    const auto isVisible = [&] (auto& formula) { return std::ranges::find (visibleHouseIndicators, formula) != visibleHouseIndicators.end(); };
    std::erase_if (formulasToShow, [&] (auto& formula) { return formula->isHouseIndicator() && ! isVisible (formula); });
}

// The formulas of the program's own services, except for hidden ones.
CFormulaMgr::Formulas CFormulaMgr::getListedFormulas() const
{
    Formulas result;
    for (const auto& record : formulaIdRecords)       // one for each formula of the services
        if (! record.hidden)
            if (auto formula = getFormula (record.formulaName))
                result.push_back (std::move (formula));
    return result;
}

// Whether this is the name of a house indicator (a formula of the program's own services) that the services don't hide.
bool CFormulaMgr::isListedFormula (const std::string& name) const
{
    return std::ranges::any_of (getListedFormulas(), [&] (auto& formula) { return formula->getName() == name; });
}

// The formulas of a combination of indicators. Names for which there is no formula are left out.
CFormulaMgr::Formulas CFormulaMgr::getFormulasOfGroup (const std::string& group) const
{
    Formulas result;
    if (const auto found = groupCatalogue.find (group); found != groupCatalogue.end())
        for (const auto& name : found->second)
            if (auto formula = getFormula (name))
                result.push_back (std::move (formula));
    return result;
}

// The names of the combinations of indicators that can be shown together.
std::vector<std::string> CFormulaMgr::getGroupNames() const
{
    const auto names = std::views::keys (groupCatalogue);
    return { names.begin(), names.end() };
}

// What the program's services say about a formula; null if they don't know it. A formula that also has a short name is found by either name.
const FormulaIdRecord* CFormulaMgr::findIdRecord (const std::string& name) const
{
    const auto isSame = [fullName = getFullName (name)] (auto& record) { return getFullName (record.formulaName) == fullName; };
    const auto found = std::ranges::find_if (formulaIdRecords, isSame);
    return found == formulaIdRecords.end() ? nullptr : &*found;
}

// The function code by which the program's services know a formula, such as "10116"; "0" for one without a code.
std::string CFormulaMgr::getFormulaId (const std::string& name) const
{
    const auto* record = findIdRecord (name);
    return record != nullptr ? record->formulaId : "0";
}

// The account levels that may use a formula, one bit for each; 0 if all may. 资金流入 is bound to levels even if there is no record of it.
int CFormulaMgr::getFormulaLevel (const std::string& name) const
{
    if (const auto* record = findIdRecord (name))
        return record->levelMask;
    constexpr int levelsOfFundFlow = 32 | 64;
    return getFullName (name) == "资金流入" ? levelsOfFundFlow : 0;
}

// The Chinese name of a type of formulas, such as 技术指标 for indicators.
std::string CFormulaMgr::getGroupName (int categoryId)
{
    const auto* type = findRow (FormulaTypeNames, &stFormulaType::type, categoryId);
    return type != nullptr ? type->name.toStdString() : std::string();
}

// Whether this is the name, the short name or the function code of an indicator of the minute chart.
bool CFormulaMgr::isMinuteChartFormula (const std::string& name)
{
    const auto isSame = [&] (auto& formula) { return name == formula.id || name == formula.name || name == formula.alias; };
    return std::ranges::any_of (minuteFormulas, isSame);
}

static std::string trimEnd (const std::string& text) { return text.substr (0, text.find_last_not_of (" \r\n\t") + 1); }

// Whether two parameters have the same name, default value and limits. Their steps and the values chosen by the user may differ.
static bool isDeclaredAlike (const FormulaParam& a, const FormulaParam& b)
{
    return a.name == b.name && a.defaultValue == b.defaultValue && a.minimum == b.minimum && a.maximum == b.maximum;         // NOLINT: exactly
}

// Whether a formula still has the text with which it came with the program, and the same parameters, such as a number
// of days that is 20 by default and may be 2 to 300. A user who only chooses 30 days for his chart changes neither.
bool CFormulaMgr::hasShippedText (const CFormula& formula) const
{
    // isSystem means that the formula came with the program, and that the user has never changed it.
    if (formula.isSystem)
        return true;

    // The user may only have changed something else, such as the formula's group. So compare the formula with the
    // shipped one that has the same name.
    const auto found = shippedFormulas.find (formula.getName());
    if (found == shippedFormulas.end())
        return false;
    const CFormula& shipped = *found->second;

    // Blanks at the end of the text don't matter.
    const bool hasSameText = trimEnd (formula.getSource()) == trimEnd (shipped.getSource());
    return hasSameText && std::ranges::equal (formula.params, shipped.params, isDeclaredAlike);
}

// The named combinations of indicators. An empty catalogue changes nothing.
void CFormulaMgr::setGroupCatalogue (std::map<std::string, std::vector<std::string>> catalogue)
{
    if (! catalogue.empty())
        groupCatalogue = std::move (catalogue);
}

// Puts a formula into the list, which is sorted by name, in the place of one that has the same name.
bool CFormulaMgr::addFormula (std::shared_ptr<CFormula> formula)
{
    if (formula == nullptr)
        return false;
    const std::unique_lock lock (mutex);
    const std::string name = formula->getName();
    std::erase_if (formulas, [&] (auto& other) { return other->getName() == name; });
    formulas.insert (std::ranges::upper_bound (formulas, name, {}, &CFormula::getName), std::move (formula));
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

// False if there is no such formula or another one has the new name.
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
    std::ranges::sort (formulas, {}, &CFormula::getName);
    return true;
}

// The groups that the formula manager (a window) shows below a category of formulas, such as indicators.
std::vector<std::string> CFormulaMgr::getTreeItems (int categoryId) const
{
    const auto category = groupTree.find (categoryId);
    if (category == groupTree.end())
        return {};

    // Begin with the stored groups, which may be empty.
    auto groupNames = category->second.items;

    // Add groups that aren't stored, but named by a formula. House indicators, which are the formulas of the
    // program's own services, have no groups.
    const auto belongsHere = [categoryId] (auto& formula) { return formula.categoryId == categoryId && ! formula.isHouseIndicator(); };
    for (const auto& formula : collect (belongsHere))
    {
        const std::string name = formula->getGroupText();
        if (! name.empty() && std::ranges::find (groupNames, name) == groupNames.end())
            groupNames.push_back (name);
    }
    return groupNames;
}

// Adds a group to those that the formula manager (a window) shows below a category of formulas, such as indicators.
// Returns false if there is no such category.
bool CFormulaMgr::addTreeItem (const std::string& group, int categoryId)
{
    const auto category = groupTree.find (categoryId);
    if (category == groupTree.end())
        return false;
    category->second.items.push_back (group);
    return true;
}

// Removes a group of formulas from a category, such as indicators. Returns false if the category has no such group.
bool CFormulaMgr::removeTreeItem (const std::string& group, int categoryId)
{
    const auto groups = getTreeItems (categoryId);
    if (std::ranges::find (groups, group) == groups.end())
        return false;

    // Only a stored group can be removed. A group that a formula names stays in the category as long as the formula
    // names the group, but the result is true all the same.
    std::erase (groupTree[categoryId].items, group);
    return true;
}
