// answers START SEED [--texts FOLDER] [--pack FILE] [--only TEXT] [--articles N] [--threads N]
// Asks the market data library everything it answers, and prints a line for each answer: hash, length and the question. The answer of the n-th
// line is the file n in FOLDER; FILE has all of them one after the other.
// The library is the libdvex.so that LD_LIBRARY_PATH leads to; it works in the present folder, which needs its market/www and dvexctl.
// The same library gives the same lines, whatever the day and the computer.
#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <mutex>
#include <regex>
#include <set>
#include <thread>

#include <dvex/dvex.h>

using Status = dvex::getter_indicator;
using std::chrono::milliseconds, std::chrono::seconds;
using Codes = std::vector<std::string>;

//======================================================================================================================
// Records as text: every figure so that it can be read back without loss.
static void append (std::string& text, double value)
{
    if (std::isnan (value))
        text += "nan";
    else if (value == -DBL_MAX)                          // bars have it for what they don't know
        text += '-';
    else
    {
        char buffer[32];
        text.append (buffer, std::to_chars (buffer, buffer + sizeof (buffer), value).ptr);
    }
}
static void append (std::string& text, const std::string& value) { text += value; }
static void append (std::string& text, const char* value) { text += value; }
template <std::integral Number> void append (std::string& text, Number value) { text += std::to_string (value); }
template <size_t length> void append (std::string& text, const v1::FixedText<length>& value) { text += value.view(); }
template <typename Value> void append (std::string& text, const std::vector<Value>& values)
{
    for (const auto& value : values)
        append (text, value), text += ',';
}

template <typename... Values> std::string joined (const Values&... values)               // separated by blanks
{
    std::string text;
    ((append (text, values), text += ' '), ...);
    text.pop_back();
    return text;
}
template <typename... Values> std::string line (const Values&... values) { return joined (values...) + '\n'; }

static std::string textOf (const std::string& value) { return value + '\n'; }
static std::string textOf (const v1::HisQuote& b)
{
    return line (b.time, b.code, b.name, b.price, b.open, b.high, b.low, b.close, b.volume, b.amount, b.averagePrice, b.leadingLine, b.dkx,
                 b.previousClose, b.afterHoursVolume, b.afterHoursAmount, b.superLargeIn, b.superLargeOut, b.largeIn, b.largeOut,
                 b.mediumIn, b.mediumOut, b.smallIn, b.smallOut);
}
static std::string textOf (const v1::Minimal& m) { return line (m.code, m.name); }
static std::string textOf (const v1::ObjInfo& i)
{
    return line (i.code, i.name, i.shortCode, i.extra, i.kind, i.subKind, i.sharesPerLot, i.decimals, i.type, i.connect, i.limit);
}
static std::string textOf (const v1::stBlock& b) { return line (b.id, b.name, b.code, b.kind, b.members); }
static std::string textOf (const v1::Dyna& q)
{
    return line (q.code, q.name, "leader", q.leadingStock, "time", q.time)
         + line ("prices", q.last, q.open, q.high, q.low, q.previousClose, q.averagePrice, "limits", q.limitUp, q.limitDown)
         + line ("trade", q.volume, q.amount, q.tradeCount, q.sharesPerTrade, q.lastVolume, q.inner, q.outer, q.afterHoursVolume, q.afterHoursAmount)
         + line ("changes", q.change, q.changePercent, q.amplitude, q.change3Days, q.change5Days, q.change1Minute, q.change5Minutes, q.speed)
         + line ("ratios", q.turnover, q.volumeRatio, q.orderRatio, q.pe, q.pb, "main", q.mainForceNet)
         + line ("shares", q.totalShares, q.totalValue, q.circulatingShares, q.circulatingValue, "members", q.rising, q.falling, q.reserved);
}
static std::string textOf (const v1::FundFlow& f)
{
    std::string text = line ("flows", f.code, f.name, f.mainForceIn, f.mainForceOut, f.mainForceNet,
                             f.mainForceNet3Days, f.mainForceNet5Days, f.mainForceNet10Days);
    for (const auto& size : { f.superLarge, f.large, f.medium, f.small })
        text += line ("in", size.in, "out", size.out);
    return text;
}
static std::string textOf (const v1::FiveOrder& o)
{
    std::string text = line ("orders", o.code, o.name, o.previousClose, o.orderRatio, o.orderDifference);
    for (int i = 0; i < 5; ++i)
        text += line ("bid", o.bid[i], o.bidVolume[i], "ask", o.ask[i], o.askVolume[i]);
    return text;
}
static std::string textOf (const v1::Tick& t) { return line (t.time, t.code, t.price, t.volume, t.tradeCount, t.auction ? "auction" : ""); }
static std::string textOf (const v1::stPriVol& p) { return line (p.price, p.buy, p.sell, p.neutral); }
static std::string textOf (const IBlockSort::SortEntity& s) { return line (s.code, s.value); }
static std::string textOf (const v1::Financial& f)
{
    std::string text = line (f.code, f.name, f.basicEps, f.netAssetsPerShare, f.reservePerShare, f.undistributedPerShare, f.totalShares, f.roe,
                             f.CirculateEquityA, f.CirculateEquityB, f.totalAssets, f.cashPerShare, f.inventories, f.receivables, f.currentAssets,
                             f.fixedAssets, f.totalLiabilities, f.currentLiabilities, f.longTermLiabilities, f.debtRatio, f.equity,
                             f.capitalReserve, f.netMargin, f.profitGrowth, f.incomeGrowth, f.grossMargin, f.operatingMargin);
    if (const auto more = f.supplement())
        text += line ("supplement", more->code, more->period, more->primeOperationIncome, more->operatingProfit, more->netProfit);
    return text;
}

template <typename Record> std::string linesOf (const std::vector<Record>& records)
{
    std::string text;
    for (const auto& record : records)
        text += textOf (record);
    return text;
}

// The messages of live objects, each with all that its converters give.
static std::string textOf (const norvek::GluedQuote& m)
{
    return textOf (IFullQuoteStock::to_dyna (m)) + textOf (IFullQuoteStock::to_fundflow (m)) + textOf (IFullQuoteStock::to_fiveorder (m))
         + line ("clear", IFullQuoteStock::is_time2clear (m));
}
static std::string textOf (const norvek::GluedK& m)
{
    const auto head = IKStock::to_khead (m);
    return line (head.code, head.period) + linesOf (IKStock::to_none_kline (m)) + line ("forward") + linesOf (IKStock::to_former_kline (m))
         + line ("backward") + linesOf (IKStock::to_latter_kline (m));
}
static std::string textOf (const norvek::GluedMinChart& m)
{
    const auto head = IMinStock::to_minhead (m);
    return line (head.code, head.time, head.previousClose) + linesOf (IMinStock::to_min (m));
}
static std::string textOf (const norvek::Ticks& m)
{
    const auto head = ITick::to_tickhead (m);
    return line (head.code, head.previousClose, head.clear) + linesOf (ITick::to_tick (m));
}
static std::string textOf (const norvek::PriceVolume& m)
{
    const auto head = IPriVol::to_pvhead (m);
    return line (head.code, head.previousClose, head.clear) + linesOf (IPriVol::to_privol (m));
}
static std::string textOf (const norvek::FullSortResponse& m) { return linesOf (IBlockSort::to_entity (m)) + linesOf (IBlockSort::to_minimal (m)); }

static std::string textOf (Status status)
{
    switch (status)
    {
        case Status::complete: return "complete\n";
        case Status::data: return "data\n";
        case Status::failed: return "failed\n";
        case Status::ended: return "ended\n";
    }
    return "status " + std::to_string (static_cast<int> (status)) + "\n";
}

//======================================================================================================================
// What callbacks bring. Copies share it, so a late call never meets somebody who has gone.
class Mail
{
public:
    void put (const std::string& text, bool isLast = true) const
    {
        const std::lock_guard lock (state->mutex);
        state->texts += text;
        state->isComplete = state->isComplete || isLast;
        ++state->count;
        newest = std::chrono::steady_clock::now();
        state->came.notify_all();
    }
    // Up to the last one, or until nothing more came for so long.
    std::string wait (milliseconds patience = seconds (300)) const
    {
        std::unique_lock lock (state->mutex);
        for (int former = -1; ! state->isComplete && former != state->count;)
        {
            former = state->count;
            state->came.wait_for (lock, patience, [&] { return state->isComplete || state->count != former; });
        }
        return state->count == 0 ? "no answer\n" : state->texts;
    }
    std::string take() const
    {
        const std::lock_guard lock (state->mutex);
        return std::exchange (state->texts, {});
    }
    int count() const
    {
        const std::lock_guard lock (state->mutex);
        return state->count;
    }
    static inline std::atomic<std::chrono::steady_clock::time_point> newest {};         // when any mail came last

private:
    struct State { std::mutex mutex; std::condition_variable came; std::string texts; int count = 0; bool isComplete = false; };
    std::shared_ptr<State> state = std::make_shared<State>();
};

