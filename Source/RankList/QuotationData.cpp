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
// What rows are ordered by. What has no value comes last in both directions, equal values go by code.
struct SortKey
{
    double value = 0;
    juce::String text {};
    bool missing = false;
    size_t position = 0;
};

// What suspended shares have, too: last close, limits, valuation, money flows of several days.
constexpr bool isKnownWithoutTrade (int field)
{
    return field == 34 || field == 216 || field == 217 || (field >= 258 && field <= 261) || (field >= 1001 && field <= 1003);
}

const SortKey noValue { .missing = true };

SortKey keyOfNumber (double value) { return { .value = value, .missing = std::isnan (value) }; }

// Numbers as such, anything else (dates, names) as text.
SortKey keyOfProvided (const quote_data::stUserDefineItem& item)
{
    if (item.rank)
        return { .value = *item.rank };
    SortKey key;
    const auto text = item.texts.empty() ? juce::String() : item.texts.front().trim();
    const auto* const end = text.toRawUTF8() + text.getNumBytesAsUTF8();
    const auto [last, error] = std::from_chars (text.toRawUTF8(), end, key.value);
    if (error != std::errc() || last != end)
    {
        key.value = 0;
        key.text = text;
    }
    // As in formatAmount, which shows such numbers as missing.
    key.missing = text.isEmpty() || ! std::isfinite (key.value) || key.value <= static_cast<double> (std::numeric_limits<int64_t>::min());
    return key;
}

void orderBy (std::vector<v1::Minimal>& list, bool descending, const std::function<SortKey (const v1::Minimal& row)>& keyOf)
{
    std::vector<SortKey> keys;
    keys.reserve (list.size());
    for (const auto& row : list)
    {
        keys.push_back (keyOf (row));
        keys.back().position = keys.size() - 1;
    }

    std::ranges::sort (keys, [&] (const SortKey& a, const SortKey& b)
    {
        if (a.missing != b.missing)
            return b.missing;
        if (! a.missing)
        {
            if (a.value != b.value)
                return descending ? a.value > b.value : a.value < b.value;
            if (const int texts = a.text.compare (b.text); texts != 0)
                return descending ? texts > 0 : texts < 0;
        }
        return list[a.position].code < list[b.position].code;
    });

    std::vector<v1::Minimal> sorted;
    sorted.reserve (list.size());
    for (const auto& key : keys)
        sorted.push_back (std::move (list[key.position]));
    list = std::move (sorted);
}
}

CQuotationData::CQuotationData() = default;

CQuotationData::~CQuotationData() { cancelPendingUpdate(); }

//======================================================================================================================
// What is listed

void CQuotationData::request (const BlockRequest& newBlock)
{
    // Of the same block, the rows stay until the new order is here.
    if (! isBlock || newBlock.blockId != block.blockId)
        reset();

    block = newBlock;
    isBlock = ! block.blockId.empty();
    windowStart = 0;
    numExpected = isBlock ? static_cast<int> (findBlock (block.blockId).members.size()) : 0;
    if (block.count > 0)
    {
        windowCount = block.count;
        numExpected = std::min (numExpected, block.count);
    }

    order = nullptr;
    if (! isBlock)
        return;
    if (isOrderedByQuotes (block.sortField))
        subscribeOrder();
    else
        showMembers();
}

void CQuotationData::subscribeOrder()
{
    order = nullptr;
    orderFailed = false;
    if (active)
        order = std::make_unique<LiveObject<IBlockSort>> (LabelExSort { block.blockId, block.sortField, block.descending, 0, numExpected },
                                                          [this] (const norvek::FullSortResponse& response) { orderArrived (response); },
                                                          [this] { noteFailure (true); });
}

void CQuotationData::orderArrived (const norvek::FullSortResponse& response)
{
    noteFailure (false);
    if (auto members = IBlockSort::to_minimal (response); ! members.empty())
        setRows (std::move (members));
}

void CQuotationData::noteFailure (bool failed)
{
    if (std::exchange (orderFailed, failed) != failed && listener != nullptr)
        listener->failedOrRecovered();
}

void CQuotationData::showMembers()
{
    auto members = makeRows (findBlock (block.blockId).members);
    orderRows (members, block.sortField, block.descending);
    if (block.count > 0 && members.size() > static_cast<size_t> (numExpected))
        members.resize (static_cast<size_t> (numExpected));
    setRows (std::move (members));
}

void CQuotationData::setSort (int field, bool descending)
{
    if (! isBlock && ! rows.empty())
        return sortRows (field, descending);
    auto next = block;
    next.sortField = field;
    next.descending = descending;
    request (next);
}

void CQuotationData::setRange (int start, int count)
{
    if (start == windowStart && count == windowCount)
        return;
    windowStart = std::max (0, start);
    windowCount = std::max (0, count);
    updateSubscriptions();
}

