// The store's files. A damaged one stays until something new takes its place, and is then kept under another name.
#include "formula/Archive.h"
#include "formula/FormulaStore.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr const char* systemFile = "sysFormula.dat";
constexpr const char* customFile = "customFormula.dat";
constexpr const char* commonFile = "commonFormula.dat";
constexpr const char* paramFile = "customParamter.dat";
constexpr int32_t endMark = -1;

// The fewest bytes that an entry takes. By these, readCount refuses a count if the rest of a damaged file can't hold as many entries.
constexpr size_t leastBytesOfText = sizeof (int32_t), leastBytesOfGroup = sizeof (int32_t) + leastBytesOfText + sizeof (int32_t);
constexpr size_t leastBytesOfParam = leastBytesOfText + sizeof (float), leastBytesOfParamList = leastBytesOfText + sizeof (int32_t);

// Gives a parameter of a formula the value that the user has chosen.
void setUserValue (CFormula& formula, const std::string& paramName, float value)
{
    formula.changed = true;                           // so its parameters are also written the next time
    for (auto& param : formula.params)
        if (param.name == paramName)
            param.userValue = value;
}

// Writes the groups of the formula manager, each with the names of its items.
void writeGroups (const auto& groups, ArchiveWriter& archive)
{
    archive.write (static_cast<int32_t> (groups.size()));
    for (const auto& [id, group] : groups)
    {
        archive.write<int32_t> (id);
        archive.writeText (group.groupName);
        archive.write (static_cast<int32_t> (group.items.size()));
        for (const auto& item : group.items)
            archive.writeText (item);
    }
}

// Writes the name of each formula, and behind it the names and values of its parameters.
void writeParams (const auto& paramsOfFormulas, ArchiveWriter& archive)
{
    archive.write (static_cast<int32_t> (paramsOfFormulas.size()));
    for (const auto& [formulaName, params] : paramsOfFormulas)
    {
        archive.writeText (formulaName);
        archive.write (static_cast<int32_t> (params.size()));
        for (const auto& [paramName, value] : params)
        {
            archive.writeText (paramName);
            archive.write (value);
        }
    }
}

}

// Loads the formulas that came with the program, and those of the user. False if some can't be read.
bool CFormulaMgr::loadFormulas()
{
    if (isLoaded)
        return allRead;
    const bool areShippedRead = loadFile (pathOf (systemFile));
    for (const auto& formula : formulas)
        shippedFormulas[formula->getName()] = formula;
    allRead = loadUserFiles() && areShippedRead;
    isLoaded = true;
    return allRead;
}

// Loads the user's formulas, his list of common formulas (those that he uses often), and the parameters that he has
// chosen for formulas. Returns false if his formulas can't be read.
bool CFormulaMgr::loadUserFiles()
{
    // Empty the list of groups into which formulas are sorted. The user may have deleted some groups, and his file
    // lists those that are left. The formulas themselves stay, and each still has the name of its group, so a user
    // without a file misses nothing.
    for (auto& [type, groupsOfType] : groupTree)
        groupsOfType.items.clear();
    const auto readingOfFormulas = readArchive (pathOf (customFile), &CFormulaMgr::readFormulas);
    readArchive (pathOf (commonFile), &CFormulaMgr::readCommonFormulas);
    readArchive (pathOf (paramFile), &CFormulaMgr::readCustomParams);

    // At the program's end, the list of common formulas is saved only if it differs from this.
    savedCommonNames = getCommonNames();

    // A missing file is no failure: a new user has none yet.
    return readingOfFormulas != safe_file::Reading::failed;
}

// A formula as it came with the program, whatever the user has made of it. Null if no formula with this name came with the program.
std::shared_ptr<CFormula> CFormulaMgr::readShippedFormula (const std::string& name) const
{
    if (! isShippedFormula (name))
        return nullptr;
    CFormulaMgr shipped (folder);
    shipped.loadFile (pathOf (systemFile));
    return shipped.getFormula (name);
}

// Writes a file of the store. If the file that is there is damaged, it is kept under another name.
bool CFormulaMgr::writeFile (const std::string& path, const std::string& bytes) const
{
    constexpr int readableByAll = 0644;
    if (! safe_file::replace (path, bytes, readableByAll, damagedFiles.contains (path)))
        return false;
    damagedFiles.erase (path);
    return true;
}

// Reads a file of the store with the given function. If the file is damaged, what could be read stays, and writeFile won't overwrite the file.
safe_file::Reading CFormulaMgr::readArchive (const std::string& path, void (CFormulaMgr::*read) (ArchiveReader&))
{
    auto reading = safe_file::Reading::failed;
    try
    {
        std::string bytes;
        reading = safe_file::read (path, bytes);
        if (reading == safe_file::Reading::done)
        {
            ArchiveReader archive (bytes);
            (this->*read) (archive);
        }
    }
    catch (const std::exception&)
    {
        reading = safe_file::Reading::failed;
    }
    if (reading == safe_file::Reading::failed)
        damagedFiles.insert (path);
    return reading;
}

// Reads a file of formulas: the groups of the formula manager, then the type of each formula and the formula.
void CFormulaMgr::readFormulas (ArchiveReader& archive)
{
    archive.read<uint32_t>();                         // all formula files begin with the same key, which tells nothing
    readGroups (archive);
    for (auto type = archive.read<int32_t>(); type != endMark; type = archive.read<int32_t>())
    {
        auto formula = makeFormula (type);
        if (formula == nullptr)
            throw ArchiveError ("unknown type of formula");
        formula->load (archive);
        addFormula (std::move (formula));
    }
}

