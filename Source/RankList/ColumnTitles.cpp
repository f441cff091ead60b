#include "RankList/ColumnTitles.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/UserChange.h"
#include "RankList/QuotationData.h"
#include "constants/Columns.h"

namespace
{
const char* const archiveKey = "quote_title";

stTableColumn makeColumn (const stQuoteColumn& row)
{
    return { .key = row.key, .title = row.title, .width = row.width, .minWidth = row.minimumWidth, .maxWidth = row.maximumWidth,
             .justification = row.justification, .flags = row.flags, .marksChanges = row.marksChanges };
}

// The keys of a table's columns, in the order that they have until the user moves some.
std::vector<juce::String> getDefaultKeys (int tableType)
{
    std::vector<juce::String> keys;
    if (const auto* table = findRow (TableTypeColumnKeys, &stTableColumnKeys::tableType, tableType))
        for (const auto key : table->keys)
            keys.push_back (key);
    return keys;
}

// True for the same columns in any order.
bool areSameColumns (const std::vector<juce::String>& keys, const std::vector<juce::String>& otherKeys)
{
    return std::is_permutation (keys.begin(), keys.end(), otherKeys.begin(), otherKeys.end());
}

// Some types of tables show a column with a title or width of their own. Null: this type shows the column like all others.
const stQuoteColumn* findColumnOfTableType (int tableType, const juce::String& key)
{
    for (const auto& row : TableTypeColumnOverrides)
        if (row.tableType == tableType && row.column.key == key)
            return &row.column;
    return nullptr;
}
}

JUCE_IMPLEMENT_SINGLETON (CQuotationTitleMgr)

CQuotationTitleMgr::CQuotationTitleMgr()
{
    load();
    userCallback = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { load(); });
}

CQuotationTitleMgr::~CQuotationTitleMgr() { clearSingletonInstance(); }

// Reads in which order the user has put the columns of each table. An order is ignored if a newer program has other columns in that table.
void CQuotationTitleMgr::load()
{
    usersColumnKeys.clear();
    const auto saved = UserSettings::getInstance()->getValue (archiveKey);
    auto* savedTables = saved.getDynamicObject();
    if (savedTables == nullptr)
        return;

    for (const auto& [tableTypeText, savedKeys] : savedTables->getProperties())
    {
        const int tableType = tableTypeText.toString().getIntValue();
        const auto texts = readTexts (savedKeys);
        std::vector<juce::String> keys (texts.begin(), texts.end());
        if (areSameColumns (keys, getDefaultKeys (tableType)))
            usersColumnKeys[tableType] = std::move (keys);
        else
            getLogger().error ("local title saved error in customArchive.json.block id:{}", tableType);
    }
}

std::vector<juce::String> CQuotationTitleMgr::getTitles (int tableType)
{
    const auto usersKeys = usersColumnKeys.find (tableType);
    return usersKeys != usersColumnKeys.end() ? usersKeys->second : getDefaultKeys (tableType);
}

// Keeps the order into which the user has dragged the columns of a table.
void CQuotationTitleMgr::setTitles (int tableType, const std::vector<juce::String>& keys)
{
    if (keys == getDefaultKeys (tableType))
        usersColumnKeys.erase (tableType);
    else
        usersColumnKeys[tableType] = keys;

    juce::NamedValueSet saved;
    for (const auto& [type, usersKeys] : usersColumnKeys)
        saved.set (juce::String (type), juce::Array<juce::var> (usersKeys.data(), static_cast<int> (usersKeys.size())));
    UserSettings::getInstance()->setValue (archiveKey, makeObject (saved));
}

void CQuotationTitleMgr::resetTitles (int tableType) { setTitles (tableType, getDefaultKeys (tableType)); }

std::vector<stTableColumn> CQuotationTitleMgr::getColumns (int tableType) { return buildColumns (tableType, getTitles (tableType)); }

const stQuoteColumn* findColumnByKey (const juce::String& key) { return findQuoteColumn (key.toRawUTF8()); }

// The columns with these keys, as this type of table shows them.
std::vector<stTableColumn> buildColumns (int tableType, const std::vector<juce::String>& keys)
{
    std::vector<stTableColumn> columns;
    for (const auto& key : keys)
    {
        const auto* column = findColumnOfTableType (tableType, key);
        if (column == nullptr)
            column = findColumnByKey (key);
        if (column != nullptr)
            columns.push_back (makeColumn (*column));
    }
    return columns;
}

std::vector<stTableColumn> columnsOfField (int fieldId)
{
    std::vector<stTableColumn> columns;
    for (const auto& row : QuoteColumnCatalogue)
        if (row.fieldId == fieldId)
            columns.push_back (makeColumn (row));
    return columns;
}

int columnCategoryOfField (int fieldId)
{
    const auto* row = findRow (QuoteColumnCatalogue, &stQuoteColumn::fieldId, fieldId);
    return row != nullptr ? row->category : quoteColumn;
}

// Where the values of a column come from: quotes, company figures, money flows... A column that the catalogue lacks counts as one of quotes.
int columnCategoryOfKey (const juce::String& key)
{
    const auto* column = findColumnByKey (key);
    return column != nullptr ? column->category : quoteColumn;
}

bool isCompanyField (int fieldId) { return fieldId > 0 && columnCategoryOfField (fieldId) == financialColumn; }

bool needsValueProvider (int fieldId)
{
    const bool isCategoryWithoutQuotes = (columnCategoryOfField (fieldId) & (researchColumn | northboundColumn | marginColumn)) != 0;
    return isCategoryWithoutQuotes || fieldId == mainForceNetOfPeriodField;
}

// A click on a column's title sorts the list by a field, such as the price. Finds the number of that field, or 0 if the
// list can't be sorted by this column.
int fieldOfColumn (const juce::String& key)
{
    // Two columns have this key. findColumnByKey would find the one with the wrong field.
    constexpr auto columnOfFiveMinuteChange = "ZhangSu%";
    if (key == columnOfFiveMinuteChange)
        return changeFiveMinutesField;
    const auto* column = findColumnByKey (key);
    return column != nullptr ? column->fieldId : 0;
}
