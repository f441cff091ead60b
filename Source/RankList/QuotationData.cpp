#include "RankList/QuotationData.h"

#include <charconv>
#include <cmath>
#include <limits>

#include <dvex/lookups.h>

#include "QZ_Common/PinYinTable.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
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

struct SortKey                                           // a row is sorted by a number or by a text
{
    double value = 0;
    juce::String text {};
    bool isMissing = false;
};

struct SortableRow { SortKey key; v1::Minimal* row; };

const SortKey noValue { .isMissing = true };

// True for values that a share has even on a day without a trade: last close, limits, valuation, money flows of several days.
constexpr bool isKnownWithoutTrade (int field)
{
    const bool isValuation = field >= priceEarningsField && field <= totalValueField;
    const bool isFlowOfSeveralDays = field >= mainForceNet3DaysField && field <= mainForceNet10DaysField;
    return field == previousCloseField || field == limitUpField || field == limitDownField || isValuation || isFlowOfSeveralDays;
}

bool isUnknown (const v1::ObjInfo& security) { return security.shortCode.empty(); }

SortKey makeSortKey (double value) { return std::isnan (value) ? noValue : SortKey { .value = value }; }

// Reads a text that is a number from its first to its last character.
std::optional<double> readNumber (const juce::String& text)
{
    const auto* const end = text.toRawUTF8() + text.getNumBytesAsUTF8();
    double number = 0;
    const auto [firstUnread, error] = std::from_chars (text.toRawUTF8(), end, number);
    const bool isNumber = error == std::errc() && firstUnread == end;
    return isNumber ? std::optional (number) : std::nullopt;
}

// False for infinity, and for the smallest number, which stands for an unknown one.
bool isKnownNumber (double number) { return std::isfinite (number) && number > static_cast<double> (std::numeric_limits<int64_t>::min()); }

// Finds the number by which a cell is sorted, or else the text.
SortKey makeSortKey (const quote_data::stUserDefineItem& item)
{
    if (item.sortValue)
        return { .value = *item.sortValue };
    const auto text = item.texts.empty() ? juce::String() : item.texts.front().trim();
    if (text.isEmpty())
        return noValue;
    const auto number = readNumber (text);
    if (! number.has_value())
        return { .text = text };
    return isKnownNumber (*number) ? SortKey { .value = *number } : noValue;     // Infinity and the smallest number stand for a missing value.
}

// Returns whether the first row stands above the second one in a sorted list. The key of a row is the number or the
// text by which it is sorted.
bool standsAbove (const SortableRow& first, const SortableRow& second, bool descending)
{
    // Rows without a value are always at the end, in both directions.
    const auto &firstKey = first.key, &secondKey = second.key;
    if (firstKey.isMissing != secondKey.isMissing)
        return secondKey.isMissing;
    if (firstKey.value != secondKey.value)
        return descending ? firstKey.value > secondKey.value : firstKey.value < secondKey.value;

    // The numbers are equal. All keys that have a text have the number 0.
    const int comparison = firstKey.text.compare (secondKey.text);
    if (comparison != 0)
        return descending ? comparison > 0 : comparison < 0;

    // Rows with equal keys go by the codes of their securities.
    return first.row->code < second.row->code;
}

// Sorts rows by the number or text that makeKey finds for each of them.
void sortByKey (std::vector<v1::Minimal>& rows, bool descending, const std::function<SortKey (const v1::Minimal& row)>& makeKey)
{
    std::vector<SortableRow> sortable;
    sortable.reserve (rows.size());
    for (auto& row : rows)
        sortable.push_back ({ makeKey (row), &row });
    std::ranges::sort (sortable, [descending] (const auto& a, const auto& b) { return standsAbove (a, b, descending); });

    std::vector<v1::Minimal> sorted;
    sorted.reserve (rows.size());
    for (const auto& [key, row] : sortable)
        sorted.push_back (std::move (*row));
    rows = std::move (sorted);
}
}

CQuotationData::CQuotationData() = default;

CQuotationData::~CQuotationData() { cancelPendingUpdate(); }

// Lists the members of a sector or index.
void CQuotationData::request (const BlockRequest& newRequest)
{
    if (! showsMembersOf (newRequest.blockId))
        reset();
    currentRequest = newRequest;
    firstVisibleRow = 0;
    if (showsOnlyTop())
        numVisibleRows = currentRequest.count;
    if (! currentRequest.blockId.empty())
        listMembers();
}

