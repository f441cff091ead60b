// What research papers tell: a topic that follows from a company's figures, what speaks for the share and against it, and the house's own rating.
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
// Industries that are watched for the same things, and have the same risks.
struct IndustryGroup
{
    const char* industries;                              // divided by blanks
    const char* whatToWatch;                             // besides the figures that all companies publish
    const char *firstRisk, *secondRisk;
    bool isFinance = false;

    bool has (const std::string& industry) const { return (" " + std::string (industries) + " ").find (" " + industry + " ") != std::string::npos; }
};
constexpr IndustryGroup industryGroups[] {
    { "银行", "净息差和不良贷款率", "利率下行，净息差收窄。", "贷款质量下滑，拨备增加。", true },
    { "证券", "两市成交额和自营投资收益", "股市成交萎缩，经纪和两融收入减少。", "自营投资随行情波动。", true },
    { "保险", "新单保费和投资收益率", "长期利率下行，投资收益减少。", "大灾赔付超出预期。", true },
    { "多元金融", "融资成本和资产回收", "融资成本上升，利差收窄。", "承租或借款企业违约。", true },
    { "半导体 元件 光学光电子 电子化学品 消费电子", "产能利用率和客户库存", "下游去库存的时间长于预期。", "关键设备或材料进口受限。" },
    { "软件开发 IT服务", "新签合同和回款", "客户压缩预算，签约推迟。", "项目回款变慢，坏账增加。" },
    { "计算机设备 通信设备", "运营商和企业客户的采购节奏", "运营商或企业推迟采购。", "元器件涨价或供应受限。" },
    { "通信服务", "用户规模和资本开支", "资费下降，用户增长见顶。", "资本开支超出计划。" },
    { "游戏 影视院线 文化传媒 出版 广告营销 教育", "新产品上线和用户付费", "新产品反响不及预期。", "内容审批推迟上线。" },
    { "化学制药 中药 生物制品", "集采中标价和在研品种进度", "集中采购降价超出预期。", "在研品种失败或延期。" },
    { "医疗器械 医疗服务", "医院采购和就诊人次", "医保支付标准下调。", "集中采购扩大到更多项目。" },
    { "医药商业", "应收账款和门店同店增长", "医院回款变慢，占用资金增加。", "药品进销差价继续收窄。" },
    { "白酒", "渠道库存和批发价", "渠道库存过高，批发价下跌。", "宴请和商务消费减少。" },
    { "饮料乳品 食品加工 休闲食品", "原料成本和渠道费用", "原料涨价，售价跟不上。", "食品安全事件。" },
    { "家用电器 厨卫电器 家居用品 纺织制造 服装家纺 饰品 化妆品", "终端销售和渠道库存", "消费者推迟购买或更换。", "出口受关税和汇率影响。" },
    { "零售 互联网电商 旅游及酒店", "客流和同店销售", "居民减少可选消费。", "租金、人工和获客费用上涨。" },
    { "农产品加工 种植业与林业 养殖业", "农产品价格和饲料成本", "农产品价格下跌。", "动物疫病或异常天气。" },
    { "农化制品 造纸 包装印刷 化学原料 化学制品 化学纤维 塑料制品 橡胶制品 非金属材料", "产品与原料的价差", "原料涨价，难以全部转嫁给客户。", "新产能集中投放，产品降价。" },
    { "钢铁 工业金属 贵金属 小金属", "金属价格和加工费", "金属价格下跌，存货减值。", "限产和能耗政策变化。" },
    { "煤炭开采 石油加工贸易 燃气", "能源价格和长协比例", "能源价格回落。", "进口增加或需求走弱。" },
    { "电力", "上网电价和发电小时数", "上网电价下调。", "来水、风况或燃料价格不利。" },
    { "光伏设备 风电设备 电池", "产品价格和装机进度", "产能过剩，产品继续降价。", "海外关税和补贴政策变化。" },
    { "电网设备 电机 通用设备 专用设备 自动化设备 工程机械 仪器仪表 军工电子 航空航天", "在手订单和交付进度", "客户推迟设备投资。", "原材料涨价，而合同价格已定。" },
    { "汽车整车 汽车零部件", "汽车销量和年降幅度", "整车降价向供应链传导。", "海外市场的贸易壁垒提高。" },
    { "环保 建筑材料 建筑装饰", "新签订单和回款", "政府和业主回款变慢。", "新开工项目减少。" },
    { "房地产", "签约销售和融资到期", "销售继续下滑，存货减值。", "债务集中到期，再融资受限。" },
    { "港口航运 公路铁路 机场航空 物流", "运量和运价", "运量随经济放慢而减少。", "燃料和人工成本上涨。" }
};

// Marks that stand for several topics, as some sentences fit all of them.
struct GroupedTopic { Mark group, topic; };
constexpr GroupedTopic groupedTopics[] {
    { "about_growth", "about_fasterGrowth" }, { "about_growth", "about_slowerGrowth" }, { "about_growth", "about_recovery" },
    { "about_growth", "about_newFall" }, { "about_growth", "about_profit" },
    { "about_causes", "about_profitAlone" }, { "about_causes", "about_steadyProfit" }, { "about_causes", "about_margin" },
    { "about_valuation", "about_cheaper" }, { "about_valuation", "about_dearer" }, { "about_valuation", "about_twiceAsDear" },
    { "about_valuation", "about_usualPe" }, { "about_valuation", "about_dividend" }
};

constexpr double noticeablePercent = 3;                  // smaller changes count as none

