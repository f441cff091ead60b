// What research papers tell: a topic that follows from a company's figures, what speaks for the share and against it, and the house's own rating.
#include "ArticleResearch.h"

#include <algorithm>
#include <array>

#include "AnalystView.h"
#include "ArticleReporter.h"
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

// Flags that stand for several topics, as some sentences fit all of them.
struct GroupedTopic { Flag group, topic; };
constexpr GroupedTopic groupedTopics[] {
    { "about_growth", "about_fasterGrowth" }, { "about_growth", "about_slowerGrowth" }, { "about_growth", "about_recovery" },
    { "about_growth", "about_newFall" }, { "about_growth", "about_profit" },
    { "about_causes", "about_profitAlone" }, { "about_causes", "about_steadyProfit" }, { "about_causes", "about_margin" },
    { "about_valuation", "about_cheaper" }, { "about_valuation", "about_dearer" }, { "about_valuation", "about_twiceAsDear" },
    { "about_valuation", "about_usualPe" }, { "about_valuation", "about_dividend" }
};

using Topic = Flag;                                      // what a research paper is about: a flag that begins with "about_"
constexpr Flag subjectsOfNews[] { "order", "abroad", "supply", "lostOrder", "purchase", "placement", "plant", "price", "halt", "lawsuit", "drug" };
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
        return growthText (period.profitGrowth());
    return (period.profit > period.profitYearBefore ? "亏损同比收窄" : "亏损同比扩大") + percentText (period.profitGrowth());        // percentText drops the sign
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
bool isLossGreater (const Period& period) { return period.profitGrowth() < 0; }                // than a year before
bool isGrowthKnown (const AnalystView& its) { return its.hasFinancialReport() && its.isProfitable() && ! std::isnan (its.ratedGrowth()); }
bool isComplete (const std::vector<std::string>& headline) { return ! headline.empty() && ! headline[0].starts_with ("，"); }    // "甲，乙", not "，乙"

// How a rating has changed: "维持“买入”评级".
std::string changeOfRating (Rating before, Rating now)
{
    const std::string nameBefore = nameOf (before), name = nameOf (now);
    if (now == before)
        return "维持“" + name + "”评级";
    return "评级由“" + nameBefore + (now > before ? "”上调至“" : "”下调至“") + name + "”";
}

// Finds the facts that the sentences of a research paper can name: words such as "income", flags such as "profitUp", and tables.
class ResearchPaper
{
public:
    ResearchPaper (const Exchange& itsExchange, const Article& itsArticle, const Background& itsBackground, uint64_t itsSeed)
        : exchange (itsExchange), article (itsArticle), background (itsBackground), seed (itsSeed),
          company (exchange, article.code, article.time) {}

    // Chooses what a research paper is about, and writes its headline.
    void findHeadline()
    {
        setText ("name", article.name);
        setFlag ("riskWarning", article.name.find ("ST") != std::string::npos);          // the exchange adds these letters to the name
        describeIndustry();
        if (company.hasFinancialReport())
            describeCompany();
        else
            addTopic ("about_noFinancialReport");
        writeHeadline();
    }

    // Finds what the text below the headline tells, as far as it wasn't already looked up for the headline.
    void findBody()
    {
        if (! areProspectsKnown())
            describeProspects();
        if (! isKnown ("rating"))
            describeRating();
        if (company.hasFinancialReport() && company.industry != nullptr && sellsGoods())
        {
            describeDebts();
            describeUnpaidBillsAndUnsoldGoods();
        }
        addTablesAndChart (exchange, article, company, facts);
    }