// Lists the members of the requested block, such as a sector or an index, in the requested order. If they are sorted
// by their quotes (prices and the like), the market data library does that. Otherwise, the program sorts them itself.
void CQuotationData::listMembers()
{
    stopListUpdates();
    listKind = ListKind::block;
    const auto members = findBlock (currentRequest.blockId).members;
    requestedRowCount = static_cast<int> (members.size());
    if (showsOnlyTop())
        requestedRowCount = std::min (requestedRowCount, currentRequest.count);

    // Asks the library for that many rows. They arrive later, in their order.
    if (isSortedByMarketDataLibrary())
        return renewOrderSubscription();
    rows = makeRows (members);
    putRowsInOrder();

    // Keeps only the first rows in this order.
    rows.resize (static_cast<size_t> (requestedRowCount));
    rowsChanged();
}

// Subscribes the members of the block in their order, which changes with their quotes.
void CQuotationData::renewOrderSubscription()
{
    orderSubscription = nullptr;
    hasSortingFailed = false;
    if (! isActive)
        return;
    const LabelExSort order { .blockId = currentRequest.blockId, .fieldId = currentRequest.sortField,
                              .descending = currentRequest.descending, .count = requestedRowCount };
    const auto onAnswer = [this] (const norvek::FullSortResponse& response) { orderArrived (response); };
    const auto onFailure = [this] { setSortingFailed (true); };
    orderSubscription = std::make_unique<LiveObject<IBlockSort>> (order, onAnswer, onFailure);
}

// The market data library has sorted the members of the block. Its first answer may be empty: the members come with the next one.
void CQuotationData::orderArrived (const norvek::FullSortResponse& response)
{
    setSortingFailed (false);
    auto members = IBlockSort::to_minimal (response);
    if (members.empty())
        return;
    rows = std::move (members);
    rowsChanged();
}

void CQuotationData::setSortingFailed (bool hasFailedNow)
{
    if (hasSortingFailed == hasFailedNow)
        return;
    hasSortingFailed = hasFailedNow;
    if (listener != nullptr)
        listener->failedOrRecovered();
}

// Sorts the list by another field. The members of a block, such as a sector, are requested again in their new order.
void CQuotationData::setSort (int field, bool descending)
{
    prepareOrder (field, descending);
    if (listKind == ListKind::block || rows.empty())
        request (currentRequest);
    else
        sortRows (field, descending);
}

// Says which rows are on screen: only these get quotes.
void CQuotationData::setRange (int first, int count)
{
    if (first == firstVisibleRow && count == numVisibleRows)
        return;
    firstVisibleRow = std::max (0, first);
    numVisibleRows = std::max (0, count);
    updateQuotesAndFigures();
}

// Lists exactly these securities in the given order.
void CQuotationData::setStockList (const std::vector<std::string>& codes)
{
    stopListUpdates();
    sortsWhenQuotesArrive = false;
    rows = makeRows (codes);
    rowsChanged();
}

void CQuotationData::setStockListSorted (const std::vector<std::string>& codes, int field, bool descending)
{
    stopListUpdates();
    rows = makeRows (codes);
    sortRows (field, descending);
}

// Lists securities with their quotes of a day that is over.
void CQuotationData::showPast (const std::vector<PastQuote>& records)
{
    reset();
    listKind = ListKind::pastDay;
    for (const auto& record : records)
    {
        const auto& code = record.quote.dyna.code;
        rows.push_back ({ code, getSecurity (code).name });
        quotes[code] = record.quote;
        financials[code] = record.financial;
    }
    sortRows (currentRequest.sortField, currentRequest.descending);
}

// Sorts the rows by the values that are known now, and once more when the quotes of all rows have arrived.
void CQuotationData::sortRows (int field, bool descending)
{
    prepareOrder (field, descending);
    putRowsInOrder();
    sortsWhenQuotesArrive = needsQuotesOfAllRows();
    rowsChanged();
}

// Sorts a list that was waiting for the quotes of all its rows.
void CQuotationData::sortIfAllQuotesArrived()
{
    const auto hasNoQuoteYet = [this] (const v1::Minimal& row) { return isQuoteMissing (row.code); };
    if (! sortsWhenQuotesArrive || std::ranges::any_of (rows, hasNoQuoteYet))
        return;
    sortsWhenQuotesArrive = false;
    putRowsInOrder();
    rowsChanged();
}

// True if the market data library has been asked for the quotes of this code, and doesn't know it.
bool CQuotationData::isUnknownCode (const std::string& code) const
{
    const auto subscription = quoteSubscriptions.find (code);
    return subscription != quoteSubscriptions.end() && ! subscription->second->isKnownToLibrary();
}

