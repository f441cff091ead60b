#include "Articles.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "ChartRecords.h"
#include "NumberText.h"
#include "Random.h"

namespace market
{
namespace
{
// Tells apart the articles about one security on one day; the last digit of an article's id.
enum Number { firstNews = 1, lastNews = 3, announcementNumber = 4, researchNumber = 5, focusNumber = 6, marketsNumber = 7, openingNumber = 8 };

struct SubjectRow
{
    Subject subject;
    const char* folder;                   // begins an article's link
    int  oneInDays;                       // a security has one every so many trading days
    int  earliest, latest;                // hours of the day
};
constexpr SubjectRow subjects[] = { { Subject::news, "10/xw/", 25, 7, 20 },
                                    { Subject::announcement, "10/gg/", 40, 16, 21 },
                                    { Subject::research, "10/yb/", 120, 7, 19 },
                                    { Subject::focus, "10/rd/", 30, 15, 18 },
                                    { Subject::markets, "10/sc/", 1, 16, 18 } };

const SubjectRow& rowOf (Subject subject) { return subjects[static_cast<size_t> (subject)]; }
constexpr unsigned bitOf (Subject subject) { return 1u << static_cast<unsigned> (subject); }

Subject subjectOf (int number)
{
    return number == announcementNumber ? Subject::announcement : number == researchNumber ? Subject::research
         : number == focusNumber ? Subject::focus : number == marketsNumber || number == openingNumber ? Subject::markets : Subject::news;
}

constexpr int yearOfDays = 365;
constexpr const char* chosenShare = "SH600000";   // has news on ten of sixty trading days, three items on one of them

constexpr std::array reportedIndices { "SH000001", "SZ399001", "SZ399006", "SH000300", "SH000016", "SZ399005" };

constexpr std::array papers { "塔恩财经", "市场早报", "证券观察", "资本日刊" };
constexpr std::array houses { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", "松原研究" };
constexpr std::array analysts { "陈知远", "林以安", "周克明", "许听澜", "何沐", "沈砚秋", "陆行简" };

template <typename List> auto choose (const List& list, uint64_t bits) { return list[static_cast<size_t> (bits % list.size())]; }

std::string money (double yuan)
{
    return std::abs (yuan) >= 1e8 ? fixedText (yuan / 1e8, 2) + "亿元" : fixedText (yuan / 1e4, 0) + "万元";
}

std::string idOf (int64_t day, const std::string& code, int number)
{
    const auto date = dateText (day);
    const char* market = code.starts_with ("SZ") ? "0" : code.starts_with ("SH") ? "1" : "2";
    return date.substr (2, 2) + date.substr (5, 2) + date.substr (8, 2) + market + code.substr (2) + std::to_string (number);
}
} // namespace

// How trade went when an article was written: so far, on the day that has closed, or on the trading day before.
struct Articles::Writer
{
    Writer (const Exchange& exchange, const Article& article)
    {
        const auto& about = *exchange.find (article.code);
        const auto day = beijingMidnight (article.time), second = article.time - day;
        const bool begun = isTradingDay (day) && second >= clock_times::open;
        state = ! begun ? State::before : second >= clock_times::close ? State::closed : about.type == 9 ? State::running : State::opened;
        if (state == State::running)
            readMinutes (exchange.minutes (about.code, day), article.time);
        else
            readBars (exchange.bars (about.code, dayPeriod, 1, begun ? day + secondsPerDay : day, Adjustment::none, nullptr, 0), dayNumber (begun ? day : day - 1));
    }

    std::string move() const
    {
        const auto percent = fixedText (std::abs (change), 2) + "%";
        if (state == State::opened)
            return percent == "0.00%" ? "平开" : (change > 0 ? "高开" : "低开") + percent;
        return percent == "0.00%" ? "平盘" : (change > 0 ? "涨" : "跌") + percent;
    }
    std::string moveOfItsTime() const
    {
        constexpr const char* times[] { "前一交易日", "", "盘中", "收" };
        return known ? times[static_cast<size_t> (state)] + move() : "受关注";
    }
    std::string flow() const { return std::string (mainNet > 0 ? "流入" : "流出") + money (std::abs (mainNet)); }
    bool hasLargeFlow() const { return std::abs (mainNet) >= 5e7; }

