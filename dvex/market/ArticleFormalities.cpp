// What announcements tell: meetings, pledged shares, guarantees, shares that a company buys back.
#include <algorithm>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// The mark of each kind, in turn; all have a headline of their own.
constexpr Mark kinds[] {
    "meeting", "pledge", "subsidy", "guarantee", "board", "cash", "reduction", "patent", "accounting", "director", "registration"
};

int64_t monthStart (int64_t day, int monthsBack)
{
    const int month = monthNumber (day) - monthsBack;
    return timeOfDate (month / 12, month % 12 + 1, 1);
}
} // namespace

// The kind whose turn it is. What doesn't fit the company gives way to one whose own turn is far off.
Mark Reporter::nextFormality (int64_t day, double income, double profit) const
{
    const Mark next = kinds[noticeNumber (about, day) % std::size (kinds)];
    const auto own = business();
    if ((next == "cash" && income <= 0) || (next == "subsidy" && (profit <= 0 || own == finance)))
        return "director";
    if (next == "cash" && own == finance)
        return "registration";
    if (next == "guarantee" && own == finance)
        return "accounting";
    if (next == "patent" && (own & (finance | retail | transport | ordinary)) != 0)
        return "pledge";
    return next;
}

void Reporter::tellFormalities()
{
    const auto day = beijingMidnight (article.time);
    if (const int month = buybackToldOn (about, day); month > 0)
        return tellBuyback (month);

    const double income = results.empty() ? 0 : results.back().income;
    const double profit = results.empty() ? 0 : results.back().profit;
    facts.mark (nextFormality (day, income, profit));
    if (const auto* region = exchange.blockOf (about.code, blockKinds::region))
        tell ("place", region->name);
    tell ("date", fullDayText (midnightOf (dayNumber (day))));
    tell ("patents", std::to_string (2 + static_cast<int> (9 * part (20))));
    const double reduced = 0.5 + 0.5 * std::floor (4 * part (2));
    tell ("reducedPart", fixedText (reduced, 1) + "%");
    facts.mark ("blocks", reduced > 1);                  // an auction takes 1 % within three months at most
    tellCash (income, profit);
    tellMeeting (day);
    tellProposals();
    if (facts.has ("guarantee"))
        tellGuarantee();

    const auto bars = exchange.dayBars (about.code, 1, day);
    const double shares = bars.empty() ? 0 : quoteOn (bars[0].time).totalShares;
    if (shares > 0 && facts.has ("pledge"))
        tellPledge (shares);
    if (shares > 0 && facts.has ("registration"))
        tellRegistration (shares);
}

void Reporter::tellMeeting (int64_t day)
{
    const int meeting = dayNumber (day + 21 * secondsPerDay);
    const int month = monthNumber (midnightOf (meeting)) % 12 + 1;
    const int year = yearOf (midnightOf (meeting));
    const bool isAnnual = month <= 6 && ! results.empty() && yearOf (results.back().year) == year - 1;               // the year's report comes first
    const std::string number = month < 7 ? "一" : month < 10 ? "二" : "三";
    tell ("meeting", isAnnual ? std::to_string (year - 1) + "年年度股东大会" : std::to_string (year) + "年第" + number + "次临时股东大会");
    tell ("meetingDate", fullDayText (midnightOf (meeting)));
    tell ("recordDate", fullDayText (midnightOf (meeting - 5)));
}

// shares: of the whole company
void Reporter::tellPledge (double shares)
{
    const double pledged = std::floor (shares * (0.005 + 0.02 * part (4)) / 1e4) * 1e4;
    const double held = shares * (0.06 + 0.2 * part (5));
    const auto number = fixedText (pledged / 1e4, 0) + "万股";
    const auto ofHeld = percentText (100 * pledged / held), ofAll = percentText (100 * pledged / shares);
    tell ("pledgedPart", ofAll);
    facts.show ("pledge", { .columns = { "股东", "质押股数", "占其所持", "占总股本", "用途" },
                            .rows = { { {}, { { "持股5%以上股东" }, { number }, { ofHeld }, { ofAll }, { "自身资金需求" } } } } });
}

void Reporter::tellRegistration (double shares)
{
    const auto* industry = exchange.industryOf (about.code);
    facts.show ("registration", { .columns = { "项目", "登记内容" },
                                  .rows = { { {}, { { "证券简称" }, { article.name } } },
                                            { {}, { { "注册资本" }, { moneyText (shares) } } },          // one yuan each
                                            { {}, { { "注册地" }, { facts.textOf ("place") } } },
                                            { {}, { { "所属行业" }, { industry != nullptr ? industry->name : "" } } } } });
}

