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
    v1::Minimal* row = nullptr;
};

const SortKey noValue { .isMissing = true };

// True for values that a share has even on a day without a trade: last close, limits, valuation, money flows of several days.
constexpr bool isKnownWithoutTrade (int field)
{
    const bool isValuation = field >= priceEarningsField && field <= totalValueField;
    const bool isFlowOfSeveralDays = field >= mainForceNet3DaysField && field <= mainForceNet10DaysField;
    return field == previousCloseField || field == limitUpField || field == limitDownField || isValuation || isFlowOfSeveralDays;
}

SortKey makeSortKey (double value) { return std::isnan (value) ? noValue : SortKey { .value = value }; }

// The page around a list gives some values as texts. Those that are numbers are sorted by their size, all others (dates, names) as texts.
SortKey makeSortKey (const quote_data::stUserDefineItem& item)
{
    if (item.sortValue)
        return { .value = *item.sortValue };

    const auto text = item.texts.empty() ? juce::String() : item.texts.front().trim();
    const auto* const end = text.toRawUTF8() + text.getNumBytesAsUTF8();
    double number = 0;
    const auto [firstUnread, error] = std::from_chars (text.toRawUTF8(), end, number);
    const bool isNumber = error == std::errc() && firstUnread == end;
    if (! isNumber)
        return text.isEmpty() ? noValue : SortKey { .text = text };

    const auto unknownFigure = static_cast<double> (std::numeric_limits<int64_t>::min());
    return std::isfinite (number) && number > unknownFigure ? SortKey { .value = number } : noValue;
}

// True if the first row stands above the second one. Rows without a value are always at the end, rows with equal values go by their code.
bool standsAbove (const SortKey& first, const SortKey& second, bool descending)
{
    if (first.isMissing != second.isMissing)
        return second.isMissing;
    if (first.value != second.value)
        return descending ? first.value > second.value : first.value < second.value;
    const int comparison = first.text.compare (second.text);
    if (comparison != 0)
        return descending ? comparison > 0 : comparison < 0;
    return first.row->code < second.row->code;
}

// Sorts rows by the number or text that makeKey finds for each of them.
void sortByKey (std::vector<v1::Minimal>& rows, bool descending, const std::function<SortKey (const v1::Minimal& row)>& makeKey)
{
    std::vector<SortKey> keys;
    keys.reserve (rows.size());
    for (auto& row : rows)
    {
        keys.push_back (makeKey (row));
        keys.back().row = &row;
    }
    std::ranges::sort (keys, [descending] (const SortKey& a, const SortKey& b) { return standsAbove (a, b, descending); });

    std::vector<v1::Minimal> sorted;
    sorted.reserve (rows.size());
    for (const auto& key : keys)
        sorted.push_back (std::move (*key.row));
    rows = std::move (sorted);
}

// The change in percent is rounded as it is shown, so that a share whose change reads "0.00" has neither risen nor fallen.
quote_data::stFullQuote readQuote (const norvek::GluedQuote& message)
{
    quote_data::stFullQuote quote { IFullQuoteStock::to_dyna (message), IFullQuoteStock::to_fundflow (message) };
    quote.dyna.changePercent = roundQuoteValue (quote.dyna.changePercent);
    return quote;
}
}

CQuotationData::CQuotationData() = default;

CQuotationData::~CQuotationData() { cancelPendingUpdate(); }

// Lists the members of a block, that is of a board, sector or index. While only their order changes, the former rows stay on show.
void CQuotationData::request (const BlockRequest& newRequest)
{
    const bool isSameBlock = listKind == ListKind::block && newRequest.blockId == currentRequest.blockId;
    if (! isSameBlock)
        reset();

    currentRequest = newRequest;
    listKind = currentRequest.blockId.empty() ? ListKind::givenSecurities : ListKind::block;
    orderSubscription = nullptr;
    firstVisibleRow = 0;
    const bool isShortList = currentRequest.count > 0;
    if (isShortList)
        numVisibleRows = currentRequest.count;           // a short list is on screen as a whole
    if (listKind != ListKind::block)
        return;

    const auto memberCount = static_cast<int> (findBlock (currentRequest.blockId).members.size());
    requestedRowCount = isShortList ? std::min (memberCount, currentRequest.count) : memberCount;
    if (isQuoteField (currentRequest.sortField))
        updateOrderSubscription();
    else
        showMembersSortedHere();
}

