// What research papers tell: a thesis that follows from a company's figures, what speaks for it and against it, and the house's own rating.
#include "ArticleResearch.h"

#include <algorithm>
#include <array>

#include "AnalystView.h"
#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "ArticleTexts.h"
#include "Averages.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int64_t day = secondsPerDay;

// What an analyst looks at besides the figures that all companies publish, and a mark for the risks of the trade.
struct Trade
{
    Mark mark;
    const char* industries;                              // divided by blanks
    const char* watched;

    bool hasIndustry (const std::string& name) const { return (" " + std::string (industries) + " ").find (" " + name + " ") != std::string::npos; }
};
constexpr Trade trades[] {
    { "bank", "银行", "净息差和不良贷款率" },
    { "broker", "证券", "两市成交额和自营投资收益" },
    { "insurer", "保险", "新单保费和投资收益率" },
    { "lender", "多元金融", "融资成本和资产回收" },
    { "chips", "半导体 元件 光学光电子 电子化学品 消费电子", "产能利用率和客户库存" },
    { "software", "软件开发 IT服务", "新签合同和回款" },
    { "hardware", "计算机设备 通信设备", "运营商和企业客户的采购节奏" },
    { "telecom", "通信服务", "用户规模和资本开支" },
    { "media", "游戏 影视院线 文化传媒 出版 广告营销 教育", "新产品上线和用户付费" },
    { "drugs", "化学制药 中药 生物制品", "集采中标价和在研品种进度" },
    { "devices", "医疗器械 医疗服务", "医院采购和就诊人次" },
    { "pharmacy", "医药商业", "应收账款和门店同店增长" },
    { "liquor", "白酒", "渠道库存和批发价" },
    { "food", "饮料乳品 食品加工 休闲食品", "原料成本和渠道费用" },
    { "household", "家用电器 厨卫电器 家居用品 纺织制造 服装家纺 饰品 化妆品", "终端销售和渠道库存" },
    { "retail", "零售 互联网电商 旅游及酒店", "客流和同店销售" },
    { "farming", "农产品加工 种植业与林业 养殖业", "农产品价格和饲料成本" },
    { "materials", "农化制品 造纸 包装印刷 化学原料 化学制品 化学纤维 塑料制品 橡胶制品 非金属材料", "产品与原料的价差" },
    { "metals", "钢铁 工业金属 贵金属 小金属", "金属价格和加工费" },
    { "fuel", "煤炭开采 石油加工贸易 燃气", "能源价格和长协比例" },
    { "power", "电力", "上网电价和发电小时数" },
    { "newEnergy", "光伏设备 风电设备 电池", "产品价格和装机进度" },
    { "machinery", "电网设备 电机 通用设备 专用设备 自动化设备 工程机械 仪器仪表 军工电子 航空航天", "在手订单和交付进度" },
    { "cars", "汽车整车 汽车零部件", "汽车销量和年降幅度" },
    { "building", "环保 建筑材料 建筑装饰", "新签订单和回款" },
    { "property", "房地产", "签约销售和融资到期" },
    { "transport", "港口航运 公路铁路 机场航空 物流", "运量和运价" }
};

std::string shortPercent (double percent) { return fixedText (std::abs (percent), std::abs (percent) < 100 ? 1 : 0) + "%"; }
std::string resultText (double profit) { return (profit > 0 ? "净利润" : "净亏损") + moneyText (profit); }
// How a profit or a loss compares with the year before, which `yearBefore` names: "上年同期".
std::string profitMove (const Period& period, const std::string& yearBefore)
{
    if (period.changedSign())
        return yearBefore + "为" + resultText (period.profitBefore);
    if (period.profit > 0)
        return growthText (period.growth());
    return (period.growth() > 0 ? "亏损同比收窄" : "亏损同比扩大") + percentText (period.growth());
}
std::string quarterText (int quarter) { return std::array { "一季度", "二季度", "三季度", "四季度" }[static_cast<size_t> (quarter - 1)]; }
std::string soFarText (int quarter) { return std::array { "一季度", "上半年", "前三季度" }[static_cast<size_t> (quarter - 1)]; }
std::string percentOf (double percent) { return (percent < 0 ? "-" : "") + percentText (percent); }
std::string spanText (int64_t seconds)                   // "5周", "6个月"
{
    const auto roundedWeeks = (seconds + 3 * day) / (7 * day), roundedMonths = (seconds + 15 * day) / (30 * day);
    return roundedWeeks <= 16 ? std::to_string (roundedWeeks) + "周" : std::to_string (roundedMonths) + "个月";
}
std::string knownText (double value) { return value > 0 ? fixedText (value, 2) : "--"; }

class Analysis
{
public:
    Analysis (const Exchange& itsExchange, const Article& itsArticle, const Background& itsBackground, uint64_t itsBits)
        : exchange (itsExchange), article (itsArticle), background (itsBackground), bits (itsBits),
          view (exchange, article.code, article.time) {}