std::string shortPercent (double percent) { return fixedText (std::abs (percent), std::abs (percent) < 100 ? 1 : 0) + "%"; }
std::string resultText (double profit) { return (profit > 0 ? "净利润" : "净亏损") + moneyText (profit); }

// How a profit or a loss compares with the year before: "同比增长5.00%", "亏损同比收窄5.00%", or after a turn "上年同期为净亏损1.25亿元".
std::string profitMove (const Period& period, const std::string& nameOfYearBefore)
{
    if (period.changedSign())
        return nameOfYearBefore + "为" + resultText (period.profitYearBefore);
    if (period.profit > 0)
        return growthText (period.growth());
    const bool isLossSmaller = period.profit > period.profitYearBefore;
    return (isLossSmaller ? "亏损同比收窄" : "亏损同比扩大") + percentText (period.growth());
}
std::string quarterText (int quarter) { return std::array { "一季度", "二季度", "三季度", "四季度" }[static_cast<size_t> (quarter - 1)]; }
std::string soFarText (int quarter) { return std::array { "一季度", "上半年", "前三季度" }[static_cast<size_t> (quarter - 1)]; }
std::string percentOf (double percent) { return (percent < 0 ? "-" : "") + percentText (percent); }
std::string spanText (int64_t seconds)                   // "5周", "6个月"
{
    const auto days = seconds / secondsPerDay, roundedWeeks = (days + 3) / 7, roundedMonths = (days + 15) / 30;
    return roundedWeeks <= 16 ? std::to_string (roundedWeeks) + "周" : std::to_string (roundedMonths) + "个月";
}
std::string knownText (double value) { return value > 0 ? fixedText (value, 2) : "--"; }

// Finds the facts that the sentences of a research paper can name: words such as "income", marks such as "profitUp", and tables.
class ResearchPaper
{
public:
    ResearchPaper (const Exchange& itsExchange, const Article& itsArticle, const Background& itsBackground, uint64_t itsSeed)
        : exchange (itsExchange), article (itsArticle), background (itsBackground), seed (itsSeed),
          view (exchange, article.code, article.time) {}

    // Chooses what a research paper is about, and writes its headline.
    void findHeadline()
    {
        tell ("name", article.name);
        const bool isShareWarnedOf = article.name.find ("ST") != std::string::npos;      // the exchange adds these letters to the name
        facts.mark ("riskWarning", isShareWarnedOf);
        tellIndustry();
        if (view.hasReport())
            findTopics();
        else
            possibleTopics = { "about_noReport" };
        writeHeadline();
    }

    // Finds what a research paper tells below its headline. Some of that is known already, because the headline needed it.
    void findBody()
    {
        if (has ("newReport"))                           // between two reports, the headline has needed the prospects already
            tellProspects();
        const bool sellsGoods = ! has ("finance");       // the debts of banks and insurers are their trade, and they have no goods
        if (view.hasReport() && view.industry != nullptr && sellsGoods)
        {
            tellDebts();
            tellUnpaidAndUnsold();
        }
        if (facts.textOf ("rating").empty())
            tellRating();
        addExhibits (exchange, article, view, facts);
    }

    ArticleFacts facts;

private:
    void tell (Word word, std::string text) { facts.tell (word, std::move (text)); }
    bool has (Mark mark) const { return facts.has (mark); }
    void offerTopic (Mark topic) { possibleTopics.push_back (topic); }
    void offerTopicIf (bool isTrue, Mark topic) { if (isTrue) offerTopic (topic); }
    const Period& latestPeriod() const { return view.periods[0]; }       // a quarter, or a whole year if its report is the latest one
    const Period& periodBefore() const { return view.periods[1]; }

    // What a research paper tells of the company's industry: its name, what to watch there, and its risks.
    void tellIndustry()
    {
        if (view.industry == nullptr)
            return;
        const auto& name = view.industry->name;
        tell ("industry", industryText (name));
        for (const auto& group : industryGroups)
            if (group.has (name))
            {
                facts.mark ("finance", group.isFinance);
                tell ("whatToWatch", group.whatToWatch);
                tell ("firstRisk", group.firstRisk);
                tell ("secondRisk", group.secondRisk);
            }
    }

    // Finds what a research paper can be about. For some weeks after a report, the first paper is about the company's results.
    void findTopics()
    {
        tellNamesOfPeriods();
        tellPeriods();
        tellResults();
        tellPeers();
        constexpr int64_t timeOfNewReports = 45 * secondsPerDay;
        const auto published = view.published();
        const bool isReportNew = article.time < published + timeOfNewReports;
        const bool isFirstPaperOnReport = background.formerPaperDay < published;
        if (isReportNew && isFirstPaperOnReport)
            facts.mark ("newReport");
        else
            findTopicsBetweenReports();
    }

    // Finds what a research paper can be about while there is no new report: the company's prospects, a new rating or the latest news.
    void findTopicsBetweenReports()
    {
        const bool isLastingLoss = has ("loses") && ! has ("turned");
        if (! isLastingLoss)                             // other results are no topic any more
            possibleTopics.clear();
        tellProspects();
        const bool isRatingCompared = seed % 3 == 0;     // not in each paper, because it takes long
        if (isRatingCompared && background.formerPaperDay != 0 && view.isProfitable())
            tellRating();
        if (has ("upgraded") || has ("downgraded"))
            possibleTopics = { "about_newRating" };
        tellNews();
    }