// Has the market data library sort the members of the block, now and whenever their quotes change. A hidden list subscribes nothing.
void CQuotationData::updateOrderSubscription()
{
    orderSubscription = nullptr;
    hasOrderFailed = false;
    if (! isActive)
        return;
    const LabelExSort order { .blockId = currentRequest.blockId, .fieldId = currentRequest.sortField,
                              .descending = currentRequest.descending, .count = requestedRowCount };
    orderSubscription = std::make_unique<LiveObject<IBlockSort>> (
        order, [this] (const norvek::FullSortResponse& response) { orderArrived (response); }, [this] { setOrderFailed (true); });
}

// The market data library has sorted the members of the block. Its first answer may be empty: the members come with the next one.
void CQuotationData::orderArrived (const norvek::FullSortResponse& response)
{
    setOrderFailed (false);
    auto members = IBlockSort::to_minimal (response);
    if (members.empty())
        return;
    rows = std::move (members);
    rowsChanged();
}

void CQuotationData::setOrderFailed (bool hasFailedNow)
{
    if (hasOrderFailed == hasFailedNow)
        return;
    hasOrderFailed = hasFailedNow;
    if (listener != nullptr)
        listener->failedOrRecovered();
}

// The market data library can't sort by codes, names, company figures or values of the page. The members of the block are sorted here.
void CQuotationData::showMembersSortedHere()
{
    rows = makeRows (findBlock (currentRequest.blockId).members);
    putRowsInOrder();
    rows.resize (static_cast<size_t> (requestedRowCount));
    rowsChanged();
}

// Given securities are sorted at once. The members of a block are asked for in their new order.
void CQuotationData::setSort (int field, bool descending)
{
    const bool hasGivenSecurities = listKind != ListKind::block && ! rows.empty();
    if (hasGivenSecurities)
        return sortRows (field, descending);
    auto next = currentRequest;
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
    updateQuotesAndFigures();
}

// Lists exactly these securities in the given order.
void CQuotationData::setStockList (const std::vector<std::string>& codes)
{
    orderSubscription = nullptr;
    listKind = ListKind::givenSecurities;
    sortsWhenQuotesArrive = false;
    rows = makeRows (codes);
    rowsChanged();
}