    // Finds what a research paper says first, and all that its headline can name.
    void findThesis()
    {
        tell ("name", article.name);
        facts.mark ("st", article.name.find ("ST") != std::string::npos);        // the exchange warns of such a share
        if (view.industry != nullptr)
        {
            constexpr std::string_view financeIndustries[] { "银行", "证券", "保险", "多元金融" };
            tell ("trade", industryText (view.industry->name));
            facts.mark ("finance", std::ranges::count (financeIndustries, view.industry->name) > 0);
        }
        if (! view.hasReport())
        {
            facts.mark ("unknown");
            return sayThesis();
        }

        tellResults();
        tellPeers();
        constexpr int64_t timeOfNewReports = 45 * day;
        const auto published = view.published();
        const bool isAboutNewReport = article.time < published + timeOfNewReports && background.formerPaperDay < published;
        facts.mark ("fresh", isAboutNewReport);
        if (! isAboutNewReport)
            findThesisBetweenReports();
        sayThesis();
    }

    // Finds what a research paper tells below its headline, as far as the search for the headline hasn't found it.
    void findBody()
    {
        const bool isAboutNewReport = has ("fresh"), isRatingKnown = ! facts.textOf ("rating").empty();
        if (isAboutNewReport)
            tellProspects();
        tellWhatToWatch();
        tellBalance();
        if (! isRatingKnown)
            tellRating();
        addExhibits (exchange, article, view, facts);
    }

    ArticleFacts facts;

private:
    void tell (Word word, std::string text) { facts.tell (word, std::move (text)); }
    bool has (Mark mark) const { return facts.has (mark); }
    void offerThesis (Mark thesis, bool isTrue) { if (isTrue) possibleTheses.push_back (thesis); }

    // While there is no new report, a paper is about the share's price, the company's prospects, a new rating or the latest news.
    void findThesisBetweenReports()
    {
        const bool goesOnLosingMoney = ! view.isProfitable() && ! has ("turned");        // of such a company, the losses stay worth a headline
        if (! goesOnLosingMoney)
            possibleTheses.clear();
        tellProspects();
        constexpr uint64_t oneInRatings = 3;             // not in each paper, as the comparison with the former one takes long
        if (background.formerPaperDay != 0 && view.isProfitable() && bits % oneInRatings == 0)
            tellRating();
        if (has ("upgraded") || has ("downgraded"))
            possibleTheses = { "about_rated" };
        tellNews();
    }

    // Tells how the latest period is called, which is a quarter, or the whole year where its report is the latest one, and the periods before it.
    void tellNamesOfPeriods()
    {
        const auto& report = view.latest();
        const auto year = std::to_string (report.year) + "年", yearBefore = std::to_string (report.year - 1) + "年";
        const int formerQuarter = report.quarter == 1 ? 4 : report.quarter - 1;
        tell ("period", view.isYear() ? year : quarterText (report.quarter));
        tell ("periodFull", view.isYear() ? year : year + quarterText (report.quarter));
        tell ("formerPeriod", view.isYear() ? yearBefore : quarterText (formerQuarter));
        tell ("soFar", view.isYear() ? year : soFarText (report.quarter));
        tell ("soFarFull", view.isYear() ? year : year + soFarText (report.quarter));
        tell ("yearAgo", view.isYear() ? "上年" : "上年同期");
    }

    // Tells the results of the latest quarter or year, and finds what is remarkable about them.
    void tellResults()
    {
        const auto& now = view.periods[0];
        tellNamesOfPeriods();
        tellSumsOfPeriods();
        tell ("result", resultText (now.profit));
        tell ("income", moneyText (now.income));
        tell ("incomeMove", growthText (now.incomeGrowth()));
        tell ("incomePercent", shortPercent (now.incomeGrowth()));
        facts.mark ("annual", view.isYear());
        facts.mark ("firstQuarter", view.latest().quarter == 1);
        facts.mark ("fading", view.isYear() && view.quarter.growth() <= view.yearToDate.growth() - 10);
        facts.mark ("mixed", view.mixesProfitAndLoss());

        if (now.changedSign())
            return tellTurn();
        tell ("soFarPercent", shortPercent (view.yearToDate.growth()));
        if (! view.isProfitable())
            return tellLosses();
        tellGrowth();
        if (! has ("finance"))                           // whose income isn't sales
        {
            tellMargin();
            tellGrossMargin();
        }
        offerResults();
    }