// Takes a security out of the list. No later update of the list brings it back.
void CQuotationData::removeRow (const std::string& code)
{
    const auto numRemoved = std::erase_if (rows, [&] (const v1::Minimal& row) { return row.code == code; });
    if (numRemoved == 0)
        return;
    stopListUpdates();
    quotes.erase (code);
    updateQuotesAndFigures();
    if (listener != nullptr)
        listener->rowsRemoved();
}

// Empties the list, and forgets all quotes and company figures.
void CQuotationData::reset()
{
    stopListUpdates();
    sortsWhenQuotesArrive = false;
    firstVisibleRow = 0;
    rows.clear();
    visibleRowOfCode.clear();
    quoteSubscriptions.clear();
    unreadQuotes.clear();
    quotes.clear();
    financials.clear();
}

// Begins or ends the live updates of the list: of its order, its quotes and the figures of the companies.
void CQuotationData::setActive (bool shouldBeActive)
{
    if (isActive == shouldBeActive)
        return;
    isActive = shouldBeActive;
    if (isSortedByMarketDataLibrary())
        renewOrderSubscription();                        // ends it if the list is no longer active
    updateQuotesAndFigures();                            // An inactive list gets no quotes.
}

// Forgets which securities were unknown, requests an unknown sector again, and loads the figures of the companies anew.
void CQuotationData::reload()
{
    std::erase_if (securities, [] (const auto& entry) { return isUnknown (entry.second); });
    std::erase_if (quoteSubscriptions, [] (const auto& entry) { return ! entry.second->isKnownToLibrary(); });
    if (isSectorUnknown())
        request (currentRequest);
    if (showsPresentDay())
        reloadCompanyFigures();
}

// Forgets the figures of the companies. They are fetched anew when the list is sorted by them, or else when its rows are updated.
void CQuotationData::reloadCompanyFigures()
{
    financials.clear();
    if (isCompanyField (currentRequest.sortField))
        sortRows (currentRequest.sortField, currentRequest.descending);
    else
        updateQuotesAndFigures();
}

// The page around the list has new values for some columns: a list that is sorted by such a column gets its new order.
void CQuotationData::sortByNewProvidedValues()
{
    if (! rows.empty() && hasValueProviderFor (currentRequest.sortField))
        sortRows (currentRequest.sortField, currentRequest.descending);
}

// True for fields that no quote has (research, margin trading), if the page around the list gives their values.
bool CQuotationData::hasValueProviderFor (int field) const { return valueProvider && needsValueProvider (field); }

// Asks the page around the list for the value of a cell. Most columns don't get their values from the page.
std::optional<quote_data::stUserDefineItem> CQuotationData::findValueOfPage (const std::string& code, const juce::String& columnKey) const
{
    if (! hasValueProviderFor (fieldOfColumn (columnKey)))
        return std::nullopt;
    quote_data::stUserDefineItem value;
    const bool isValueKnown = valueProvider (code, columnKey.toStdString(), value);
    return isValueKnown ? std::optional (std::move (value)) : std::nullopt;
}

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