    // How a research paper calls the latest period, which is a whole year or a quarter, the year so far, and the periods that they are compared with.
    void tellNamesOfPeriods()
    {
        const int quarter = view.latest().quarter, quarterBefore = quarter == 1 ? 4 : quarter - 1;
        const auto year = std::to_string (view.latest().year) + "年", previousYear = std::to_string (view.latest().year - 1) + "年";
        facts.mark ("annual", view.isYear());
        facts.mark ("firstQuarter", quarter == 1);
        tell ("period", view.isYear() ? year : quarterText (quarter));
        tell ("periodWithYear", view.isYear() ? year : year + quarterText (quarter));
        tell ("periodBefore", view.isYear() ? previousYear : quarterText (quarterBefore));
        tell ("soFar", view.isYear() ? year : soFarText (quarter));
        tell ("soFarWithYear", view.isYear() ? year : year + soFarText (quarter));
        tell ("yearBefore", view.isYear() ? "上年" : "上年同期");
    }

    struct PeriodWords { Word income, incomeMove, result, profitMove; };
    // What a research paper tells of one period: income and profit, and how they have changed since the year before.
    void tellPeriod (const PeriodWords& words, const Period& period, const std::string& nameOfYearBefore)
    {
        tell (words.income, moneyText (period.income));
        tell (words.incomeMove, growthText (period.incomeGrowth()));
        tell (words.result, resultText (period.profit));
        tell (words.profitMove, profitMove (period, nameOfYearBefore));
    }

    // What a research paper tells of the latest period, of its year so far, of the last whole year, and of the last quarter alone.
    void tellPeriods()
    {
        const auto yearBefore = facts.textOf ("yearBefore"), yearBeforeWholeYear = std::to_string (view.wholeYearNumber - 1) + "年";
        tellPeriod ({ "income", "incomeMove", "result", "profitMove" }, latestPeriod(), yearBefore);
        tellPeriod ({ "soFarIncome", "soFarIncomeMove", "soFarResult", "soFarMove" }, view.yearToDate, yearBefore);
        tellPeriod ({ "yearIncome", "yearIncomeMove", "yearResult", "yearMove" }, view.wholeYear, yearBeforeWholeYear);
        tellPeriod ({ "quarterIncome", "quarterIncomeMove", "quarterResult", "quarterMove" }, view.quarter, "上年同期");
        tell ("wholeYear", std::to_string (view.wholeYearNumber) + "年");
        tell ("profit", moneyText (latestPeriod().profit));              // without the word for a profit or a loss, for headlines
        tell ("soFarProfit", moneyText (view.yearToDate.profit));
    }

    // What a research paper tells of the company's results. After a turn from losses to profits, or back, it speaks of the whole year so far.
    void tellResults()
    {
        facts.mark ("loses", ! view.isProfitable());
        facts.mark ("turned", latestPeriod().changedSign());
        facts.mark ("profitsAndLosses", view.mixesProfitAndLoss());
        const double incomeGrowth = has ("turned") ? view.yearToDate.incomeGrowth() : latestPeriod().incomeGrowth();
        facts.mark ("incomeUp", incomeGrowth >= noticeablePercent);
        facts.mark ("incomeDown", incomeGrowth <= -noticeablePercent);
        if (has ("turned"))
            return tellTurn();

        tell ("incomePercent", shortPercent (incomeGrowth));
        tell ("profitPercent", shortPercent (latestPeriod().growth()));
        tell ("soFarPercent", shortPercent (view.yearToDate.growth()));
        if (has ("loses"))
            return tellLosses();
        tellProfit();
        offerTopicsOfProfit();
    }

    // What a research paper tells of a profit that follows a profit: how it has grown, and why.
    void tellProfit()
    {
        const double growth = latestPeriod().growth(), incomeGrowth = latestPeriod().incomeGrowth();
        facts.mark ("profitUp", growth >= noticeablePercent);
        facts.mark ("profitDown", growth <= -noticeablePercent);
        facts.mark ("growsLittle", growth < 10);
        facts.mark ("beatsIncome", growth >= incomeGrowth + noticeablePercent);
        facts.mark ("lagsIncome", growth <= incomeGrowth - noticeablePercent);
        facts.mark ("weakLastQuarter", view.isYear() && view.quarter.growth() <= view.yearToDate.growth() - 10);
        tellPeriodBefore();
        if (! view.isYear())
            tellRangeOfGrowth();
        if (! has ("finance"))                           // banks and the like have no costs of goods
        {
            tellMargin();
            tellGrossMargin();
        }
    }

    // What a research paper tells of the quarter or year before the latest one: how its profit had changed since the year before that.
    void tellPeriodBefore()
    {
        const int yearOfPeriod = view.latest().year - 1; // if the periods are whole years
        const auto comparedWith = view.isYear() ? std::to_string (yearOfPeriod - 1) + "年" : "上年同期";
        const auto result = periodBefore().changedSign() ? resultText (periodBefore().profit) + "，" : "";
        tell ("moveBefore", result + profitMove (periodBefore(), comparedWith));
    }

    // What a research paper tells of the net margin: how much of the income is left as profit, and whether that has changed since the year before.
    void tellMargin()
    {
        const double margin = latestPeriod().margin(), marginBefore = latestPeriod().marginYearBefore();
        tell ("margin", percentText (margin));
        tell ("marginBefore", percentText (marginBefore));
        tell ("shortMargin", fixedText (margin, 1) + "%");
        facts.mark ("marginUp", margin >= 1.03 * marginBefore);
        facts.mark ("marginDown", margin <= 0.97 * marginBefore);
    }

