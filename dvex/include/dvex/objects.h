// Live data of one security or block: get the object, add a callback, remove it.
#pragma once

#include <dvex/records.h>
#include <dvex/status.h>

namespace norvek            // messages: opaque, cheap to copy, read by the static converters below
{
struct GluedQuote { std::shared_ptr<const struct QuoteMessage> message; };
struct GluedK { std::shared_ptr<const struct KMessage> message; };
struct GluedMinChart { std::shared_ptr<const struct MinuteMessage> message; };
struct Ticks { std::shared_ptr<const struct TickMessage> message; };
struct PriceVolume { std::shared_ptr<const struct PriceMessage> message; };
struct FullSortResponse { std::shared_ptr<const struct SortMessage> message; };
}

struct IFullQuoteStock                       // code: a security, an index or a sector block
{
    using Callback = std::function<void(const norvek::GluedQuote&, dvex::getter_indicator)>;
    static std::shared_ptr<IFullQuoteStock> get (const std::string& code);
    std::string addCallback (Callback);      // latest quote at once, then each change (about every 3 s while it trades)
    unsigned    removeCallback (const std::string& key);

    static v1::Dyna      to_dyna      (const norvek::GluedQuote&);
    static v1::FundFlow  to_fundflow  (const norvek::GluedQuote&);
    static v1::FiveOrder to_fiveorder (const norvek::GluedQuote&);
    static bool          is_time2clear(const norvek::GluedQuote&);   // new day, nothing traded yet; time is in the new day
};

struct IKStock
{
    using Callback = std::function<void(const norvek::GluedK&, dvex::getter_indicator)>;
    static std::shared_ptr<IKStock> get (const LabelExK&);
    std::string addCallback (Callback);      // snapshot: the newest 500 bars (all, if fewer); then the last bar whenever it
                                             // changes (same time) and each new one
    unsigned    removeCallback (const std::string& key);

    // `count` bars that end before `time`; 0x7fffffff: the newest. Status data: earlier bars exist; complete: there are none before these.
    static void GetKline    (const LabelExK&, unsigned count, int64_t time, Callback);
    static void GetAllKline (const LabelExK&, Callback);                       // status complete

    static std::vector<v1::HisQuote> to_none_kline   (const norvek::GluedK&);  // as traded
    static std::vector<v1::HisQuote> to_former_kline (const norvek::GluedK&);  // forward adjustment: today's prices stay
    static std::vector<v1::HisQuote> to_latter_kline (const norvek::GluedK&);  // backward adjustment: the first prices stay
    static LabelExK                  to_khead        (const norvek::GluedK&);  // the code and period asked for
};                                           // bars ascend, one per time stamp

struct IMinStock
{
    using Callback = std::function<void(const norvek::GluedMinChart&, dvex::getter_indicator)>;
    static std::shared_ptr<IMinStock> get (const std::string& code);
    std::string addCallback (Callback);      // today's minutes so far; then the current minute and each new one
    unsigned    removeCallback (const std::string& key);

    static void getHisMin (const std::string& code, const std::string& yyyymmdd, Callback);  // one past day, whole
    static void tradeCalendar (const std::string& code,
                               std::function<void(const std::string& code, const std::vector<std::string>& yyyymmdd)>);
                                             // days with minutes, newest first, today included once it has any
    static v1::MinHead               to_minhead (const norvek::GluedMinChart&);   // code as asked
    static std::vector<v1::HisQuote> to_min     (const norvek::GluedMinChart&);   // ascending
};                                           // a day without minutes: status data, empty head code, no records

struct ITick
{
    struct TickHead { std::string code; double previousClose = 0; bool clear = false; };
    using Callback = std::function<void(const norvek::Ticks&, dvex::getter_indicator)>;
    static std::shared_ptr<ITick> get (const std::string& code);
    std::string addCallback (Callback);      // snapshot: the newest 200 ticks, then the earlier ones of the day in batches of
                                             // 1,000, newest batch first; then new ticks. Batches never overlap
    unsigned    removeCallback (const std::string& key);
    static TickHead              to_tickhead (const norvek::Ticks&);
    static std::vector<v1::Tick> to_tick     (const norvek::Ticks&);              // ascending, may be empty
};

struct IPriVol
{
    struct PriVolHead { std::string code; double previousClose = 0; bool clear = false; };
    using Callback = std::function<void(const norvek::PriceVolume&, dvex::getter_indicator)>;
    static std::shared_ptr<IPriVol> get (const std::string& code);
    std::string addCallback (Callback);      // all prices of the day, then the changed ones with their new totals
    unsigned    removeCallback (const std::string& key);
    static PriVolHead                to_pvhead (const norvek::PriceVolume&);
    static std::vector<v1::stPriVol> to_privol (const norvek::PriceVolume&);      // ascending by price, may be empty
};

struct LabelExSort { std::string blockId; int32_t fieldId = 199; bool descending = true; int32_t start = 0, count = 0; };

struct IBlockSort                            // members of a block in the order of one quote field
{
    struct SortEntity { std::string code; double value = 0; };
    using Callback = std::function<void(const norvek::FullSortResponse&, dvex::getter_indicator)>;
    static std::shared_ptr<IBlockSort> get (const LabelExSort&);
    std::string addCallback (Callback);      // the rows [start, start + count) (count 0: all); a new full answer whenever the
                                             // order changes, at most one in 3 s
    unsigned    removeCallback (const std::string& key);
    static void get_once (const LabelExSort&, Callback);
    static std::vector<v1::Minimal> to_minimal (const norvek::FullSortResponse&);  // code and name
    static std::vector<SortEntity>  to_entity  (const norvek::FullSortResponse&);
};