// Sorts the rows by code, by name, by a figure of the companies, by a value that the page around the list gives, or by a field of their quotes.
void CQuotationData::putRowsInOrder()
{
    const int field = currentRequest.sortField;
    const bool descending = currentRequest.descending;
    if (field == givenOrder || field == byRowNumber)
        return;
    if (field == byCode)
        return sortByKey (rows, descending, [] (const v1::Minimal& row)
        {
            const auto codeWithoutMarket = juce::String (row.code).substring (2);
            return SortKey { .text = codeWithoutMarket };
        });

    if (field == byName)
        return sortByKey (rows, descending, [] (const v1::Minimal& row)
        {
            return row.name.empty() ? noValue : SortKey { .text = PinYinTable::getInstance()->getInitials (juce::String (row.name)) };
        });

    if (isCompanyField (field))
    {
        fetchFinancials (rows);
        return sortByKey (rows, descending, [this, columnKey = findColumnKeyOfField (field)] (const v1::Minimal& row)
        {
            const auto record = getFinancial (row.code);
            return record != nullptr ? makeSortKey (getFinancialNumber (columnKey, *record)) : noValue;
        });
    }

    if (hasValueProviderFor (field))
        return sortByKey (rows, descending, [this, columnKey = findColumnKeyOfField (field).toStdString()] (const v1::Minimal& row)
        {
            quote_data::stUserDefineItem item;
            return valueProvider (row.code, columnKey, item) ? makeSortKey (item) : noValue;
        });

    const bool isFundFlow = columnCategoryOfField (field) == fundFlowColumn;
    sortByKey (rows, descending, [&] (const v1::Minimal& row)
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

void CQuotationData::rowsChanged()
{
    updateQuotesAndFigures();
    if (listener != nullptr)
        listener->listChanged();
}

int CQuotationData::getNumRows() const
{
    const bool isBlockOnItsWay = listKind == ListKind::block && rows.empty();
    return isBlockOnItsWay ? requestedRowCount : static_cast<int> (rows.size());
}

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

// The row in which a security stands; -1 if the list hasn't got the security. Only rows out of sight have to be searched.
int CQuotationData::rowOfCode (const std::string& code) const
{
    const auto visible = visibleRowOfCode.find (code);
    if (visible != visibleRowOfCode.end())
        return visible->second;
    const auto row = std::ranges::find (rows, code, &v1::Minimal::code);
    return row != rows.end() ? static_cast<int> (row - rows.begin()) : -1;
}

void CQuotationData::updateQuotesAndFigures()
{
    rememberVisibleRows();                               // so that the row of an arriving quote is found fast
    if (listKind == ListKind::pastDay)
        return;
    updateQuoteSubscriptions();
    const bool showsCompanyFigures = (columnCategories & financialColumn) != 0;
    if (! showsCompanyFigures)
        return;
    const auto codesWithNewFigures = fetchFinancials (getVisibleRows());
    if (listener != nullptr)
        listener->financialsArrived (codesWithNewFigures);
}

void CQuotationData::rememberVisibleRows()
{
    const auto visible = getVisibleRange();
    visibleRowOfCode.clear();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        visibleRowOfCode.try_emplace (rows[static_cast<size_t> (row)].code, row);
}

// Subscribes to the quotes of the rows on screen, and ends the other subscriptions. A list that waits to be sorted needs the quotes of all rows.
void CQuotationData::updateQuoteSubscriptions()
{
    if (! isActive)
        return quoteSubscriptions.clear();
    if (sortsWhenQuotesArrive)
        return subscribeQuotes (rows);
    std::erase_if (quoteSubscriptions, [this] (const auto& subscription) { return ! visibleRowOfCode.contains (subscription.first); });
    subscribeQuotes (getVisibleRows());
}

void CQuotationData::subscribeQuotes (const std::vector<v1::Minimal>& list)
{
    for (const auto& row : list)
    {
        auto& subscription = quoteSubscriptions[row.code];
        if (subscription == nullptr)
            subscription = std::make_unique<Quotes> (row.code, [this, code = row.code] (const norvek::GluedQuote& quote)
            {
                unreadQuotes[code] = quote;
                triggerAsyncUpdate();
            });
    }
}

// Fetches the companies' figures for those rows whose figures were never asked for. Returns the codes of the companies that have some.
std::vector<std::string> CQuotationData::fetchFinancials (const std::vector<v1::Minimal>& list)
{
    std::vector<std::string> newCodes, codesWithFigures;
    for (const auto& row : list)
    {
        const bool isNew = financials.try_emplace (row.code).second;
        if (isNew)
            newCodes.push_back (row.code);
    }
    for (const auto& figures : v1::QZdata_getFin (newCodes))
    {
        financials[figures->code] = figures;
        codesWithFigures.push_back (figures->code);
    }
    return codesWithFigures;
}

// Shows the quotes that have arrived since the last time. Whoever is told of them may release this object meanwhile.
void CQuotationData::handleAsyncUpdate()
{
    const auto keepsThisAlive = weak_from_this().lock();
    const auto arrivedQuotes = takeArrivedQuotes();
    for (const auto& [code, message] : arrivedQuotes)
        keepQuote (code, message);
    sortIfAllQuotesArrived();
    for (const auto& [code, message] : arrivedQuotes)
        if (listener != nullptr)
            listener->rowChanged (code);
}

// The newest quotes of the securities that are still on screen.
std::unordered_map<std::string, norvek::GluedQuote> CQuotationData::takeArrivedQuotes()
{
    auto arrivedQuotes = std::exchange (unreadQuotes, {});
    std::erase_if (arrivedQuotes, [this] (const auto& entry) { return ! quoteSubscriptions.contains (entry.first); });
    return arrivedQuotes;
}

// Keeps the newest quote of a security. Its change is rounded as it's shown, so that a change of 0.00 % counts as none.
void CQuotationData::keepQuote (const std::string& code, const norvek::GluedQuote& message)
{
    const bool isNewDay = IFullQuoteStock::is_time2clear (message);
    if (isNewDay)                                        // Nothing has been traded yet: the message has no quote, and the former one is out of date.
    {
        quotes.erase (code);
        return;
    }
    auto& quote = quotes[code];
    quote = { IFullQuoteStock::to_dyna (message), IFullQuoteStock::to_fundflow (message) };
    quote.dyna.changePercent = roundQuoteValue (quote.dyna.changePercent);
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
