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

}

bool CFormulaMgr::loadFormulas()
{
    if (isLoaded)
        return true;
    const bool systemLoaded = loadFile (pathOf (systemFile));
    for (const auto& formula : formulas)
        shippedFormulas[formula->getName()] = formula;
    for (auto& entry : groupTree)
        entry.second.items.clear();                   // shipped groups that the user emptied and renamed or deleted stay away
    const bool customLoaded = loadUserFile (customFile, &CFormulaMgr::readFormulas);
    loadUserFile (commonFile, &CFormulaMgr::readCommonFormulas);
    loadUserFile (paramFile, &CFormulaMgr::readCustomParams);
    savedCommonNames = getCommonNames();
    isLoaded = true;
    allRead = systemLoaded && customLoaded;
    return allRead;
}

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

// The first new content of a damaged file must not destroy what couldn't be read.
bool CFormulaMgr::writeFile (const std::string& path, const std::string& bytes) const
{
    if (! safe_file::replace (path, bytes, 0644, damagedFiles.contains (path)))
        return false;
    damagedFiles.erase (path);
    return true;
}

// A file that isn't there is a fresh installation.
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

void CFormulaMgr::readFormulas (ArchiveReader& archive)
{
    archive.read<uint32_t>();                         // formulaFileKey
    readGroups (archive);
    for (int32_t type; (type = archive.read<int32_t>()) != endMark;)
    {
        auto formula = makeFormula (type);
        if (formula == nullptr)
            throw ArchiveError ("unknown type of formula");
        formula->load (archive);
        addFormula (std::move (formula));
    }
}

void CFormulaMgr::readGroups (ArchiveReader& archive)
{
    for (auto count = archive.readCount (3 * sizeof (int32_t)); count > 0; --count)
    {
        const auto id = archive.read<int32_t>();
        const auto name = archive.readText();
        auto& group = groupTree.try_emplace (id, FormulaGroup { id, name, {} }).first->second;
        for (auto items = archive.readCount (sizeof (int32_t)); items > 0; --items)
            if (auto item = archive.readText(); std::find (group.items.begin(), group.items.end(), item) == group.items.end())
                group.items.push_back (std::move (item));
    }
}

void CFormulaMgr::readCommonFormulas (ArchiveReader& archive)
{
    for (auto count = archive.readCount (sizeof (int32_t)); count > 0; --count)
    {
        const auto name = archive.readText();
        if (const auto formula = getFormula (name))
            formula->isCommon = true;
        else
            missingCommon.insert (name);
    }
}

void CFormulaMgr::readCustomParams (ArchiveReader& archive)
{
    for (auto count = archive.readCount (2 * sizeof (int32_t)); count > 0; --count)
    {
        const auto formulaName = archive.readText();
        const auto formula = getFormula (formulaName);
        for (auto params = archive.readCount (sizeof (int32_t) + sizeof (float)); params > 0; --params)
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

bool CFormulaMgr::saveCustomParams()
{
    auto changed = missingParams;
    std::erase_if (changed, [this] (auto& entry) { return getFormula (entry.first) != nullptr; });
    for (const auto& formula : collect ([] (auto& candidate) { return candidate.changed; }))
        for (auto& values = changed[formula->getName()]; const auto& param : formula->params)
            values.emplace_back (param.name, param.getValue());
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