    // What a research paper tells of the gross margin, which is the part of the income that is left after the cost of the goods.
    void tellGrossMargin()
    {
        const auto& figures = exchange.figures();
        const double margin = figures.financial (article.code, article.time)->grossMargin;
        const double marginBefore = figures.ofQuarter (article.code, view.latest().year - 1, view.latest().quarter)->grossMargin;
        tell ("grossMargin", percentText (margin));
        tell ("grossMarginBefore", percentText (marginBefore));
        tell ("shortGrossMargin", shortPercent (margin));
        facts.mark ("grossMarginUp", margin >= marginBefore + 0.3);
        facts.mark ("grossMarginDown", margin <= marginBefore - 0.3);

        // If neither the gross margin nor the income explains how the profit has changed, the reason lies in other expenses.
        const auto& year = view.yearToDate;
        const double change = std::abs (margin - marginBefore);
        const double changeOfNetMargin = std::abs (year.margin() - year.marginYearBefore());
        const bool isGrossMarginSteady = change < 2 && change < changeOfNetMargin / 3;
        const bool isIncomeSteady = std::abs (year.incomeGrowth()) < 20;
        facts.mark ("otherExpenses", isGrossMarginSteady && isIncomeSteady);
    }

    // Offers what a research paper can be about if a profit follows a profit. Which topic is drawn depends on their order.
    void offerTopicsOfProfit()
    {
        const bool isUp = has ("profitUp"), isDown = has ("profitDown");
        offerChangesOfGrowth();
        offerLongRuns();
        if (! view.isYear())
            offerRecords();
        offerTopicIf ((isUp && ! has ("incomeUp")) || (isDown && ! has ("incomeDown")), "about_profitAlone");
        offerTopicIf (! isUp && ! isDown, "about_steadyProfit");
        const bool hasGrownSinceJanuary = view.isWithinYear() && view.yearToDate.growth() >= 5;
        offerTopicIf (hasGrownSinceJanuary && isGrowthFaster(), "about_fasterQuarter");
        offerTopicIf (hasGrownSinceJanuary && isUp && isGrowthSlower(), "about_slowerQuarter");
        offerTopicIf ((isUp && has ("marginUp")) || (isDown && has ("marginDown")), "about_margin");
        offerTopicIf (possibleTopics.empty(), "about_profit");
    }

    bool isGrowthFaster() const { return latestPeriod().growth() >= periodBefore().growth() + 10; }
    bool isGrowthSlower() const { return latestPeriod().growth() <= periodBefore().growth() - 10; }

    // A research paper can be about a profit that grows faster or slower than in the period before, or that has begun to rise or to fall.
    void offerChangesOfGrowth()
    {
        const double growth = latestPeriod().growth(), growthBefore = periodBefore().growth();
        offerTopicIf (growth >= 5 && growthBefore > 0 && isGrowthFaster(), "about_fasterGrowth");
        offerTopicIf (has ("profitUp") && isGrowthSlower(), "about_slowerGrowth");
        offerTopicIf (has ("profitUp") && growthBefore <= -1, "about_recovery");
        offerTopicIf (has ("profitDown") && growthBefore >= 1, "about_newFall");
    }

    // If the profit has risen or fallen for many quarters or years in a row, a research paper can be about that.
    void offerLongRuns()
    {
        const auto countInARow = [&] (auto isSo) { return std::ranges::find_if_not (view.periods, isSo, &Period::growth) - view.periods.begin(); };
        const auto rises = countInARow ([] (double growth) { return growth > 0; });      // back from the latest period
        const auto falls = countInARow ([] (double growth) { return growth < 0; });
        const auto longest = std::max (rises, falls);
        if (longest == std::ssize (view.periods))        // the row is longer than what is known, so its length can't be told
            return;
        tell ("inARow", std::to_string (longest) + (view.isYear() ? "年" : "个季度"));
        const int longRise = view.isYear() ? 3 : 5, longFall = view.isYear() ? 2 : 3;
        offerTopicIf (has ("profitUp") && rises >= longRise, "about_longRise");
        offerTopicIf (has ("profitDown") && falls >= longFall, "about_longFall");
    }

    // A research paper can be about the best or the worst quarter of three years. But many companies always earn most, or least, in the same quarter.
    // So it isn't told if the quarter of a year ago was the best or the worst of its year, too.
    void offerRecords()
    {
        const std::span quarters (view.periods);         // newest first
        const auto highest = [] (auto someQuarters) { return std::ranges::max (someQuarters, {}, &Period::profit).profit; };
        const auto lowest = [] (auto someQuarters) { return std::ranges::min (someQuarters, {}, &Period::profit).profit; };
        const auto earlierQuarters = quarters.subspan (1);
        const auto fourQuartersUntilYearAgo = quarters.subspan (4, 4);
        const double profit = latestPeriod().profit, profitYearAgo = latestPeriod().profitYearBefore;
        const bool wasHighestYearAgo = profitYearAgo >= highest (fourQuartersUntilYearAgo);
        const bool wasLowestYearAgo = profitYearAgo <= lowest (fourQuartersUntilYearAgo);
        offerTopicIf (has ("profitUp") && profit > highest (earlierQuarters) && ! wasHighestYearAgo, "about_highestProfit");
        offerTopicIf (has ("profitDown") && profit < lowest (earlierQuarters) && ! wasLowestYearAgo, "about_lowestProfit");
    }