    // Tells income and profit of the year so far, of the last whole year, and of the latest quarter.
    void tellSumsOfPeriods()
    {
        tellPeriod ({ "soFarIncome", "soFarIncomeMove", "soFarResult", "soFarMove" }, view.yearToDate, facts.textOf ("yearAgo"));
        tellPeriod ({ "lastIncome", "lastIncomeMove", "lastResult", "lastMove" }, view.wholeYear, std::to_string (view.wholeYearNumber - 1) + "年");
        tellPeriod ({ "quarterIncome", "quarterIncomeMove", "quarterResult", "quarterMove" }, view.quarter, "上年同期");
        tell ("lastYear", std::to_string (view.wholeYearNumber) + "年");
        // The texts on a company that has just begun to earn or to lose money speak of the year so far, all others of the latest period.
        const auto& latest = view.periods[0];
        const double salesGrowth = latest.changedSign() ? view.yearToDate.incomeGrowth() : latest.incomeGrowth();
        facts.mark ("incomeUp", salesGrowth >= 3);
        facts.mark ("incomeDown", salesGrowth <= -3);
    }

    // Compares a profit with the profit of a year before, and its growth with that of the period before.
    void tellGrowth()
    {
        const auto &now = view.periods[0], &before = view.periods[1];
        const double growth = now.growth();
        tell ("earned", moneyText (now.profit));
        tell ("move", growthText (growth));
        tell ("percent", shortPercent (growth));
        const auto yearBeforeThat = view.isYear() ? std::to_string (view.latest().year - 2) + "年" : "上年同期";
        if (before.changedSign())
            tell ("formerMove", resultText (before.profit) + "，" + profitMove (before, yearBeforeThat));
        else
            tell ("formerMove", growthText (before.growth()));
        facts.mark ("up", growth >= 3);
        facts.mark ("little", growth < 10);
        facts.mark ("down", growth <= -3);
        facts.mark ("beatsIncome", growth >= now.incomeGrowth() + 3);
        facts.mark ("lagsIncome", growth <= now.incomeGrowth() - 3);
    }

    void tellMargin()
    {
        const auto& now = view.periods[0];
        tell ("margin", percentText (now.margin()));
        tell ("formerMargin", percentText (now.marginBefore()));
        tell ("shortMargin", fixedText (now.margin(), 1) + "%");
        facts.mark ("marginUp", now.margin() >= 1.03 * now.marginBefore());
        facts.mark ("marginDown", now.margin() <= 0.97 * now.marginBefore());
    }

    // Finds what a paper could say first about a profit that follows a profit: that it grows faster, for instance, or has fallen for years.
    void offerResults()
    {
        const double growth = view.periods[0].growth(), formerGrowth = view.periods[1].growth();
        constexpr double clearly = 10;                   // percentage points
        const bool isClearlyFaster = growth >= formerGrowth + clearly;
        const bool isClearlySlower = growth <= formerGrowth - clearly;
        offerThesis ("about_faster", growth >= 5 && formerGrowth > 0 && isClearlyFaster);
        offerThesis ("about_slower", growth >= 3 && isClearlySlower);
        offerThesis ("about_recovers", growth >= 3 && formerGrowth <= -1);
        offerThesis ("about_turnsDown", growth <= -3 && formerGrowth >= 1);
        offerRuns();
        if (! view.isYear())
            compareQuarters();
        offerThesis ("about_apart", (has ("up") && ! has ("incomeUp")) || (has ("down") && ! has ("incomeDown")));
        offerThesis ("about_even", std::abs (growth) < 3);
        const bool growsSinceJanuary = view.isWithinYear() && view.yearToDate.growth() >= 5;
        offerThesis ("about_latestFaster", growsSinceJanuary && isClearlyFaster);
        offerThesis ("about_latestSlower", growsSinceJanuary && growth >= 3 && isClearlySlower);
        offerThesis ("about_margins", (has ("up") && has ("marginUp")) || (has ("down") && has ("marginDown")));
        offerThesis ("about_plain", possibleTheses.empty());
    }

    // Tells for how many quarters or years in a row the profit has risen or fallen. A long run is worth a headline.
    void offerRuns()
    {
        const auto countInARow = [&] (auto test) { return std::ranges::find_if_not (view.periods, test, &Period::growth) - view.periods.begin(); };
        const auto rises = countInARow ([] (double growth) { return growth > 0; });
        const auto falls = countInARow ([] (double growth) { return growth < 0; });
        const auto longest = std::max (rises, falls);
        tell ("run", std::to_string (longest) + (view.isYear() ? "年" : "个季度"));
        if (longest == std::ssize (view.periods))        // it may have begun earlier: nobody knows how long it is
            return;
        const int longRise = view.isYear() ? 3 : 5, longFall = view.isYear() ? 2 : 3;
        const double latestGrowth = view.periods[0].growth();
        offerThesis ("about_rises", latestGrowth >= 3 && rises >= longRise);
        offerThesis ("about_falls", latestGrowth <= -3 && falls >= longFall);
    }

