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

// The fewest bytes that an entry takes. So readCount can tell that the rest of a damaged file can't hold as many as it says.
constexpr size_t leastText = sizeof (int32_t), leastGroup = sizeof (int32_t) + leastText + sizeof (int32_t);
constexpr size_t leastParam = leastText + sizeof (float), leastParamList = leastText + sizeof (int32_t);

}

// Reads the formulas that came with the program, then those of the user, who may have changed or replaced some of them.
bool CFormulaMgr::loadFormulas()
{
    if (isLoaded)
        return true;
    const bool systemLoaded = loadFile (pathOf (systemFile));
    for (const auto& formula : formulas)
        shippedFormulas[formula->getName()] = formula;

    // Groups that have formulas are shown anyway. An empty one must be in the user's file: else a shipped group that he has deleted came back.
    for (auto& entry : groupTree)
        entry.second.items.clear();
    const bool customLoaded = loadUserFile (customFile, &CFormulaMgr::readFormulas);
    loadUserFile (commonFile, &CFormulaMgr::readCommonFormulas);
    loadUserFile (paramFile, &CFormulaMgr::readCustomParams);
    savedCommonNames = getCommonNames();
    isLoaded = true;
    allRead = systemLoaded && customLoaded;
    return allRead;
}

// The user may have changed a formula that came with the program: so it's read again from the file.
std::shared_ptr<CFormula> CFormulaMgr::readShippedFormula (const std::string& name) const
{
    if (! isShippedFormula (name))
        return nullptr;
    CFormulaMgr shipped (folder);
    shipped.loadFile (pathOf (systemFile));
    return shipped.getFormula (name);
}

bool CFormulaMgr::loadFile (const std::string& path)
{
    return readArchive (path, &CFormulaMgr::readFormulas) == safe_file::Reading::done;
}

// A file that couldn't be read is kept under another name when it's first written again.
bool CFormulaMgr::writeFile (const std::string& path, const std::string& bytes) const
{
    if (! safe_file::replace (path, bytes, 0644, damagedFiles.contains (path)))
        return false;
    damagedFiles.erase (path);
    return true;
}

// False: the file is damaged, and is set aside when it's next written. A missing one is none of the user's yet: that is all right.
bool CFormulaMgr::loadUserFile (const char* file, void (CFormulaMgr::*read) (ArchiveReader&))
{
    if (readArchive (pathOf (file), read) != safe_file::Reading::failed)
        return true;
    damagedFiles.insert (pathOf (file));
    return false;
}

// Whatever is wrong with the file, the program goes on without it.
safe_file::Reading CFormulaMgr::readArchive (const std::string& path, void (CFormulaMgr::*read) (ArchiveReader&))
{
    try
    {
        std::string bytes;
        const auto reading = safe_file::read (path, bytes);
        if (reading == safe_file::Reading::done)
        {
            ArchiveReader archive (bytes);
            (this->*read) (archive);
        }
        return reading;
    }
    catch (const std::exception&)
    {
        return safe_file::Reading::failed;
    }
}

// A file of formulas: the groups of the formula manager, then each formula behind its type.
void CFormulaMgr::readFormulas (ArchiveReader& archive)
{
    archive.read<uint32_t>();                         // formulaFileKey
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

// Adds the groups of a file to those that are known. A group that is known gets the items that it lacks.
void CFormulaMgr::readGroups (ArchiveReader& archive)
{
    for (auto count = archive.readCount (leastGroup); count > 0; --count)
    {
        const auto id = archive.read<int32_t>();
        const auto name = archive.readText();
        auto& group = groupTree.try_emplace (id, FormulaGroup { id, name, {} }).first->second;
        for (auto items = archive.readCount (leastText); items > 0; --items)
        {
            const auto item = archive.readText();
            if (std::ranges::find (group.items, item) == group.items.end())
                group.items.push_back (item);
        }
    }
}

// The user's list of common formulas, by name. One that isn't there now may come back, and stays in the list.
void CFormulaMgr::readCommonFormulas (ArchiveReader& archive)
{
    for (auto count = archive.readCount (leastText); count > 0; --count)
    {
        const auto name = archive.readText();
        if (const auto formula = getFormula (name))
            formula->isCommon = true;
        else
            missingCommon.insert (name);
    }
}

// The parameters that the user has chosen, formula by formula. Those of a formula that isn't there now are kept: it may come back.
void CFormulaMgr::readCustomParams (ArchiveReader& archive)
{
    for (auto count = archive.readCount (leastParamList); count > 0; --count)
    {
        const auto formulaName = archive.readText();
        const auto formula = getFormula (formulaName);
        for (auto params = archive.readCount (leastParam); params > 0; --params)
        {
            const auto name = archive.readText();
            const auto value = archive.read<float>();
            if (! std::isfinite (value))
                continue;
            if (formula == nullptr)
            {
                missingParams[formulaName].emplace_back (name, value);
                continue;
            }
            formula->changed = true;
            for (auto& param : formula->params)
                if (param.name == name)
                    param.userValue = value;
        }
    }
}

// As readFormulas reads it. systemFormulas: those that come with the program, else the user's.
bool CFormulaMgr::writeFormulaFile (const std::string& path, bool systemFormulas) const
{
    try
    {
        ArchiveWriter archive;
        archive.write (formulaFileKey);
        archive.write (static_cast<int32_t> (groupTree.size()));
        for (const auto& [id, group] : groupTree)
        {
            archive.write<int32_t> (id);
            archive.writeText (group.groupName);
            archive.write (static_cast<int32_t> (group.items.size()));
            for (const auto& item : group.items)
                archive.writeText (item);
        }
        for (const auto& formula : collect ([&] (auto& candidate) { return candidate.isSystem == systemFormulas; }))
        {
            archive.write<int32_t> (formula->formulaType);
            formula->save (archive);
        }
        archive.write (endMark);
        return writeFile (path, archive.getBytes());
    }
    catch (const ArchiveError&)
    {
        return false;
    }
}

bool CFormulaMgr::saveCustomFormulas()
{
    return writeFormulaFile (pathOf (customFile));
}

// The user's common formulas, with those that aren't there at the moment but may come back.
std::vector<std::string> CFormulaMgr::getCommonNames() const
{
    std::vector<std::string> names;
    for (const auto& formula : collectCommonFormulas())
        names.push_back (formula->getName());
    std::ranges::copy_if (missingCommon, std::back_inserter (names), [this] (auto& name) { return getFormula (name) == nullptr; });
    return names;
}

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

// Writes the parameters of all formulas that the user has changed, and of those that aren't there at the moment but may come back.
bool CFormulaMgr::saveCustomParams()
{
    auto changed = missingParams;
    std::erase_if (changed, [this] (auto& entry) { return getFormula (entry.first) != nullptr; });
    for (const auto& formula : collect ([] (auto& candidate) { return candidate.changed; }))
    {
        auto& values = changed[formula->getName()];
        for (const auto& param : formula->params)
            values.emplace_back (param.name, param.getValue());
    }
    ArchiveWriter archive;
    archive.write (static_cast<int32_t> (changed.size()));
    for (const auto& [formulaName, values] : changed)
    {
        archive.writeText (formulaName);
        archive.write (static_cast<int32_t> (values.size()));
        for (const auto& [name, value] : values)
        {
            archive.writeText (name);
            archive.write (value);
        }
    }
    archive.write (endMark);
    return writeFile (pathOf (paramFile), archive.getBytes());
}