    // What a research paper tells of the last four quarters: how far their growth lay apart, and whether the profit went up and down.
    void tellRangeOfGrowth()
    {
        const auto lastFour = std::span (view.periods).first (4);
        if (std::ranges::any_of (lastFour, &Period::changedSign))        // there is no growth between a profit and a loss
            return;
        const double lowest = std::ranges::min (lastFour, {}, &Period::growth).growth();
        const double highest = std::ranges::max (lastFour, {}, &Period::growth).growth();
        facts.mark ("unsteadyProfit", lowest < 0 && highest > 0 && highest - lowest >= 30);
        tell ("worstGrowth", percentOf (lowest));
        tell ("bestGrowth", percentOf (highest));
    }

    // What a research paper tells of a company that earns money after a year of losses, or loses money after a year of profits.
    void tellTurn()
    {
        const auto& year = view.yearToDate;
        tell ("soFarProfitBefore", moneyText (year.profitYearBefore));
        tell ("margin", percentOf (year.margin()));
        tell ("marginBefore", percentOf (year.marginYearBefore()));
        tellGrossMargin();

        const auto isSinceTurn = [&] (const Period& period) { return (period.profit > 0) == view.isProfitable(); };
        const auto periodsSinceTurn = std::ranges::find_if_not (view.periods, isSinceTurn) - view.periods.begin();
        tell ("inARow", std::to_string (periodsSinceTurn) + "个季度");
        offerTopic ("about_turn");
        offerTopicIf (! view.isYear() && periodsSinceTurn > 1, "about_quartersSinceTurn");
    }

    // What a research paper tells of a loss that follows a loss: whether it has grown, and how much of its equity the company lost in four quarters.
    void tellLosses()
    {
        const double additionalLoss = latestPeriod().profitYearBefore - latestPeriod().profit;
        const bool losesMore = additionalLoss > 0;
        facts.mark ("losesMore", losesMore);
        facts.mark ("losesMoreSoFar", view.yearToDate.growth() < 0);
        tell ("profitMove", "比" + facts.textOf ("yearBefore") + (losesMore ? "多亏" : "少亏") + moneyText (std::abs (additionalLoss)));
        const double lossOfFourQuarters = -view.latest().profitOfFourQuarters;
        tell ("lossOfFourQuarters", moneyText (lossOfFourQuarters));
        tell ("lossOfEquity", shortPercent (100 * lossOfFourQuarters / view.latest().equity));
        offerTopic ("about_loss");
        offerTopic ("about_lossOfEquity");
        offerTopicIf (view.isWithinYear() && std::abs (view.yearToDate.growth()) >= 1, "about_lossSoFar");
    }

    // What a research paper tells of the industry's other companies: how many of them earn money, and how much faster or slower this company grows.
    void tellPeers()
    {
        const auto peers = view.peers();
        if (peers.compared < 5)                          // their median would say little
            return;
        tell ("comparedPeers", std::to_string (peers.compared));
        tell ("earningPeers", std::to_string (peers.earning));
        tell ("publishedPeers", std::to_string (peers.published));
        if (has ("loses") || has ("turned"))             // there is no growth to compare
            return;

        const double lead = latestPeriod().growth() - peers.growth;      // percentage points
        tell ("lead", fixedText (std::abs (lead), 1));
        tell ("peersMove", growthText (peers.growth));
        if (peers.growth > 0)
            tell ("peersPercent", shortPercent (peers.growth));
        facts.mark ("aheadOfPeers", lead >= 5);
        facts.mark ("behindPeers", lead <= -5);
        facts.mark ("peersFall", peers.growth < 0);
        offerTopicIf (std::abs (lead) >= 15 && (has ("profitUp") || has ("profitDown")), "about_peers");
    }

    // What a research paper tells of the share's price, and of the profit and the dividend that buyers can expect for it.
    void tellProspects()
    {
        tellPrice();
        tellForecast();
        tellDividend();
    }

    // What a research paper tells of the share's price: how it has moved, and how it compares with what the company earns or owns.
    void tellPrice()
    {
        const auto& valuation = view.valuation();
        if (valuation.day == 0)                          // the share had no price yet
            return;
        const auto lastTradingDay = midnightOf (tradingDayNumber (beijingMidnight (article.time) - 1));
        facts.mark ("suspended", valuation.day != lastTradingDay);
        tell ("priceDate", dayText (valuation.day));
        if (valuation.pb > 0)
            tell ("pb", fixedText (valuation.pb, 2));
        if (view.medianPe() > 0)
            tell ("medianPe", fixedText (view.medianPe(), 2));
        if (background.formerPaperDay != 0)
            tellMoveSinceLastPaper();
        comparePriceWithEarnings();
    }

    // Compares the price of the share with what the company earns. If that says little, a research paper can be about what the company owns.
    void comparePriceWithEarnings()
    {
        const bool hasOtherTopics = ! possibleTopics.empty();
        if (view.mixesProfitAndLoss())                   // some of the latest quarters brought a profit, others a loss
            offerTopicIf (! hasOtherTopics, "about_bookValue");
        else if (view.valuation().pe <= 0)               // the company makes a loss
            offerTopic ("about_bookValue");
        else
            tellPriceToEarnings();
    }

    // What a research paper tells of the ratio of price to earnings, compared with other shares and with its own past.
    void tellPriceToEarnings()
    {
        const double pe = view.valuation().pe;
        tell ("pe", fixedText (pe, 2));
        tell ("shortPe", fixedText (pe, 0));
        if (view.isPeComparable())
            comparePeWithIndustry();
        comparePeWithPast();
        offerTopicIf (possibleTopics.empty(), "about_usualPe");
    }