void CQuotationData::setStockList (const std::vector<std::string>& codes)
{
    order = nullptr;
    isBlock = awaitsQuotes = isPast = false;
    setRows (makeRows (codes));
}

void CQuotationData::setStockListSorted (const std::vector<std::string>& codes, int field, bool descending)
{
    order = nullptr;
    isBlock = awaitsQuotes = false;
    rows = makeRows (codes);
    sortRows (field, descending);
}

void CQuotationData::showPast (const std::vector<PastQuote>& records)
{
    reset();
    isPast = true;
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

void CQuotationData::sortRows (int field, bool descending)
{
    block.sortField = field;
    block.descending = descending;

    auto sorted = rows;
    orderRows (sorted, field, descending);
    awaitsQuotes = ! isBlock && ! isPast && isOrderedByQuotes (field);
    setRows (std::move (sorted));
}

// Rows that were never on show have no quote yet: they are asked for, and the list is put in order once more.
void CQuotationData::sortWhenComplete()
{
    const auto isAwaited = [this] (const v1::Minimal& row)
    {
        const auto subscription = subscriptions.find (row.code);
        const bool isUnknown = subscription != subscriptions.end() && ! subscription->second->isKnownToLibrary();
        return ! isUnknown && ! quotes.contains (row.code);
    };
    if (! awaitsQuotes || std::ranges::any_of (rows, isAwaited))
        return;

    awaitsQuotes = false;
    auto sorted = rows;
    orderRows (sorted, block.sortField, block.descending);
    setRows (std::move (sorted));
}

void CQuotationData::removeRow (const std::string& code)
{
    if (std::erase_if (rows, [&] (const auto& row) { return row.code == code; }) == 0)
        return;
    numExpected = static_cast<int> (rows.size());
    order = nullptr;                                     // its next answer would bring the row back
    isBlock = false;
    quotes.erase (code);
    updateSubscriptions();
    if (listener != nullptr)
        listener->rowsRemoved();
}

void CQuotationData::reset()
{
    order = nullptr;
    isBlock = awaitsQuotes = isPast = false;
    numExpected = windowStart = 0;
    rows.clear();
    windowRows.clear();
    subscriptions.clear();
    arrivedQuotes.clear();
    quotes.clear();
    financials.clear();
}

void CQuotationData::setActive (bool shouldBeActive)
{
    if (std::exchange (active, shouldBeActive) == shouldBeActive)
        return;
    if (isBlock && isOrderedByQuotes (block.sortField))
        subscribeOrder();
    updateSubscriptions();
}

void CQuotationData::reload()
{
    std::erase_if (securities, [] (const auto& entry) { return entry.second.shortCode.empty(); });
    std::erase_if (subscriptions, [] (const auto& entry) { return ! entry.second->isKnownToLibrary(); });
    if (order != nullptr && ! order->isKnownToLibrary())
        request (block);
    if (isPast)
        return;
    financials.clear();
    if (isCompanyField (block.sortField))
        sortRows (block.sortField, block.descending);
    else
        updateSubscriptions();
}

void CQuotationData::refreshProvidedValues()
{
    if (! rows.empty() && isProvided (block.sortField))
        sortRows (block.sortField, block.descending);
}

//======================================================================================================================
// Order

bool CQuotationData::isProvided (int field) const { return valueProvider && isProvidedField (field); }
bool CQuotationData::isOrderedByQuotes (int field) const { return field > 0 && ! isProvided (field) && ! isCompanyField (field); }

std::vector<v1::Minimal> CQuotationData::makeRows (const std::vector<std::string>& codes)
{
    std::vector<v1::Minimal> list;
    list.reserve (codes.size());
    for (const auto& code : codes)
        list.push_back ({ code, getSecurity (code).name });
    return list;
}

void CQuotationData::orderRows (std::vector<v1::Minimal>& list, int field, bool descending)
{
    if (field == givenOrder || field == byRowNumber)
        return;
    if (field == byCode)
        return orderBy (list, descending, [] (const v1::Minimal& row) { return SortKey { .text = juce::String (row.code).substring (2) }; });
    if (field == byName)
        return orderBy (list, descending, [] (const v1::Minimal& row)
        {
            return row.name.empty() ? noValue : SortKey { .text = PinYinTable::getInstance()->getInitials (juce::String (row.name)) };
        });

    if (isCompanyField (field))
    {
        fetchFinancials (list);
        return orderBy (list, descending, [this, column = columnsOfField (field).front().key] (const v1::Minimal& row)
        {
            const auto record = getFinancial (row.code);
            return record != nullptr ? keyOfNumber (getFinancialNumber (column, *record)) : noValue;
        });
    }
    if (isProvided (field))
        return orderBy (list, descending, [this, column = columnsOfField (field).front().key.toStdString()] (const v1::Minimal& row)
        {
            quote_data::stUserDefineItem item;
            return valueProvider (row.code, column, item) ? keyOfProvided (item) : noValue;
        });

    const bool isFundFlow = columnCategoryOfField (field) == fundFlowColumn;
    orderBy (list, descending, [&] (const v1::Minimal& row)
    {
        const auto* quote = findQuote (row.code);
        if (quote == nullptr || (quote->dyna.last <= 0 && ! isKnownWithoutTrade (field)))
            return noValue;
        return keyOfNumber (isFundFlow ? fundFlowFieldValue (quote->flow, field) : dynaFieldValue (quote->dyna, field));
    });
}

//======================================================================================================================
// Rows

void CQuotationData::setRows (std::vector<v1::Minimal> newRows)
{
    rows = std::move (newRows);
    numExpected = static_cast<int> (rows.size());
    updateSubscriptions();
    if (listener != nullptr)
        listener->listChanged();
}

int CQuotationData::getNumRows() const { return rows.empty() ? numExpected : static_cast<int> (rows.size()); }

const v1::Minimal* CQuotationData::getRow (int row) const
{
    return juce::isPositiveAndBelow (row, static_cast<int> (rows.size())) ? &rows[static_cast<size_t> (row)] : nullptr;
}

juce::Range<int> CQuotationData::getWindow() const
{
    const int numRows = static_cast<int> (rows.size());
    return { std::min (windowStart, numRows), std::min (windowStart + windowCount, numRows) };
}

std::vector<v1::Minimal> CQuotationData::getVisibleRows() const
{
    const auto window = getWindow();
    return { rows.begin() + window.getStart(), rows.begin() + window.getEnd() };
}

int CQuotationData::rowOfCode (const std::string& code) const
{
    if (const auto shown = windowRows.find (code); shown != windowRows.end())
        return shown->second;
    const auto row = std::ranges::find (rows, code, &v1::Minimal::code);
    return row != rows.end() ? static_cast<int> (row - rows.begin()) : -1;
}

//======================================================================================================================
// Values

void CQuotationData::updateSubscriptions()
{
    const auto window = getWindow();
    windowRows.clear();
    for (int row = window.getStart(); row < window.getEnd(); ++row)
        windowRows.try_emplace (rows[static_cast<size_t> (row)].code, row);

    const auto subscribe = [this] (const std::string& code)
    {
        auto& subscription = subscriptions[code];
        if (subscription == nullptr)
            subscription = std::make_unique<Quotes> (code, [this, code] (const norvek::GluedQuote& quote)
            {
                arrivedQuotes[code] = quote;
                triggerAsyncUpdate();
            });
    };

    if (! active || isPast)
        subscriptions.clear();
    else if (awaitsQuotes)
        for (const auto& row : rows)
            subscribe (row.code);
    else
    {
        std::erase_if (subscriptions, [this] (const auto& entry) { return ! windowRows.contains (entry.first); });
        for (const auto& row : windowRows)
            subscribe (row.first);
    }

    if ((columnCategories & financialColumn) != 0 && ! isPast)
        if (const auto found = fetchFinancials (getVisibleRows()); listener != nullptr && ! found.empty())
            listener->financialsArrived (found);
}

// Returns the codes of those that it found.
std::vector<std::string> CQuotationData::fetchFinancials (const std::vector<v1::Minimal>& list)
{
    std::vector<std::string> wanted, found;
    for (const auto& row : list)
        if (financials.try_emplace (row.code).second)
            wanted.push_back (row.code);
    if (! wanted.empty())
        for (const auto& record : v1::QZdata_getFin (wanted))
        {
            financials[record->code] = record;
            found.push_back (record->code);
        }
    return found;
}

void CQuotationData::handleAsyncUpdate()
{
    const auto alive = weak_from_this().lock();          // the listener may let go of this list
    const auto arrived = std::exchange (arrivedQuotes, {});
    std::vector<std::string> changed;
    for (const auto& [code, message] : arrived)
    {
        if (! subscriptions.contains (code))             // scrolled away meanwhile
            continue;
        if (IFullQuoteStock::is_time2clear (message))
            quotes.erase (code);
        else
        {
            auto& quote = quotes[code] = { IFullQuoteStock::to_dyna (message), IFullQuoteStock::to_fundflow (message) };
            quote.dyna.changePercent = dynaFieldValue (quote.dyna, changePercentField);
        }
        changed.push_back (code);
    }

    sortWhenComplete();
    for (const auto& code : changed)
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

const v1::ObjInfo& CQuotationData::getSecurity (const std::string& code)
{
    const auto [entry, isNew] = securities.try_emplace (code);
    if (isNew)
        entry->second = findSecurity (code);
    return entry->second;
}
}
