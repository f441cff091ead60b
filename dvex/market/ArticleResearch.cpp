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

constexpr Mark subjectsOfNews[] { "order", "abroad", "supply", "lostOrder", "purchase", "placement", "plant", "price", "halt", "lawsuit", "drug" };
constexpr Word detailsOfNews[] { "deal", "dealPart", "year", "percentage" };
constexpr double noticeablePercent = 3;                  // smaller changes count as none
constexpr const char* samePeriodLastYear = "上年同期";

std::string yearText (int year) { return std::to_string (year) + "年"; }
std::string shortPercent (double percent) { return fixedText (std::abs (percent), std::abs (percent) < 100 ? 1 : 0) + "%"; }
std::string resultText (double profit) { return (profit > 0 ? "净利润" : "净亏损") + moneyText (profit); }

// How a profit or a loss compares with the year before: "同比增长5.00%", "亏损同比收窄5.00%", or after a turn "上年同期为净亏损1.25亿元".
std::string profitMove (const Period& period, const std::string& nameOfYearBefore)
{
    if (period.changedSign())
        return nameOfYearBefore + "为" + resultText (period.profitYearBefore);
    if (period.profit > 0)
        return growthText (period.growth());
    return (period.profit > period.profitYearBefore ? "亏损同比收窄" : "亏损同比扩大") + percentText (period.growth());
}
std::string quarterText (int quarter) { return std::array { "一季度", "二季度", "三季度", "四季度" }[static_cast<size_t> (quarter - 1)]; }
std::string soFarText (int quarter) { return std::array { "一季度", "上半年", "前三季度" }[static_cast<size_t> (quarter - 1)]; }
std::string percentOf (double percent) { return (percent < 0 ? "-" : "") + percentText (percent); }
std::string spanText (int64_t seconds)                   // "5周", "6个月"
{
    const auto days = seconds / secondsPerDay, roundedWeeks = (days + 3) / 7, roundedMonths = (days + 15) / 30;
    return roundedWeeks <= 16 ? std::to_string (roundedWeeks) + "周" : std::to_string (roundedMonths) + "个月";
}
double highestProfit (std::span<const Period> periods) { return std::ranges::max (periods, {}, &Period::profit).profit; }
double lowestProfit (std::span<const Period> periods) { return std::ranges::min (periods, {}, &Period::profit).profit; }
double increaseInPercent (double before, double now) { return 100 * (now / before - 1); }
bool isLossGreater (const Period& period) { return period.growth() < 0; }                // than a year before
bool isGrowthKnown (const AnalystView& view) { return view.hasReport() && view.isProfitable() && ! std::isnan (view.ratedGrowth()); }
bool isComplete (const std::vector<std::string>& headline) { return ! headline.empty() && ! headline[0].starts_with ("，"); }    // "甲，乙", not "，乙"
std::string knownText (double value) { return value > 0 ? fixedText (value, 2) : "--"; }

// How a rating has changed: "维持“买入”评级".
std::string changeOfRating (Rating before, Rating now)
{
    const std::string nameBefore = nameOf (before), name = nameOf (now);
    if (now == before)
        return "维持“" + name + "”评级";
    return "评级由“" + nameBefore + (now > before ? "”上调至“" : "”下调至“") + name + "”";
}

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
        setText ("name", article.name);
        setFlag ("riskWarning", article.name.find ("ST") != std::string::npos);          // the exchange adds these letters to the name
        describeIndustry();
        if (view.hasReport())
            findTopics();
        else
            possibleTopics = { "about_noReport" };
        writeHeadline();
    }

    // Finds what the text below the headline needs besides the facts of the headline.
    void findBody()
    {
        if (! areProspectsKnown())
            describeProspects();
        if (! isKnown ("rating"))
            describeRating();
        const bool hasDebtsToCompare = view.hasReport() && view.industry != nullptr && ! hasFlag ("finance");
        if (hasDebtsToCompare)
        {
            describeDebts();
            describeUnpaidBillsAndUnsoldGoods();
        }
        addExhibits (exchange, article, view, facts);
    }

    ArticleFacts facts;