    ArticleFacts facts;

private:
    void setText (Word word, std::string text) { facts.tell (word, std::move (text)); }
    void setTextIfPositive (Word word, double number) { if (number > 0) setText (word, fixedText (number, 2)); }
    void setFlag (Flag flag, bool isSo = true) { facts.setFlag (flag, isSo); }
    bool hasFlag (Flag flag) const { return facts.has (flag); }
    bool isKnown (Word word) const { return ! facts.textOf (word).empty(); }
    const AnalystView::Expected& forecast() const { return *company.profitForecast; }
    bool areProspectsKnown() const { return ! hasFlag ("newReport"); }           // else the headline is about the report
    bool sellsGoods() const { return ! hasFlag ("finance"); }                    // unlike banks
    bool isReportNew() const { return article.time < company.published() + 45 * secondsPerDay; }
    bool isFirstPaperOnReport() const { return isReportNew() && background.lastResearchDay < company.published(); }
    bool isStartOfRunKnown (std::ptrdiff_t periodsInARow) const { return periodsInARow < std::ssize (company.periods); }
    double growthOfIncome() const { return latestPeriod().changedSign() ? company.yearToDate.incomeGrowth() : latestPeriod().incomeGrowth(); }
    bool areSalesSteady() const { return std::abs (company.yearToDate.incomeGrowth()) < 20; }
    bool isIncomeClearlyUp() const { return growthOfIncome() >= noticeablePercent; }
    bool isIncomeClearlyDown() const { return growthOfIncome() <= -noticeablePercent; }
    bool isProfitClearlyUp() const { return latestPeriod().profitGrowth() >= noticeablePercent; }
    bool isProfitClearlyDown() const { return latestPeriod().profitGrowth() <= -noticeablePercent; }
    bool isProfitSteady() const { return ! isProfitClearlyUp() && ! isProfitClearlyDown(); }
    bool hasGrownThisYear() const { return company.isWithinYear() && company.yearToDate.profitGrowth() >= 5; }
    bool hasLossChangedThisYear() const { return company.isWithinYear() && std::abs (company.yearToDate.profitGrowth()) >= 1; }
    bool keepsEarningMoney() const { return company.isProfitable() && ! latestPeriod().changedSign(); }
    bool keepsLosingMoney() const { return ! company.isProfitable() && ! latestPeriod().changedSign(); }
    bool hasTurnedToProfit() const { return company.isProfitable() && std::isnan (company.ratedGrowth()); }      // from a loss, there is no growth
    bool hasSteadyProfit() const { return company.isProfitable() && ! company.hasLossAndProfit(); }
    bool isTradingSuspended() const { return company.valuation().day != midnightOf (tradingDayNumber (beijingMidnight (article.time) - 1)); }
    void addTopic (Topic topic) { possibleTopics.push_back (topic); }
    void addTopicIf (bool isTrue, Topic topic) { if (isTrue) addTopic (topic); }
    void addTopicIfNoOther (Topic topic) { addTopicIf (possibleTopics.empty(), topic); }
    // The book value is a topic for companies that only lose money. For one with profits and losses, any other topic is better.
    void addTopicOfBookValue() { addTopicIf (! company.hasLossAndProfit() || possibleTopics.empty(), "about_bookValue"); }
    void removeOutdatedTopics() { if (! keepsLosingMoney()) possibleTopics.clear(); }    // lasting losses stay a topic
    void addFrequentTopic (Topic topic) { possibleTopics.resize (2 * possibleTopics.size(), topic); }    // half of the papers are about it
    const Period& latestPeriod() const { return company.periods[0]; }       // a quarter, or a whole year if its report is the latest one
    const Period& periodBefore() const { return company.periods[1]; }
    auto latestReport() const { return exchange.figures().financial (article.code, article.time); }
    auto reportOfYearBefore() const { return exchange.figures().ofQuarter (article.code, company.latest().year - 1, company.latest().quarter); }

    void describeIndustry()
    {
        if (company.industry == nullptr)
            return;
        const auto& name = company.industry->name;
        setText ("industry", industryText (name));
        const auto* group = std::ranges::find_if (industryGroups, [&] (const IndustryGroup& each) { return each.has (name); });
        if (group == std::end (industryGroups))
            return;
        setFlag ("finance", group->isFinance);
        setText ("whatToWatch", group->whatToWatch);
        setText ("firstRisk", group->firstRisk);
        setText ("secondRisk", group->secondRisk);
    }

    // Collects what a research paper can say about a company. The first paper on a new report tells of the results, any other also of the prospects.
    void describeCompany()
    {
        setNamesOfPeriods();
        describeIncomeAndProfit();
        describeResults();
        compareWithIndustry();
        if (isFirstPaperOnReport())
            setFlag ("newReport");
        else
            describeProspectsAndNews();
    }

    // Collects what a research paper can say about a company whose latest financial report is no longer new.
    void describeProspectsAndNews()
    {
        removeOutdatedTopics();
        describeProspects();
        if (canHeadlineBeAboutRating())                  // otherwise, the rating is only given below the headline
            describeRating();
        describeNews();
    }

    // Comparing a rating with the last one takes long, so only one research paper of three does it for its headline.
    bool canHeadlineBeAboutRating() const { return seed % 3 == 0 && background.lastResearchDay != 0 && company.isProfitable(); }

    void setNamesOfPeriods()
    {
        const int quarter = company.latest().quarter, quarterBefore = quarter == 1 ? 4 : quarter - 1;
        const auto year = yearText (company.latest().year), previousYear = yearText (company.latest().year - 1);
        setFlag ("annual", company.isReportAnnual());
        setFlag ("firstQuarter", quarter == 1);
        setText ("period", company.isReportAnnual() ? year : quarterText (quarter));
        setText ("periodWithYear", company.isReportAnnual() ? year : year + quarterText (quarter));
        setText ("periodBefore", company.isReportAnnual() ? previousYear : quarterText (quarterBefore));
        setText ("soFar", company.isReportAnnual() ? year : soFarText (quarter));
        setText ("soFarWithYear", company.isReportAnnual() ? year : year + soFarText (quarter));
        setText ("yearBefore", company.isReportAnnual() ? "上年" : samePeriodLastYear);
    }

    // Tells in a research paper the income and the profit of a period, such as a quarter, and how both have changed
    // since the year before. The last four parameters name the gaps in the paper's prepared sentences that are filled.
    void describePeriod (const Period& period, const std::string& nameOfYearBefore,
                         Word forIncome, Word forIncomeMove, Word forProfit, Word forProfitMove)
    {
        setText (forIncome, moneyText (period.income));
        setText (forIncomeMove, growthText (period.incomeGrowth()));
        setText (forProfit, resultText (period.profit));

        // "同比增长5.00%" (grew by 5%) or, if a profit follows a loss, "2024年为净亏损1.25亿元" (in 2024, a loss of 125 million).
        // The words "2024年" are `nameOfYearBefore`
        setText (forProfitMove, profitMove (period, nameOfYearBefore));
    }