    // What a research paper tells of how far the share has risen or fallen since the last paper on the company.
    void tellMoveSinceLastPaper()
    {
        const double change = exchange.figures().change (article.code, background.formerPaperDay, article.time);
        tell ("lastPaperDate", dayText (background.formerPaperDay));
        tell ("timeSinceLastPaper", spanText (article.time - background.formerPaperDay));
        tell ("pricePercent", shortPercent (change));
        tell ("priceMove", moveText (change));
        facts.mark ("priceUp", change >= 12);
        offerTopicIf (change >= 12, "about_priceRise");
        offerTopicIf (change <= -12, "about_priceFall");
    }

    // Finds by how many percent the share's ratio of price to earnings lies above or below the median of its industry.
    void comparePeWithIndustry()
    {
        const double percentDearer = view.percentAboveMedianPe();
        tell ("peGap", shortPercent (percentDearer));
        tell ("exactPeGap", percentText (percentDearer));
        facts.mark ("cheaper", percentDearer <= -noticeablePercent);
        facts.mark ("dearer", percentDearer >= noticeablePercent);
        facts.mark ("muchCheaper", percentDearer <= -10);
        facts.mark ("muchDearer", percentDearer >= 10);
        offerTopicIf (percentDearer <= -10, "about_cheaper");
        offerTopicIf (percentDearer >= 10 && percentDearer < 100, "about_dearer");
        offerTopicIf (percentDearer >= 100, "about_twiceAsDear");
    }

    // Finds on how many days of the last year the share's ratio of price to earnings was lower than now.
    void comparePeWithPast()
    {
        const auto ratios = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
        if (ratios.size() != tradingDaysOfYear)          // the share was listed within this year
            return;
        const double ratioNow = ratios.back().value;
        const double lowest = std::ranges::min (ratios, {}, &DayFigure::value).value;
        const double highest = std::ranges::max (ratios, {}, &DayFigure::value).value;
        if (lowest <= 0)                                 // the company lost money within this year
            return;
        const auto lowerDays = std::ranges::count_if (ratios, [=] (const DayFigure& each) { return each.value < ratioNow; });
        tell ("lowerDays", std::to_string (lowerDays));
        tell ("comparedDays", std::to_string (tradingDaysOfYear));
        facts.mark ("lowestPe", ratioNow <= lowest);
        facts.mark ("highestPe", ratioNow >= highest);
        offerTopicIf (lowerDays <= tradingDaysOfYear / 10, "about_lowPe");
        offerTopicIf (lowerDays >= tradingDaysOfYear * 9 / 10, "about_highPe");
    }

    // What a research paper tells of the profit that analysts expect for the first year without a report.
    void tellForecast()
    {
        if (! view.expected)
            return;
        const auto& forecast = *view.expected;
        const double growth = forecast.growth();         // percent
        facts.mark ("hasForecast");
        facts.mark ("forecastUp", growth >= noticeablePercent);
        facts.mark ("forecastDown", growth <= -noticeablePercent);
        facts.mark ("forecastTurns", forecast.changesSign());
        tell ("expectedYear", std::to_string (forecast.year) + "年");
        tell ("expectedProfit", moneyText (forecast.profit));
        tell ("expectedResult", resultText (forecast.profit));
        tellExpectedMove();
        comparePriceWithForecast();
        offerTopic ("about_forecast");
        if (forecast.formerForecast > 0)
            tellRevision();
        if (! view.isYear())                             // the latest report is that of a quarter of the year that is forecast
            compareForecastWithYearSoFar();
    }

    // What a research paper tells of how the expected profit compares with the year before. There is no percentage between a profit and a loss.
    void tellExpectedMove()
    {
        const auto& forecast = *view.expected;
        if (forecast.changesSign())
            return tell ("expectedMove", std::to_string (forecast.year - 1) + "年为" + resultText (forecast.profitOfYearBefore));
        tell ("expectedMove", growthText (forecast.growth()));
        tell ("expectedPercent", shortPercent (forecast.growth()));
    }

    // Compares what the company costs with the profit that analysts expect. A high ratio needs a profit that grows fast.
    void comparePriceWithForecast()
    {
        const double companyValue = view.valuation().value, profit = view.expected->profit, growth = view.expected->growth();
        if (companyValue <= 0 || profit <= 0)
            return;
        const double ratio = companyValue / profit;
        tell ("expectedPe", fixedText (ratio, 2));
        tell ("shortExpectedPe", fixedText (ratio, 0));
        facts.mark ("growsTooSlowly", ratio >= 25 && growth < ratio / 3);
        facts.mark ("growsFastEnough", ratio >= 12 && growth >= ratio);
    }

    // What a research paper tells of how far analysts have changed the profit that they expect.
    void tellRevision()
    {
        const auto& forecast = *view.expected;
        const double revision = 100 * (forecast.profit / forecast.formerForecast - 1);
        tell ("expectedBefore", moneyText (forecast.formerForecast));
        tell ("revision", fixedText (std::abs (revision), 1) + "%");
        facts.mark ("forecastRaised", revision >= 2);
        facts.mark ("forecastLowered", revision <= -2);
        offerTopicIf (std::abs (revision) >= 2, "about_newForecast");
    }

