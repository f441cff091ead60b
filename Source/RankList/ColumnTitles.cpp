#include "RankList/ColumnTitles.h"

#include <unordered_map>

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/UserChange.h"
#include "constants/Columns.h"

namespace
{
const char* const archiveKey = "quote_title";

stTableColumn makeColumn (const stQuoteColumn& row)
{
    return { .key = row.key, .title = row.title, .width = row.width, .minWidth = row.minimumWidth, .maxWidth = row.maximumWidth,
             .justification = row.justification, .flags = row.flags, .markChanges = row.markChanges };
}

std::vector<juce::String> defaultKeys (int tableType)
{
    std::vector<juce::String> keys;
    if (const auto* row = findRow (TableTypeColumnKeys, &stTableColumnKeys::tableType, tableType))
        for (const auto key : row->keys)
            keys.push_back (key);
    return keys;
}

// Only another order of the same columns: when a table gets another column, the user's own order of it is lost.
bool isReordered (const std::vector<juce::String>& keys, const std::vector<juce::String>& original)
{
    return std::is_permutation (keys.begin(), keys.end(), original.begin(), original.end());
}
}

JUCE_IMPLEMENT_SINGLETON (CQuotationTitleMgr)

CQuotationTitleMgr::CQuotationTitleMgr()
{
    load();
    userCallback = keepUserChangeCallback (UserChangeStep::loadNewUser, [this] { load(); });
}

CQuotationTitleMgr::~CQuotationTitleMgr()
{
    clearSingletonInstance();
}

void CQuotationTitleMgr::load()
{
    titles.clear();
    const auto saved = CustomMgr::getInstance()->getValue (archiveKey);
    auto* lists = saved.getDynamicObject();
    if (lists == nullptr)
        return;

    for (const auto& [name, list] : lists->getProperties())
    {
        const int tableType = name.toString().getIntValue();
        std::vector<juce::String> keys;
        if (const auto* array = list.getArray())
            for (const auto& key : *array)
                keys.push_back (key.toString());
        if (isReordered (keys, defaultKeys (tableType)))
            titles[tableType] = std::move (keys);
        else
            getLogger().error ("local title saved error in customArchive.json.block id:{}", tableType);
    }
}

std::vector<juce::String> CQuotationTitleMgr::getTitles (int tableType)
{
    const auto own = titles.find (tableType);
    return own != titles.end() ? own->second : defaultKeys (tableType);
}

void CQuotationTitleMgr::setTitles (int tableType, const std::vector<juce::String>& keys)
{
    if (keys == defaultKeys (tableType))
        titles.erase (tableType);
    else
        titles[tableType] = keys;

    juce::NamedValueSet saved;
    for (const auto& [type, list] : titles)
        saved.set (juce::String (type), juce::Array<juce::var> (list.data(), static_cast<int> (list.size())));
    CustomMgr::getInstance()->setValue (archiveKey, makeObject (saved));
}

void CQuotationTitleMgr::resetTitles (int tableType) { setTitles (tableType, defaultKeys (tableType)); }

std::vector<stTableColumn> CQuotationTitleMgr::getColumns (int tableType) { return buildColumns (tableType, getTitles (tableType)); }

//======================================================================================================================
std::vector<stTableColumn> buildColumns (int tableType, const std::vector<juce::String>& keys)
{
    std::vector<stTableColumn> columns;
    for (const auto& key : keys)
    {
        if (const auto* column = findColumnByKey (key))
            columns.push_back (*column);
        for (const auto& row : TableTypeColumnOverrides)
            if (row.tableType == tableType && row.column.key == key && ! columns.empty())
                columns.back() = makeColumn (row.column);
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

int columnCategoryOfKey (const juce::String& key)
{
    static const auto categories = []
    {
        std::unordered_map<juce::String, int> byKey;
        for (const auto& row : QuoteColumnCatalogue)
            byKey.emplace (row.key, row.category);
        return byKey;
    }();
    const auto found = categories.find (key);
    return found != categories.end() ? found->second : static_cast<int> (quoteColumn);
}

bool isCompanyField (int fieldId) { return fieldId > 0 && columnCategoryOfField (fieldId) == financialColumn; }

bool isProvidedField (int fieldId)
{
    constexpr int periodFundFlow = 1004;
    return (columnCategoryOfField (fieldId) & (researchColumn | northboundColumn | marginColumn)) != 0 || fieldId == periodFundFlow;
}

int fieldOfColumn (const juce::String& key)
{
    if (key == "ZhangSu%")                               // it shows the change over five minutes
        return 231;
    const auto* row = findQuoteColumn (key.toRawUTF8());
    return row != nullptr ? row->fieldId : 0;
}

const stTableColumn* findColumnByKey (const juce::String& key)
{
    static const auto columns = []
    {
        std::map<juce::String, stTableColumn> byKey;
        for (const auto& row : QuoteColumnCatalogue)
            byKey.emplace (row.key, makeColumn (row));   // the first row of a key counts
        return byKey;
    }();
    const auto found = columns.find (key);
    return found != columns.end() ? &found->second : nullptr;
}