    // Tells whether the latest quarter is the best or the worst of three years, and whether the last four went up and down.
    void compareQuarters()
    {
        const std::span quarters (view.periods);         // newest first
        const auto& now = quarters[0];
        const auto earlier = quarters.subspan (1);
        const auto least = [] (auto periods) { return std::ranges::min (periods, {}, &Period::profit).profit; };
        const auto most = [] (auto periods) { return std::ranges::max (periods, {}, &Period::profit).profit; };

        // Some trades earn most in the same quarter of every year. Where it was the best of its year a year ago, too, a record says little.
        const double profitYearAgo = now.profitBefore;
        const auto yearUntilThen = quarters.subspan (4, 4);
        const bool wasBestYearAgo = profitYearAgo >= most (yearUntilThen), wasWorstYearAgo = profitYearAgo <= least (yearUntilThen);
        offerThesis ("about_highest", now.growth() >= 3 && now.profit > most (earlier) && ! wasBestYearAgo);
        offerThesis ("about_lowest", now.growth() <= -3 && now.profit < least (earlier) && ! wasWorstYearAgo);

        const auto lastFour = quarters.first (4);
        if (std::ranges::any_of (lastFour, &Period::changedSign))
            return;
        const double worst = std::ranges::min (lastFour, {}, &Period::growth).growth();
        const double best = std::ranges::max (lastFour, {}, &Period::growth).growth();
        facts.mark ("unsteady", worst < 0 && best > 0 && best - worst >= 30);
        tell ("worstGrowth", percentOf (worst));
        tell ("bestGrowth", percentOf (best));
    }

    // Tells how much of the income is left after the cost of the goods, and whether it is this that has changed the profit.
    void tellGrossMargin()
    {
        const auto& figures = exchange.figures();
        const double grossMargin = figures.financial (article.code, article.time)->grossMargin;
        const double marginYearAgo = figures.ofQuarter (article.code, view.latest().year - 1, view.latest().quarter)->grossMargin;
        tell ("grossMargin", percentText (grossMargin));
        tell ("formerGrossMargin", percentText (marginYearAgo));
        tell ("shortGross", shortPercent (grossMargin));
        facts.mark ("grossUp", grossMargin >= marginYearAgo + 0.3);
        facts.mark ("grossDown", grossMargin <= marginYearAgo - 0.3);

        // Where neither the gross margin nor the sales have changed much, the texts say that other expenses made the profit or the loss.
        const auto& year = view.yearToDate;
        const double moveOfNetMargin = std::abs (year.margin() - year.marginBefore());
        const bool isGrossMarginSteady = std::abs (grossMargin - marginYearAgo) < std::min (2.0, moveOfNetMargin / 3);
        const bool areSalesSteady = std::abs (year.incomeGrowth()) < 20;
        facts.mark ("grossSteady", isGrossMarginSteady && areSalesSteady);
    }

    struct PeriodWords { Word income, incomeMove, result, move; };
    // Tells income and profit of a period, and how they compare with the year before, which `yearBefore` names.
    void tellPeriod (const PeriodWords& words, const Period& period, const std::string& yearBefore)
    {
        tell (words.income, moneyText (period.income));
        tell (words.incomeMove, growthText (period.incomeGrowth()));
        tell (words.result, resultText (period.profit));
        tell (words.move, profitMove (period, yearBefore));
    }

    // Tells that a company earns money after a year of losses, or the other way round. The sums of both years say more than their difference.
    void tellTurn()
    {
        const auto &now = view.periods[0], &year = view.yearToDate;
        facts.mark ("turned");
        facts.mark ("loses", ! view.isProfitable());
        tell (view.isProfitable() ? Word ("move") : Word ("lossMove"), profitMove (now, facts.textOf ("yearAgo")));
        tell ("sum", moneyText (now.profit));
        tell ("soFarSum", moneyText (year.profit));
        tell ("formerSum", moneyText (year.profitBefore));
        tell ("margin", percentOf (year.margin()));
        tell ("formerMargin", percentOf (year.marginBefore()));
        tellGrossMargin();

        const auto isLikeNow = [&] (const Period& period) { return (period.profit > 0) == view.isProfitable(); };
        const auto periodsInARow = std::ranges::find_if_not (view.periods, isLikeNow) - view.periods.begin();
        tell ("run", std::to_string (periodsInARow) + "个季度");
        possibleTheses = { "about_turned" };
        offerThesis ("about_again", ! view.isYear() && periodsInARow > 1);
    }

    // Tells of a loss after a loss: whether it has grown, and what it means beside what the company owns.
    void tellLosses()
    {
        const auto& now = view.periods[0];
        const double additionalLoss = now.profitBefore - now.profit;
        const std::string thanYearAgo = view.isYear() ? "比上年" : "比上年同期";
        facts.mark ("loses");
        facts.mark ("losesMore", additionalLoss > 0);
        facts.mark ("moreSoFar", view.yearToDate.growth() < 0);
        tell ("percent", shortPercent (now.growth()));
        tell ("lossMove", thanYearAgo + (additionalLoss > 0 ? "多亏" : "少亏") + moneyText (additionalLoss));
        tell ("lossPart", shortPercent (100 * view.latest().profitOfFourQuarters / view.latest().equity));
        tell ("yearLoss", moneyText (view.latest().profitOfFourQuarters));
        tell ("soFarLoss", moneyText (view.yearToDate.profit));
        possibleTheses = { "about_loss", "about_equity" };
        offerThesis ("about_lossSoFar", view.isWithinYear() && std::abs (view.yearToDate.growth()) >= 1);
    }