    // What a research paper tells of this year's expected profit: how much has been earned by now, and how much the rest of the year has to bring.
    void compareForecastWithYearSoFar()
    {
        const auto& report = view.latest();
        const auto& forecast = *view.expected;
        tell ("earnedPart", shortPercent (100 * report.profitYearToDate / forecast.profit));
        const double rest = forecast.profit - report.profitYearToDate;
        const double restYearBefore = forecast.profitOfYearBefore - report.profitYearToDateBefore;
        if (rest <= 0 || restYearBefore <= 0)            // there is no growth between a profit and a loss
            return;

        tell ("earnedPartBefore", shortPercent (100 * report.profitYearToDateBefore / forecast.profitOfYearBefore));
        tellRestOfYear (rest, 100 * (rest / restYearBefore - 1));
    }

    // What a research paper tells of the quarters of this year that have no report yet: the profit that they have to bring, if the year is to end as
    // analysts expect, and by how many percent that is more than in the same quarters of the year before.
    void tellRestOfYear (double neededProfit, double neededGrowth)
    {
        constexpr const char* namesOfRest[] { "后三季度", "下半年", "四季度" };   // after the first, second and third quarter
        const int quarter = view.latest().quarter;
        tell ("rest", namesOfRest[quarter - 1]);
        tell ("restProfit", moneyText (neededProfit));
        tell ("restMove", growthText (neededGrowth));
        tell ("restPercent", shortPercent (neededGrowth));
        facts.mark ("restSteady", std::abs (neededGrowth) < noticeablePercent);
        facts.mark ("restMayFall", neededGrowth <= 0);
        facts.mark ("restMustRise", neededGrowth >= 15);
        offerTopicIf (quarter > 1, "about_progress");    // one quarter would say little about the year
    }

    // What a research paper tells of the dividends of a year: how much they are beside the price of the share, and beside the profit.
    void tellDividend()
    {
        const double dividend = exchange.yearlyDividend (article.code, article.time);
        const auto& valuation = view.valuation();
        if (dividend <= 0 || valuation.price <= 0)
            return;
        const double yield = 100 * dividend / valuation.price;
        tell ("yield", percentText (yield));
        tell ("shortYield", fixedText (yield, 1) + "%");
        tell ("dividend", fixedText (dividend, 2));
        facts.mark ("paysMuch", yield >= 2.5);
        const bool hasSteadyProfit = view.isProfitable() && ! view.mixesProfitAndLoss();
        if (! has ("paysMuch") || ! hasSteadyProfit)
            return;
        tell ("payout", shortPercent (yield * valuation.pe));            // pe is the price as a multiple of the profit
        offerTopic ("about_dividend");
    }

    // What a research paper tells of the latest news on what the company does, such as an order. There are sentences on some subjects only.
    void tellNews()
    {
        if (background.newsDay == 0)
            return;
        constexpr Mark subjects[] { "order", "abroad", "supply", "lostOrder", "purchase", "placement", "plant", "price", "halt", "lawsuit", "drug" };
        const auto news = background.findNews();
        const auto* subject = std::ranges::find_if (subjects, [&] (Mark each) { return news.has (each); });
        if (subject == std::end (subjects))
            return;
        facts.mark (*subject);
        tell ("newsDate", dayText (background.newsDay));
        for (const Word word : { Word ("deal"), Word ("dealPart"), Word ("year"), Word ("percentage") })
            tell (word, news.textOf (word));
        compareDealWithCompany();

        // Half of the papers shall be about the news: so this topic is offered as often as all others together.
        possibleTopics.resize (2 * possibleTopics.size(), "about_news");
    }

    // What a research paper tells of the deal in the latest news: how large it is for the company. The news gives it as a part of one year's income.
    void compareDealWithCompany()
    {
        const auto percentOfIncome = facts.textOf ("dealPart"), yearOfIncome = facts.textOf ("year");        // "3.50%", "2023"
        const bool isIncomeKnown = yearOfIncome == std::to_string (view.wholeYearNumber);
        if (percentOfIncome.empty() || ! isIncomeKnown)
            return;
        const auto& year = view.wholeYear;
        const double deal = year.income * std::stod (percentOfIncome) / 100;
        const double companyValue = view.valuation().value;
        tell ("shortDealPart", shortPercent (std::stod (percentOfIncome)));
        if (companyValue > 0)                            // a company may get the money for a deal by selling new shares
            tell ("dilution", shortPercent (100 * deal / (companyValue + deal)));
        if (year.profit > 0 && ! view.mixesProfitAndLoss())
        {
            tell ("dealProfit", moneyText (deal * year.profit / year.income));
            tell ("dealPartOfProfit", shortPercent (100 * deal / year.profit));
        }
    }

    // Writes the headline about one of the possible topics, which is drawn at random. If a figure for a topic is missing, the next one is tried.
    void writeHeadline()
    {
        const auto firstTopic = randomBits (seed, 0x7e5);
        bool isWritten = false;
        for (size_t i = 0; i < possibleTopics.size() && ! isWritten; ++i)
            isWritten = writeHeadlineAbout (possibleTopics[(firstTopic + i) % possibleTopics.size()]);
    }

    // Writes a headline such as "市盈率18倍，与同业相当". Its first half tells the topic; the second one begins with a comma and adds something that fits.
    // Returns false if the first half can't be written, because the company lacks one of its figures.
    bool writeHeadlineAbout (Mark topic)
    {
        constexpr unsigned firstWording = 0;
        auto factsWithTopic = facts;
        factsWithTopic.mark (topic);
        for (const auto& grouped : groupedTopics)
            if (grouped.topic == topic)
                factsWithTopic.mark (grouped.group);
        const auto headline = say (headlinesOfResearch(), factsWithTopic, seed, firstWording);
        const bool hasFirstHalf = ! headline.empty() && ! headline[0].starts_with ("，");     // else it begins with the comma between the halves
        if (! hasFirstHalf)
            return false;
        facts = std::move (factsWithTopic);
        tell ("headline", headline[0]);
        return true;
    }

