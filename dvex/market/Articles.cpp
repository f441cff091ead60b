#include "Articles.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "ArticleFacts.h"
#include "ArticleTexts.h"
#include "Random.h"
#include "TradeAt.h"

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

std::string idOf (int64_t day, const std::string& code, int number)
{
    const auto date = dateText (day);
    const char* market = code.starts_with ("SZ") ? "0" : code.starts_with ("SH") ? "1" : "2";
    return date.substr (2, 2) + date.substr (5, 2) + date.substr (8, 2) + market + code.substr (2) + std::to_string (number);
}
} // namespace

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
            const TradeAt trade (exchange, about, article.time);
            if (std::abs (trade.change) >= 3)
                article.title = name + trade.moveOfItsTime() + "，成交" + moneyText (trade.amount);
            else if (trade.hasLargeFlow())
                article.title = name + (trade.state == TradeAt::State::before ? "前一交易日" : "") + (trade.mainNet > 0 ? "获" : "遭") + "主力资金净" + trade.flow();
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
            const TradeAt trade (exchange, about, article.time);
            article.title = name + "板块" + trade.moveOfItsTime();
            break;
        }
        case Subject::markets:
        {
            article.source = choose (papers, bits);
            const TradeAt trade (exchange, about, article.time);
            article.title = name + trade.moveOfItsTime() + (trade.amount > 0 ? "，成交" + moneyText (trade.amount) : "");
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

std::vector<Passage> Articles::passages (const Article& article) const
{
    if (exchange.find (article.code) == nullptr)
        return {};
    const auto bits = mix (hashText (article.id.substr (0, article.id.size() - 1)), seed);           // the same for all articles about it on that day
    auto facts = findFacts (exchange, article, bits);

    std::vector<Passage> passages;
    for (auto& paragraph : say (sentencesOf (article.subject), facts, bits, static_cast<unsigned> (article.id.back() - '0')))
        if (paragraph[0] == '#')
            passages.push_back ({ .heading = paragraph.substr (1) });
        else if (paragraph[0] != '@')
            passages.push_back ({ .text = std::move (paragraph) });
        else if (const auto exhibit = facts.exhibits.find (paragraph.substr (1)); exhibit != facts.exhibits.end())
            passages.push_back ({ .exhibit = std::move (exhibit->second) });
    return passages;
}

} // namespace market