    // Compares the company's growth with that of others in its industry.
    void tellPeers()
    {
        const auto peers = view.peers();
        constexpr size_t fewestPeers = 5;
        if (peers.compared < fewestPeers)
            return;
        tell ("peers", std::to_string (peers.compared));
        tell ("earningPeers", std::to_string (peers.earning));
        tell ("published", std::to_string (peers.published));
        if (! view.isProfitable() || has ("turned"))     // there is no growth to compare
            return;

        const double lead = view.periods[0].growth() - peers.growth;
        tell ("peersMove", growthText (peers.growth));
        tell ("peersPercent", peers.growth > 0 ? shortPercent (peers.growth) : "");
        tell ("ahead", fixedText (std::abs (lead), 1));
        facts.mark ("ahead", lead >= 5);
        facts.mark ("behind", lead <= -5);
        facts.mark ("peersFall", peers.growth < 0);
        offerThesis ("about_peers", std::abs (lead) >= 15 && (has ("up") || has ("down")));
    }

    // Tells what the share costs beside its company's earnings, compared with other shares and with its own past.
    void tellPrice()
    {
        const auto& valuation = view.valuation();
        if (valuation.day == 0)                          // the share had no price yet
            return;
        tell ("lastDate", dayText (valuation.day));
        tell ("pb", valuation.pb > 0 ? fixedText (valuation.pb, 2) : "");
        const auto tradingDayBefore = midnightOf (tradingDayNumber (beijingMidnight (article.time) - 1));
        facts.mark ("suspended", valuation.day != tradingDayBefore);
        if (background.formerPaperDay != 0)
            tellMoveSinceLastPaper();
        if (view.medianPe() > 0)
            tell ("medianPe", fixedText (view.medianPe(), 2));

        // Without steady earnings, the price is compared with what the company owns.
        if (view.mixesProfitAndLoss())
            return offerThesis ("about_book", possibleTheses.empty());
        if (valuation.pe <= 0)
            return offerThesis ("about_book", true);

        tell ("pe", fixedText (valuation.pe, 2));
        tell ("shortPe", fixedText (valuation.pe, 0));
        if (view.hasGap())
            comparePeWithIndustry();
        comparePeWithPast();
        offerThesis ("about_like", possibleTheses.empty());
    }

    // Tells how far the share has risen or fallen since the last paper on the company.
    void tellMoveSinceLastPaper()
    {
        constexpr double worthNaming = 12;               // percent
        const double change = exchange.figures().change (article.code, background.formerPaperDay, article.time);
        tell ("formerDate", dayText (background.formerPaperDay));
        tell ("since", shortPercent (change));
        tell ("sinceMove", moveText (change));
        tell ("span", spanText (article.time - background.formerPaperDay));
        facts.mark ("sinceUp", change >= worthNaming);
        offerThesis ("about_sinceUp", change >= worthNaming);
        offerThesis ("about_sinceDown", change <= -worthNaming);
    }

    // Tells by how many percent the share's ratio of price to earnings lies above or below the median of its industry.
    void comparePeWithIndustry()
    {
        const double gap = view.gap();
        tell ("gap", shortPercent (gap));
        tell ("exactGap", percentText (gap));
        facts.mark ("cheap", gap <= -10);
        facts.mark ("dear", gap >= 10);
        facts.mark ("below", gap <= -3);
        facts.mark ("above", gap >= 3);
        offerThesis ("about_cheaper", gap <= -10);
        offerThesis ("about_dearer", gap >= 10 && gap < 100);
        offerThesis ("about_farDearer", gap >= 100);
    }

    // Tells on how many days of the last year the share was cheaper beside its earnings than now.
    void comparePeWithPast()
    {
        const auto past = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
        if (past.size() != tradingDaysOfYear)            // the share is new
            return;
        const double now = past.back().value;
        const double lowest = std::ranges::min (past, {}, &DayFigure::value).value;
        const double highest = std::ranges::max (past, {}, &DayFigure::value).value;
        if (lowest <= 0)                                 // the company lost money within this year
            return;
        const auto cheaperDays = std::ranges::count_if (past, [now] (const DayFigure& each) { return each.value < now; });
        tell ("lower", std::to_string (cheaperDays));
        tell ("ratioDays", std::to_string (tradingDaysOfYear));
        facts.mark ("lowest", now <= lowest);
        facts.mark ("highest", now >= highest);
        offerThesis ("about_low", cheaperDays <= tradingDaysOfYear / 10);
        offerThesis ("about_high", cheaperDays >= tradingDaysOfYear * 9 / 10);
    }

