// All formulas of the program and the files they are kept in.
#pragma once

#include "formula/Formula.h"
#include "platform/files/SafeFile.h"

#include <functional>
#include <map>
#include <set>
#include <shared_mutex>

// What the program knows of a formula beyond its text: function code and the account levels that may use it.
struct FormulaIdRecord
{
    std::string formulaId;                            // "10116"
    std::string formulaName;
    bool hidden = false;
    int levelMask = 0;
    int extraMask = 0;
};

struct FormulaGroup
{
    int groupId = 0;
    std::string groupName;
    std::vector<std::string> items;                   // names of the groups below it
};

// Changed on the message thread. getFormula may be called from everywhere: runs on other threads look references up.
class CFormulaMgr
{
public:
    explicit CFormulaMgr (std::string folder = "Formula");
    ~CFormulaMgr();

    static CFormulaMgr* getInstance();                // null after deleteInstance
    static void deleteInstance();

    // Shipped formulas, the user's, the common list and the parameters. A missing user's file is a fresh installation.
    bool loadFormulas();
    bool hasReadAll() const { return allRead; }       // else formulas named in the user's settings may still come back
    // Adds the formulas of a file. False if it is missing or damaged; what could be read stays.
    bool loadFile (const std::string& path) { return readArchive (path, &CFormulaMgr::readFormulas) == safe_file::Reading::done; }
    bool writeFormulaFile (const std::string& path, bool systemFormulas = false) const;
    bool saveCustomFormulas();
    bool saveCustomParams();
    bool saveCommonFormulas();

    std::shared_ptr<CFormula> getFormula (const std::string& name) const;
    std::vector<std::shared_ptr<CFormula>> getAllFormulas() const { return collect ([] (auto&) { return true; }); }         // by name
    std::vector<std::shared_ptr<CFormula>> collectCommonFormulas() const { return collect ([] (auto& formula) { return formula.isCommon; }); }
    std::vector<std::shared_ptr<CFormula>> collectMainChartIndicators() const;
    std::vector<std::shared_ptr<CFormula>> collectFormulasOfTypeAndGroup (int type, const std::string& groupText) const;
    std::vector<std::shared_ptr<CFormula>> searchFormulas (const std::string& keyword, bool amongAllFormulas) const;   // shortest name first

    std::vector<std::shared_ptr<CFormula>> getListedFormulas() const;
    bool isListedFormula (const std::string& name) const;

    std::vector<std::shared_ptr<CFormula>> getFormulasOfGroup (const std::string& group) const;
    std::vector<std::string> getGroupNames() const;
    bool hasGroup (const std::string& group) const { return groupCatalogue.contains (group); }

    std::string getFormulaId (const std::string& name) const;                         // "0" without one
    int getFormulaLevel (const std::string& name) const;                              // bits of the account levels that may use it
    static std::string getGroupName (int categoryId);
    static bool isMinuteChartFormula (const std::string& name);

    // Set once at start by the shell.
    void setFormulaIdRecords (std::vector<FormulaIdRecord> records) { formulaIdRecords = std::move (records); }
    void setGroupCatalogue (std::map<std::string, std::vector<std::string>> catalogue);    // an empty one changes nothing

    std::shared_ptr<CFormula> readShippedFormula (const std::string& name) const;
    bool isShippedFormula (const std::string& name) const { return shippedFormulas.contains (name); }
    bool hasShippedText (const CFormula& formula) const;                              // and parameters, whatever else is the user's

    // What the user does goes through a FormulaChange.
    bool addFormula (std::shared_ptr<CFormula> formula);                              // replaces one of that name
    bool removeFormula (const std::string& name);
    bool renameFormula (const std::string& oldName, const std::string& newName);      // false when the name is in use

    std::vector<std::string> getTreeItems (int categoryId) const;
    bool addTreeItem (const std::string& item, int categoryId);
    bool removeTreeItem (const std::string& group, int categoryId);
    bool renameTreeItem (const std::string& from, const std::string& to, int id) { return removeTreeItem (from, id) && addTreeItem (to, id); }

    std::function<void()> onFormulasChanged;          // after a change by the user

private:
    friend class FormulaChange;
    using Formulas = std::vector<std::shared_ptr<CFormula>>;
    using ParamsOfFormulas = std::map<std::string, std::vector<std::pair<std::string, float>>>;

    void removeHiddenHouseIndicators (Formulas& formulasToShow) const;
    std::string pathOf (const char* file) const { return folder + "/" + file; }
    safe_file::Reading readArchive (const std::string& path, void (CFormulaMgr::*read) (ArchiveReader&));
    bool writeFile (const std::string& path, const std::string& bytes) const;
    bool loadUserFiles();
    void readFormulas (ArchiveReader& archive);
    void readCommonFormulas (ArchiveReader& archive);
    void readCustomParams (ArchiveReader& archive);
    void readGroups (ArchiveReader& archive);
    Formulas collect (const std::function<bool (const CFormula&)>& condition) const;
    std::vector<std::string> getCommonNames() const;
    ParamsOfFormulas getCustomParams() const;
    Formulas::const_iterator findFormula (const std::string& name) const;
    const FormulaIdRecord* findIdRecord (const std::string& name) const;

    std::string folder;
    mutable std::shared_mutex mutex;                  // guards formulas
    Formulas formulas;                                // sorted by name
    std::map<int, FormulaGroup> groupTree;
    std::vector<FormulaIdRecord> formulaIdRecords;
    std::map<std::string, std::vector<std::string>> groupCatalogue;
    std::vector<std::string> savedCommonNames;
    std::map<std::string, std::shared_ptr<const CFormula>> shippedFormulas;                   // by shipped name; text and parameters never change
    mutable std::set<std::string> damagedFiles;       // not replaced yet
    std::set<std::string> commonMissingAtStart;       // what the user set for formulas that aren't there: they may come back
    ParamsOfFormulas paramsOfMissingFormulas;
    bool isLoaded = false, allRead = true;
};