    // What a research paper tells of the company's debts, compared with those of its industry.
    void tellDebts()
    {
        const auto& figures = exchange.figures();
        std::vector<double> debtsOfIndustry;
        for (const auto& member : view.industry->members)
            if (const auto report = figures.financial (member, article.time))
                debtsOfIndustry.push_back (report->debtRatio);
        const double debt = figures.financial (article.code, article.time)->debtRatio;   // percent of what the company owns
        const double median = medianOf (std::move (debtsOfIndustry));
        tell ("debt", percentText (debt));
        tell ("medianDebt", percentText (median));
        facts.mark ("indebted", debt >= 55 && debt >= median + 5);
        facts.mark ("littleDebt", debt <= 35 && debt <= median - 5);
    }

    // What a research paper tells of unpaid bills and unsold goods. They are a risk if they grow much faster than the income.
    void tellUnpaidAndUnsold()
    {
        const auto& figures = exchange.figures();
        const auto now = figures.financial (article.code, article.time);
        const auto yearAgo = figures.ofQuarter (article.code, view.latest().year - 1, view.latest().quarter);
        const double growthOfUnpaid = 100 * (now->receivables / yearAgo->receivables - 1);
        const double growthOfUnsold = 100 * (now->inventories / yearAgo->inventories - 1);
        const double riskyGrowth = 20 + std::max (0.0, view.yearToDate.incomeGrowth());
        tell ("unpaidMove", growthText (growthOfUnpaid));
        tell ("unsoldMove", growthText (growthOfUnsold));
        facts.mark ("unpaidBillsGrow", growthOfUnpaid >= riskyGrowth);
        facts.mark ("unsoldGoodsGrow", growthOfUnsold >= riskyGrowth);
    }

    // What a research paper tells of its rating: what it builds on, and how it has changed since the last paper on the company.
    void tellRating()
    {
        if (! view.hasReport())
            return tell ("rating", "--");
        const auto rating = view.rating();
        tell ("rating", nameOf (rating));
        facts.mark ("recommended", rating >= Rating::add);
        if (view.isProfitable())
            explainRating();
        if (background.formerPaperDay == 0)
            tell ("ratingText", std::string ("首次给予“") + nameOf (rating) + "”评级");
        else
            compareRating (rating);
    }

    // Names the reasons for a rating: the growth of the profit, and what the share costs beside others of its industry.
    void explainRating()
    {
        const auto year = view.expected ? "市场预期" + std::to_string (view.expected->year) + "年" : facts.textOf ("soFar");
        const bool isGrowthKnown = ! std::isnan (view.ratedGrowth());    // there is none after a loss
        tell ("basis", year + (isGrowthKnown ? "利润" + growthText (view.ratedGrowth()) : "扭亏为盈"));
        if (! view.isPeComparable())
            tell ("priceText", "市盈率无可比较");
        else if (std::abs (view.percentAboveMedianPe()) < 10)
            tell ("priceText", "市盈率与行业中位数相当");
        else
            tell ("priceText", (view.percentAboveMedianPe() < 0 ? "市盈率比行业中位数低" : "市盈率比行业中位数高") + shortPercent (view.percentAboveMedianPe()));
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

    // Names the reasons for a higher or lower rating than in the last paper. A rating adds up points for growth, price and the latest report.
    void explainNewRating (const AnalystView& formerView, bool isHigher)
    {
        const auto isReason = [=] (int points, int formerPoints) { return isHigher ? points > formerPoints : points < formerPoints; };
        facts.mark ("upgraded", isHigher);
        facts.mark ("downgraded", ! isHigher);
        facts.mark ("becauseOfGrowth", isReason (view.growthPoints(), formerView.growthPoints()));
        facts.mark ("becauseOfPrice", isReason (view.pricePoints(), formerView.pricePoints()));
        facts.mark ("becauseOfReport", isReason (view.latestPoints(), formerView.latestPoints()));

        const auto growth = percentOf (view.ratedGrowth()), formerGrowth = percentOf (formerView.ratedGrowth());
        facts.mark ("ratedProfitUp", view.ratedGrowth() > 0);
        tell ("ratedTurn", isHigher ? "升" : "降");
        tell ("ratedPercent", shortPercent (view.ratedGrowth()));
        tell ("ratedMove", growth == formerGrowth ? "仍为" + growth : "由" + formerGrowth + "变为" + growth);
        tell ("peBefore", knownText (formerView.valuation().pe));
        tell ("medianPeBefore", knownText (formerView.medianPe()));
    }

    const Exchange& exchange;
    const Article& article;
    const Background& background;
    const uint64_t seed;
    const AnalystView view;
    std::vector<Mark> possibleTopics;                    // marks that begin with "about_"
};
} // namespace

// Finds the facts that a research paper can tell: for its headline only, or for its whole text.
ArticleFacts findPaperFacts (const Exchange& exchange, const Article& article, const Background& background, uint64_t seed, Extent extent)
{
    ResearchPaper paper (exchange, article, background, seed);
    paper.findHeadline();
    if (extent == Extent::wholeText)
        paper.findBody();
    return std::move (paper.facts);
}
} // namespace market
