// Rows, order and live quotes of a list: the members of a block, sorted by the library, or given codes. Only the rows on show
// are subscribed.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "QZ_Common/LiveObject.h"

namespace quote_data
{
struct stUserDefineItem
{
    bool isYesOrNo() const { return tag == 1; }
    bool isYes() const { return texts.front().getDoubleValue() > 0; }

    int tag = 0;
    std::vector<juce::String> texts {};
    std::optional<double> sortValue {};                  // what it is sorted by, where the text says less
};
struct stFullQuote { v1::Dyna dyna {}; v1::FundFlow flow {}; };
}
struct PastQuote;

// What lists are sorted by: one of these (byName: by the initials of its syllables), or a field of the market data library.
enum : int { givenOrder = 0, byRowNumber = -1, byCode = -2, byName = -3 };
enum : int
{
    previousCloseField = 34, amountField = 43, changePercentField = 199, amplitudeField = 201, orderRatioField = 203, volumeRatioField = 205,
    limitUpField = 216, limitDownField = 217, changeOneMinuteField = 230, changeFiveMinutesField = 231,
    priceEarningsField = 258, totalValueField = 261,     // with price to book and circulating value between them
    mainForceNet3DaysField = 1001, mainForceNet10DaysField = 1003,       // with that of five days between them
    mainForceNetOfPeriodField = 1004                                     // of a period that the user chooses
};

struct BlockRequest
{
    std::string blockId {};
    int sortField = changePercentField;
    bool descending = true;
    int count = 0;                                       // only as many from the top; 0: all members
};

double dynaFieldValue (const v1::Dyna& quote, int fieldId);                      // 0 for an unknown field
double fundFlowFieldValue (const v1::FundFlow& flow, int fieldId);

namespace ns_quote
{
std::vector<std::string> getCodesOf (const std::vector<v1::Minimal>& rows);

class CQuotationData : public std::enable_shared_from_this<CQuotationData>, private juce::AsyncUpdater
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void listChanged() {}                                            // rows or their order
        virtual void failedOrRecovered() {}                                      // hasFailed() has changed
        virtual void rowChanged (const std::string& /*code*/) {}
        virtual void financialsArrived (const std::vector<std::string>& /*codes*/) {}
        virtual void rowsRemoved() {}
    };

    CQuotationData();
    ~CQuotationData() override;

    // What is listed
    virtual void request (const BlockRequest& newRequest);                       // members of a block, sorted by the library
    virtual void setSort (int field, bool descending);                           // a block is asked for anew; its rows stay until the answer
    virtual void setRange (int first, int count);                                // rows on screen
    void setStockList (const std::vector<std::string>& codes);                   // exactly these, in this order
    void setStockListSorted (const std::vector<std::string>& codes, int field, bool descending);
    void showPast (const std::vector<PastQuote>& records);                       // of a day that is over: nothing is subscribed
    void sortRows (int field, bool descending);                                  // without a request
    void removeRow (const std::string& code);
    void reset();
    void setActive (bool shouldBeActive);                                        // a hidden list subscribes nothing
    void reload();                                                               // the library may know more codes now, and newer company figures
    void sortByNewProvidedValues();                                              // after a change of what valueProvider gives

    // The next request, for views that are not ready to ask
    void prepareRequest (const BlockRequest& next) { currentRequest = next; }
    void setRequestedBlock (const std::string& blockId) { currentRequest.blockId = blockId; }
    void prepareOrder (int field, bool descending) { currentRequest.sortField = field; currentRequest.descending = descending; }
    const BlockRequest& getRequest() const { return currentRequest; }
    bool isQuoteField (int field) const;                                         // the library can sort by it

    // Rows are numbered from the top of the whole list.
    int getNumRows() const;                                                      // the number of members while the first answer is on its way
    bool hasFailed() const { return orderSubscription != nullptr && hasSortingFailed; }      // the order could not be had, and is asked for again
    const v1::Minimal* getRow (int row) const;                                   // null: not known yet
    std::vector<v1::Minimal> getAllRows() const { return rows; }
    std::vector<v1::Minimal> getVisibleRows() const;
    int rowOfCode (const std::string& code) const;

    // Values. None before the first quote, nor between a new day's start and its first trade.
    const quote_data::stFullQuote* findQuote (const std::string& code) const;
    std::optional<v1::Dyna> getQuote (const std::string& code) const;
    std::optional<v1::FundFlow> getFundFlow (const std::string& code) const;
    std::shared_ptr<v1::Financial> getFinancial (const std::string& code) const;
    const v1::ObjInfo& getSecurity (const std::string& code);                    // empty shortCode: unknown

    // Values of columns that quotes do not have, for cells and order. False: none, which comes last.
    std::function<bool (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item)> valueProvider;
    std::optional<quote_data::stUserDefineItem> findValueOfPage (const std::string& code, const juce::String& columnKey) const;
    // Of the columns on show; financialColumn: company figures are fetched.
    int columnCategories = 0;
    Listener* listener = nullptr;