    enum class State { before, opened, running, closed } state;      // opened: only the first price is looked at
    bool known = false;
    double change = 0, price = 0, amount = 0, mainNet = 0;
    std::string when;

private:
    // Nothing is known of a security that wasn't traded on that day.
    void readBars (const std::vector<v1::HisQuote>& bars, int day)
    {
        if (bars.empty() || bars[0].previousClose <= 0 || dayNumber (bars[0].time) != day)
            return;
        const auto& bar = bars[0];
        known = true;
        price = state == State::opened ? bar.open : bar.close;
        change = 100 * (price / bar.previousClose - 1);
        when = dateText (bar.time);
        if (state == State::opened)
            return;
        amount = bar.amount;
        mainNet = mainNetOf (bar);
    }

    void readMinutes (const MinuteDay& day, int64_t time)
    {
        if (day.head.time != beijingMidnight (time))     // when a file has ended, its last day stays the present one
            return;
        for (const auto& minute : day.minutes)
            if (minute.time <= time)
            {
                known = true;
                price = minute.close;
                amount += minute.amount;
                mainNet = mainNetOf (minute);
                when = timeText (minute.time).substr (0, 16);
            }
        change = known ? 100 * (price / day.head.previousClose - 1) : 0;
    }
};

Articles::Articles (const Exchange& itsExchange, uint64_t itsSeed) : exchange (itsExchange), seed (itsSeed)
{
    for (const auto& info : exchange.securities())
        if (info.type == 9)
            shares.push_back ({ &info, hashText (info.code) });
        else if (info.isBlock())
            sectors.push_back ({ &info, hashText (info.code) });
    for (const auto* code : reportedIndices)
        if (const auto* info = exchange.find (code))
            indices.push_back ({ info, hashText (info->code) });
}

const std::vector<Articles::Known>& Articles::writtenAbout (Subject subject) const
{
    return subject == Subject::focus ? sectors : subject == Subject::markets ? indices : shares;
}

void Articles::collect (const v1::ObjInfo& about, uint64_t key, int64_t day, unsigned wanted, std::vector<Entry>& out) const
{
    const bool open = isTradingDay (day);
    const auto bits = mix (key, seed + 0xa7, static_cast<uint64_t> (day));
    const auto add = [&] (int number)
    {
        const auto& row = rowOf (subjectOf (number));
        const auto place = mix (bits, static_cast<uint64_t> (number));
        const bool atOpening = number == openingNumber || (number == focusNumber && (place >> 60) % 2 == 0);
        const int first = atOpening ? 9 * 60 + 31 : row.earliest * 60, minutes = number == openingNumber ? 5 : atOpening ? 25 : (row.latest - row.earliest) * 60;
        out.push_back ({ day + (first + static_cast<int64_t> (place % static_cast<uint64_t> (minutes))) * 60, &about, number });
    };

    if (about.code == chosenShare)
    {
        const int number = dayNumber (day);
        if (! open || number % 6 != 3)
            return;
        const bool busy = number % 60 == 3;
        if (wanted & bitOf (Subject::news))
            for (int i = firstNews; i <= (busy ? 2 : 1); ++i)
                out.push_back ({ day + 7 * 3600 + (50 - 10 * i) * 60, &about, i });
        if (busy && (wanted & bitOf (Subject::announcement)))
            out.push_back ({ day + 7 * 3600, &about, announcementNumber });
        if (number % 18 == 3 && (wanted & bitOf (Subject::research)))
            add (researchNumber);
        return;
    }

    const auto happens = [&] (Subject subject, int shift)
    {
        const int days = rowOf (subject).oneInDays * (open ? 1 : 6);
        return (wanted & bitOf (subject)) != 0 && ((bits >> shift) & 0xffff) * static_cast<uint64_t> (days) < 0x10000
            && exchange.wasListed (about.code, day);
    };
    if (about.isBlock())
    {
        if (open && happens (Subject::focus, 0))
            add (focusNumber);
        return;
    }
    if (about.isIndex())
    {
        if (open && (wanted & bitOf (Subject::markets)) != 0 && std::ranges::find (reportedIndices, about.code) != reportedIndices.end())
        {
            add (openingNumber);
            add (marketsNumber);
        }
        return;
    }
    if (happens (Subject::news, 0))
        for (int i = firstNews; i <= ((bits & 7) == 0 ? 2 : 1); ++i)
            add (i);
    if (happens (Subject::announcement, 16))
        add (announcementNumber);
    if (happens (Subject::research, 32))
        add (researchNumber);
}

// Some concepts are called like an industry, which moves otherwise.
static std::string nameInText (const Exchange& exchange, const v1::ObjInfo& about)
{
    if (about.isBlock())
        for (const auto* industry : exchange.blocksOfType (v1::eBlockType::industry))
            if (industry->name == about.name && industry->code != about.code)
                return about.name + "概念";
    return about.name;
}

Article Articles::write (const Entry& entry) const
{
    const auto& about = *entry.about;
    const auto day = beijingMidnight (entry.time);
    const auto bits = mix (hashText (about.code), seed + static_cast<uint64_t> (entry.number), static_cast<uint64_t> (day));

    Article article { idOf (day, about.code, entry.number), subjectOf (entry.number), about.code, nameInText (exchange, about), {}, entry.time, {}, {}, {} };
    article.link = rowOf (article.subject).folder + article.id + ".html";
    const auto& name = article.name;

    switch (article.subject)
    {
        case Subject::news:
        {
            article.source = choose (papers, bits);
            const Writer trade (exchange, article);
            if (std::abs (trade.change) >= 3)
                article.title = name + trade.moveOfItsTime() + "，成交" + money (trade.amount);
            else if (trade.hasLargeFlow())
                article.title = name + (trade.state == Writer::State::before ? "前一交易日" : "") + (trade.mainNet > 0 ? "获" : "遭") + "主力资金净" + trade.flow();
            else
                article.title = name + choose (std::array { "发布社会责任报告", "推进数字化转型", "签署战略合作协议", "设立全资子公司", "取得两项发明专利",
                                                            "高管参加业绩说明会" }, bits >> 16);
            break;
        }
        case Subject::announcement:
            article.source = about.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所";
            article.title = name + "：" + choose (std::array { "关于召开股东大会的通知", "董事会决议公告", "关于回购股份进展的公告", "关于变更证券事务代表的公告",
                                                               "关于会计政策变更的公告", "关于为子公司提供担保的公告", "关于股东部分股份质押的公告",
                                                               "关于完成工商变更登记的公告" }, bits >> 16);
            break;
        case Subject::research:
        {
            const auto who = static_cast<size_t> ((bits >> 8) % analysts.size());
            article.author = analysts[who];
            article.source = houses[who % houses.size()];        // each works for one
            article.title = name + "（" + about.shortCode + "）：" + choose (std::array { "聚焦主业，关注业绩兑现", "经营效率提升，费用率改善", "行业回暖，盈利修复可期",
                                                                                         "竞争格局优化，份额提升", "短期承压，长期逻辑不变" }, bits >> 16);
            break;
        }
        case Subject::focus:
        {
            article.source = choose (papers, bits);
            const Writer trade (exchange, article);
            article.title = name + "板块" + trade.moveOfItsTime();
            break;
        }
        case Subject::markets:
        {
            article.source = choose (papers, bits);
            const Writer trade (exchange, article);
            article.title = name + trade.moveOfItsTime() + (trade.amount > 0 ? "，成交" + money (trade.amount) : "");
            break;
        }
    }
    return article;
}

static void newestFirst (auto& entries)
{
    std::sort (entries.begin(), entries.end(), [] (const auto& a, const auto& b)
               { return a.time != b.time ? a.time > b.time : a.about != b.about ? a.about->code < b.about->code : a.number < b.number; });
}

std::vector<Article> Articles::ofSecurity (const std::string& code, const std::vector<Subject>& wanted) const
{
    std::vector<Article> list;
    for (const auto subject : wanted)
        for (auto& article : latest (subject, 0, ~size_t { 0 }, { code }).articles)
            list.push_back (std::move (article));
    std::stable_sort (list.begin(), list.end(), [] (const auto& a, const auto& b) { return a.time > b.time; });
    return list;
}

Articles::Part Articles::latest (Subject subject, size_t first, size_t count, const std::vector<std::string>& codes) const
{
    std::vector<Known> chosen;
    for (const auto& code : codes)
        if (const auto* about = exchange.find (code))
            chosen.push_back ({ about, hashText (about->code) });
    const auto& range = ! codes.empty() ? chosen : writtenAbout (subject);

    const auto now = exchange.now(), today = beijingMidnight (now);
    std::vector<Entry> entries;
    for (int back = 0; back < yearOfDays; ++back)
        for (const auto& [about, key] : range)
            collect (*about, key, today - back * secondsPerDay, bitOf (subject), entries);
    std::erase_if (entries, [now] (const Entry& e) { return e.time > now; });
    newestFirst (entries);

    Part part;
    part.total = entries.size();
    for (size_t i = first; i < entries.size() && i - first < count; ++i)
        part.articles.push_back (write (entries[i]));
    return part;
}

size_t Articles::countOfDay (Subject subject, int64_t day) const
{
    std::vector<Entry> entries;
    for (const auto& [about, key] : writtenAbout (subject))
        collect (*about, key, beijingMidnight (day), bitOf (subject), entries);
    return static_cast<size_t> (std::count_if (entries.begin(), entries.end(), [now = exchange.now()] (const Entry& e) { return e.time <= now; }));
}

std::vector<std::string> Articles::codesSince (Subject subject, int64_t time) const
{
    const auto now = exchange.now();
    std::vector<std::string> codes;
    for (const auto& [about, key] : writtenAbout (subject))
    {
        std::vector<Entry> entries;
        for (auto day = beijingMidnight (time); day <= now; day += secondsPerDay)
            collect (*about, key, day, bitOf (subject), entries);
        if (std::any_of (entries.begin(), entries.end(), [&] (const Entry& e) { return e.time >= time && e.time <= now; }))
            codes.push_back (about->code);
    }
    return codes;
}

std::optional<Article> Articles::find (const std::string& idOrLink) const
{
    // The id is the last digits of the text, whatever stands before and after them.
    auto end = idOrLink.size();
    while (end > 0 && (idOrLink[end - 1] < '0' || idOrLink[end - 1] > '9'))
        --end;
    constexpr size_t length = 14;
    if (end < length)
        return {};
    const auto id = idOrLink.substr (end - length, length);
    if (! std::all_of (id.begin(), id.end(), [] (char c) { return c >= '0' && c <= '9'; }))
        return {};
    const auto day = parseTime ("20" + id.substr (0, 6));
    const auto* about = exchange.find ((id[6] == '0' ? "SZ" : id[6] == '1' ? "SH" : "QZ") + id.substr (7, 6));
    if (day == 0 || about == nullptr)
        return {};

    std::vector<Entry> entries;
    collect (*about, hashText (about->code), day, ~0u, entries);
    for (const auto& entry : entries)
        if (entry.number == id[13] - '0' && entry.time <= exchange.now())
            return write (entry);
    return {};
}

std::vector<std::string> Articles::paragraphs (const Article& article) const
{
    const auto* about = exchange.find (article.code);
    if (about == nullptr)
        return {};

    std::vector<std::string> text;
    if (article.subject == Subject::announcement)
        text.push_back ("本公司董事会及全体董事保证本公告内容不存在虚假记载、误导性陈述或者重大遗漏。");
    if (const Writer trade (exchange, article); trade.known)
        text.push_back (trade.when + "，" + article.name + "报" + fixedText (trade.price, about->decimals) + "，" + trade.move()
                        + (trade.amount > 0 ? "，成交额" + money (trade.amount) : "") + (trade.hasLargeFlow() ? "，主力资金净" + trade.flow() : "") + "。");
    std::string blocks;
    if (! about->isIndex())
        for (const auto* block : exchange.blocksOf (about->code))
            blocks += (blocks.empty() ? "" : "、") + nameInText (exchange, *exchange.find (block->code));
    if (! blocks.empty())
        text.push_back (article.name + "所属板块：" + blocks + "。");
    if (article.subject == Subject::research)
        text.push_back ("风险提示：宏观经济波动，政策变化，行业竞争加剧。");
    return text;
}

} // namespace market