    // Tells what analysts expect the company to earn in the first year without a report, and what that means for its price and its next reports.
    void tellExpected()
    {
        if (! view.expected)
            return;
        const auto& [year, profit, formerForecast, profitBefore] = *view.expected;
        const double growth = view.expected->growth();
        facts.mark ("expected");
        facts.mark ("grows", growth >= 3);
        facts.mark ("shrinks", growth <= -3);
        facts.mark ("turns", view.expected->changesSign());
        tell ("expectedYear", std::to_string (year) + "年");
        tell ("expectedProfit", moneyText (profit));
        tell ("expectedResult", resultText (profit));
        if (view.expected->changesSign())
            tell ("expectedMove", std::to_string (year - 1) + "年为" + resultText (profitBefore));
        else
        {
            tell ("expectedMove", growthText (growth));
            tell ("expectedPercent", shortPercent (growth));
        }
        comparePriceWithExpected();
        possibleTheses.push_back ("about_outlook");
        if (formerForecast > 0)
            tellRevision();
        tellProgress();
    }

    // Tells what the company costs beside the profit that analysts expect, and whether its growth is worth that price.
    void comparePriceWithExpected()
    {
        const double companyValue = view.valuation().value, profit = view.expected->profit, growth = view.expected->growth();
        if (companyValue <= 0 || profit <= 0)
            return;
        const double ratio = companyValue / profit;
        tell ("expectedPe", fixedText (ratio, 2));
        tell ("shortExpectedPe", fixedText (ratio, 0));
        facts.mark ("stretched", ratio >= 25 && growth < ratio / 3);
        facts.mark ("covered", ratio >= 12 && growth >= ratio);
    }

    // Tells how far analysts have changed the profit that they expect.
    void tellRevision()
    {
        const double revision = 100 * (view.expected->profit / view.expected->formerForecast - 1);
        tell ("formerExpected", moneyText (view.expected->formerForecast));
        tell ("revision", fixedText (std::abs (revision), 1) + "%");
        facts.mark ("raised", revision >= 2);
        facts.mark ("lowered", revision <= -2);
        offerThesis ("about_revised", std::abs (revision) >= 2);
    }

    // Tells how much of the profit that is expected of this year has been earned, and what the rest of the year has to bring.
    void tellProgress()
    {
        const auto& report = view.latest();
        const double expected = view.expected->profit, earnedLastYear = view.expected->profitOfYearBefore;
        const bool isYearRunning = report.year == view.expected->year && report.quarter < 4;
        if (! isYearRunning)
            return;
        tell ("progress", shortPercent (100 * report.profitYearToDate / expected));
        const double rest = expected - report.profitYearToDate;
        const double restOfLastYear = earnedLastYear - report.profitYearToDateBefore;
        if (rest <= 0 || restOfLastYear <= 0)
            return;

        const double neededGrowth = 100 * (rest / restOfLastYear - 1);
        constexpr const char* restsOfYear[] { "后三季度", "下半年", "四季度" };   // after the first, second and third quarter
        tell ("formerProgress", shortPercent (100 * report.profitYearToDateBefore / earnedLastYear));
        tell ("rest", restsOfYear[report.quarter - 1]);
        tell ("restProfit", moneyText (rest));
        tell ("restMove", growthText (neededGrowth));
        tell ("restPercent", shortPercent (neededGrowth));
        facts.mark ("same", std::abs (neededGrowth) < 3);
        facts.mark ("easy", neededGrowth <= 0);
        facts.mark ("hard", neededGrowth >= 15);
        offerThesis ("about_progress", report.quarter > 1);
    }

    // Tells what the last year's dividend is beside the price of the share, and beside the profit.
    void tellDividend()
    {
        const double paid = exchange.yearlyDividend (article.code, article.time);
        const auto& valuation = view.valuation();
        if (paid <= 0 || valuation.price <= 0)
            return;
        const double yield = 100 * paid / valuation.price;
        const bool paysMuch = yield >= 2.5;
        tell ("yield", percentText (yield));
        tell ("shortYield", fixedText (yield, 1) + "%");
        tell ("cash", fixedText (paid, 2));
        facts.mark ("pays", paysMuch);
        const bool hasSteadyProfit = view.isProfitable() && ! view.mixesProfitAndLoss();
        if (! paysMuch || ! hasSteadyProfit)
            return;
        const double percentOfProfit = yield * valuation.pe;
        tell ("payout", shortPercent (percentOfProfit));
        possibleTheses.push_back ("about_pays");
    }

