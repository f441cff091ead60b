#include "RankList/QuotationData.h"

#include <charconv>
#include <cmath>
#include <limits>

#include <dvex/lookups.h>

#include "QZ_Common/PinYinTable.h"
#include "QZ_Common/Securities.h"
#include "RankList/CellValues.h"
#include "RankList/ColumnTitles.h"
#include "RankList/PastQuotes.h"
#include "constants/Columns.h"

namespace ns_quote
{
namespace
{
// Several columns may show the same field under different titles: the first of them will do to find its values.
juce::String findColumnKeyOfField (int field) { return columnsOfField (field).front().key; }

struct SortKey                                           // what a row is sorted by
{
    double value = 0;
    juce::String text {};
    bool isMissing = false;
    size_t unsortedRow = 0;
};

const SortKey noValue { .isMissing = true };

// True for values that a share has even on a day without a trade: last close, limits, valuation, money flows of several days.
constexpr bool isKnownWithoutTrade (int field)
{
    return field == previousCloseField || field == limitUpField || field == limitDownField
        || (field >= priceEarningsField && field <= totalValueField)
        || (field >= mainForceNet3DaysField && field <= mainForceNet10DaysField);
}

SortKey makeSortKey (double value) { return { .value = value, .isMissing = std::isnan (value) }; }

// Sorts a value that comes as a text from the list's owner: numbers by their size, anything else (dates, names) as text.
SortKey makeSortKey (const quote_data::stUserDefineItem& item)
{
    if (item.rank)
        return { .value = *item.rank };

    const auto text = item.texts.empty() ? juce::String() : item.texts.front().trim();
    const auto* const end = text.toRawUTF8() + text.getNumBytesAsUTF8();
    double number = 0;
    const auto [firstUnread, error] = std::from_chars (text.toRawUTF8(), end, number);
    const bool isNumber = error == std::errc() && firstUnread == end;
    if (! isNumber)
        return { .text = text, .isMissing = text.isEmpty() };

    // An unknown figure may have become the smallest 64-bit integer on its way here. Its cell shows "--" (see formatAmount).
    const bool isUnknown = ! std::isfinite (number) || number <= static_cast<double> (std::numeric_limits<int64_t>::min());
    return { .value = number, .isMissing = isUnknown };
}

// Sorts rows by what makeKey says of each. Those without a value come last in both directions, those with equal values go by their code.
void sortByKey (std::vector<v1::Minimal>& rows, bool descending, const std::function<SortKey (const v1::Minimal& row)>& makeKey)
{
    std::vector<SortKey> keys;
    keys.reserve (rows.size());
    for (const auto& row : rows)
    {
        keys.push_back (makeKey (row));
        keys.back().unsortedRow = keys.size() - 1;
    }

    std::ranges::sort (keys, [&] (const SortKey& a, const SortKey& b)
    {
        if (a.isMissing != b.isMissing)
            return b.isMissing;
        if (! a.isMissing)
        {
            if (a.value != b.value)
                return descending ? a.value > b.value : a.value < b.value;
            if (const int comparison = a.text.compare (b.text); comparison != 0)
                return descending ? comparison > 0 : comparison < 0;
        }
        return rows[a.unsortedRow].code < rows[b.unsortedRow].code;
    });

    std::vector<v1::Minimal> sorted;
    sorted.reserve (rows.size());
    for (const auto& key : keys)
        sorted.push_back (std::move (rows[key.unsortedRow]));
    rows = std::move (sorted);
}
}

CQuotationData::CQuotationData() = default;

CQuotationData::~CQuotationData() { cancelPendingUpdate(); }

//======================================================================================================================
// What is listed

// Lists the members of a block, that is of a board, sector or index. While only their order changes, the former rows stay on show.
void CQuotationData::request (const BlockRequest& newBlock)
{
    const bool isSameBlock = listsBlock && newBlock.blockId == block.blockId;
    if (! isSameBlock)
        reset();

    block = newBlock;
    listsBlock = ! block.blockId.empty();
    firstVisibleRow = 0;
    expectedRowCount = listsBlock ? static_cast<int> (findBlock (block.blockId).members.size()) : 0;
    const bool listsOnlyTheTop = block.count > 0;
    if (listsOnlyTheTop)
    {
        numVisibleRows = block.count;
        expectedRowCount = std::min (expectedRowCount, block.count);
    }

    sortedByLibrary = nullptr;
    if (! listsBlock)
        return;
    if (isQuoteField (block.sortField))
        subscribeOrder();
    else
        showMembersSortedHere();
}

// Has the market data library sort the members of the block, now and whenever their quotes change. A list out of sight does without.
void CQuotationData::subscribeOrder()
{
    sortedByLibrary = nullptr;
    hasOrderFailed = false;
    if (isActive)
        sortedByLibrary = std::make_unique<LiveObject<IBlockSort>> (
            LabelExSort { block.blockId, block.sortField, block.descending, 0, expectedRowCount },
            [this] (const norvek::FullSortResponse& response) { orderArrived (response); },
            [this] { setOrderFailed (true); });
}

// The market data library has sorted the members of the block.
void CQuotationData::orderArrived (const norvek::FullSortResponse& response)
{
    setOrderFailed (false);
    if (auto members = IBlockSort::to_minimal (response); ! members.empty())
        setRows (std::move (members));
}

void CQuotationData::setOrderFailed (bool hasFailedNow)
{
    if (hasOrderFailed == hasFailedNow)
        return;
    hasOrderFailed = hasFailedNow;
    if (listener != nullptr)
        listener->failedOrRecovered();
}

// For an order that the library can't make: by code or name, by figures of the companies, by values that the list's owner gives.
void CQuotationData::showMembersSortedHere()
{
    auto members = makeRows (findBlock (block.blockId).members);
    orderRows (members, block.sortField, block.descending);
    const auto maximumCount = static_cast<size_t> (block.count);
    if (maximumCount > 0 && members.size() > maximumCount)
        members.resize (maximumCount);
    setRows (std::move (members));
}

// Given securities are sorted at once. The members of a block are asked for in their new order.
void CQuotationData::setSort (int field, bool descending)
{
    if (! listsBlock && ! rows.empty())
        return sortRows (field, descending);
    auto next = block;
    next.sortField = field;
    next.descending = descending;
    request (next);
}

// Says which rows are on screen: only these get quotes.
void CQuotationData::setRange (int first, int count)
{
    if (first == firstVisibleRow && count == numVisibleRows)
        return;
    firstVisibleRow = std::max (0, first);
    numVisibleRows = std::max (0, count);
    updateSubscriptions();
}

// Lists exactly these securities in the given order.
void CQuotationData::setStockList (const std::vector<std::string>& codes)
{
    sortedByLibrary = nullptr;
    listsBlock = sortsWhenQuotesArrive = listsPastDay = false;
    setRows (makeRows (codes));
}

// Lists exactly these securities, sorted by a field.
void CQuotationData::setStockListSorted (const std::vector<std::string>& codes, int field, bool descending)
{
    sortedByLibrary = nullptr;
    listsBlock = sortsWhenQuotesArrive = false;
    rows = makeRows (codes);
    sortRows (field, descending);
}

// Lists securities with their quotes of a day that is over.
void CQuotationData::showPast (const std::vector<PastQuote>& records)
{
    reset();
    listsPastDay = true;
    std::vector<std::string> codes;
    for (const auto& record : records)
    {
        const auto& code = record.quote.dyna.code;
        codes.push_back (code);
        quotes[code] = record.quote;
        financials[code] = record.financial;
    }
    rows = makeRows (codes);
    sortRows (block.sortField, block.descending);
}

// Sorts the rows by what is known of them. The live quotes of given securities may not be here yet, as only rows on screen have them:
// they are asked for, and the list is sorted once more when they have arrived.
void CQuotationData::sortRows (int field, bool descending)
{
    block.sortField = field;
    block.descending = descending;

    auto sorted = rows;
    orderRows (sorted, field, descending);
    sortsWhenQuotesArrive = ! listsBlock && ! listsPastDay && isQuoteField (field);
    setRows (std::move (sorted));
}

// Sorts a list that was waiting for the quotes of all its rows. Codes that the library doesn't know will never have one.
void CQuotationData::sortIfAllQuotesArrived()
{
    const auto isQuoteOnItsWay = [this] (const v1::Minimal& row)
    {
        const auto subscription = quoteSubscriptions.find (row.code);
        const bool isUnknownCode = subscription != quoteSubscriptions.end() && ! subscription->second->isKnownToLibrary();
        return ! isUnknownCode && ! quotes.contains (row.code);
    };
    if (! sortsWhenQuotesArrive || std::ranges::any_of (rows, isQuoteOnItsWay))
        return;

    sortsWhenQuotesArrive = false;
    auto sorted = rows;
    orderRows (sorted, block.sortField, block.descending);
    setRows (std::move (sorted));
}

// Takes a security out of the list. What was a block is a list of given securities from then on: the block's next order would bring the row back.
void CQuotationData::removeRow (const std::string& code)
{
    if (std::erase_if (rows, [&] (const auto& row) { return row.code == code; }) == 0)
        return;
    expectedRowCount = static_cast<int> (rows.size());
    sortedByLibrary = nullptr;
    listsBlock = false;
    quotes.erase (code);
    updateSubscriptions();
    if (listener != nullptr)
        listener->rowsRemoved();
}

void CQuotationData::reset()
{
    sortedByLibrary = nullptr;
    listsBlock = sortsWhenQuotesArrive = listsPastDay = false;
    expectedRowCount = firstVisibleRow = 0;
    rows.clear();
    visibleRowOfCode.clear();
    quoteSubscriptions.clear();
    unreadQuotes.clear();
    quotes.clear();
    financials.clear();
}

// A list that is out of sight gets neither quotes nor a new order.
void CQuotationData::setActive (bool shouldBeActive)
{
    if (isActive == shouldBeActive)
        return;
    isActive = shouldBeActive;
    if (listsBlock && isQuoteField (block.sortField))
        subscribeOrder();
    updateSubscriptions();
}

// The connection is back, or another day has begun. The library may know securities and blocks now that it didn't know before, and newer
// figures of the companies.
void CQuotationData::reload()
{
    std::erase_if (securities, [] (const auto& entry) { return entry.second.shortCode.empty(); });       // those that were unknown
    std::erase_if (quoteSubscriptions, [] (const auto& entry) { return ! entry.second->isKnownToLibrary(); });
    if (sortedByLibrary != nullptr && ! sortedByLibrary->isKnownToLibrary())
        request (block);
    if (listsPastDay)
        return;

    financials.clear();
    if (isCompanyField (block.sortField))
        sortRows (block.sortField, block.descending);    // subscribes, too
    else
        updateSubscriptions();
}

// The list's owner has new values: a list that is sorted by them gets its new order.
void CQuotationData::sortByNewProvidedValues()
{
    if (! rows.empty() && hasValueProviderFor (block.sortField))
        sortRows (block.sortField, block.descending);
}

//======================================================================================================================
// Order

// True for fields that no quote has (research, margin trading), if the owner of the list gives their values.
bool CQuotationData::hasValueProviderFor (int field) const { return valueProvider && needsValueProvider (field); }

// True for fields of the live quotes: the market data library sorts blocks by them.
bool CQuotationData::isQuoteField (int field) const { return field > 0 && ! hasValueProviderFor (field) && ! isCompanyField (field); }

std::vector<std::string> getCodesOf (const std::vector<v1::Minimal>& rows)
{
    std::vector<std::string> codes;
    for (const auto& row : rows)
        codes.push_back (row.code);
    return codes;
}

std::vector<v1::Minimal> CQuotationData::makeRows (const std::vector<std::string>& codes)
{
    std::vector<v1::Minimal> list;
    list.reserve (codes.size());
    for (const auto& code : codes)
        list.push_back ({ code, getSecurity (code).name });
    return list;
}

// Sorts rows by code, name, a figure of the companies, a value that the list's owner gives, or a field of their quotes.
void CQuotationData::orderRows (std::vector<v1::Minimal>& list, int field, bool descending)
{
    if (field == givenOrder || field == byRowNumber)
        return;

    if (field == byCode)
        return sortByKey (list, descending, [] (const v1::Minimal& row)
        {
            const auto codeWithoutMarket = juce::String (row.code).substring (2);
            return SortKey { .text = codeWithoutMarket };
        });

    if (field == byName)
        return sortByKey (list, descending, [] (const v1::Minimal& row)
        {
            return row.name.empty() ? noValue : SortKey { .text = PinYinTable::getInstance()->getInitials (juce::String (row.name)) };
        });

    if (isCompanyField (field))
    {
        fetchFinancials (list);
        return sortByKey (list, descending, [this, columnKey = findColumnKeyOfField (field)] (const v1::Minimal& row)
        {
            const auto record = getFinancial (row.code);
            return record != nullptr ? makeSortKey (getFinancialNumber (columnKey, *record)) : noValue;
        });
    }

    if (hasValueProviderFor (field))
        return sortByKey (list, descending, [this, columnKey = findColumnKeyOfField (field).toStdString()] (const v1::Minimal& row)
        {
            quote_data::stUserDefineItem item;
            return valueProvider (row.code, columnKey, item) ? makeSortKey (item) : noValue;
        });

    const bool isFundFlow = columnCategoryOfField (field) == fundFlowColumn;
    sortByKey (list, descending, [&] (const v1::Minimal& row)
    {
        const auto* quote = findQuote (row.code);
        if (quote == nullptr)
            return noValue;
        const bool isTradedToday = quote->dyna.last > 0;
        if (! isTradedToday && ! isKnownWithoutTrade (field))
            return noValue;
        return makeSortKey (isFundFlow ? fundFlowFieldValue (quote->flow, field) : dynaFieldValue (quote->dyna, field));
    });
}

//======================================================================================================================
// Rows

void CQuotationData::setRows (std::vector<v1::Minimal> newRows)
{
    rows = std::move (newRows);
    expectedRowCount = static_cast<int> (rows.size());
    updateSubscriptions();
    if (listener != nullptr)
        listener->listChanged();
}

int CQuotationData::getNumRows() const { return rows.empty() ? expectedRowCount : static_cast<int> (rows.size()); }

const v1::Minimal* CQuotationData::getRow (int row) const
{
    return juce::isPositiveAndBelow (row, static_cast<int> (rows.size())) ? &rows[static_cast<size_t> (row)] : nullptr;
}

juce::Range<int> CQuotationData::getVisibleRange() const
{
    const int numRows = static_cast<int> (rows.size());
    return { std::min (firstVisibleRow, numRows), std::min (firstVisibleRow + numVisibleRows, numRows) };
}

std::vector<v1::Minimal> CQuotationData::getVisibleRows() const
{
    const auto visible = getVisibleRange();
    return { rows.begin() + visible.getStart(), rows.begin() + visible.getEnd() };
}

int CQuotationData::rowOfCode (const std::string& code) const
{
    if (const auto visible = visibleRowOfCode.find (code); visible != visibleRowOfCode.end())
        return visible->second;
    const auto row = std::ranges::find (rows, code, &v1::Minimal::code);
    return row != rows.end() ? static_cast<int> (row - rows.begin()) : -1;
}

//======================================================================================================================
// Values

// Subscribes the quotes of the rows on screen; those of all rows while the list waits for quotes to be sorted by them.
void CQuotationData::updateSubscriptions()
{
    const auto visible = getVisibleRange();
    visibleRowOfCode.clear();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        visibleRowOfCode.try_emplace (rows[static_cast<size_t> (row)].code, row);

    if (! isActive || listsPastDay)
        quoteSubscriptions.clear();
    else if (sortsWhenQuotesArrive)
        for (const auto& row : rows)
            subscribeQuotes (row.code);
    else
    {
        std::erase_if (quoteSubscriptions, [this] (const auto& entry) { return ! visibleRowOfCode.contains (entry.first); });
        for (const auto& [code, row] : visibleRowOfCode)
            subscribeQuotes (code);
    }

    const bool showsCompanyFigures = (columnCategories & financialColumn) != 0;
    if (showsCompanyFigures && ! listsPastDay)
        if (const auto found = fetchFinancials (getVisibleRows()); listener != nullptr && ! found.empty())
            listener->financialsArrived (found);
}

void CQuotationData::subscribeQuotes (const std::string& code)
{
    auto& subscription = quoteSubscriptions[code];
    if (subscription == nullptr)
        subscription = std::make_unique<Quotes> (code, [this, code] (const norvek::GluedQuote& quote)
        {
            unreadQuotes[code] = quote;
            triggerAsyncUpdate();
        });
}

// Asks for the companies' figures of those rows that were never asked for, and returns the codes of those that have some.
std::vector<std::string> CQuotationData::fetchFinancials (const std::vector<v1::Minimal>& list)
{
    std::vector<std::string> wanted, found;
    for (const auto& row : list)
        if (const bool isNew = financials.try_emplace (row.code).second; isNew)
            wanted.push_back (row.code);
    if (! wanted.empty())
        for (const auto& record : v1::QZdata_getFin (wanted))
        {
            financials[record->code] = record;
            found.push_back (record->code);
        }
    return found;
}

// Reads all quotes that have arrived since the last time, and has their rows painted anew.
void CQuotationData::handleAsyncUpdate()
{
    const auto keepsThisAlive = weak_from_this().lock(); // the listener may let go of this list
    const auto arrived = std::exchange (unreadQuotes, {});
    std::vector<std::string> changedCodes;
    for (const auto& [code, message] : arrived)
    {
        const bool hasScrolledAway = ! quoteSubscriptions.contains (code);
        if (hasScrolledAway)
            continue;
        const bool isClearedForNewDay = IFullQuoteStock::is_time2clear (message);
        if (isClearedForNewDay)
            quotes.erase (code);
        else
        {
            auto& quote = quotes[code] = { IFullQuoteStock::to_dyna (message), IFullQuoteStock::to_fundflow (message) };
            quote.dyna.changePercent = dynaFieldValue (quote.dyna, changePercentField);
        }
        changedCodes.push_back (code);
    }

    sortIfAllQuotesArrived();
    for (const auto& code : changedCodes)
        if (listener != nullptr)
            listener->rowChanged (code);
}

const quote_data::stFullQuote* CQuotationData::findQuote (const std::string& code) const
{
    const auto quote = quotes.find (code);
    return quote != quotes.end() ? &quote->second : nullptr;
}

std::optional<v1::Dyna> CQuotationData::getQuote (const std::string& code) const
{
    const auto* quote = findQuote (code);
    return quote != nullptr ? std::optional (quote->dyna) : std::nullopt;
}

std::optional<v1::FundFlow> CQuotationData::getFundFlow (const std::string& code) const
{
    const auto* quote = findQuote (code);
    return quote != nullptr ? std::optional (quote->flow) : std::nullopt;
}

std::shared_ptr<v1::Financial> CQuotationData::getFinancial (const std::string& code) const
{
    const auto record = financials.find (code);
    return record != financials.end() ? record->second : nullptr;
}

// Names, type and decimals of a security. The library is asked once for each.
const v1::ObjInfo& CQuotationData::getSecurity (const std::string& code)
{
    const auto [entry, isNew] = securities.try_emplace (code);
    if (isNew)
        entry->second = findSecurity (code);
    return entry->second;
}
}