// The answer to the request that ask (callback) sends. Works for each kind of callback: (message, ..., status).
template <typename Ask> std::string answerOf (Ask ask)
{
    const Mail mail;
    ask ([mail] (const std::string& text, const auto&, Status status) { mail.put (textOf (status) + text); });
    return mail.wait();
}
template <typename Ask> std::string messageOf (Ask ask)
{
    const Mail mail;
    ask ([mail] (const auto& message, Status status) { mail.put (textOf (status) + textOf (message)); });
    return mail.wait();
}

// The first message of a live object: its present state.
template <typename Object> std::string stateOf (const std::shared_ptr<Object>& object)
{
    if (object == nullptr)
        return "unknown\n";
    const Mail mail;
    const auto key = object->addCallback ([mail] (const auto& message, Status status) { mail.put (textOf (status) + textOf (message)); });
    auto text = mail.wait();
    object->removeCallback (key);
    return text;
}

// All ticks of the day: 200, then 1,000 at once.
static std::string ticksOf (const std::string& code)
{
    const auto object = ITick::get (code);
    if (object == nullptr)
        return "unknown\n";
    const Mail mail;
    const auto key = object->addCallback ([mail] (const norvek::Ticks& message, Status status)
    {
        const size_t full = mail.count() == 0 ? 200 : 1000;
        mail.put (textOf (status) + textOf (message), ITick::to_tick (message).size() < full);
    });
    auto text = mail.wait (seconds (5));
    object->removeCallback (key);
    return text;
}

static std::string control (const std::string& command)                  // by the dvexctl of the same build
{
    std::string output;
    if (auto* pipe = popen (("./dvexctl " + command + " 2>&1").c_str(), "r"))
    {
        char buffer[65536];
        while (const auto count = fread (buffer, 1, sizeof (buffer), pipe))
            output.append (buffer, count);
        output += line ("exit code", WEXITSTATUS (pclose (pipe)));
    }
    return output;
}

static std::string page (const std::string& address, const std::string& host = "web.tarnwick.test")
{
    return answerOf ([&] (JsonCallback callback) { dvex::QZdata_get ("https://" + host, 443, address, std::move (callback)); });
}

static std::string encoded (std::string_view text)       // as a field of a form
{
    std::string result;
    for (const char c : text)
        if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == '-')
            result += c;
        else
        {
            char code[4];
            std::snprintf (code, sizeof (code), "%%%02X", static_cast<unsigned char> (c));
            result += code;
        }
    return result;
}

//======================================================================================================================
// Questions are collected and then asked on several threads; the answers are printed in the order of the questions.
class Questions
{
public:
    using Ask = std::function<std::string()>;

    std::string folder, only;
    std::ofstream pack;
    int threads = 3;
    int articles = 2000;                                 // whose full texts are asked for

    void add (std::string name, Ask ask)
    {
        std::ranges::replace (name, '\n', ' ');
        if (! names.insert (name).second)
            throw std::logic_error ("asked twice: " + name);
        if (name.find (only) != std::string::npos)
            waiting.push_back ({ std::move (name), std::move (ask), {} });
    }

    void askAll()
    {
        std::atomic<size_t> next { 0 };
        std::vector<std::thread> workers;
        for (int i = 0; i < threads; ++i)
            workers.emplace_back ([&] { for (size_t at; (at = next++) < waiting.size();) answer (waiting[at], number + at); });
        for (auto& worker : workers)
            worker.join();
        print();
    }

    void askInOrder()
    {
        for (size_t i = 0; i < waiting.size(); ++i)
            answer (waiting[i], number + i);
        print();
    }

private:
    struct Question { std::string name; Ask ask; std::string result, packed {}; };

    void answer (Question& question, size_t place) const
    {
        auto text = question.ask();
        uint64_t hash = 0xcbf29ce484222325;
        for (const char c : text)
            hash = (hash ^ static_cast<unsigned char> (c)) * 0x100000001b3;
        char start[48];
        std::snprintf (start, sizeof (start), "%016llx %8zu ", static_cast<unsigned long long> (hash), text.size());
        question.result = start + question.name;
        if (! folder.empty())
            std::ofstream (folder + "/" + std::to_string (place + 1), std::ios::binary) << text;
        if (pack.is_open())
            question.packed = std::move (text);
    }

    void print()
    {
        for (const auto& question : waiting)
        {
            std::cout << question.result << '\n';
            pack << question.packed;
        }
        std::cout.flush();
        number += waiting.size();
        waiting.clear();
    }

    std::vector<Question> waiting;
    std::set<std::string> names;
    size_t number = 0;                                   // of answers printed
};

//======================================================================================================================
// What is asked about.
constexpr const char* periodNames[] { "min1", "min5", "min15", "min30", "hour", "day", "week", "month", "quarter" };

constexpr const char* signalNames[]
{
    "放量上攻", "趋势共振", "震荡突破", "探底回升", "趋势反转", "背离反弹", "中期彩带蓝变粉", "orva蓝变粉", "维持粉色", "操盘提醒站上中轨",
    "开始进场", "主力进场", "吸筹完毕", "量能黄金放量金柱", "多头启动", "资金增持", "快速增持", "火速增持", "极速增持", "顺藤摸瓜", "空中加油",
    "双维优选1", "双维优选2", "双维优选3", "没有的信号"
};
constexpr const char* lists[]
{
    "qz_1_sec_1", "qz_1_sec_2", "qz_1_sec_3", "qz_1_sec_4", "qz_1_sec_5", "qz_1_sec_6", "qz_1_sec_7", "qz_1_sec_8", "qz_1_sec_10", "qz_1_sec_101",
    "SHind365", "SHind366", "SZI00051", "SZI00052", "SZI00131", "SZI00132"
};

static Codes membersOf (const std::string& block)
{
    v1::stBlock record;
    v1::QZdata_GetBlockInfo (block, record);
    return record.members;
}

struct Securities
{
    Codes shares = membersOf ("qz_1_sec_8"), bShares, indices, sectors = membersOf ("qz_1_sec_1"), all;
    Codes chosen;                                        // some of each kind
    Codes many;                                          // these and more shares

    Securities()
    {
        const auto add = [] (Codes& list, const Codes& codes)
        {
            for (const auto& code : codes)
                if (std::ranges::find (list, code) == list.end())
                    list.push_back (code);
        };
        const auto some = [] (const Codes& list, size_t count)
        {
            Codes part;
            for (size_t i = 0; i < count && ! list.empty(); ++i)
                part.push_back (list[(2 * i + 1) * list.size() / (2 * count)]);
            return part;
        };
        for (const char* list : { "SHind366", "SZI00132" })
            add (bShares, membersOf (list));
        for (const char* list : { "qz_1_sec_6", "qz_1_sec_7" })
            add (indices, membersOf (list));
        for (const auto* list : { &shares, &bShares, &indices, &sectors })
            all.insert (all.end(), list->begin(), list->end());

        // Those with a story of their own: suspended, at the limit, new, with a loss, and so on.
        chosen = { "SH600000", "SZ000001", "SZ000002", "SH600519", "SH688100", "SZ300800", "SH900950", "SZ200950", "SH600950", "SH600951", "SH600952",
                   "SH600953", "SZ002950", "SZ000950", "SH000001", "SZ399001", "SZ399006", "SH000300", "SH000688", "SH000003", "QZ885520",
                   "QZ885694" };
        for (const char* list : { "SHind365", "SZI00052", "SZI00131", "qz_1_sec_101" })
            add (chosen, some (membersOf (list), 6));
        for (const char* list : { "qz_1_sec_3", "qz_1_sec_4", "qz_1_sec_5" })
            add (chosen, some (membersOf (list), 2));
        add (chosen, some (bShares, 3));
        add (chosen, some (indices, 3));
        Codes warned;
        for (const auto& code : shares)
            if (v1::Minimal share; v1::QZdata_GetCNName (share, code) && share.name.find ("ST") != std::string::npos)
                warned.push_back (code);
        add (chosen, some (warned, 3));
        many = chosen;
        add (many, some (shares, 150));
    }
};

class Asker
{
public:
    Asker (Questions& list, const std::string& start) : questions (list), startDay (start.substr (0, 10)) {}

    void askAll();

private:
    using Request = std::function<void (JsonCallback)>;
    void json (const std::string& name, Request request)
    {
        questions.add (prefix + name, [request = std::move (request)] { return answerOf (request); });
    }
    void figures (const std::string& address) { questions.add (prefix + "figures/" + address, [=] { return page ("/figures/" + address); }); }
    void plain (const std::string& name, Questions::Ask ask) { questions.add (prefix + name, std::move (ask)); }