private:
    void setText (Word word, std::string text) { facts.tell (word, std::move (text)); }
    void setFlag (Mark flag, bool isSo = true) { facts.mark (flag, isSo); }
    bool hasFlag (Mark flag) const { return facts.has (flag); }
    bool isKnown (Word word) const { return ! facts.textOf (word).empty(); }
    bool areThereNews() const { return background.newsDay != 0; }
    const AnalystView::Expected& forecast() const { return *view.expected; }
    bool areProspectsKnown() const { return ! hasFlag ("newReport"); }           // else the headline is about the report
    bool isReportNew() const { return article.time < view.published() + 45 * secondsPerDay; }
    bool isFirstPaperOnReport() const { return isReportNew() && background.formerPaperDay < view.published(); }
    bool isStartKnown (std::ptrdiff_t periodsInARow) const { return periodsInARow < std::ssize (view.periods); }
    double growthOfIncome() const { return latestPeriod().changedSign() ? view.yearToDate.incomeGrowth() : latestPeriod().incomeGrowth(); }
    bool areSalesSteady() const { return std::abs (view.yearToDate.incomeGrowth()) < 20; }
    bool isIncomeUp() const { return growthOfIncome() >= noticeablePercent; }
    bool isIncomeDown() const { return growthOfIncome() <= -noticeablePercent; }
    bool isProfitUp() const { return latestPeriod().growth() >= noticeablePercent; }
    bool isProfitDown() const { return latestPeriod().growth() <= -noticeablePercent; }
    bool isProfitSteady() const { return ! isProfitUp() && ! isProfitDown(); }
    bool hasGrownThisYear() const { return view.isWithinYear() && view.yearToDate.growth() >= 5; }
    bool keepsLosingMoney() const { return ! view.isProfitable() && ! latestPeriod().changedSign(); }
    bool hasTurnedToProfit() const { return view.isProfitable() && std::isnan (view.ratedGrowth()); }    // there is no growth from a loss to a profit
    bool hasSteadyProfit() const { return view.isProfitable() && ! view.mixesProfitAndLoss(); }
    int64_t previousTradingDay() const { return midnightOf (tradingDayNumber (beijingMidnight (article.time) - 1)); }
    void addTopic (Mark topic) { possibleTopics.push_back (topic); }
    void addTopicIf (bool isTrue, Mark topic) { if (isTrue) addTopic (topic); }
    void addTopicIfNoOther (Mark topic) { addTopicIf (possibleTopics.empty(), topic); }
    // The book value is a topic for companies that only lose money. For one with profits and losses, any other topic is better.
    void addTopicOfBookValue() { addTopicIf (! view.mixesProfitAndLoss() || possibleTopics.empty(), "about_bookValue"); }
    void removeTopicsOfReport() { possibleTopics.clear(); }
    void addTopicForHalfOfPapers (Mark topic) { possibleTopics.resize (2 * possibleTopics.size(), topic); }
    const Period& latestPeriod() const { return view.periods[0]; }       // a quarter, or a whole year if its report is the latest one
    const Period& periodBefore() const { return view.periods[1]; }
    auto latestReport() const { return exchange.figures().financial (article.code, article.time); }
    auto reportOfYearBefore() const { return exchange.figures().ofQuarter (article.code, view.latest().year - 1, view.latest().quarter); }

    void describeIndustry()
    {
        if (view.industry == nullptr)
            return;
        const auto& name = view.industry->name;
        setText ("industry", industryText (name));
        const auto* group = std::ranges::find_if (industryGroups, [&] (const IndustryGroup& each) { return each.has (name); });
        if (group == std::end (industryGroups))
            return;
        setFlag ("finance", group->isFinance);
        setText ("whatToWatch", group->whatToWatch);
        setText ("firstRisk", group->firstRisk);
        setText ("secondRisk", group->secondRisk);
    }

    // Finds what a research paper can be about. The first paper after a report is about the company's results.
    void findTopics()
    {
        describeNamesOfPeriods();
        describePeriods();
        describeResults();
        describePeers();
        if (isFirstPaperOnReport())
            setFlag ("newReport");
        else
            describeCompanyBetweenReports();
    }

    // Describes a company between two reports: its prospects, rating and news. Of the old report, only lasting losses remain a topic.
    void describeCompanyBetweenReports()
    {
        if (! keepsLosingMoney())
            removeTopicsOfReport();
        describeProspects();
        if (comparesRatings())
            describeRating();
        describeNews();
    }

    // Looking for a new rating takes long, so only one research paper of three does it.
    bool comparesRatings() const { return seed % 3 == 0 && background.formerPaperDay != 0 && view.isProfitable(); }

    void describeNamesOfPeriods()
    {
        const int quarter = view.latest().quarter, quarterBefore = quarter == 1 ? 4 : quarter - 1;
        const auto year = yearText (view.latest().year), previousYear = yearText (view.latest().year - 1);
        setFlag ("annual", view.isYear());
        setFlag ("firstQuarter", quarter == 1);
        setText ("period", view.isYear() ? year : quarterText (quarter));
        setText ("periodWithYear", view.isYear() ? year : year + quarterText (quarter));
        setText ("periodBefore", view.isYear() ? previousYear : quarterText (quarterBefore));
        setText ("soFar", view.isYear() ? year : soFarText (quarter));
        setText ("soFarWithYear", view.isYear() ? year : year + soFarText (quarter));
        setText ("yearBefore", view.isYear() ? "上年" : samePeriodLastYear);
    }

    void describePeriod (const Period& period, const std::string& nameOfYearBefore, Word income, Word incomeMove, Word result, Word resultMove)
    {
        setText (income, moneyText (period.income));
        setText (incomeMove, growthText (period.incomeGrowth()));
        setText (result, resultText (period.profit));
        setText (resultMove, profitMove (period, nameOfYearBefore));
    }

    // Describes income and profit in the latest quarter or year, in the year so far, in the last whole year, and in the last quarter.
    void describePeriods()
    {
        describePeriod (latestPeriod(), facts.textOf ("yearBefore"), "income", "incomeMove", "result", "profitMove");
        describePeriod (view.yearToDate, facts.textOf ("yearBefore"), "soFarIncome", "soFarIncomeMove", "soFarResult", "soFarMove");
        describePeriod (view.lastWholeYear, yearText (view.lastWholeYearNumber - 1), "yearIncome", "yearIncomeMove", "yearResult", "yearMove");
        describePeriod (view.lastQuarter, samePeriodLastYear, "quarterIncome", "quarterIncomeMove", "quarterResult", "quarterMove");
        setText ("wholeYear", yearText (view.lastWholeYearNumber));
        setText ("profit", moneyText (latestPeriod().profit));
        setText ("soFarProfit", moneyText (view.yearToDate.profit));
    }

    // Describes how much the company earns or loses, and what a research paper can say of that.
    void describeResults()
    {
        setFlag ("loses", ! view.isProfitable());
        setFlag ("profitsAndLosses", view.mixesProfitAndLoss());
        setFlag ("incomeUp", isIncomeUp());
        setFlag ("incomeDown", isIncomeDown());
        if (latestPeriod().changedSign())
            return describeTurn();
        setText ("incomePercent", shortPercent (growthOfIncome()));
        setText ("profitPercent", shortPercent (latestPeriod().growth()));
        setText ("soFarPercent", shortPercent (view.yearToDate.growth()));
        if (! view.isProfitable())
            return describeLosses();
        describeProfit();
        addTopicsOfProfit();
    }

    void describeProfit()
    {
        const double growth = latestPeriod().growth(), incomeGrowth = latestPeriod().incomeGrowth();
        setFlag ("profitUp", isProfitUp());
        setFlag ("profitDown", isProfitDown());
        setFlag ("growsLittle", growth < 10);
        setFlag ("beatsIncome", growth >= incomeGrowth + noticeablePercent);
        setFlag ("lagsIncome", growth <= incomeGrowth - noticeablePercent);
        setFlag ("weakLastQuarter", view.isYear() && view.lastQuarter.growth() <= view.yearToDate.growth() - 10);
        describePeriodBefore();
        if (! view.isYear())
            describeRangeOfGrowth();
        if (! hasFlag ("finance"))                       // banks and the like have no costs of goods
        {
            describeMargin();
            describeGrossMargin();
        }
    }

    // Describes how the profit had changed in the period before the latest one: in percent or, between a profit and a loss, by naming both.
    void describePeriodBefore()
    {
        const int yearOfPeriodBefore = view.latest().year - 1;
        const std::string yearEarlier = view.isYear() ? yearText (yearOfPeriodBefore - 1) : samePeriodLastYear;
        if (periodBefore().changedSign())
            setText ("moveBefore", resultText (periodBefore().profit) + "，" + yearEarlier + "为" + resultText (periodBefore().profitYearBefore));
        else
            setText ("moveBefore", profitMove (periodBefore(), yearEarlier));
    }

    // Describes the net margin: how much of the income is left as profit, and whether that has changed since the year before.
    void describeMargin()
    {
        const double margin = latestPeriod().margin(), marginBefore = latestPeriod().marginYearBefore();
        setText ("margin", percentText (margin));
        setText ("marginBefore", percentText (marginBefore));
        setText ("shortMargin", fixedText (margin, 1) + "%");
        setFlag ("marginUp", margin >= 1.03 * marginBefore);
        setFlag ("marginDown", margin <= 0.97 * marginBefore);
    }

    // Describes the gross margin: how much of the income is left after paying for the goods, and whether that has changed since the year before.
    void describeGrossMargin()
    {
        const double margin = latestReport()->grossMargin, marginBefore = reportOfYearBefore()->grossMargin;
        constexpr double noticeableChange = 0.3;
        setText ("grossMargin", percentText (margin));
        setText ("grossMarginBefore", percentText (marginBefore));
        setText ("shortGrossMargin", shortPercent (margin));
        setFlag ("grossMarginUp", margin >= marginBefore + noticeableChange);
        setFlag ("grossMarginDown", margin <= marginBefore - noticeableChange);
        setFlag ("otherExpenses", areSalesSteady() && areCostsOfGoodsSteady (margin - marginBefore));
    }

    // Whether the cost of goods has changed too little to explain how the profit has changed. Then the reason is other expenses, such as wages.
    bool areCostsOfGoodsSteady (double changeOfGrossMargin) const
    {
        const double changeOfNetMargin = view.yearToDate.margin() - view.yearToDate.marginYearBefore();
        return std::abs (changeOfGrossMargin) < 2 && std::abs (changeOfGrossMargin) < std::abs (changeOfNetMargin) / 3;
    }

    // Adds what a research paper can say of a profit: how it has changed, and why.
    void addTopicsOfProfit()
    {
        addChangesOfGrowth();
        addLongRuns();
        addRecords();
        addTopicIf (hasOnlyProfitChanged(), "about_profitAlone");
        addTopicIf (isProfitSteady(), "about_steadyProfit");
        addTopicIf (hasGrownThisYear() && isGrowthFaster(), "about_fasterQuarter");
        addTopicIf (hasGrownThisYear() && isProfitUp() && isGrowthSlower(), "about_slowerQuarter");
        addTopicIf (hasMarginChangedWithProfit(), "about_margin");
        addTopicIfNoOther ("about_profit");
    }

    bool hasOnlyProfitChanged() const { return (isProfitUp() && ! isIncomeUp()) || (isProfitDown() && ! isIncomeDown()); }
    bool hasMarginChangedWithProfit() const { return (isProfitUp() && hasFlag ("marginUp")) || (isProfitDown() && hasFlag ("marginDown")); }
    bool isGrowthFaster() const { return latestPeriod().growth() >= periodBefore().growth() + 10; }
    bool isGrowthSlower() const { return latestPeriod().growth() <= periodBefore().growth() - 10; }

    void addChangesOfGrowth()
    {
        const double growth = latestPeriod().growth(), growthBefore = periodBefore().growth();
        addTopicIf (growth >= 5 && growthBefore > 0 && isGrowthFaster(), "about_fasterGrowth");
        addTopicIf (isProfitUp() && isGrowthSlower(), "about_slowerGrowth");
        addTopicIf (isProfitUp() && growthBefore <= -1, "about_recovery");
        addTopicIf (isProfitDown() && growthBefore >= 1, "about_newFall");
    }

    // Adds a topic if the profit has risen or fallen for many quarters or years in a row.
    void addLongRuns()
    {
        const auto rises = countInARow ([] (const Period& period) { return period.growth() > 0; });
        const auto falls = countInARow ([] (const Period& period) { return period.growth() < 0; });
        const int longRise = view.isYear() ? 3 : 5, longFall = view.isYear() ? 2 : 3;
        setText ("inARow", std::to_string (std::max (rises, falls)) + (view.isYear() ? "年" : "个季度"));
        addTopicIf (isProfitUp() && rises >= longRise && isStartKnown (rises), "about_longRise");
        addTopicIf (isProfitDown() && falls >= longFall && isStartKnown (falls), "about_longFall");
    }

    // For how many quarters or years something has been so, up to the latest one.
    std::ptrdiff_t countInARow (auto isSo) const { return std::ranges::find_if_not (view.periods, isSo) - view.periods.begin(); }

    // Adds a topic if the profit of a quarter is the highest or the lowest of three years, unless that is usual in this season.
    void addRecords()
    {
        if (view.isYear())
            return;
        const auto earlierQuarters = std::span (view.periods).subspan (1);
        addTopicIf (isProfitUp() && latestPeriod().profit > highestProfit (earlierQuarters) && ! isBestSeason(), "about_highestProfit");
        addTopicIf (isProfitDown() && latestPeriod().profit < lowestProfit (earlierQuarters) && ! isWorstSeason(), "about_lowestProfit");
    }

    bool isBestSeason() const { return latestPeriod().profitYearBefore >= highestProfit (quartersOfLastYear()); }
    bool isWorstSeason() const { return latestPeriod().profitYearBefore <= lowestProfit (quartersOfLastYear()); }
    std::span<const Period> quartersOfLastYear() const { return std::span (view.periods).subspan (4, 4); }

    void describeRangeOfGrowth()
    {
        const auto lastFour = std::span (view.periods).first (4);
        if (std::ranges::any_of (lastFour, &Period::changedSign))        // there is no growth between a profit and a loss
            return;
        const double lowest = std::ranges::min (lastFour, {}, &Period::growth).growth();
        const double highest = std::ranges::max (lastFour, {}, &Period::growth).growth();
        setFlag ("unsteadyProfit", lowest < 0 && highest > 0 && highest - lowest >= 30);
        setText ("worstGrowth", percentOf (lowest));
        setText ("bestGrowth", percentOf (highest));
    }

    // Describes a company that has begun to earn money, or to lose it.
    void describeTurn()
    {
        setFlag ("turned");
        setText ("soFarProfitBefore", moneyText (view.yearToDate.profitYearBefore));
        setText ("margin", percentOf (view.yearToDate.margin()));
        setText ("marginBefore", percentOf (view.yearToDate.marginYearBefore()));
        describeGrossMargin();
        addTopic ("about_turn");
        if (view.isYear())
            return;
        const auto quarters = countInARow ([&] (const Period& quarter) { return (quarter.profit > 0) == view.isProfitable(); });
        setText ("inARow", std::to_string (quarters) + "个季度");
        addTopicIf (quarters > 1, "about_quartersSinceTurn");
    }

    // Describes how much money a company loses, and whether that is more than a year before.
    void describeLosses()
    {
        const auto& latest = latestPeriod();
        const double lossOfFourQuarters = -view.latest().profitOfFourQuarters, difference = std::abs (latest.profit - latest.profitYearBefore);
        setFlag ("losesMore", isLossGreater (latest));
        setFlag ("losesMoreSoFar", isLossGreater (view.yearToDate));
        setText ("profitMove", "比" + facts.textOf ("yearBefore") + (isLossGreater (latest) ? "多亏" : "少亏") + moneyText (difference));
        setText ("lossOfFourQuarters", moneyText (lossOfFourQuarters));
        setText ("lossOfEquity", shortPercent (100 * lossOfFourQuarters / view.latest().equity));
        addTopic ("about_loss");
        addTopic ("about_lossOfEquity");
        addTopicIf (view.isWithinYear() && std::abs (view.yearToDate.growth()) >= 1, "about_lossSoFar");
    }

    void describePeers()
    {
        const auto peers = view.peers();
        if (peers.withGrowth < 5)                        // too few to compare
            return;
        setText ("peersWithGrowth", std::to_string (peers.withGrowth));
        setText ("peersWithProfit", std::to_string (peers.withProfit));
        setText ("peersWithReport", std::to_string (peers.withReport));
        if (view.isProfitable() && ! latestPeriod().changedSign())
            compareGrowthWithPeers (peers.medianGrowth);
    }

    // Compares how the company's profit has grown with what is usual in its industry.
    void compareGrowthWithPeers (double usualGrowth)
    {
        const double lead = latestPeriod().growth() - usualGrowth;       // percentage points
        setText ("lead", fixedText (std::abs (lead), 1));
        setText ("peersMove", growthText (usualGrowth));
        if (usualGrowth > 0)
            setText ("peersPercent", shortPercent (usualGrowth));
        setFlag ("aheadOfPeers", lead >= 5);
        setFlag ("behindPeers", lead <= -5);
        setFlag ("peersFall", usualGrowth < 0);
        addTopicIf (std::abs (lead) >= 15 && ! isProfitSteady(), "about_peers");
    }

    void describeProspects()
    {
        describePrice();
        describeExpectedProfit();
        describeDividend();
    }

    void describePrice()
    {
        const auto& valuation = view.valuation();
        if (valuation.day == 0)                          // the share has no price yet
            return;
        setFlag ("suspended", valuation.day != previousTradingDay());
        setText ("priceDate", dayText (valuation.day));
        if (valuation.pb > 0)
            setText ("pb", fixedText (valuation.pb, 2));
        if (view.medianPe() > 0)
            setText ("medianPe", fixedText (view.medianPe(), 2));
        if (background.formerPaperDay != 0)
            describeMoveSinceLastPaper();
        comparePriceWithEarnings();
    }

    // Compares the price of the share with what the company earns or, if that says nothing, with the book value of what it owns.
    void comparePriceWithEarnings()
    {
        if (view.valuation().pe > 0 && ! view.mixesProfitAndLoss())
            describePriceToEarnings();
        else
            addTopicOfBookValue();
    }

    // Describes the ratio of price to earnings, compared with other shares and with its own past.
    void describePriceToEarnings()
    {
        setText ("pe", fixedText (view.valuation().pe, 2));
        setText ("shortPe", fixedText (view.valuation().pe, 0));         // for headlines
        if (view.isPeComparable())
            comparePeWithIndustry();
        comparePeWithPast();
        addTopicIfNoOther ("about_usualPe");
    }

    void describeMoveSinceLastPaper()
    {
        const double change = exchange.figures().change (article.code, background.formerPaperDay, article.time);
        setText ("lastPaperDate", dayText (background.formerPaperDay));
        setText ("timeSinceLastPaper", spanText (article.time - background.formerPaperDay));
        setText ("pricePercent", shortPercent (change));
        setText ("priceMove", moveText (change));
        setFlag ("priceUp", change >= 12);
        addTopicIf (change >= 12, "about_priceRise");
        addTopicIf (change <= -12, "about_priceFall");
    }

    // Compares the share's ratio of price to earnings with what is usual in its industry.
    void comparePeWithIndustry()
    {
        const double percentDearer = view.percentAboveMedianPe();
        setText ("peGap", shortPercent (percentDearer));
        setText ("exactPeGap", percentText (percentDearer));
        setFlag ("cheaper", percentDearer <= -noticeablePercent);
        setFlag ("dearer", percentDearer >= noticeablePercent);
        setFlag ("muchCheaper", percentDearer <= -10);
        setFlag ("muchDearer", percentDearer >= 10);
        addTopicIf (percentDearer <= -10, "about_cheaper");
        addTopicIf (percentDearer >= 10 && percentDearer < 100, "about_dearer");
        addTopicIf (percentDearer >= 100, "about_twiceAsDear");
    }

    // Finds on how many days of the last year the share's ratio of price to earnings was lower than now.
    void comparePeWithPast()
    {
        const auto ratios = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
        if (ratios.size() != tradingDaysOfYear)          // the share was listed within this year
            return;
        const double ratioNow = ratios.back().value;
        const auto [lowest, highest] = std::ranges::minmax (ratios, {}, &DayFigure::value);
        if (lowest.value <= 0)                           // the company lost money within this year
            return;
        const auto lowerDays = std::ranges::count_if (ratios, [=] (const DayFigure& each) { return each.value < ratioNow; });
        setText ("lowerDays", std::to_string (lowerDays));
        setText ("comparedDays", std::to_string (tradingDaysOfYear));
        setFlag ("lowestPe", ratioNow <= lowest.value);
        setFlag ("highestPe", ratioNow >= highest.value);
        addTopicIf (lowerDays <= tradingDaysOfYear / 10, "about_lowPe");
        addTopicIf (lowerDays >= tradingDaysOfYear * 9 / 10, "about_highPe");
    }

    void describeExpectedProfit()
    {
        if (! view.expected)
            return;
        setFlag ("hasForecast");
        setFlag ("forecastUp", forecast().growth() >= noticeablePercent);
        setFlag ("forecastDown", forecast().growth() <= -noticeablePercent);
        setFlag ("forecastTurns", forecast().changesSign());
        setText ("expectedYear", yearText (forecast().year));
        setText ("expectedProfit", moneyText (forecast().profit));
        setText ("expectedResult", resultText (forecast().profit));
        describeExpectedMove();
        comparePriceWithForecast();
        addTopic ("about_forecast");
        if (forecast().formerForecast > 0)
            describeChangeOfForecast();
        if (! view.isYear())                             // the latest report is that of a quarter of the year that is forecast
            compareForecastWithYearSoFar();
    }

    void describeExpectedMove()
    {
        if (forecast().changesSign())
            return setText ("expectedMove", yearText (forecast().year - 1) + "为" + resultText (forecast().profitOfYearBefore));
        setText ("expectedMove", growthText (forecast().growth()));
        setText ("expectedPercent", shortPercent (forecast().growth()));
    }

    // Compares what the company costs with the profit that analysts expect. A high ratio needs a profit that grows fast.
    void comparePriceWithForecast()
    {
        const double companyValue = view.valuation().value, profit = forecast().profit, growth = forecast().growth();
        if (companyValue <= 0 || profit <= 0)
            return;
        const double ratio = companyValue / profit;
        setText ("expectedPe", fixedText (ratio, 2));
        setText ("shortExpectedPe", fixedText (ratio, 0));
        setFlag ("growsTooSlowly", ratio >= 25 && growth < ratio / 3);
        setFlag ("growsFastEnough", ratio >= 12 && growth >= ratio);
    }

    void describeChangeOfForecast()
    {
        const double revision = increaseInPercent (forecast().formerForecast, forecast().profit);
        setText ("expectedBefore", moneyText (forecast().formerForecast));
        setText ("revision", fixedText (std::abs (revision), 1) + "%");
        setFlag ("forecastRaised", revision >= 2);
        setFlag ("forecastLowered", revision <= -2);
        addTopicIf (std::abs (revision) >= 2, "about_newForecast");
    }

    // Compares what the company has earned this year with the profit that analysts expect of the whole year.
    void compareForecastWithYearSoFar()
    {
        const double earned = view.latest().profitYearToDate, expected = forecast().profit;
        setText ("earnedPart", shortPercent (100 * earned / expected));
        if (earned >= expected || profitInRestOfLastYear() <= 0)
            return;
        setText ("earnedPartBefore", shortPercent (100 * view.latest().profitYearToDateBefore / forecast().profitOfYearBefore));
        describeRestOfYear (expected - earned);
    }

    double profitInRestOfLastYear() const { return forecast().profitOfYearBefore - view.latest().profitYearToDateBefore; }

    // Describes how much the company must still earn this year to reach the profit that analysts expect.
    void describeRestOfYear (double missingProfit)
    {
        constexpr const char* restAfterQuarter[] { "后三季度", "下半年", "四季度" };
        const double neededGrowth = increaseInPercent (profitInRestOfLastYear(), missingProfit);
        setText ("rest", restAfterQuarter[view.latest().quarter - 1]);
        setText ("restProfit", moneyText (missingProfit));
        setText ("restMove", growthText (neededGrowth));
        setText ("restPercent", shortPercent (neededGrowth));
        setFlag ("restSteady", std::abs (neededGrowth) < noticeablePercent);
        setFlag ("restMayFall", neededGrowth <= 0);
        setFlag ("restMustRise", neededGrowth >= 15);
        addTopicIf (view.latest().quarter > 1, "about_progress");
    }

    void describeDividend()
    {
        const double dividend = exchange.yearlyDividend (article.code, article.time);
        if (dividend <= 0 || view.valuation().price <= 0)
            return;
        const double yield = 100 * dividend / view.valuation().price;
        setText ("yield", percentText (yield));
        setText ("shortYield", fixedText (yield, 1) + "%");
        setText ("dividend", fixedText (dividend, 2));
        setFlag ("paysMuch", yield >= 2.5);
        if (! hasFlag ("paysMuch") || ! hasSteadyProfit())
            return;
        setText ("payout", shortPercent (yield * view.valuation().pe));         // pe is the price as a multiple of the profit
        addTopic ("about_dividend");
    }

    // Describes the latest news on the company if it has a subject that matters to research papers, and lets half of them be about it.
    void describeNews()
    {
        if (! areThereNews())
            return;
        const auto news = background.findNews();
        const auto* subject = std::ranges::find_if (subjectsOfNews, [&] (Mark each) { return news.has (each); });
        if (subject == std::end (subjectsOfNews))
            return;
        setFlag (*subject);
        setText ("newsDate", dayText (background.newsDay));
        for (const Word detail : detailsOfNews)
            setText (detail, news.textOf (detail));
        if (isSumInNewsKnown())
            describeSumOfMoney (percentOfIncomeInNews());
        addTopicForHalfOfPapers ("about_news");
    }

    // The news tells a sum in percent of one year's income, and only the income of the last whole year is known here.
    bool isSumInNewsKnown() const { return isKnown ("dealPart") && facts.textOf ("year") == std::to_string (view.lastWholeYearNumber); }
    double percentOfIncomeInNews() const { return std::stod (facts.textOf ("dealPart")); }               // the text is "12.50%"

    // Describes how large a sum of money is for the company, beside its income, its value and its profit.
    void describeSumOfMoney (double percentOfIncome)
    {
        const auto& year = view.lastWholeYear;
        const double sum = year.income * percentOfIncome / 100, companyValue = view.valuation().value;
        const double percentForNewShareholders = 100 * sum / (companyValue + sum);       // if they pay this sum to the company
        setText ("shortDealPart", shortPercent (percentOfIncome));
        if (companyValue > 0)
            setText ("dilution", shortPercent (percentForNewShareholders));
        if (! hasSteadyProfit())
            return;
        setText ("dealProfit", moneyText (sum * year.profit / year.income));
        setText ("dealPartOfProfit", shortPercent (100 * sum / year.profit));
    }

    // Writes the headline about one of the possible topics, drawn at random. If it lacks a figure for that, it takes the next topic.
    void writeHeadline()
    {
        constexpr uint64_t topics = 0x7e5;               // gives them random numbers of their own
        const auto firstChoice = randomBits (seed, topics);
        for (size_t i = 0; i < possibleTopics.size(); ++i)
            if (writeHeadlineAbout (possibleTopics[(firstChoice + i) % possibleTopics.size()]))
                return;
    }

    // Writes a headline about a topic, and returns whether all figures for it are known.
    bool writeHeadlineAbout (Mark topic)
    {
        constexpr unsigned firstVersion = 0;
        auto factsOfTopic = factsAbout (topic);
        const auto headline = say (headlinesOfResearch(), factsOfTopic, seed, firstVersion);
        if (! isComplete (headline))
            return false;
        facts = std::move (factsOfTopic);
        setText ("headline", headline[0]);
        return true;
    }

    ArticleFacts factsAbout (Mark topic) const
    {
        auto result = facts;
        result.mark (topic);
        for (const auto& grouped : groupedTopics)
            if (grouped.topic == topic)
                result.mark (grouped.group);
        return result;
    }

    void describeDebts()
    {
        std::vector<double> debtsOfIndustry;
        for (const auto& member : view.industry->members)
            if (const auto report = exchange.figures().financial (member, article.time))
                debtsOfIndustry.push_back (report->debtRatio);
        const double debt = latestReport()->debtRatio;   // percent of what the company owns
        const double median = medianOf (std::move (debtsOfIndustry));
        setText ("debt", percentText (debt));
        setText ("medianDebt", percentText (median));
        setFlag ("indebted", debt >= 55 && debt >= median + 5);
        setFlag ("littleDebt", debt <= 35 && debt <= median - 5);
    }

    // Finds whether unpaid bills and unsold goods grow much faster than the company's income.
    void describeUnpaidBillsAndUnsoldGoods()
    {
        const auto report = latestReport(), reportBefore = reportOfYearBefore();
        const double growthOfUnpaid = increaseInPercent (reportBefore->receivables, report->receivables);
        const double growthOfUnsold = increaseInPercent (reportBefore->inventories, report->inventories);
        const double growthOfIncome = std::max (0.0, view.yearToDate.incomeGrowth()), riskyGrowth = growthOfIncome + 20;
        setText ("unpaidMove", growthText (growthOfUnpaid));
        setText ("unsoldMove", growthText (growthOfUnsold));
        setFlag ("unpaidBillsGrow", growthOfUnpaid >= riskyGrowth);
        setFlag ("unsoldGoodsGrow", growthOfUnsold >= riskyGrowth);
    }

    void describeRating()
    {
        if (! view.hasReport())
            return setText ("rating", "--");
        const auto rating = view.rating();
        setText ("rating", nameOf (rating));
        setFlag ("recommended", rating >= Rating::add);
        if (view.isProfitable())
            explainRating();
        if (background.formerPaperDay == 0)
            setText ("ratingText", std::string ("首次给予“") + nameOf (rating) + "”评级");
        else
            compareRatingWithLastPaper (rating);
    }

    // Names the reasons for a rating: how the profit grows, and what the share costs.
    void explainRating()
    {
        const auto period = view.expected ? "市场预期" + yearText (forecast().year) : facts.textOf ("soFar");
        const auto growth = hasTurnedToProfit() ? "扭亏为盈" : "利润" + growthText (view.ratedGrowth());
        setText ("basis", period + growth);
        setText ("priceText", view.isPeComparable() ? comparedPeText (view.percentAboveMedianPe()) : "市盈率无可比较");
    }

    // Says how a share's ratio of price to earnings compares with the median of its industry. Less than 10% count as no difference.
    static std::string comparedPeText (double percentHigher)
    {
        if (std::abs (percentHigher) < 10)
            return "市盈率与行业中位数相当";
        return (percentHigher > 0 ? "市盈率比行业中位数高" : "市盈率比行业中位数低") + shortPercent (percentHigher);
    }

    // Tells whether the rating has changed since the last research paper, and why.
    void compareRatingWithLastPaper (Rating rating)
    {
        const AnalystView formerView (exchange, article.code, background.formerPaperDay);
        const auto formerRating = formerView.rating();
        setText ("ratingText", changeOfRating (formerRating, rating));
        if (rating != formerRating && isGrowthKnown (view) && isGrowthKnown (formerView))
            explainNewRating (formerView);
    }

    // Names the reasons for a rating that is higher or lower than in the last research paper.
    void explainNewRating (const AnalystView& formerView)
    {
        const bool isHigher = view.rating() > formerView.rating();
        const auto &higherRated = isHigher ? view : formerView, &lowerRated = isHigher ? formerView : view;
        setFlag ("upgraded", isHigher);
        setFlag ("downgraded", ! isHigher);
        setFlag ("becauseOfGrowth", higherRated.growthPoints() > lowerRated.growthPoints());
        setFlag ("becauseOfPrice", higherRated.pricePoints() > lowerRated.pricePoints());
        setFlag ("becauseOfReport", higherRated.latestPoints() > lowerRated.latestPoints());
        setText ("roseOrFell", isHigher ? "升" : "降");
        setText ("peBefore", knownText (formerView.valuation().pe));
        setText ("medianPeBefore", knownText (formerView.medianPe()));
        compareGrowthWithLastPaper (formerView.ratedGrowth(), view.ratedGrowth());
        possibleTopics = { "about_newRating" };
    }

    void compareGrowthWithLastPaper (double growthBefore, double growthNow)
    {
        const auto before = percentOf (growthBefore), now = percentOf (growthNow);
        setFlag ("ratedProfitUp", growthNow > 0);
        setText ("ratedPercent", shortPercent (growthNow));
        setText ("ratedMove", before == now ? "仍为" + now : "由" + before + "变为" + now);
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