void Reporter::tellGuarantee()
{
    for (const auto& report : exchange.annualReports (about.code, 5))
        if (std::to_string (report.year) == facts.textOf ("year") && report.equity > 0)
        {
            const double guarantee = std::max (1.0, std::round (report.equity * (0.005 + 0.025 * part (8)) / 1e7)) * 1e7;
            facts.mark ("guaranteed");
            tell ("guarantee", moneyText (guarantee));
            tell ("guaranteePart", percentText (100 * guarantee / report.equity));
        }
}

void Reporter::tellCash (double income, double profit)
{
    if (profit > 0)
    {
        const double subsidy = std::max (1.0, std::round (profit * (0.01 + 0.06 * part (21)) / 1e4)) * 1e4;
        tell ("subsidy", moneyText (subsidy));
        tell ("subsidyPart", percentText (100 * subsidy / profit));
    }
    const double invested = std::max (1.0, std::round (income * (0.01 + 0.04 * part (22)) / 1e7)) * 1e7;
    tell ("invested", moneyText (invested));
    const std::string term = part (23) < 0.5 ? "91天" : "182天";
    const auto yield = fixedText (1.6 + 0.8 * part (24), 2) + "%";
    facts.show ("cash", { .columns = { "产品类型", "金额", "期限", "预期年化收益率" },
                          .rows = { { {}, { { "保本浮动收益" }, { moneyText (invested) }, { term }, { yield } } } } });
}

void Reporter::tellProposals()
{
    struct Proposal { const char* shortName; const char* name; };
    constexpr Proposal proposals[] {
        { "修订公司章程", "关于修订公司章程的议案" },
        { "选举独立董事", "关于选举独立董事的议案" },
        { "续聘会计师事务所", "关于续聘会计师事务所的议案" },
        { "日常关联交易", "关于日常关联交易预计的议案" },
        { "现金管理", "关于使用闲置自有资金进行现金管理的议案" },
        { "调整独立董事津贴", "关于调整独立董事津贴的议案" }
    };
    const auto first = static_cast<size_t> (part (3) * static_cast<double> (std::size (proposals)));
    Exhibit asked { .columns = { "议案", "投票股东" } }, votes { .columns = { "议案", "同意", "反对", "弃权" } };
    for (size_t i = 0; i < 3; ++i)
    {
        const std::string name = proposals[(first + i) % std::size (proposals)].name;
        asked.rows.push_back ({ {}, { { name }, { "A股股东" } } });
        votes.rows.push_back ({ {}, { { name }, { "9" }, { "0" }, { "0" } } });
    }
    tell ("proposal", proposals[first].shortName);
    facts.show ("proposals", std::move (asked));
    facts.show ("votes", std::move (votes));
}

// What was bought in each month up to the last one adds up, so the sums grow as long as the company buys.
void Reporter::tellBuyback (int month)
{
    const auto day = beijingMidnight (article.time), end = monthStart (day, 0), start = monthStart (day, month);
    const auto bars = exchange.dayBars (about.code, 200, end);
    const double total = bars.empty() ? 0 : quoteOn (bars.back().time).totalShares;
    const double capital = exchange.capitalOn (about.code, end);
    facts.mark ("buyback");
    if (total <= 0 || capital <= 0)
        return;
    double shares = 0, money = 0, lowest = 0, highest = 0;
    for (int back = month; back > 0; --back)
    {
        const auto from = monthStart (day, back), to = monthStart (day, back - 1);
        const auto ofMonth = mix (hashText (about.code), static_cast<uint64_t> (monthNumber (from)), 0xb4b);
        double price = 0;
        int days = 0;
        for (const auto& bar : bars)
            if (bar.time >= from && bar.time < to && bar.volume > 0)
            {
                ++days;
                price += (bar.high + bar.low) / 2;
                lowest = lowest == 0 ? bar.low : std::min (lowest, bar.low);
                highest = std::max (highest, bar.high);
            }
        if (days == 0)
            continue;
        const double sharesThen = total * exchange.capitalOn (about.code, from) / capital;
        const double bought = std::floor (sharesThen * (0.0008 + 0.002 * unitOf (ofMonth)) / 100) * 100;
        shares += bought;
        money += bought * price / days;
    }
    if (shares <= 0)
        return;
    tell ("firstMonth", fullDayText (start));
    tell ("monthEnd", fullDayText (end - secondsPerDay));
    tell ("lowest", fixedText (lowest, about.decimals));
    tell ("highest", fixedText (highest, about.decimals));
    tell ("boughtBack", fixedText (shares / 1e4, 2));
    tell ("boughtPart", percentText (100 * shares / total));
    tell ("boughtMoney", moneyText (money));
}
} // namespace market