    // Tells in a research paper a company's income and profit in several periods, and how both have changed since the
    // year before. The paper's prepared sentences have gaps with names. describePeriod() fills four of these gaps: with
    // the income, its change, the profit, and its change.
    void describeIncomeAndProfit()
    {
        // What the paper calls the year before: "上年同期" (the same period last year), or "上年" (last year)
        const auto nameOfYearBefore = facts.textOf ("yearBefore");
        const auto yearBeforeLastWholeYear = yearText (company.lastWholeYearNumber - 1);

        // The latest period: a quarter or, after a yearly report, a year
        describePeriod (latestPeriod(), nameOfYearBefore, "income", "incomeMove", "result", "profitMove");

        // From January to the end of the latest quarter
        describePeriod (company.yearToDate, nameOfYearBefore, "soFarIncome", "soFarIncomeMove", "soFarResult", "soFarMove");

        // The last whole year, and the latest quarter alone
        describePeriod (company.lastWholeYear, yearBeforeLastWholeYear, "yearIncome", "yearIncomeMove", "yearResult", "yearMove");
        describePeriod (company.lastQuarter, samePeriodLastYear, "quarterIncome", "quarterIncomeMove", "quarterResult", "quarterMove");
        setText ("wholeYear", yearText (company.lastWholeYearNumber));

        // Some sentences need only the sum of a profit: "1.25亿元" (125 million)
        setText ("profit", moneyText (latestPeriod().profit));
        setText ("soFarProfit", moneyText (company.yearToDate.profit));
    }

    // Collects what a research paper can say about a company's results: whether it earns or loses money, and how that
    // has changed. setFlag selects sentences for the paper, and setText fills the placeholders in them.
    void describeResults()
    {
        setFlag ("loses", ! company.isProfitable());

        // Such as a loss last year, and a profit in this one
        setFlag ("profitsAndLosses", company.hasLossAndProfit());
        setFlag ("incomeUp", isIncomeClearlyUp());
        setFlag ("incomeDown", isIncomeClearlyDown());

        // From a loss to a profit or back, there is no growth in percent
        if (latestPeriod().changedSign())
            return describeTurn();
        setText ("incomePercent", shortPercent (growthOfIncome()));
        setText ("profitPercent", shortPercent (latestPeriod().profitGrowth()));
        setText ("soFarPercent", shortPercent (company.yearToDate.profitGrowth()));
        if (! company.isProfitable())
            return describeLosses();
        describeProfit();

        // Topics are what the headline can be about
        addTopicsOfProfit();
    }

    // Collects what a research paper can say about a company's profit: how many percent it has grown since the year
    // before, and what part of the income is left as profit (the margin). setFlag selects sentences for the paper.
    void describeProfit()
    {
        const double profitGrowth = latestPeriod().profitGrowth(), incomeGrowth = latestPeriod().incomeGrowth();
        setFlag ("profitUp", isProfitClearlyUp());
        setFlag ("profitDown", isProfitClearlyDown());
        setFlag ("growsLittle", profitGrowth < 10);
        setFlag ("beatsIncome", profitGrowth >= incomeGrowth + noticeablePercent);
        setFlag ("lagsIncome", profitGrowth <= incomeGrowth - noticeablePercent);
        describeProfitOfPeriodBefore();

        // A paper on a whole year tells if the profit grew much less in the last quarter than in the whole year.
        // A paper on a quarter compares the last four quarters instead
        if (company.isReportAnnual())
        {
            const double growthInYear = company.yearToDate.profitGrowth(), growthInLastQuarter = company.lastQuarter.profitGrowth();
            setFlag ("weakLastQuarter", growthInLastQuarter <= growthInYear - 10);
        }
        else
            describeGrowthInLastFourQuarters();

        // Not for banks and insurers, which sell no goods
        if (sellsGoods())
        {
            describeMargin();
            describeGrossMargin();
        }
    }

