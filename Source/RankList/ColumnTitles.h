// The columns of the quotation lists: which a type of table shows, in the order the user gave them.
#pragma once

#include <map>
#include <vector>

#include <juce_core/juce_core.h>

#include "QZ_Common/CallbackList.h"
#include "widgets/TableColumns.h"

class CQuotationTitleMgr
{
public:
    ~CQuotationTitleMgr();

    std::vector<juce::String> getTitles (int tableType);                         // keys in order; empty for an unknown type
    void setTitles (int tableType, const std::vector<juce::String>& keys);       // stored for the user
    void resetTitles (int tableType);
    std::vector<stTableColumn> getColumns (int tableType);

    JUCE_DECLARE_SINGLETON (CQuotationTitleMgr, true)

private:
    CQuotationTitleMgr();
    void load();                                         // the current user's

    std::map<int, std::vector<juce::String>> usersColumnKeys;                    // by table type, where the user has moved columns
    CallbackHandle userCallback;
};

std::vector<stTableColumn> buildColumns (int tableType, const std::vector<juce::String>& keys);  // unknown keys are left out
std::vector<stTableColumn> columnsOfField (int fieldId);
int columnCategoryOfField (int fieldId);                 // a ColumnCategory
int columnCategoryOfKey (const juce::String& key);
bool isCompanyField (int fieldId);                       // the program sorts by it: the library can't
bool needsValueProvider (int fieldId);                   // no quote has it: the page around the list gives the values
int fieldOfColumn (const juce::String& key);             // 0: none to sort by
struct stQuoteColumn;
const stQuoteColumn* findColumnByKey (const juce::String& key);                  // null: unknown