private:
    using Quotes = LiveObject<IFullQuoteStock>;

    bool showsOnlyTop() const { return currentRequest.count > 0; }
    bool showsMembersOf (const std::string& blockId) const { return listKind == ListKind::block && blockId == currentRequest.blockId; }
    void listMembers();
    bool isSortedByMarketDataLibrary() const { return listKind == ListKind::block && isQuoteField (currentRequest.sortField); }
    bool needsQuotesOfAllRows() const { return listKind == ListKind::givenSecurities && isQuoteField (currentRequest.sortField); }
    void renewOrderSubscription();
    void orderArrived (const norvek::FullSortResponse& response);
    void setSortingFailed (bool hasFailedNow);
    void stopListUpdates() { orderSubscription = nullptr; listKind = ListKind::givenSecurities; }
    void rowsChanged();
    void putRowsInOrder();
    bool hasValueProviderFor (int field) const;
    void sortIfAllQuotesArrived();
    bool isQuoteMissing (const std::string& code) const { return ! quotes.contains (code) && ! isUnknownCode (code); }
    bool isUnknownCode (const std::string& code) const;
    std::vector<v1::Minimal> makeRows (const std::vector<std::string>& codes);
    juce::Range<int> getVisibleRange() const;
    void updateQuotesAndFigures();
    void reloadCompanyFigures();
    bool isSectorUnknown() const { return orderSubscription != nullptr && ! orderSubscription->isKnownToLibrary(); }
    bool showsPresentDay() const { return listKind != ListKind::pastDay; }
    void rememberVisibleRows();
    void updateQuoteSubscriptions();
    void subscribeQuotes (const std::vector<v1::Minimal>& list);
    std::vector<std::string> fetchFinancials (const std::vector<v1::Minimal>& list);
    void handleAsyncUpdate() override;
    std::unordered_map<std::string, norvek::GluedQuote> takeArrivedQuotes();
    void keepQuote (const std::string& code, const norvek::GluedQuote& message);

    BlockRequest currentRequest;
    enum class ListKind { givenSecurities, block, pastDay };
    ListKind listKind = ListKind::givenSecurities;
    int requestedRowCount = 0;                                                   // how many members of the block are listed
    int firstVisibleRow = 0, numVisibleRows = 0;
    bool isActive = true;
    bool hasSortingFailed = false;
    bool sortsWhenQuotesArrive = false;                                          // given securities are sorted once all their quotes are here

    std::vector<v1::Minimal> rows;
    std::unordered_map<std::string, int> visibleRowOfCode;                       // only of rows on screen
    std::unordered_map<std::string, quote_data::stFullQuote> quotes;
    std::unordered_map<std::string, norvek::GluedQuote> unreadQuotes;            // the newest of each code
    std::unordered_map<std::string, std::shared_ptr<v1::Financial>> financials;  // null: the library has none
    std::unordered_map<std::string, v1::ObjInfo> securities;

    std::unique_ptr<LiveObject<IBlockSort>> orderSubscription;                   // the library sorts the block; null: it can't, or needn't
    std::map<std::string, std::unique_ptr<Quotes>> quoteSubscriptions;

    JUCE_DECLARE_NON_COPYABLE (CQuotationData)
};
}