    void askLookups();
    void askSearch();
    void askQuotes (const Codes& codes);
    void askBars();
    void askMinutes();
    void askSorts();
    void askSingle();
    void askPools();
    void askPast();
    void askFilter();
    void askMoneyFlows();
    void askPastQuotes();
    void askSeries (const Codes& codes);
    void askPages();
    void askRankings();
    void askMarketPages();
    void askSecurityPages (const Codes& codes);
    void askArticles();
    void followTheClock();
    void useAccounts();

    std::string daysBefore (int days, const char* form = "%Y-%m-%d") const              // calendar days before the start
    {
        std::tm date {};
        date.tm_year = std::stoi (startDay.substr (0, 4)) - 1900;
        date.tm_mon = std::stoi (startDay.substr (5, 2)) - 1;
        date.tm_mday = std::stoi (startDay.substr (8, 2)) - days;
        date.tm_hour = 12;
        const auto time = timegm (&date);
        gmtime_r (&time, &date);
        char text[32];
        std::strftime (text, sizeof (text), form, &date);
        return text;
    }

    Questions& questions;
    const std::string startDay;
    std::string prefix;                                  // says when, once the clock has moved
    const Securities securities;
};

//======================================================================================================================
void Asker::askLookups()
{
    constexpr size_t atOnce = 25;
    plain ("v1::getSizeOfKline", [] { return line (v1::getSizeOfKline()); });
    plain ("dvex::marketTime", [] { return line (dvex::marketTime()); });
    for (size_t first = 0; first < securities.all.size(); first += atOnce)
    {
        const Codes codes (securities.all.begin() + static_cast<long> (first),
                           securities.all.begin() + static_cast<long> (std::min (first + atOnce, securities.all.size())));
        plain ("names and blocks of " + codes.front() + " to " + codes.back(), [codes]
        {
            std::string text;
            for (const auto& code : codes)
            {
                v1::ObjInfo info;
                std::vector<v1::stBlock> blocks;
                v1::QZdata_GetGoodsinfo (info, code, 0);
                v1::QZdata_getRelationBlockWithObj (code, blocks);
                text += textOf (info) + line ("index", v1::QZdata_getIndexStockWithCode (code),
                                              "industry", dvex::QZdata_getIndustryBlockWithObj (code).id);
                for (const auto& block : blocks)
                    text += line ("in", block.id, block.name);
            }
            return text;
        });
        plain ("v1::QZdata_getFin " + codes.front() + " to " + codes.back(), [codes]
        {
            std::string text;
            for (const auto& figures : v1::QZdata_getFin (codes))
                text += textOf (*figures);
            return text;
        });
        plain ("dvex::QZdata_getCapital " + codes.front() + " to " + codes.back(), [codes]
        {
            std::string text;
            for (const auto& code : codes)
                text += line (code, dvex::QZdata_getCapital (code, dvex::marketTime()), dvex::QZdata_getCapital (code, 1'600'000'000),
                              dvex::QZdata_getCapital (code, 1'450'000'000), dvex::QZdata_getCapital (code, 0));
            return text;
        });
    }

    auto codes = securities.chosen;
    for (const char* code : { "sh600000", "600000", "SH999999", "", "qz_1_sec_8", "QZ000000" })
        codes.emplace_back (code);
    for (const auto& code : codes)
    {
        for (const int step : { 0, 1, -1, 7, -100000 })
            plain (joined ("v1::QZdata_GetGoodsinfo", code, step), [=]
            {
                v1::ObjInfo info;
                const bool known = v1::QZdata_GetGoodsinfo (info, code, step);
                return line (known) + textOf (info);
            });
        plain ("v1::QZdata_GetCNName " + code, [=]
        {
            v1::Minimal m;
            const bool known = v1::QZdata_GetCNName (m, code);
            return line (known) + textOf (m);
        });
        plain ("v1::QZdata_GetObjList " + code, [=]
        {
            Codes list;
            const int count = v1::QZdata_GetObjList (code, list);
            return line (count) + linesOf (list);
        });
    }
    auto blocks = securities.sectors;
    blocks.insert (blocks.end(), securities.indices.begin(), securities.indices.end());
    blocks.insert (blocks.end(), std::begin (lists), std::end (lists));
    blocks.emplace_back ("nothing");
    for (const auto& block : blocks)
        plain ("v1::QZdata_GetBlockInfo " + block, [=]
        {
            v1::stBlock b;
            const bool known = v1::QZdata_GetBlockInfo (block, b);
            return line (known) + textOf (b);
        });
    for (const int type : { 0, 1, 2, 3, 4 })
        plain (joined ("v1::QZdata_GetBlockInfoWithType", type), [=]
        {
            std::vector<v1::stBlock> found;
            const int count = v1::QZdata_GetBlockInfoWithType (static_cast<v1::eBlockType> (type), found);
            return line (count) + linesOf (found);
        });
}

void Asker::askSearch()
{
    const auto find = [this] (const std::string& text, int mask, int max)
    {
        plain (joined ("v1::QZdata_SpiritChange", text, "max", max, "mask", mask), [=]
        {
            std::string found;
            const int count = v1::QZdata_SpiritChange (text, max, [&] (const auto& rows) { found += linesOf (rows); }, mask);
            return line (count) + found;
        });
    };
    v1::QZdata_updateFunctionKeyInfo ({ "60", "F5", "7", "03" }, { "涨幅排行", "切换", "创业板报价", "上证指数" }, 9001);
    v1::QZdata_updateFormulaInfo ({ "MACD", "ZSL", "KDJ" }, { "MACD", "主升浪", "KDJ" }, 9002);
    for (char first = 'a'; first <= 'z'; ++first)
        for (const char* rest : { "", "a", "g", "h", "y" })
            find (first + std::string (rest), 63, 50);
    for (const char* text : { "0", "3", "6", "60", "68", "600", "000001", "600000", "SH6000", "sz00", "F5", "7", "银行", "科技", "茅台", "浦发", "ST", "*ST",
                              "股份", "南京", "macd", "zsl", "03", "", " ", "payh", "PFYX", "沪深", "88", "B股", "a股" })
        for (const int mask : { 63, 1, 2, 4, 8, 16, 32 })
            find (text, mask, 10);
}

//======================================================================================================================
void Asker::askQuotes (const Codes& codes)
{
    for (const auto& code : codes)
        plain ("IFullQuoteStock " + code, [=] { return stateOf (IFullQuoteStock::get (code)); });
}

void Asker::askBars()
{
    constexpr int64_t newest = 0x7fffffff;
    const auto bars = [this] (const std::string& code, int period, unsigned count, int64_t before)
    {
        plain (joined ("IKStock::GetKline", code, periodNames[period], count, "before", before == newest ? "now" : joined (before)),
               [=]
               {
                   return messageOf ([&] (IKStock::Callback callback) { IKStock::GetKline ({ code, period }, count, before, std::move (callback)); });
               });
    };
    const auto now = dvex::marketTime();
    for (const auto& code : securities.chosen)
        for (int period = 0; period <= 8; ++period)
        {
            bars (code, period, 120, newest);
            bars (code, period, 40, now - 86400 * (period < 5 ? 30 : 700) + 5);
        }
    for (const char* code : { "SH600000", "SZ300800", "SH688100", "SZ000950", "SH900950", "SZ002950", "SH000001", "QZ881101", "SH999999" })
        for (const int period : { 0, 3, 5, 6, 7, 8, 9 })
            plain (joined ("IKStock::GetAllKline", code, period), [=]
            {
                return messageOf ([&] (IKStock::Callback callback) { IKStock::GetAllKline ({ code, period }, std::move (callback)); });
            });
    for (const char* code : { "SH600000", "SH600951", "SZ399006", "QZ882001", "sz000001" })
        for (const int period : { 0, 5, 6 })
            plain (joined ("IKStock snapshot", code, period), [=] { return stateOf (IKStock::get ({ code, period })); });
}

void Asker::askMinutes()
{
    for (const auto& code : securities.chosen)
    {
        plain ("IMinStock today " + code, [=] { return stateOf (IMinStock::get (code)); });
        plain ("ITick " + code, [=] { return ticksOf (code); });
        plain ("IPriVol " + code, [=] { return stateOf (IPriVol::get (code)); });
        plain ("IMinStock::tradeCalendar " + code, [=]
        {
            const Mail mail;
            IMinStock::tradeCalendar (code, [mail] (const std::string& asked, const Codes& days) { mail.put (line (asked) + linesOf (days)); });
            return mail.wait();
        });
        for (const int days : { 1, 2, 3, 4, 30, 400 })
        {
            const auto day = daysBefore (days, "%Y%m%d");
            plain (joined ("IMinStock::getHisMin", code, day), [=]
            {
                return messageOf ([&] (IMinStock::Callback callback) { IMinStock::getHisMin (code, day, std::move (callback)); });
            });
        }
    }
}

void Asker::askSorts()
{
    const auto sort = [this] (const LabelExSort& label)
    {
        plain (joined ("IBlockSort", label.blockId, "field", label.fieldId, label.descending ? "descending" : "ascending", "from", label.start,
                       "count", label.count),
               [=] { return messageOf ([&] (IBlockSort::Callback callback) { IBlockSort::get_once (label, std::move (callback)); }); });
    };
    for (const int field : { 33, 34, 36, 37, 38, 40, 42, 43, 195, 196, 197, 198, 199, 200, 201, 202, 203, 205, 213, 214, 216, 217, 220, 222, 230, 231,
                             256, 258, 259, 260, 261, 289, 1000, 1001, 1002, 1003, 12345 })
    {
        for (const char* block : { "qz_1_sec_8", "qz_1_sec_1", "qz_1_sec_2", "SHind366" })
            sort ({ block, field, true, 0, 0 });
        sort ({ "SZI00131", field, false, 0, 50 });
        sort ({ "QZ881101", field, false, 3, 20 });
    }
    for (const char* block : lists)
        sort ({ block, 199, true, 1, 30 });
    for (const char* block : { "SH000300", "nothing" })
        sort ({ block, 43, true, 0, 0 });
    plain ("IBlockSort snapshot", [] { return stateOf (IBlockSort::get ({ "qz_1_sec_8", 199, true, 0, 100 })); });
}

//======================================================================================================================
void Asker::askSingle()
{
    json ("cwkz::get", cwkz::get);
    json ("cwkz::getHistory", cwkz::getHistory);
    json ("ssxw::get", ssxw::get);
    json ("ztzb::get", ztzb::get);
    json ("ztzb::getList", ztzb::getList);
    json ("qzxg::get", qzxg::get);
    json ("lrcl::getUpdateTime", lrcl::getUpdateTime);
    json ("bxzj::getUpdate", bxzj::getUpdate);
    json ("zbjkc::getCover", zbjkc::getCover);
    json ("yxhd::QZdata_getFuFei", yxhd::QZdata_getFuFei);
    json ("yxhd::QZdata_getDaoHang", [] (JsonCallback c) { yxhd::QZdata_getDaoHang ("1", std::move (c)); });
    json ("yxhd::QZdata_getLunBoTu", [] (JsonCallback c) { yxhd::QZdata_getLunBoTu ("1", std::move (c)); });
    json ("yxhd::QZdata_getTuiChu", [] (JsonCallback c) { yxhd::QZdata_getTuiChu ("1", std::move (c)); });
    json ("tkhd::get", [] (JsonCallback c) { tkhd::get ("1", std::move (c)); });
    json ("pzgx::get", [] (JsonCallback c) { pzgx::get ("1.6", std::move (c)); });
    json ("qzxg::QZdata_getTeachers", [] (JsonCallback c) { qzxg::QZdata_getTeachers ("", std::move (c)); });
    for (const char* room : { "twkzbj", "TwkZbjFourMarketing", "TwkZbjSixMarketing", "TwkZbjSixService", "elsewhere" })
        json (joined ("zbjkc::get", room), [=] (JsonCallback c) { zbjkc::get (std::move (c), room); });
    for (const bool shanghai : { true, false })
    {
        const auto ask = [=, this] (const char* name, void (*call) (bool, MarketCallback))
        {
            plain (joined (name, shanghai ? "Shanghai" : "Shenzhen"), [=]
            {
                const Mail mail;
                call (shanghai, [mail] (const std::string& text, bool of, Status status) { mail.put (textOf (status) + line (of) + text); });
                return mail.wait();
            });
        };
        ask ("bxzj::getText", bxzj::getText);
        ask ("bxzj::getLine", bxzj::getLine);
    }
    plain ("calendar::subscribe", []
    {
        auto text = answerOf (calendar::subscribe);
        calendar::unsubscribe();
        return text;
    });
}

void Asker::askPools()
{
    using qzxg::ZiJinType;
    const auto pool = [this] (int type, const qzxg::ZiJinRequest& request, const std::string& shown)
    {
        json (joined ("qzxg::QZdata_getCeLueXuanGu", type, shown),
              [=] (JsonCallback c) { qzxg::QZdata_getCeLueXuanGu (static_cast<ZiJinType> (type), request, std::move (c)); });
    };
    std::vector<std::string> texts { "" };
    for (const char* signal : signalNames)
        texts.push_back (encoded (signal));
    for (int type = 0; type <= 12; ++type)
    {
        for (size_t i = 0; i < texts.size(); ++i)
            pool (type, { .signal = texts[i], .overlays = "" }, i > 0 ? signalNames[i - 1] : "all");
        for (const char* overlay : { "资金增持", "维持粉色", "开始进场" })
            pool (type, { .signal = encoded ("趋势共振"), .overlays = encoded (overlay) }, joined ("趋势共振 over", overlay));
    }
    for (const auto& conditions : std::vector<std::vector<int>> { {}, { 0 }, { 1 }, { 2 }, { 0, 1 }, { 0, 2 }, { 0, 1, 2 } })
    {
        for (const int kind : { 0, 1, 2 })
        {
            qzxg::ZiJinRequest request;
            request.conditions[kind] = conditions;
            pool (kind, request, joined ("conditions", conditions));
        }
        for (const char* signal : { "", "趋势共振" })
            for (const bool byFunds : { true, false })
            {
                const qzxg::ZiJinRequest request { encoded (signal), { { 0, conditions }, { 1, conditions }, { 2, conditions } }, "" };
                json (joined ("qzxg::QZdata_getIntersection", signal, conditions, byFunds ? "byFunds" : ""),
                      [=] (JsonCallback c) { qzxg::QZdata_getIntersection (request, std::move (c), byFunds); });
            }
    }

    const std::vector<Codes> ranges { { "qz_1_sec_8" }, { "SHind365", "QZ881101" }, { "SZI00131", "qz_1_sec_101" }, { "nothing" } };
    for (const char* signal : signalNames)
    {
        const auto text = encoded (signal);
        json (joined ("lrcl::getResult", signal), [=] (JsonCallback c) { lrcl::getResult (text, std::move (c)); });
        json (joined ("bxzj::getYouXuan", signal), [=] (JsonCallback c) { bxzj::getYouXuan (text, std::move (c)); });
        for (const auto& range : ranges)
            for (const bool excludeST : { true, false })
            {
                const auto shown = joined (signal, range, excludeST ? "excludeST" : "");
                json ("qzxg::QZdata_getszbXg " + shown, [=] (JsonCallback c) { qzxg::QZdata_getszbXg (text, range, excludeST, std::move (c)); });
                json ("qzxg::QZdata_getszbXg10 10 " + shown,
                      [=] (JsonCallback c) { qzxg::QZdata_getszbXg10 (text, range, excludeST, 10, std::move (c), 3); });
                std::string ids;
                for (const auto& id : range)
                    ids += (ids.empty() ? "" : ",") + id;
                json ("yjsd::getResult " + shown, [=] (JsonCallback c) { yjsd::getResult (ids, text, excludeST, std::move (c), 1, 6000); });
            }
        json (joined ("qzxg::QZdata_getszbXg10 3", signal),
              [=] (JsonCallback c) { qzxg::QZdata_getszbXg10 (text, { "qz_1_sec_8" }, false, 3, std::move (c), 0); });
    }
    json ("lrcl::getResult", [] (JsonCallback c) { lrcl::getResult ("", std::move (c)); });
    json ("bxzj::getYouXuan", [] (JsonCallback c) { bxzj::getYouXuan ("", std::move (c)); });
    for (int type = 0; type <= 5; ++type)
        for (const char* signal : { "", "趋势共振", "资金增持", "放量上攻" })
            json (joined ("jgcc::getResult", type, signal),
                  [=] (JsonCallback c) { jgcc::getResult (static_cast<jgcc::PositionType> (type), encoded (signal), std::move (c)); });
    for (const char* both : { "orva蓝变粉,操盘提醒站上中轨", "趋势共振,资金增持,维持粉色", "吸筹完毕,开始进场", "" })
        json (joined ("yjsd::getResult", both, "from 11"),
              [=] (JsonCallback c) { yjsd::getResult ("qz_1_sec_8", encoded (both), false, std::move (c), 11, 200); });
}

void Asker::askPast()
{
    using qzxg::TitleTech;
    using Past = std::function<void (const std::string& start, const std::string& end, TitleTech, bool descending, JsonCallback, int page, int size)>;
    const std::string start = daysBefore (200), end = daysBefore (150);
    // Each source once in every order: the answers to later orders come from what was found before.
    const auto past = [&, this] (const std::string& name, const Past& call, bool everyOrder)
    {
        json (name + " 195", [=] (JsonCallback c) { call ("", "", TitleTech::gain20, true, std::move (c), 1, 195); });
        json (joined (name, start, end), [=] (JsonCallback c) { call (start, end, TitleTech::pickTime, false, std::move (c), 1, 100); });
        for (int sort = 0; everyOrder && sort <= 6; ++sort)
            for (const bool descending : { true, false })
                json (joined (name, "page 2 by", sort, descending ? "descending" : "ascending"),
                      [=] (JsonCallback c) { call ("", "", static_cast<TitleTech> (sort), descending, std::move (c), 2, 30); });
    };
    for (const char* signal : signalNames)
        past (joined ("qzxg::QZdata_getLiShiZhanJi", signal),
              [=] (const auto& from, const auto& to, TitleTech sort, bool descending, JsonCallback c, int page, int size)
              { qzxg::QZdata_getLiShiZhanJi (encoded (signal), from, to, sort, descending, std::move (c), page, size); }, signal == signalNames[1]);
    for (int type = 0; type <= 11; ++type)
        for (const char* pool : { "", "基础", "综合优选", "连续增持", "中期", "连续+集中", "放量上攻,趋势共振" })
            if (const bool isOfFunds = type <= 2; isOfFunds ? *pool != 0 : *pool == 0 || std::string_view (pool).starts_with ("放量"))
                past (joined ("qzxg::QZdata_get20CeLueXuanGu", type, pool),
                      [=] (const auto& from, const auto& to, TitleTech sort, bool descending, JsonCallback c, int page, int size)
                      {
                          qzxg::QZdata_get20CeLueXuanGu (static_cast<qzxg::ZiJinType> (type), encoded (pool), from, to, sort, descending,
                                                         std::move (c), page, size);
                      }, false);
    for (int group = 0; group <= 6; ++group)
        past (joined ("yjsd::getHistoryResult", group),
              [=] (const auto& from, const auto& to, TitleTech sort, bool descending, JsonCallback c, int page, int size)
              { yjsd::getHistoryResult (yjsd::TypeGroup (group), from, to, sort, descending, std::move (c), page, size); }, group == 1);
    past ("qzxg::QZdata_get20Intersection", qzxg::QZdata_get20Intersection, true);
    past ("bxzj::getHistoryResult", bxzj::getHistoryResult, true);
    past ("lrcl::getHistoryResult", lrcl::getHistoryResult, true);
    json ("lrcl::getHistoryResult page 0", [] (JsonCallback c) { lrcl::getHistoryResult ("", "", TitleTech::gain3, true, std::move (c), 0, 20); });
}

void Asker::askFilter()
{
    const auto choose = [this] (const std::string& text, const Codes& blocks, const Codes& stocks = {},
                                const std::map<int, std::function<bool (double)>>& predicates = {}, bool all = true, const std::string& shown = {})
    {
        plain (joined ("filter::QZdata_f10Filter", text, blocks, stocks, shown, all ? "all" : "one"), [=]
        {
            const Mail mail;
            filter::QZdata_f10Filter ("id", blocks, { text, predicates, all }, stocks,
                                      [mail] (const std::string& id, const Codes& codes, Status status)
                                      {
                                          mail.put (textOf (status) + line (id) + linesOf (codes));
                                      });
            return mail.wait();
        });
    };
    const std::pair<const char*, std::vector<const char*>> terms[] {
        { "NewPrice", { "20", "8.88" } }, { "IncreaseRatio", { "0", "2" } }, { "IncomeRatio", { "25" } }, { "Volume", { "5000000" } },
        { "NetRatio", { "2" } }, { "TotalMarketValue", { "10000000000" } }, { "CirculateMarketValue", { "5e9" } }, { "EPS", { "0.3" } },
        { "BPS", { "5" } }, { "ReservePS", { "1" } }, { "UndistributedPS", { "1" } }, { "CashPS", { "0.2" } }, { "ROE", { "3" } },
        { "GrossMargin", { "30" } }, { "NetMargin", { "10" } }, { "OperatingMargin", { "10" } }, { "ProfitGrowth", { "10" } },
        { "IncomeGrowth", { "10" } }, { "Income", { "1000000000" } }, { "NetProfit", { "100000000" } }, { "DebtRatio", { "50" } },
        { "CurrentRatio", { "1.5" } }, { "TotalAssets", { "5e9" } }, { "Equity", { "3e9" } }, { "TotalShares", { "5e8" } },
        { "FloatShares", { "4e8" } }, { "Unknown", { "1" } } };
    for (const auto& [keyword, numbers] : terms)
        for (const auto* number : numbers)
            for (const char* sign : { ">", "<", "=" })
                choose (std::string (keyword) + sign + number, { "qz_1_sec_8" });
    for (const char* text : { "ROE>3 and GrossMargin>30", "ROE>3 or GrossMargin>30", "EPS>0.5 and EPS<0.6 or ROE>8", "ROE>3 and  and NetMargin>30",
                              "ROE>x", "" })
        choose (text, { "SHind365", "QZ882001" }, { "SZ002950", "SH600000", "SH000001", "XX1" });
    for (int field = 0; field <= 7; ++field)
        for (const bool all : { true, false })
            choose ("ROE>2", { "SZI00051" }, {}, { { field, [] (double value) { return value > 15; } } }, all, joined ("field", field, "above 15"));
}

//======================================================================================================================
void Asker::askMoneyFlows()
{
    for (const auto& [first, last] : std::vector<std::pair<int, int>> { { 0, 0 }, { 1, 0 }, { 1, 1 }, { 6, 0 }, { 16, 1 }, { 30, 0 }, { 70, 40 },
                                                                        { 365, 0 }, { 6, 5 } })
        for (const auto type : { dvex::SecType::sectors, dvex::SecType::stocks })
        {
            const auto start = daysBefore (first, "%Y%m%d"), end = daysBefore (last, "%Y%m%d");
            json (joined ("dvex::QZdata_getFundFlow", start, end, type == dvex::SecType::sectors ? "sectors" : "stocks"),
                  [=] (JsonCallback c) { dvex::QZdata_getFundFlow (start, end, type, std::move (c)); });
        }
    const char* margin[] { "marginTradingBalance", "marginTradingSellAmt", "marginTradingPayAmt", "netMarginTradingSellAmt",
                           "marginTradingSellAmtRatio", "netMarginTradingSellAmt5", "netMarginTradingSellAmt10", "netMarginTradingSellAmt20",
                           "netMarginTradingSellAmt30", "shortSellingAmtBalance", "shortSellingSellVol", "shortSellingPaymentVol",
                           "netShortSellingSellVol", "shortSellingSellVolRatio", "none" };
    for (const char* key : margin)
        for (const auto& [list, member] : std::vector<std::pair<const char*, const char*>> { { "qz_1_sec_8", "" }, { "qz_1_sec_5", "" },
                                                                                             { "qz_1_sec_3", "" }, { "qz_1_sec_5", "881101" },
                                                                                             { "qz_1_sec_4", "QZ882005" } })
            json (joined ("dvex::QZdata_getMTSSRank", list, member, key),
                  [=] (JsonCallback c) { dvex::QZdata_getMTSSRank (list, member, key, key != margin[0], std::move (c)); });
    for (const char* key : { "ccass_holding", "net_buy_vol", "holding_ratio", "holding_ratio2", "lidu1", "lidu5", "lidu10", "lidu20", "lidu30",
                             "none" })
        for (const bool ascending : { true, false })
            json (joined ("dvex::QZdata_getGeGuJiHui", key, ascending ? "ascending" : ""),
                  [=] (JsonCallback c) { dvex::QZdata_getGeGuJiHui (key, ascending, std::move (c)); });
}

void Asker::askPastQuotes()
{
    for (const int days : { 0, 1, 2, 3, 4, 40, 300, 1500 })
    {
        const auto date = daysBefore (days);
        for (const char* list : { "qz_1_sec_1", "qz_1_sec_2", "qz_1_sec_5" })
            json (joined ("hisdyna::getDynaWithBlockId", list, date, 199),
                  [=] (JsonCallback c) { hisdyna::getDynaWithBlockId (list, date, 199, std::move (c)); });
        json (joined ("hisdyna::getStockDynaWithBlockId qz_1_sec_8", date, 43),
              [=] (JsonCallback c) { hisdyna::getStockDynaWithBlockId ("qz_1_sec_8", date, 43, std::move (c), 1, 2000); });
    }
    for (const int field : { 33, 42, 43, 198, 199, 201, 205 })
        json (joined ("hisdyna::getStockDynaWithBlockId QZ881101", field),
              [=, date = daysBefore (9)] (JsonCallback c) { hisdyna::getStockDynaWithBlockId ("QZ881101", date, field, std::move (c), 3, 20); });
}

void Asker::askSeries (const Codes& codes)
{
    for (const auto& code : codes)
    {
        const auto ask = [&, this] (const char* name, void (*call) (const std::string&, JsonCallback))
        {
            json (joined (name, code), [=] (JsonCallback c) { call (code, std::move (c)); });
        };
        ask ("dvex::QZdata_getHodingVol", dvex::QZdata_getHodingVol);
        ask ("dvex::QZdata_getMTSSWithStock", dvex::QZdata_getMTSSWithStock);
        ask ("dvex::QZdata_getForecastData", dvex::QZdata_getForecastData);
        ask ("dvex::QZdata_getLiShiShouYiTongJi", dvex::QZdata_getLiShiShouYiTongJi);
        ask ("ldqk::getHistoryResult", ldqk::getHistoryResult);
        ask ("ldqk::getNewestResult", ldqk::getNewestResult);
        json ("dvex::QZdata_getPE 300 " + code, [=] (JsonCallback c) { dvex::QZdata_getPE (code, 300, std::move (c)); });
        plain ("v1::QZdata_getNews " + code, [=]
        {
            const Mail mail;
            v1::QZdata_getNews (code, [mail] (const std::string& asked, const v1::NewsOfDays& days)
            {
                auto text = line (asked);
                for (const auto& [day, articles] : days)
                    for (const auto& [title, link] : articles)
                        text += line (day, title, link);
                mail.put (text);
            });
            return mail.wait();
        });
    }
}

//======================================================================================================================
void Asker::askSecurityPages (const Codes& codes)
{
    for (const auto& code : codes)
        for (const char* name : { "company", "peers", "analysis", "outlook", "glance", "minutes" })
            figures (std::string (name) + "?code=" + code);
}

constexpr const char* rankings[] { "lh_list", "lh_lhmm", "lh_jgzc", "lh_yztp", "ztzb_review", "gg_new", "gg_buy", "gg_sell", "dy_new", "dy_rank",
                                   "yq_up", "yq_growth", "jz_pool", "sd_reports", "yb_new", "yb_up", "yb_first", "theme", "hot", "hotspots", "picks",
                                   "none" };

void Asker::askRankings()
{
    for (const char* kind : rankings)
        figures (std::string ("rank?kind=") + kind);
    for (size_t i = 0; i < securities.many.size(); i += 4)
        for (const char* kind : { "lh_list", "ztzb_review", "gg_buy", "dy_new", "yq_up", "yb_new" })
            figures ("glance?code=" + securities.many[i] + "&ranking=" + kind);
}

void Asker::askMarketPages()
{
    for (const char* name : { "clock", "company", "peers", "analysis", "outlook", "glance", "rotation?kind=theme", "rotation?kind=hot", "tiles",
                              "summary", "turnover", "calendar", "day", "advisers", "papers", "account", "history", "advice", "holdings", "group",
                              "screening", "minutes", "industries", "none", "article", "articles", "summary?date=1990-01-01",
                              "turnover?date=2024-02-30", "day?date=-1", "calendar?month=2010-01" })
        figures (name);
    for (const char* level : { "", "0", "3", "4", "5", "6", "66" })
        figures (std::string ("lesson?level=") + level);
    for (const int days : { 0, 1, 2, 3, 5, 8, 30, 100, 365, 1500, 3000 })
    {
        figures ("summary?date=" + daysBefore (days));
        figures ("turnover?date=" + daysBefore (days));
    }
    for (int days = -20; days < 60; ++days)
        figures ("day?date=" + daysBefore (days));
    std::set<std::string> months;
    for (int days = -90; days < 900; days += 28)
        months.insert (daysBefore (days, "%Y-%m"));
    for (const auto& month : months)
        figures ("calendar?month=" + month);
    for (const char* source : { "融资策略", "北向优选", "研报", "白马", "预期", "基础", "综合", "放量上攻,趋势共振", "条件选股", "orva蓝变粉,操盘提醒站上中轨" })
        figures ("record?signals=" + encoded (source));
    for (const char* signal : signalNames)
        figures ("record?signals=" + encoded (signal));
    constexpr size_t atOnce = 50;
    for (size_t first = 0; first < securities.shares.size(); first += atOnce)
    {
        std::string codes;
        for (size_t i = first; i < std::min (first + atOnce, securities.shares.size()); ++i)
            codes += (codes.empty() ? "" : ",") + securities.shares[i];
        figures ("scores?codes=" + codes);
    }
}

// The files of the simulated hosts, as they go out: with what several pages share.
void Asker::askPages()
{
    const std::filesystem::path folder = "market/www";
    Codes addresses;
    for (const auto& entry : std::filesystem::recursive_directory_iterator (folder))
        if (entry.is_regular_file() && entry.file_size() < 2'000'000)
            addresses.push_back (std::filesystem::relative (entry.path(), folder).string());
    std::erase_if (addresses, [] (const std::string& address) { return address.find (".test/") == std::string::npos; });    // no host: parts of pages
    std::ranges::sort (addresses);
    for (const auto& address : addresses)
    {
        const auto slash = address.find ('/');
        const auto host = address.substr (0, slash), path = address.substr (slash);
        plain ("page " + address, [=] { return page (path, host); });
        if (path.ends_with (".html"))
            plain ("page " + address + " without ending", [=] { return page (path.substr (0, path.size() - 5), host); });
    }
    for (const char* path : { "/", "/rank?kind=lh_list&user=0", "/rank?kind=sd_reports", "/strategy?kind=theme", "/invest?kind=hot",
                              "/invest?kind=none", "/center/0?token=1", "/info_detail/2?url=10/xw/1.html", "/../secret.txt", "/%2e%2e/secret.txt",
                              "/none", "/a/b/c", "no-slash", "/api/getVideo?rid=34", "/films/lesson.html" })
        plain (joined ("page web.tarnwick.test", path), [=] { return page (path); });
}

//======================================================================================================================
void Asker::askArticles()
{
    const auto addressOf = [] (const std::string& kind, int first, int count)
    {
        return "/figures/articles?kind=" + kind + "&first=" + std::to_string (first) + "&count=" + std::to_string (count);
    };
    const auto list = [this] (const std::string& address) { plain (address.substr (1), [=] { return page (address); }); };

    // Which articles there are: the lists have their numbers.
    std::set<std::string> ids;
    if (questions.only.empty() || questions.only.find ("article") != std::string::npos)
        for (const auto& [kind, most, percent] : std::initializer_list<std::tuple<const char*, int, int>> {
                 { "news", 1400, 22 }, { "notice", 3000, 27 }, { "report", 1400, 27 }, { "focus", 1000, 17 }, { "markets", 400, 7 } })
        {
            Codes found;
            static const std::regex number ("\"id\":\"([0-9]+)\"");
            for (int first = 0; first < most; first += 200)
            {
                const auto text = page (addressOf (kind, first, 200));
                for (auto id = std::sregex_iterator (text.begin(), text.end(), number); id != std::sregex_iterator(); ++id)
                    found.push_back ((*id)[1]);
            }
            const auto wanted = std::min (static_cast<size_t> (questions.articles * percent / 100), found.size());
            for (size_t i = 0; i < wanted; ++i)
                ids.insert (found[i * found.size() / wanted]);
        }
    for (const auto& id : ids)
        figures ("article?id=" + id);
    figures ("article?id=1");

    for (const char* kind : { "news", "notice", "report", "focus", "markets", "flash", "industries", "concepts", "press", "all", "finance", "company",
                              "research", "industry" })
    {
        for (const int first : { 0, 200, 1000 })
            list (addressOf (kind, first, 200));
        list (addressOf (kind, 7, 3) + "&since=" + daysBefore (3));
        figures (std::string ("article?kind=") + kind);
        figures (std::string ("articles?codes=&kind=") + kind);
        for (size_t i = 0; i < securities.chosen.size(); i += 3)
            figures ("articles?kind=" + std::string (kind) + "&count=60&codes=" + securities.chosen[i] + ","
                     + securities.chosen[i + 1 < securities.chosen.size() ? i + 1 : 0]);
    }

    const auto papers = [this] (const char* name, auto call, const Codes& codes, int pageNumber, int size)
    {
        plain (joined (name, codes, "page", pageNumber, "size", size), [=]
        {
            const Mail mail;
            call (codes, pageNumber, [mail] (const std::string& text, const Codes& asked, Status status)
            {
                mail.put (textOf (status) + linesOf (asked) + text);
            }, size);
            return mail.wait();
        });
    };
    for (const bool isResearch : { false, true })
    {
        const auto* name = isResearch ? "dvex::QZdata_getYanBao" : "dvex::QZdata_getGongGao";
        const auto call = isResearch ? &dvex::QZdata_getYanBao : &dvex::QZdata_getGongGao;
        for (const int number : { 0, 1, 2, 5 })
            papers (name, call, {}, number, 300);
        for (const auto& code : securities.chosen)
            papers (name, call, { code }, 1, 100);
        papers (name, call, { "SH600000", "SZ000001", "SH600519" }, 2, 10);
    }
}

//======================================================================================================================
// The clock moves on: what subscribers are told, and the same questions at another time of the same run.
void Asker::followTheClock()
{
    std::vector<std::pair<std::string, Mail>> subscribers;
    std::vector<std::function<void()>> ends;
    const auto into = [&] (const std::string& name)
    {
        subscribers.emplace_back (name, Mail());
        return [mail = subscribers.back().second] (const std::string& text, const auto&, Status status) { mail.put (textOf (status) + text + "\n"); };
    };
    const auto watch = [&] (const std::string& name, const auto& object)
    {
        subscribers.emplace_back (name, Mail());
        const auto key = object->addCallback ([mail = subscribers.back().second] (const auto& message, Status status)
        {
            mail.put (textOf (status) + textOf (message));
        });
        ends.emplace_back ([=] { object->removeCallback (key); });
    };
    for (const char* code : { "SH600000", "SH600519", "SH688100", "SH600951", "SH600953", "SZ002950", "SH900950", "SH000001", "QZ881101" })
    {
        watch (joined ("IFullQuoteStock", code), IFullQuoteStock::get (code));
        watch (joined ("IMinStock", code), IMinStock::get (code));
        watch (joined ("ITick", code), ITick::get (code));
        watch (joined ("IPriVol", code), IPriVol::get (code));
        for (const int period : { 0, 1, 5, 6 })
            watch (joined ("IKStock", code, periodNames[period]), IKStock::get ({ code, period }));
    }
    watch ("IBlockSort", IBlockSort::get ({ "qz_1_sec_8", 199, true, 0, 40 }));
    watch ("IBlockSort of sectors", IBlockSort::get ({ "qz_1_sec_5", 199, true, 0, 0 }));

    ztzb::subscribe (into ("ztzb::subscribe"));
    ztzb::subscribeUpdate (into ("ztzb::subscribeUpdate"));
    ssxw::subscribe (into ("ssxw::subscribe"));
    cwkz::subscribe (into ("cwkz::subscribe"));
    calendar::subscribe (into ("calendar::subscribe"));
    qzxg::subscribe (into ("qzxg::subscribe"));
    lrcl::subscribeUpdate (into ("lrcl::subscribeUpdate"));
    jgcc::subscribeUpdate (into ("jgcc::subscribeUpdate"));
    ldqk::subscribeUpdate (into ("ldqk::subscribeUpdate"));
    bxzj::subscribeUpdate (into ("bxzj::subscribeUpdate"));
    bxzj::subscribeText (true, into ("bxzj::subscribeText"));
    bxzj::subscribeLine (false, into ("bxzj::subscribeLine"));
    zbjkc::subscribe (into ("zbjkc::subscribe"), "twkzbj");
    xxzx::subscribe (3, into ("xxzx::subscribe"));

    // The library looks for news each second, and pushes to one subscriber every three seconds at most. Whatever takes long to compute, the
    // questions have asked for before.
    const auto collect = [&] (milliseconds quiet = milliseconds (4500))
    {
        const auto began = std::chrono::steady_clock::now();
        while (std::chrono::steady_clock::now() < std::max (began, Mail::newest.load()) + quiet)
            std::this_thread::sleep_for (milliseconds (50));
        for (const auto& [name, mail] : subscribers)
            plain ("push " + name, [text = mail.take()] { return text; });
        questions.askInOrder();
    };
    const auto step = [&] (const std::string& command)
    {
        prefix = "after " + command + ": ";
        const auto result = control (command);
        plain ("dvexctl", [=] { return result; });
        askSingle();
        questions.askAll();
        askQuotes (securities.chosen);
        askSeries (securities.chosen);
        askSecurityPages ({ securities.chosen.begin(), securities.chosen.begin() + 24 });
        for (const char* kind : rankings)
            figures (std::string ("rank?kind=") + kind);
        for (const char* name : { "summary", "tiles", "calendar", "day", "articles?kind=all&count=200", "papers", "rotation?kind=hot", "turnover" })
            figures (name);
        questions.askAll();
        collect();
    };
    prefix = "at first: ";
    collect (seconds (2));                               // the present state
    v1::Dyna quote;
    if (const auto object = IFullQuoteStock::get ("SH600000"))
    {
        const Mail mail;
        const auto key = object->addCallback ([mail, &quote] (const auto& message, Status)
        {
            quote = IFullQuoteStock::to_dyna (message);
            mail.put ("");
        });
        mail.wait();
        object->removeCallback (key);
    }
    std::string price;
    append (price, quote.limitUp);
    prefix = "trade: ";
    const auto trade = control ("trade SH600000 " + price + " 12300");
    plain ("dvexctl", [=] { return trade; });
    collect();

    const auto later = dvex::marketTime() + 8 * 3600 + 11 * 60 + 3;              // Beijing time, eleven minutes later
    char text[32];
    std::tm date {};
    gmtime_r (&later, &date);
    std::strftime (text, sizeof (text), "%Y-%m-%d %H:%M:%S", &date);
    step (std::string ("clock ") + text + " 0");
    step ("clock nextday");
    for (const auto& end : ends)
        end();
}

//======================================================================================================================
// Accounts. Passwords, tokens and codes are random, and sessions have the computer's time.
void Asker::useAccounts()
{
    prefix = "accounts: ";
    const auto known = [] (const std::string& text)
    {
        static const std::regex random ("\"(token|detail|key|userid|username|since|password|wxcode|code)\": ?\"[^\"]*\"");
        static const std::regex numbers ("\"1[0-9]{12}\"|1[0-9]{12}|visitor_[0-9a-f]+|用户[0-9]+");
        return std::regex_replace (std::regex_replace (text, random, "\"$1\":\"...\""), numbers, "...");
    };
    const auto memberOf = [] (const std::string& text, const std::string& name)
    {
        std::smatch found;
        return std::regex_search (text, found, std::regex ("\"" + name + "\": ?\"([^\"]*)\"")) ? found[1].str() : std::string();
    };
    const auto tell = [&, this] (const std::string& name, const std::string& answer) { plain (name, [text = known (answer)] { return text; }); };
    const auto post = [&] (const std::string& request, const std::string& body, const std::string& shown)
    {
        const auto answer = answerOf ([&] (JsonCallback c)
        {
            dvex::QZdata_postLogin ("https://account.tarnwick.test", 443, "/api/twk/v1/" + request, body, std::move (c));
        });
        tell (request + " " + shown, answer);
        return answer;
    };

    const auto accounts = control ("accounts");
    const auto passwordOf = [&] (const std::string& name)
    {
        const auto place = accounts.find ("\"" + name + "\"");
        return place == std::string::npos ? "" : memberOf (accounts.substr (place), "password");
    };
    tell ("dvexctl accounts", accounts);
    for (const char* name : { "demo1", "demo2", "demo4", "demo8", "demo16", "demo32", "demo64", "demo128", "demo1040" })
    {
        const auto token = memberOf (post ("login", std::string ("deviceid=d&username=") + name + "&password=" + encoded (passwordOf (name)), name),
                                     "token");
        post ("login_info", "token=" + token, name);
        tell (joined ("dvex::QZdata_getPermission", name),
              answerOf ([&] (JsonCallback c) { dvex::QZdata_getPermission (token, "d", std::move (c)); }));
        tell (joined ("dvex::QZdata_hasAgreement", name),
              answerOf ([&] (JsonCallback c) { dvex::QZdata_hasAgreement (token, name, "1", std::move (c)); }));
        tell (joined ("figures/account", name), page ("/figures/account?token=" + token));
        tell (joined ("figures/agreement", name), page ("/figures/agreement?sign=1&token=" + token));
        tell (joined ("figures/unread", name), page ("/figures/unread?count=2&token=" + token));
        post ("login_info", "token=" + token, joined (name, "again"));
        post ("get_power", "token=" + token, name);
        post ("edit_pass", "token=" + token + "&old_password=wrong&password=second", name);
        post ("logout", "token=" + token, name);
    }
    for (const char* body : { "", "username=demo16", "username=demo16&password=wrong1", "username=nobody&password=1" })
        post ("login", body, body);
    post ("no_login", "deviceid=abc", "");
    post ("unknown", "", "");
    post ("checkUpdate", "", "");
    post ("reg_send_code", "phone=13812345678", "13812345678");
    post ("reg_send_code", "phone=19900000016", "19900000016");
    post ("reg_send_code", "phone=1", "1");
    post ("sms", "type=login&phone=13812345678", "login");
    post ("forget_pass", "password=another&code=000000&phone=19900000064", "");
    const auto codes = control ("codes");
    const auto place = codes.find ("13812345678");
    const auto code = place == std::string::npos ? "" : memberOf (codes.substr (place), "code");
    const auto token = memberOf (post ("register", "phone=13812345678&password=secret1&deviceid=d1&code=" + code, "13812345678"), "token");
    post ("edit_pass", "token=" + token + "&old_password=secret1&password=second", "13812345678");

    // Lists and combinations: of the account that has some from the beginning, and of one without.
    const auto ask = [&] (const std::string& name, const Request& request) { const auto text = answerOf (request); tell (name, text); return text; };
    for (const std::string user : { "10016", "77" })
    {
        const Mail groups, combinations;
        const auto into = [] (const Mail& mail)
        {
            return [mail] (const std::string& text, const std::string&, Status status) { mail.put (textOf (status) + text + "\n"); };
        };
        zxg::subscribe (user, into (groups));
        yjsd::subscribe (user, into (combinations));
        const auto show = [&] (const std::string& when)
        {
            ask (joined ("zxg::get", user, when), [&] (JsonCallback c) { zxg::get (user, std::move (c)); });
            ask (joined ("yjsd::get", user, when), [&] (JsonCallback c) { yjsd::get (user, std::move (c)); });
        };
        show ("first");
        ask ("zxg::add " + user, [&] (JsonCallback c) { zxg::add (user, encoded ("新组"), std::move (c)); });
        ask ("zxg::replace " + user, [&] (JsonCallback c) { zxg::replace (user, encoded ("新组"), { "SH600000", "SZ000001" }, std::move (c)); });
        ask ("zxg::rename " + user, [&] (JsonCallback c) { zxg::rename (user, encoded ("旧组"), encoded ("新组"), std::move (c)); });
        ask ("zxg::rename to a taken name " + user, [&] (JsonCallback c) { zxg::rename (user, encoded ("旧组"), encoded ("观察"), std::move (c)); });
        ask ("zxg::add without a name " + user, [&] (JsonCallback c) { zxg::add (user, "", std::move (c)); });
        const auto add = [&] (const char* name)
        {
            return memberOf (ask (joined ("yjsd::add", user, name),
                                  [&] (JsonCallback c) { yjsd::add (user, encoded (name), "qz_1_sec_8", encoded ("orva蓝变粉"), true, std::move (c)); }),
                             "key");
        };
        const auto key = add ("组合");
        add ("");
        ask ("yjsd::rename " + user, [&] (JsonCallback c) { yjsd::rename (user, key, "SHind365", "a,b", "Second", false, std::move (c)); });
        ask ("yjsd::rename an unknown one " + user,
             [&] (JsonCallback c) { yjsd::rename (user, "1", "SHind365", "a,b", "Third", false, std::move (c)); });
        show ("changed");
        ask ("zxg::remove " + user, [&] (JsonCallback c) { zxg::remove (user, encoded ("旧组"), std::move (c)); });
        ask ("zxg::remove again " + user, [&] (JsonCallback c) { zxg::remove (user, encoded ("旧组"), std::move (c)); });
        ask ("yjsd::remove " + user, [&] (JsonCallback c) { yjsd::remove (user, key, std::move (c)); });
        show ("removed");
        std::this_thread::sleep_for (milliseconds (500));
        tell ("zxg::subscribe " + user, groups.take());
        tell ("yjsd::subscribe " + user, combinations.take());
    }
    ask ("dvex::QZdata_postAccRecords", [] (JsonCallback c) { dvex::QZdata_postAccRecords ({ { "page", "77", 5 } }, std::move (c)); });
    ask ("dvex::QZdata_postUsage", [] (JsonCallback c) { dvex::QZdata_postUsage ("[1]", std::move (c)); });
    ask ("dvex::QZdata_postUsage nothing", [] (JsonCallback c) { dvex::QZdata_postUsage ("", std::move (c)); });
    ask ("yckz::get", [] (JsonCallback c) { yckz::get ("0", std::move (c)); });
    ask ("ycys::get", [] (JsonCallback c) { ycys::get ("0", std::move (c)); });
    tell ("figures/feedback", page ("/figures/feedback?text=a&contact=b"));

    // What is remembered for the next start.
    const auto record = [] (const char* shareCode) { v1::ObjInfo info; info.code = shareCode; return info; };
    v1::QZdata_putRecentBrowseInfo ({ record ("SZ000001"), record ("SH600000"), record ("XX123456") });
    v1::QZdata_putMyStockInfo ("somebody", "自选股", { record ("SH600000"), record ("XX123456") });
    v1::QZdata_putMyStockInfo ("somebody", "新建组2", {});
    std::vector<v1::ObjInfo> found;
    Codes groups;
    tell ("v1::QZdata_getRecentBrowse", line (v1::QZdata_getRecentBrowse (found, 2)) + linesOf (found));
    tell ("v1::QZdata_getMyStockGroups", line (v1::QZdata_getMyStockGroups ("somebody", groups)) + linesOf (groups));
    tell ("v1::QZdata_getMyStockInfoWithName", line (v1::QZdata_getMyStockInfoWithName ("somebody", "自选股", 100, found)) + linesOf (found));
    v1::QZdata_clearMyStockInfo ("somebody");
    tell ("v1::QZdata_getMyStockGroups afterwards", line (v1::QZdata_getMyStockGroups ("somebody", groups)) + linesOf (groups));
    tell ("dvexctl help", control ("help"));
    for (const char* code : { "SH600000", "SH600519", "SZ300800", "SH000001", "QZ881101", "qz_1_sec_2", "XX" })
        tell (joined ("dvexctl show", code), control (joined ("show", code)));

    std::set<std::string> complaints;                    // without their times, which are the computer's
    std::ifstream log ("market/log.txt");
    for (std::string entry; std::getline (log, entry);)
        complaints.insert (entry.substr (std::min<size_t> (20, entry.size())));
    tell ("market/log.txt", linesOf (Codes (complaints.begin(), complaints.end())));
    questions.askInOrder();
}

//======================================================================================================================
void Asker::askAll()
{
    const auto began = std::chrono::steady_clock::now();
    const auto timed = [&] (const char* name)
    {
        questions.askAll();
        std::cerr << std::chrono::duration_cast<milliseconds> (std::chrono::steady_clock::now() - began).count() / 1000.0 << " s: " << name << '\n';
    };
    askLookups();
    askSearch();
    timed ("look-ups");
    askQuotes (securities.all);
    timed ("quotes");
    askBars();
    timed ("bars");
    askMinutes();
    timed ("minutes");
    askSorts();
    timed ("sorts");
    askSingle();
    askPools();
    timed ("pools");
    askPast();
    timed ("past results");
    askFilter();
    askMoneyFlows();
    timed ("filter, money flows");
    askPastQuotes();
    timed ("past quotes");
    askSeries (securities.many);
    timed ("series");
    askPages();
    askRankings();
    timed ("rankings");
    askMarketPages();
    timed ("market pages");
    askSecurityPages (securities.many);
    timed ("pages of securities");
    askArticles();
    timed ("articles");
    if (questions.only.empty())
    {
        followTheClock();
        timed ("a moving clock");
        useAccounts();
        timed ("accounts");
    }
}

int main (int argc, char** argv)
{
    Questions questions;
    Codes words;
    for (int i = 1; i < argc; ++i)
    {
        const std::string word = argv[i];
        const bool hasValue = i + 1 < argc;
        if (word == "--texts" && hasValue)         questions.folder = argv[++i];
        else if (word == "--pack" && hasValue)     questions.pack.open (argv[++i], std::ios::binary);
        else if (word == "--only" && hasValue)     questions.only = argv[++i];
        else if (word == "--articles" && hasValue) questions.articles = std::max (0, std::atoi (argv[++i]));
        else if (word == "--threads" && hasValue)  questions.threads = std::max (1, std::atoi (argv[++i]));
        else                                       words.push_back (word);
    }
    if (words.size() != 2 || words[0].size() != 19)
    {
        std::cerr << "usage: answers \"2024-05-10 10:30:00\" SEED [--texts FOLDER] [--pack FILE] [--only TEXT] [--articles N] [--threads N]\n";
        return 2;
    }
    if (! questions.folder.empty())
        std::filesystem::create_directories (questions.folder);
    dvx_init ("[market]\nspeed=0\nstart=" + words[0] + "\nseed=" + words[1] + "\n[net]\ndelay=0-1\n[ctl]\non=1\n");
    Asker (questions, words[0]).askAll();
    dvx_fini();
}
