// A change of the store that the user makes: it is in memory and in the files, or it never happened.
#pragma once

#include "formula/FormulaStore.h"

class FormulaChange
{
public:
    explicit FormulaChange (CFormulaMgr& store);
    ~FormulaChange() { if (! isFinished) takeBack(); }

    bool save();                                      // all files, the largest last: a full disk may not take it again; false: all is as before
    bool saveCommonList() { return write ({ &CFormulaMgr::saveCommonFormulas }); }       // when nothing but isCommon of formulas has changed
    std::string getFailure() const { return failure; }       // why nothing was saved, for the user

private:
    using Writer = std::function<bool (CFormulaMgr&)>;
    struct Former                                     // what a change may write into a stored formula
    {
        std::shared_ptr<CFormula> formula;
        std::string name, groupText;
        int categoryId;
        bool isSystem, isCommon, changed;
        int64_t modifiedTime;
    };

    bool write (std::initializer_list<Writer> writers);
    void takeBack();
    void writeAgain (const std::vector<Writer>& writers) { for (const auto& writeFile : writers) writeFile (store); }

    CFormulaMgr& store;
    std::vector<Former> formerStates;
    std::map<int, FormulaGroup> formerGroupTree;
    std::string failure;
    bool isFinished = false;                          // saved or taken back
};