// Adds the groups of a file to those of the formula manager. A group that is already there gets the items that it lacks.
void CFormulaMgr::readGroups (ArchiveReader& archive)
{
    for (auto groupsLeft = archive.readCount (leastBytesOfGroup); groupsLeft > 0; --groupsLeft)      // throws if the file is too short
    {
        const auto id = archive.read<int32_t>();
        const auto name = archive.readText();
        auto& items = groupTree.try_emplace (id, FormulaGroup { .groupId = id, .groupName = name }).first->second.items;
        for (auto itemsLeft = archive.readCount (leastBytesOfText); itemsLeft > 0; --itemsLeft)
        {
            const auto item = archive.readText();
            if (std::ranges::find (items, item) == items.end())
                items.push_back (item);
        }
    }
}

// Reads which formulas are in the user's list of common formulas. A formula may be missing now, but come back later: its name is kept for then.
void CFormulaMgr::readCommonFormulas (ArchiveReader& archive)
{
    for (auto namesLeft = archive.readCount (leastBytesOfText); namesLeft > 0; --namesLeft)      // throws if the file is too short
    {
        const auto name = archive.readText();
        if (const auto formula = getFormula (name))
            formula->isCommon = true;
        else
            commonMissingAtStart.insert (name);
    }
}

// Reads the numbers that the user has chosen as parameters of formulas, such as 5 days for an average. If a formula is
// missing, its numbers are kept until it comes back, for example when a damaged file has been repaired.
void CFormulaMgr::readCustomParams (ArchiveReader& archive)
{
    // readCount() reads how many entries follow. It throws if a damaged file is too short for so many.
    for (auto formulasLeft = archive.readCount (leastBytesOfParamList); formulasLeft > 0; --formulasLeft)
    {
        const auto formulaName = archive.readText();
        const auto formula = getFormula (formulaName);
        for (auto paramsLeft = archive.readCount (leastBytesOfParam); paramsLeft > 0; --paramsLeft)
        {
            const auto name = archive.readText();
            const auto value = archive.read<float>();
            const bool isDamaged = ! std::isfinite (value);
            if (isDamaged)
                continue;
            if (formula != nullptr)
                setUserValue (*formula, name, value);
            else
                paramsOfMissingFormulas[formulaName].emplace_back (name, value);
        }
    }
}

// Writes a file of formulas: those that came with the program and that the user hasn't changed (systemFormulas), or else all others.
bool CFormulaMgr::writeFormulaFile (const std::string& path, bool systemFormulas) const
{
    try
    {
        ArchiveWriter archive;
        archive.write (formulaFileKey);
        writeGroups (groupTree, archive);
        for (const auto& formula : collect ([&] (auto& candidate) { return candidate.isSystem == systemFormulas; }))
        {
            archive.write<int32_t> (formula->formulaType);
            formula->save (archive);
        }
        archive.write (endMark);
        return writeFile (path, archive.getBytes());
    }
    catch (const ArchiveError&)                       // a formula is too long for the file
    {
        return false;
    }
}

bool CFormulaMgr::saveCustomFormulas() { return writeFormulaFile (pathOf (customFile)); }

// The names in the user's list of common formulas, which he uses often. If a formula was missing when the program
// started, for example because a file was damaged, its name stays in the list: the formula may come back.
std::vector<std::string> CFormulaMgr::getCommonNames() const
{
    std::vector<std::string> names;
    for (const auto& formula : collectCommonFormulas())
        names.push_back (formula->getName());

    // Add the formulas that are still missing. If one has come back, it is in the list only if it is marked as common.
    for (const auto& name : commonMissingAtStart)
        if (getFormula (name) == nullptr)
            names.push_back (name);
    return names;
}

// Writes the names in the user's list of common formulas.
bool CFormulaMgr::saveCommonFormulas()
{
    const auto names = getCommonNames();
    ArchiveWriter archive;
    archive.write (static_cast<int32_t> (names.size()));
    for (const auto& name : names)
        archive.writeText (name);
    archive.write (endMark);
    if (! writeFile (pathOf (commonFile), archive.getBytes()))
        return false;
    savedCommonNames = names;
    return true;
}

// Collects the parameters that the user has chosen for formulas, such as the number of days for an average, so that
// they can be saved.
CFormulaMgr::ParamsOfFormulas CFormulaMgr::getCustomParams() const
{
    ParamsOfFormulas customParams;

    // Some formulas were missing when the program started, for example because a file was damaged. As long as they
    // are, keep their parameters: they may come back.
    for (const auto& [name, params] : paramsOfMissingFormulas)
        if (getFormula (name) == nullptr)
            customParams[name] = params;

    // Add the parameters of all formulas that the user has changed.
    for (const auto& formula : collect ([] (auto& candidate) { return candidate.changed; }))
    {
        auto& params = customParams[formula->getName()];
        for (const auto& param : formula->params)
            params.emplace_back (param.name, param.getValue());
    }
    return customParams;
}

bool CFormulaMgr::saveCustomParams()
{
    ArchiveWriter archive;
    writeParams (getCustomParams(), archive);
    archive.write (endMark);
    return writeFile (pathOf (paramFile), archive.getBytes());
}