// Lists exactly these securities, sorted by a field.
void CQuotationData::setStockListSorted (const std::vector<std::string>& codes, int field, bool descending)
{
    orderSubscription = nullptr;
    listKind = ListKind::givenSecurities;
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

// Sorts the rows by the values that are known now. Given securities are sorted again as soon as the quotes of all rows have arrived.
void CQuotationData::sortRows (int field, bool descending)
{
    currentRequest.sortField = field;
    currentRequest.descending = descending;
    putRowsInOrder();
    sortsWhenQuotesArrive = listKind == ListKind::givenSecurities && isQuoteField (field);
    rowsChanged();
}

// Sorts a list that was waiting for the quotes of all its rows. Codes that the market data library doesn't know never get a quote.
void CQuotationData::sortIfAllQuotesArrived()
{
    const auto isUnknown = [this] (const std::string& code)
    {
        const auto subscription = quoteSubscriptions.find (code);
        return subscription != quoteSubscriptions.end() && ! subscription->second->isKnownToLibrary();
    };
    const auto isReady = [&] (const v1::Minimal& row) { return quotes.contains (row.code) || isUnknown (row.code); };
    if (! sortsWhenQuotesArrive || ! std::ranges::all_of (rows, isReady))
        return;

    sortsWhenQuotesArrive = false;
    putRowsInOrder();
    rowsChanged();
}

// Takes a security out of the list. A block becomes a list of given securities, as its next order would bring the security back.
void CQuotationData::removeRow (const std::string& code)
{
    const auto numRemoved = std::erase_if (rows, [&] (const v1::Minimal& row) { return row.code == code; });
    if (numRemoved == 0)
        return;
    orderSubscription = nullptr;
    listKind = ListKind::givenSecurities;
    quotes.erase (code);
    updateQuotesAndFigures();
    if (listener != nullptr)
        listener->rowsRemoved();
}

// Empties the list, and forgets all quotes and company figures.
void CQuotationData::reset()
{
    orderSubscription = nullptr;
    listKind = ListKind::givenSecurities;
    sortsWhenQuotesArrive = false;
    firstVisibleRow = 0;
    rows.clear();
    visibleRowOfCode.clear();
    quoteSubscriptions.clear();
    unreadQuotes.clear();
    quotes.clear();
    financials.clear();
}

// A hidden list gets neither quotes nor a new order: its subscriptions end, and are made again as soon as the list is shown.
void CQuotationData::setActive (bool shouldBeActive)
{
    if (isActive == shouldBeActive)
        return;
    isActive = shouldBeActive;
    const bool isSortedByLibrary = listKind == ListKind::block && isQuoteField (currentRequest.sortField);
    if (isSortedByLibrary)
        updateOrderSubscription();
    updateQuotesAndFigures();
}

// The connection is back, or another day has begun. What the market data library didn't know is asked for again, and so are company figures.
void CQuotationData::reload()
{
    std::erase_if (securities, [] (const auto& entry) { return entry.second.shortCode.empty(); });       // unknown ones have no short code
    std::erase_if (quoteSubscriptions, [] (const auto& entry) { return ! entry.second->isKnownToLibrary(); });
    if (orderSubscription != nullptr && ! orderSubscription->isKnownToLibrary())
        request (currentRequest);
    if (listKind == ListKind::pastDay)                   // which keeps the figures of that day
        return;

    financials.clear();
    const bool isSortedByCompanyFigures = isCompanyField (currentRequest.sortField);
    if (isSortedByCompanyFigures)
        sortRows (currentRequest.sortField, currentRequest.descending);          // fetches the figures of all rows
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

// The list has other rows or another order.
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

// Subscribes the quotes of the rows on screen, or of all rows while the list waits to be sorted by them. Company figures are fetched if shown.
void CQuotationData::updateQuotesAndFigures()
{
    const auto visible = getVisibleRange();
    visibleRowOfCode.clear();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        visibleRowOfCode.try_emplace (rows[static_cast<size_t> (row)].code, row);
    if (listKind == ListKind::pastDay)
        return;

    if (! isActive)
        quoteSubscriptions.clear();
    else if (sortsWhenQuotesArrive)
        subscribeQuotes (rows);
    else
    {
        std::erase_if (quoteSubscriptions, [this] (const auto& entry) { return ! visibleRowOfCode.contains (entry.first); });
        subscribeQuotes (getVisibleRows());
    }

    const bool showsCompanyFigures = (columnCategories & financialColumn) != 0;
    if (! showsCompanyFigures)
        return;
    const auto codesWithNewFigures = fetchFinancials (getVisibleRows());
    if (listener != nullptr)
        listener->financialsArrived (codesWithNewFigures);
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

// Takes over the quotes that have arrived since the last time. Those of rows that have scrolled out of sight are ignored.
void CQuotationData::handleAsyncUpdate()
{
    const auto keepsThisAlive = weak_from_this().lock(); // a listener may release the last other pointer to this list
    auto arrivedQuotes = std::exchange (unreadQuotes, {});
    std::erase_if (arrivedQuotes, [this] (const auto& entry) { return ! quoteSubscriptions.contains (entry.first); });
    for (const auto& [code, message] : arrivedQuotes)
    {
        const bool isClearedForNewDay = IFullQuoteStock::is_time2clear (message);
        if (isClearedForNewDay)
            quotes.erase (code);
        else
            quotes[code] = readQuote (message);
    }

    sortIfAllQuotesArrived();
    for (const auto& [code, message] : arrivedQuotes)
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