    // Tells what the company has announced lately, such as an order. It may be what the paper is about.
    void tellNews()
    {
        if (background.newsDay == 0)
            return;
        struct Deed { Mark inNews, here; };              // the same mark has another name in research papers
        constexpr Deed deeds[] {
            { "order", "news_order" }, { "abroad", "news_abroad" }, { "supply", "news_supply" }, { "lostOrder", "news_lostOrder" },
            { "purchase", "news_purchase" }, { "placement", "news_placement" }, { "plant", "news_plant" }, { "price", "news_price" },
            { "halt", "news_halt" }, { "lawsuit", "news_lawsuit" }, { "drug", "news_drug" }
        };
        const auto news = background.findNews();
        const auto deed = std::ranges::find_if (deeds, [&] (const Deed& each) { return news.has (each.inNews); });
        if (deed == std::end (deeds))
            return;
        facts.mark (deed->here);
        tell ("newsDate", dayText (background.newsDay));
        tell ("newsDeal", news.textOf ("deal"));
        tell ("newsPart", news.textOf ("dealPart"));
        tell ("newsYear", news.textOf ("year"));
        tell ("newsPercentage", news.textOf ("percentage"));
        compareDealWithCompany();

        // One of the possible theses is chosen at random. As the news stands there as often as all others together, half of the papers are about it.
        const auto others = possibleTheses.size();
        possibleTheses.insert (possibleTheses.end(), others, Mark ("about_news"));
    }

    // Tells what the deal in the latest news means to the company. The news gives its sum of money as a percentage of a year's income.
    void compareDealWithCompany()
    {
        const auto percentOfIncome = facts.textOf ("newsPart");
        const bool isIncomeKnown = facts.textOf ("newsYear") == std::to_string (view.wholeYearNumber);
        if (percentOfIncome.empty() || ! isIncomeKnown)
            return;
        const auto& year = view.wholeYear;
        const double deal = year.income * std::stod (percentOfIncome) / 100, companyValue = view.valuation().value;
        tell ("newsShortPart", shortPercent (std::stod (percentOfIncome)));
        tell ("dilution", companyValue > 0 ? shortPercent (100 * deal / (companyValue + deal)) : "");    // if new shares are sold for it
        if (year.profit > 0 && ! view.mixesProfitAndLoss())
        {
            tell ("newsProfit", moneyText (deal * year.profit / year.income));
            tell ("newsOfProfit", shortPercent (100 * deal / year.profit));
        }
    }

    // Picks one of the possible theses at random and writes its headline, which has two halves, such as "市盈率18倍，与同业相当".
    void sayThesis()
    {
        if (! view.hasReport())
            return tell ("thesis", say (thesesOfResearch(), facts, bits, 0)[0]);
        // These say enough in their first half, so that only a few second halves go with them. All others are "open" to any second half.
        constexpr Mark saysEnough[] { "about_rises", "about_falls", "about_highest", "about_lowest", "about_apart",
                                      "about_even", "about_latestFaster", "about_latestSlower", "about_margins", "about_peers" };
        const auto first = randomBits (bits, 0x7e5);
        for (size_t i = 0; i < possibleTheses.size(); ++i)
        {
            const auto thesis = possibleTheses[(first + i) % possibleTheses.size()];
            const bool isOpen = std::ranges::count (saysEnough, thesis) == 0;
            auto factsWithThesis = facts;
            factsWithThesis.mark (thesis);
            factsWithThesis.mark ("open", isOpen);
            auto headline = say (thesesOfResearch(), factsWithThesis, bits, 0);
            const bool hasFirstHalf = ! headline.empty() && ! headline[0].starts_with ("，");    // second halves begin with a comma
            if (! hasFirstHalf)                          // a figure for it is missing: the next thesis is tried
                continue;
            facts = std::move (factsWithThesis);
            return tell ("thesis", std::move (headline[0]));
        }
    }

    void tellProspects()
    {
        tellPrice();
        tellExpected();
        tellDividend();
    }

    // What decides about the company's industry, and a mark for the risks there.
    void tellWhatToWatch()
    {
        if (view.industry == nullptr)
            return;
        for (const auto& trade : trades)
            if (trade.hasIndustry (view.industry->name))
            {
                facts.mark (trade.mark);
                tell ("watched", trade.watched);
            }
    }