    // Tells how the profit had changed in the period before the latest one. A research paper on the year 2025 compares
    // 2024 with 2023. A paper on the second quarter of 2025 compares the first quarters of 2025 and 2024.
    void describeProfitOfPeriodBefore()
    {
        const auto nameOfYearEarlier = company.isReportAnnual() ? yearText (company.latest().year - 2) : samePeriodLastYear;
        const auto change = profitMove (periodBefore(), nameOfYearEarlier);

        // Usually, the change is a percentage: "同比增长5.00%" (grew by 5%).
        if (! periodBefore().changedSign())
            return setText ("moveBefore", change);

        // From a loss in 2023 to a profit in 2024, there is no percentage, and `change` only tells the loss of 2023:
        // "2023年为净亏损1.25亿元". Put the profit of 2024 before that text: "净利润2.00亿元，2023年为净亏损1.25亿元".
        setText ("moveBefore", resultText (periodBefore().profit) + "，" + change);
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

    // The gross margin is the percentage of a company's income that is left after paying for the goods it sold. This
    // tells in a research paper how the gross margin has changed since the year before. setFlag selects prepared
    // sentences for the paper, and setText fills the gaps in them.
    void describeGrossMargin()
    {
        const double margin = latestReport()->grossMargin, marginBefore = reportOfYearBefore()->grossMargin;
        setText ("grossMargin", percentText (margin));
        setText ("grossMarginBefore", percentText (marginBefore));
        setText ("shortGrossMargin", shortPercent (margin));

        // A change from 30% to 30.3% is worth telling
        constexpr double noticeableChange = 0.3;
        setFlag ("grossMarginUp", margin >= marginBefore + noticeableChange);
        setFlag ("grossMarginDown", margin <= marginBefore - noticeableChange);

        // The profit may have changed for another reason, such as wages
        setFlag ("otherExpenses", hasProfitChangedByOtherExpenses (margin - marginBefore));
    }

    // Whether the profit has changed because of other expenses, such as wages: sales and the cost of goods have changed too little to explain it.
    bool hasProfitChangedByOtherExpenses (double changeOfGrossMargin) const
    {
        const double changeOfNetMargin = company.yearToDate.margin() - company.yearToDate.marginYearBefore();
        return areSalesSteady() && std::abs (changeOfGrossMargin) < 2 && std::abs (changeOfGrossMargin) < std::abs (changeOfNetMargin) / 3;
    }

    // Proposes topics for the headline of a research paper on a company that earns money: how its profit has changed
    // since the year before, and why. One of the topics is chosen later.
    void addTopicsOfProfit()
    {
        // Whether the profit grows faster or more slowly than before, how long it has risen or fallen, and records
        addChangesOfGrowth();
        addLongRuns();
        addRecords();

        addTopicIf (hasOnlyProfitChanged(), "about_profitAlone");
        addTopicIf (isProfitSteady(), "about_steadyProfit");

        // The profit has grown this year, and its growth was faster or slower in the latest quarter than before.
        addTopicIf (hasGrownThisYear() && isGrowthFaster(), "about_fasterQuarter");
        addTopicIf (hasGrownThisYear() && isProfitClearlyUp() && isGrowthSlower(), "about_slowerQuarter");

        // The margin, which is the part of the income that is left as profit, has risen or fallen with the profit.
        addTopicIf (hasMarginChangedToo(), "about_margin");
        addTopicIfNoOther ("about_profit");
    }

    bool hasOnlyProfitChanged() const { return (isProfitClearlyUp() && ! isIncomeClearlyUp()) || (isProfitClearlyDown() && ! isIncomeClearlyDown()); }
    bool hasMarginChangedToo() const { return (isProfitClearlyUp() && hasFlag ("marginUp")) || (isProfitClearlyDown() && hasFlag ("marginDown")); }
    bool isGrowthFaster() const { return latestPeriod().profitGrowth() >= periodBefore().profitGrowth() + 10; }
    bool isGrowthSlower() const { return latestPeriod().profitGrowth() <= periodBefore().profitGrowth() - 10; }

    // Adds topics on how the growth of the profit has changed since the quarter or year before.
    void addChangesOfGrowth()
    {
        const double percentNow = latestPeriod().profitGrowth(), percentBefore = periodBefore().profitGrowth();
        addTopicIf (percentNow >= 5 && percentBefore > 0 && isGrowthFaster(), "about_fasterGrowth");
        addTopicIf (isProfitClearlyUp() && isGrowthSlower(), "about_slowerGrowth");
        addTopicIf (isProfitClearlyUp() && percentBefore <= -1, "about_recovery");
        addTopicIf (isProfitClearlyDown() && percentBefore >= 1, "about_newFall");
    }

    // Proposes a topic for the headline of a research paper if the profit has risen, or has fallen, for many quarters
    // or years in a row. Each of them is compared with the year before.
    void addLongRuns()
    {
        const auto rises = countInARow ([] (const Period& period) { return period.profitGrowth() > 0; });
        const auto falls = countInARow ([] (const Period& period) { return period.profitGrowth() < 0; });
        const int longRise = company.isReportAnnual() ? 3 : 5, longFall = company.isReportAnnual() ? 2 : 3;

        // Both counts end with the latest period, so one of them is 0. The text is "3年" (years) or "3个季度" (quarters)
        setText ("inARow", std::to_string (std::max (rises, falls)) + (company.isReportAnnual() ? "年" : "个季度"));

        // If the run began before the oldest known period, its length isn't known
        addTopicIf (isProfitClearlyUp() && rises >= longRise && isStartOfRunKnown (rises), "about_longRise");
        addTopicIf (isProfitClearlyDown() && falls >= longFall && isStartOfRunKnown (falls), "about_longFall");
    }

    // For how many quarters or years something has been so, up to the latest one.
    std::ptrdiff_t countInARow (auto isSo) const { return std::ranges::find_if_not (company.periods, isSo) - company.periods.begin(); }

    // Adds a topic if the profit of a quarter is the highest or the lowest of three years, unless that is usual in this season.
    void addRecords()
    {
        if (company.isReportAnnual())
            return;
        const auto earlierQuarters = std::span (company.periods).subspan (1);
        addTopicIf (isProfitClearlyUp() && latestPeriod().profit > highestProfit (earlierQuarters) && ! isBestSeason(), "about_highestProfit");
        addTopicIf (isProfitClearlyDown() && latestPeriod().profit < lowestProfit (earlierQuarters) && ! isWorstSeason(), "about_lowestProfit");
    }

    bool isBestSeason() const { return latestPeriod().profitYearBefore >= highestProfit (quartersOfLastYear()); }
    bool isWorstSeason() const { return latestPeriod().profitYearBefore <= lowestProfit (quartersOfLastYear()); }
    std::span<const Period> quartersOfLastYear() const { return std::span (company.periods).subspan (4, 4); }

    // Finds the lowest and the highest growth of the profit in the latest four quarters.
    void describeGrowthInLastFourQuarters()
    {
        const auto latestFourQuarters = std::span (company.periods).first (4);
        if (! std::ranges::all_of (latestFourQuarters, &Period::isProfitGrowthKnown))
            return;
        const double lowest = std::ranges::min (latestFourQuarters, {}, &Period::profitGrowth).profitGrowth();
        const double highest = std::ranges::max (latestFourQuarters, {}, &Period::profitGrowth).profitGrowth();
        setFlag ("unsteadyProfit", lowest < 0 && highest > 0 && highest - lowest >= 30);
        setText ("worstGrowth", percentOf (lowest));
        setText ("bestGrowth", percentOf (highest));
    }

    // Describes a company that has begun to earn money, or to lose it.
    void describeTurn()
    {
        setFlag ("turned");
        setText ("soFarProfitBefore", moneyText (company.yearToDate.profitYearBefore));
        setText ("margin", percentOf (company.yearToDate.margin()));
        setText ("marginBefore", percentOf (company.yearToDate.marginYearBefore()));
        describeGrossMargin();
        addTopic ("about_turn");
        if (company.isReportAnnual())                    // then the latest periods are years, not quarters
            return;
        const auto quarters = countInARow ([&] (const Period& quarter) { return (quarter.profit > 0) == company.isProfitable(); });
        setText ("inARow", std::to_string (quarters) + "个季度");
        addTopicIf (quarters > 1, "about_quartersSinceTurn");
    }

    // Collects what a research paper can say about a company that loses money. setFlag selects sentences for the paper,
    // setText fills the placeholders in them, and addTopic proposes a topic for the headline.
    void describeLosses()
    {
        // The latest period is a quarter or, after a yearly report, a whole year
        const double changeOfLoss = std::abs (latestPeriod().profit - latestPeriod().profitYearBefore);
        setFlag ("losesMore", isLossGreater (latestPeriod()));

        // From January to the end of the latest quarter
        setFlag ("losesMoreSoFar", isLossGreater (company.yearToDate));

        // "比上年多亏1.25亿元": lost 125 million yuan more than last year
        const char* lostMoreOrLess = hasFlag ("losesMore") ? "多亏" : "少亏";
        setText ("profitMove", "比" + facts.textOf ("yearBefore") + lostMoreOrLess + moneyText (changeOfLoss));

        // Compare the loss of a year with the equity: what the company owns, less its debts
        const double lossOfFourQuarters = -company.latest().profitOfFourQuarters;
        setText ("lossOfFourQuarters", moneyText (lossOfFourQuarters));
        setText ("lossOfEquity", shortPercent (100 * lossOfFourQuarters / company.latest().equity));
        addTopic ("about_loss");
        addTopic ("about_lossOfEquity");
        addTopicIf (hasLossChangedThisYear(), "about_lossSoFar");
    }

    // Compares the company with the others of its industry, if there are enough of them.
    void compareWithIndustry()
    {
        const auto peers = company.peers();
        if (peers.withKnownGrowth < 5)
            return;
        setText ("peersWithGrowth", std::to_string (peers.withKnownGrowth));
        setText ("peersWithProfit", std::to_string (peers.withProfit));
        setText ("peersWithReport", std::to_string (peers.withReport));
        if (keepsEarningMoney())
            compareGrowthWithPeers (peers.medianGrowth);
    }

    // Tells in a research paper whether the company's profit has grown faster than is usual among its peers, the
    // companies of its industry. setFlag selects sentences for the paper, and setText fills the placeholders in them.
    void compareGrowthWithPeers (double usualGrowth)
    {
        // 5 if the company's profit has grown by 15%, and 10% is usual
        const double lead = latestPeriod().profitGrowth() - usualGrowth;
        setText ("lead", fixedText (std::abs (lead), 1));
        setText ("peersMove", growthText (usualGrowth));

        // Some sentences say that the peers "grew by {peersPercent}". Without this text, no such sentence is used
        if (usualGrowth > 0)
            setText ("peersPercent", shortPercent (usualGrowth));
        setFlag ("aheadOfPeers", lead >= 5);
        setFlag ("behindPeers", lead <= -5);
        setFlag ("peersFall", usualGrowth < 0);

        // Headlines about peers also say that the company's own profit rose or fell, so a steady profit doesn't fit
        addTopicIf (std::abs (lead) >= 15 && ! isProfitSteady(), "about_peers");
    }

    void describeProspects()
    {
        describePrice();
        describeExpectedProfit();
        describeDividend();
    }

    // Collects what a research paper can say about the price of the share, and how that compares with the company's earnings or its book value.
    void describePrice()
    {
        if (company.valuation().day == 0)                // the share has no price yet
            return;
        setFlag ("suspended", isTradingSuspended());
        setText ("priceDate", dayText (company.valuation().day));
        setTextIfPositive ("pb", company.valuation().pb);
        setTextIfPositive ("medianPe", company.medianPe());
        if (background.lastResearchDay != 0)
            describePriceSinceLastResearch();
        if (company.isPriceToEarningsMeaningful())
            describePriceToEarnings();
        else
            addTopicOfBookValue();
    }

    // Tells in a research paper whether the share is cheap or expensive. This is measured by the ratio of price to
    // earnings (pe): how many yearly profits the company costs.
    void describePriceToEarnings()
    {
        setText ("pe", fixedText (company.valuation().pe, 2));

        // For headlines, without decimals
        setText ("shortPe", fixedText (company.valuation().pe, 0));
        if (company.isPeComparable())
            comparePeWithIndustry();
        comparePeWithPast();

        // If nothing remarkable was found so far, the headline can say that the ratio is as usual
        addTopicIfNoOther ("about_usualPe");
    }

    void describePriceSinceLastResearch()
    {
        const double percentage = exchange.figures().change (article.code, background.lastResearchDay, article.time);
        setText ("lastPaperDate", dayText (background.lastResearchDay));
        setText ("timeSinceLastPaper", spanText (article.time - background.lastResearchDay));
        setText ("pricePercent", shortPercent (percentage));
        setText ("priceMove", moveText (percentage));
        setFlag ("priceUp", percentage >= 12);
        addTopicIf (percentage >= 12, "about_priceRise");
        addTopicIf (percentage <= -12, "about_priceFall");
    }

    // Compares the share's ratio of price to earnings with what is usual in its industry.
    void comparePeWithIndustry()
    {
        const double percentDearer = company.percentAboveMedianPe();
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

    // Collects what a research paper can say about the profit that analysts expect for the first year that the company
    // hasn't reported yet. setFlag selects sentences for the paper, and setText fills the placeholders in them.
    void describeExpectedProfit()
    {
        if (! company.profitForecast)
            return;
        setFlag ("hasForecast");
        setFlag ("forecastUp", forecast().profitGrowth() >= noticeablePercent);
        setFlag ("forecastDown", forecast().profitGrowth() <= -noticeablePercent);

        // A profit is expected after a loss, or a loss after a profit
        setFlag ("forecastTurns", forecast().changesSign());
        setText ("expectedYear", yearText (forecast().year));

        // The sum of money alone, and with the word for a profit or a loss
        setText ("expectedProfit", moneyText (forecast().profit));
        setText ("expectedResult", resultText (forecast().profit));
        describeExpectedGrowth();
        comparePriceWithForecast();
        addTopic ("about_forecast");

        // Analysts had expected a profit before, with which the new one can be compared
        if (forecast().formerForecast > 0)
            describeChangeOfForecast();

        // After a quarterly report, a part of the expected year is already known
        if (! company.isReportAnnual())
            compareForecastWithYearSoFar();
    }

    // Compares the profit that analysts expect with the year before: in percent or, if one of the two is a loss, by naming the earlier result.
    void describeExpectedGrowth()
    {
        if (forecast().changesSign())
            return setText ("expectedMove", yearText (forecast().year - 1) + "为" + resultText (forecast().profitOfYearBefore));
        setText ("expectedMove", growthText (forecast().profitGrowth()));
        setText ("expectedPercent", shortPercent (forecast().profitGrowth()));
    }

    // Tells in a research paper whether the profit is expected to grow fast enough for what the company costs. By a
    // rule of thumb, 20 yearly profits are a fair price if the profit grows by 20% a year.
    void comparePriceWithForecast()
    {
        const double companyValue = company.valuation().value, profit = forecast().profit, growthPercent = forecast().profitGrowth();
        if (companyValue <= 0 || profit <= 0)
            return;

        // The ratio of price to earnings (pe)
        const double priceInYearlyProfits = companyValue / profit;
        setText ("expectedPe", fixedText (priceInYearlyProfits, 2));
        setText ("shortExpectedPe", fixedText (priceInYearlyProfits, 0));

        // Criticise only a high price with far too little growth
        setFlag ("growsTooSlowly", priceInYearlyProfits >= 25 && growthPercent < priceInYearlyProfits / 3);

        setFlag ("growsFastEnough", priceInYearlyProfits >= 12 && growthPercent >= priceInYearlyProfits);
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

    // Analysts expect a certain profit of the company for this year. This tells in a research paper what part of that
    // profit has been earned so far, such as 60%, and what part of last year's profit had been earned by the same time.
    void compareForecastWithYearSoFar()
    {
        const double earned = company.latest().profitYearToDate, expected = forecast().profit;
        setText ("earnedPart", shortPercent (100 * earned / expected));

        // The profit expected of the whole year has been reached already
        if (earned >= expected)
            return;

        // The rest of this year is compared with that of last year in percent, which is only possible after a profit
        if (profitInRestOfLastYear() <= 0)
            return;
        const double earnedByThisTimeLastYear = company.latest().profitYearToDateBefore;
        setText ("earnedPartBefore", shortPercent (100 * earnedByThisTimeLastYear / forecast().profitOfYearBefore));
        describeRestOfYear (expected - earned);
    }

    double profitInRestOfLastYear() const { return forecast().profitOfYearBefore - company.latest().profitYearToDateBefore; }

    // Tells in a research paper how much the company must still earn this year to reach the profit that analysts
    // expect, and compares that with the same part of last year.
    void describeRestOfYear (double missingProfit)
    {
        // "Last three quarters", "second half", "fourth quarter". After the fourth, this function isn't called
        constexpr const char* restAfterQuarter[] { "后三季度", "下半年", "四季度" };
        setText ("rest", restAfterQuarter[company.latest().quarter - 1]);
        setText ("restProfit", moneyText (missingProfit));

        // 10 if the rest of this year must bring 10% more profit than the rest of last year, -10 if 10% less is enough
        const double neededGrowth = increaseInPercent (profitInRestOfLastYear(), missingProfit);
        setText ("restMove", growthText (neededGrowth));
        setText ("restPercent", shortPercent (neededGrowth));

        // Flags select the prepared sentences of the paper, such as "the profit may fall and still reach the forecast"
        setFlag ("restSteady", std::abs (neededGrowth) < noticeablePercent);
        setFlag ("restMayFall", neededGrowth <= 0);
        setFlag ("restMustRise", neededGrowth >= 15);

        // From the second quarter on, the headline can be about how much of the expected profit has been reached
        addTopicIf (company.latest().quarter > 1, "about_progress");
    }

    void describeDividend()
    {
        const double dividend = exchange.latestDividend (article.code, article.time);
        if (dividend <= 0 || company.valuation().price <= 0)
            return;
        const double yield = 100 * dividend / company.valuation().price, highYield = 2.5;        // percent
        setText ("yield", percentText (yield));
        setText ("shortYield", fixedText (yield, 1) + "%");
        setText ("dividend", fixedText (dividend, 2));
        setFlag ("paysMuch", yield >= highYield);
        if (yield < highYield || ! hasSteadyProfit())
            return;
        setText ("payout", shortPercent (yield * company.valuation().pe));       // dividend / price, times price / profit
        addTopic ("about_dividend");
    }

    // Takes over what the latest news on the company told, such as a large order, so that a research paper can say what
    // the news means for the company.
    void describeNews()
    {
        // Day 0: there was no news within a month
        if (background.newsDay == 0)
            return;
        const auto news = background.findNews();

        // The subject of the news is a flag, such as "order". Research papers only tell of `subjectsOfNews`
        const auto* subject = std::ranges::find_if (subjectsOfNews, [&] (Flag each) { return news.has (each); });
        if (subject == std::end (subjectsOfNews))
            return;
        setFlag (*subject);
        setText ("newsDate", dayText (background.newsDay));

        // Copy the details of the news, such as a sum of money
        for (const Word detail : detailsOfNews)
            setText (detail, news.textOf (detail));

        // Whatever the money is for, such as an order or a new factory, is called a deal. Say how much it matters
        if (isSizeOfDealKnown())
            describeDeal (dealInPercentOfIncome());

        // About half of the papers that can tell of news have a headline about it
        addFrequentTopic ("about_news");
    }

    // The news tells the size of a deal in percent of one year's income, and only the income of the last whole year is known here.
    bool isSizeOfDealKnown() const { return isKnown ("dealPart") && facts.textOf ("year") == std::to_string (company.lastWholeYearNumber); }
    double dealInPercentOfIncome() const { return std::stod (facts.textOf ("dealPart")); }               // the text is "12.50%"

    // Tells in a research paper what a deal in the news means for the company: an order, a sale of new shares or even a
    // lawsuit. Each kind of deal has prepared sentences with gaps. This function fills the gaps for all kinds, as the
    // paper only contains the sentences on the deal in the news.
    void describeDeal (double percentOfIncome)
    {
        const auto& lastYear = company.lastWholeYear;
        const double dealMoney = lastYear.income * percentOfIncome / 100, companyValue = company.valuation().value;
        setText ("shortDealPart", shortPercent (percentOfIncome));

        // For the sentences on a sale of new shares: what part of the company the buyers will own
        if (companyValue > 0)
            setText ("dilution", shortPercent (100 * dealMoney / (companyValue + dealMoney)));
        if (! hasSteadyProfit())
            return;

        // For the sentences on an order: what the company earns with the order, if its margin stays as it was last year
        setText ("dealProfit", moneyText (dealMoney * lastYear.profit / lastYear.income));

        // For the sentences on a lawsuit: how much of a year's profit the company can lose
        setText ("dealPartOfProfit", shortPercent (100 * dealMoney / lastYear.profit));
    }

    // Writes the headline about one of the possible topics, drawn at random. If it lacks a figure for that, it takes the next topic.
    void writeHeadline()
    {
        constexpr uint64_t forTopics = 0x7e5;            // gives them random numbers of their own
        const auto firstChoice = randomBits (seed, forTopics);
        for (size_t i = 0; i < possibleTopics.size(); ++i)
            if (writeHeadlineAbout (possibleTopics[(firstChoice + i) % possibleTopics.size()]))
                return;
    }

    // Writes the headline of a research paper about a topic. Headlines are prepared, with gaps for figures, such as
    // "{pe}". The result is false if there is no headline whose figures are all known.
    bool writeHeadlineAbout (Topic topic)
    {
        // What is known of the company, and the topic: only headlines that fit both can be chosen
        auto factsWithTopic = factsAbout (topic);

        // say() fills the gaps of a headline that fits. The same `seed` and `version` always choose the same headline
        constexpr unsigned version = 0;
        const auto paragraphs = say (headlinesOfResearch(), factsWithTopic, seed, version);
        if (! isComplete (paragraphs))
            return false;

        // The text below the headline depends on the topic, too
        facts = std::move (factsWithTopic);

        // A headline is a single paragraph
        setText ("headline", paragraphs.front());
        return true;
    }

    // Copies the facts for a research paper, and adds flags for what it is about: a topic, and each group of topics
    // that contains it. Flags select the sentences of the paper, and some sentences fit a whole group.
    ArticleFacts factsAbout (Topic topic) const
    {
        auto factsWithTopic = facts;
        factsWithTopic.setFlag (topic);
        for (const auto& [group, topicInGroup] : groupedTopics)
            if (topicInGroup == topic)
                factsWithTopic.setFlag (group);
        return factsWithTopic;
    }

    void describeDebts()
    {
        std::vector<double> debtsOfIndustry;
        for (const auto& member : company.industry->members)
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
        const double growthOfIncome = std::max (0.0, company.yearToDate.incomeGrowth()), riskyGrowth = growthOfIncome + 20;
        setText ("unpaidMove", growthText (growthOfUnpaid));
        setText ("unsoldMove", growthText (growthOfUnsold));
        setFlag ("unpaidBillsGrow", growthOfUnpaid >= riskyGrowth);
        setFlag ("unsoldGoodsGrow", growthOfUnsold >= riskyGrowth);
    }

    void describeRating()
    {
        if (! company.hasFinancialReport())
            return setText ("rating", "--");
        const auto rating = company.rating();
        setText ("rating", nameOf (rating));
        setFlag ("recommended", rating >= Rating::add);
        if (company.isProfitable())
            explainRating();
        if (background.lastResearchDay == 0)
            setText ("ratingText", std::string ("首次给予“") + nameOf (rating) + "”评级");
        else
            compareRatingWithLastPaper (rating);
    }

    // A research paper advises to buy or sell a share: that is its rating. This gives the two reasons for the rating:
    // how the company's profit grows, and whether the share is expensive.
    void explainRating()
    {
        // If analysts have made a forecast, its growth counts: "市场预期2026年" (expected for 2026). Otherwise, the growth
        // in the latest report counts, which covers the year so far: "上半年" (the first half)
        const auto reportedPeriod = facts.textOf ("soFar");
        const auto period = company.profitForecast ? "市场预期" + yearText (forecast().year) : reportedPeriod;

        // "扭亏为盈": a profit after a loss, for which there is no growth in percent
        const auto growth = hasTurnedToProfit() ? "扭亏为盈" : "利润" + growthText (company.ratedGrowth());
        setText ("basis", period + growth);

        // Whether the share is cheaper or more expensive than others, or "市盈率无可比较" (can't be compared)
        setText ("priceText", company.isPeComparable() ? comparedPeText (company.percentAboveMedianPe()) : "市盈率无可比较");
    }

    // Says how a share's ratio of price to earnings compares with the median of its industry. Less than 10% count as no difference.
    static std::string comparedPeText (double percentHigher)
    {
        if (std::abs (percentHigher) < 10)
            return "市盈率与行业中位数相当";
        return (percentHigher > 0 ? "市盈率比行业中位数高" : "市盈率比行业中位数低") + shortPercent (percentHigher);         // shortPercent drops the sign
    }

    // Tells whether the rating, a research paper's advice to buy or sell the share, has changed
    // since the last paper on the company, and why.
    void compareRatingWithLastPaper (Rating rating)
    {
        // Find the former rating again from what was known on the day of the last paper
        const AnalystView companyBefore (exchange, article.code, background.lastResearchDay);
        const auto formerRating = companyBefore.rating();
        setText ("ratingText", changeOfRating (formerRating, rating));

        // The explanation compares how the profit grew then and now, so both must be known
        if (rating != formerRating && isGrowthKnown (company) && isGrowthKnown (companyBefore))
            explainNewRating (companyBefore);
    }

    // Explains why a research paper rates a company higher or lower than the last paper did. The rating is the advice
    // to buy or sell the share. `companyBefore` has the company's figures on the day of the last paper.
    void explainNewRating (const AnalystView& companyBefore)
    {
        const bool isHigher = company.rating() > companyBefore.rating();
        setFlag ("upgraded", isHigher);
        setFlag ("downgraded", ! isHigher);
        if (isHigher)
            findAdvantages (company, companyBefore);
        else
            findAdvantages (companyBefore, company);
        setText ("roseOrFell", isHigher ? "升" : "降");
        describeFormerPrice (companyBefore);
        compareGrowthWithLastPaper (companyBefore.ratedGrowth(), company.ratedGrowth());

        // The paper's headline will be about one of `possibleTopics`. The new rating replaces all topics found so far.
        // Only news, which is looked up later, can still be added.
        possibleTopics = { "about_newRating" };
    }

    // Tells why one rating is higher than another: because of the growing profit, the price of the share, or a report.
    void findAdvantages (const AnalystView& higherRated, const AnalystView& lowerRated)
    {
        setFlag ("becauseOfGrowth", higherRated.growthPoints() > lowerRated.growthPoints());
        setFlag ("becauseOfPrice", higherRated.pricePoints() > lowerRated.pricePoints());
        setFlag ("becauseOfReport", higherRated.reportPoints() > lowerRated.reportPoints());
    }

    // Tells the ratio of price to earnings (pe) on the day of the last paper, and its median in the industry.
    void describeFormerPrice (const AnalystView& companyBefore)
    {
        setText ("peBefore", knownText (companyBefore.valuation().pe));
        setText ("medianPeBefore", knownText (companyBefore.medianPe()));
    }

    // Describes how the growth of the profit, on which a company's rating depends, has changed since the last research paper on the company.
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
    const AnalystView company;
    std::vector<Topic> possibleTopics;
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