    // Compares the company's debts with those of its industry, and looks for unpaid bills and unsold goods that grow faster than its sales.
    void tellBalance()
    {
        if (! view.hasReport() || view.industry == nullptr || has ("finance"))
            return;
        const auto& figures = exchange.figures();
        const auto own = figures.financial (article.code, article.time);
        const auto yearAgo = figures.ofQuarter (article.code, view.latest().year - 1, view.latest().quarter);
        std::vector<double> debts;
        for (const auto& member : view.industry->members)
            if (const auto theirs = figures.financial (member, article.time))
                debts.push_back (theirs->debtRatio);
        if (own == nullptr || yearAgo == nullptr || debts.empty())
            return;
        const double median = medianOf (debts);
        tell ("debt", percentText (own->debtRatio));
        tell ("medianDebt", percentText (median));
        facts.mark ("indebted", own->debtRatio >= 55 && own->debtRatio >= median + 5);
        facts.mark ("solid", own->debtRatio <= 35 && own->debtRatio <= median - 5);

        constexpr double much = 20;                      // percent
        const double salesGrowth = view.yearToDate.incomeGrowth();
        const double growthOfUnpaid = 100 * (own->receivables / yearAgo->receivables - 1);
        const double growthOfUnsold = 100 * (own->inventories / yearAgo->inventories - 1);
        tell ("owedMove", growthText (growthOfUnpaid));
        tell ("storedMove", growthText (growthOfUnsold));
        facts.mark ("owed", growthOfUnpaid >= much && growthOfUnpaid >= salesGrowth + much);
        facts.mark ("stored", growthOfUnsold >= much && growthOfUnsold >= salesGrowth + much);
    }

    // Tells how the research house rates the share, what that builds on, and how the rating has changed since its last paper.
    void tellRating()
    {
        if (! view.hasReport())
            return tell ("rating", "--");
        const auto rating = view.rating();
        tell ("rating", nameOf (rating));
        facts.mark ("liked", rating >= Rating::add);
        if (view.isProfitable())
            explainRating();
        if (background.formerPaperDay == 0)
            return tell ("ratingText", std::string ("首次给予“") + nameOf (rating) + "”评级");
        compareRating (rating);
    }

    // Tells what a rating builds on: the growth of the profit, and what the share costs beside others of its industry.
    void explainRating()
    {
        const auto year = view.expected ? "市场预期" + std::to_string (view.expected->year) + "年" : facts.textOf ("soFar");
        const bool earnsAgain = std::isnan (view.ratedGrowth());
        tell ("basis", year + (earnsAgain ? "扭亏为盈" : "利润" + growthText (view.ratedGrowth())));
        if (! view.hasGap())
            tell ("priceText", "市盈率无可比较");
        else if (std::abs (view.gap()) < 10)
            tell ("priceText", "市盈率与行业中位数相当");
        else
            tell ("priceText", (view.gap() < 0 ? "市盈率比行业中位数低" : "市盈率比行业中位数高") + shortPercent (view.gap()));
    }

    // Compares the rating with that of the last paper on the company.
    void compareRating (Rating rating)
    {
        const std::string name = nameOf (rating);
        const AnalystView formerView (exchange, article.code, background.formerPaperDay);
        const auto formerRating = formerView.rating();
        if (formerRating == rating)
            return tell ("ratingText", "维持“" + name + "”评级");
        const bool isHigher = rating > formerRating;
        tell ("ratingText", "评级由“" + std::string (nameOf (formerRating)) + (isHigher ? "”上调至“" : "”下调至“") + name + "”");
        const bool haveBothGrowth = ! std::isnan (view.ratedGrowth()) && ! std::isnan (formerView.ratedGrowth());
        if (view.isProfitable() && formerView.isProfitable() && haveBothGrowth)
            explainNewRating (formerView, isHigher);
    }

    // Ratings add up points for growth, for the price and for the latest report. The reasons for a new one are those whose points moved the same way.
    void explainNewRating (const AnalystView& formerView, bool isHigher)
    {
        facts.mark ("upgraded", isHigher);
        facts.mark ("downgraded", ! isHigher);
        const auto movedAlike = [isHigher] (int points, int formerPoints) { return isHigher ? points > formerPoints : points < formerPoints; };
        facts.mark ("byGrowth", movedAlike (view.growthPoints(), formerView.growthPoints()));
        facts.mark ("byPrice", movedAlike (view.pricePoints(), formerView.pricePoints()));
        facts.mark ("byLatest", movedAlike (view.latestPoints(), formerView.latestPoints()));
        facts.mark ("ratedUp", view.ratedGrowth() > 0);
        tell ("growthTurn", isHigher ? "升" : "降");
        tell ("ratedPercent", shortPercent (view.ratedGrowth()));
        const auto growth = percentOf (view.ratedGrowth()), formerGrowth = percentOf (formerView.ratedGrowth());
        tell ("growthMove", growth == formerGrowth ? "仍为" + growth : "由" + formerGrowth + "变为" + growth);
        tell ("formerPe", knownText (formerView.valuation().pe));
        tell ("formerMedian", knownText (formerView.medianPe()));
    }

    const Exchange& exchange;
    const Article& article;
    const Background& background;
    const uint64_t bits;
    const AnalystView view;
    std::vector<Mark> possibleTheses;                // marks that begin with "about_"
};
} // namespace

ArticleFacts findPaperFacts (const Exchange& exchange, const Article& article, const Background& before, uint64_t bits, Extent extent)
{
    Analysis analysis (exchange, article, before, bits);
    analysis.findThesis();
    if (extent == Extent::wholeText)
        analysis.findBody();
    return std::move (analysis.facts);
}
} // namespace market
