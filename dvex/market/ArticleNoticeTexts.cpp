// What companies announce. ArticleFormalities.cpp and ArticleEvents.cpp find the words and marks.
#include "ArticleTexts.h"

namespace market
{
namespace
{
// Behind the company's name.
constexpr Sentence headlines[] = {
    { 0, "results turned", "{report}（净利润扭亏为盈）" },
    { 0, "results loses", "{report}（{profit}）" },
    { 0, "results profitUp", "{report}（净利润增长{profitPercent}）" },
    { 0, "results profitDown", "{report}（净利润下降{profitPercent}）" },
    { 0, "results", "{report}（净利润与上年同期持平）" },
    { 0, "dividend", "{period}权益分派实施公告（每10股{payment}）" },
    { 0, "halts control", "关于筹划控制权变更的停牌公告" },
    { 0, "halts assets", "关于筹划发行股份购买资产的停牌公告" },
    { 0, "halts approval", "关于筹划重大事项的停牌公告" },
    { 0, "resumes ended control", "关于终止筹划控制权变更暨复牌的公告" },
    { 0, "resumes ended assets", "关于终止发行股份购买资产暨复牌的公告" },
    { 0, "resumes ended approval", "关于终止筹划重大事项暨复牌的公告" },
    { 0, "resumes control", "关于签署股份转让框架协议暨复牌的公告" },
    { 0, "resumes assets", "关于披露发行股份购买资产预案暨复牌的公告" },
    { 0, "resumes approval", "关于筹划重大事项进展暨复牌的公告" },
    { 0, "swing", "股票交易异常波动公告（{count}日{direction}偏离{deviation}）" },
    { 0, "buys", "关于{post}增持公司股份的公告（{shares}）" },
    { 0, "sells", "关于{post}减持公司股份结果的公告（{shares}）" },
    { 0, "sellsLater", "关于{post}减持股份的预披露公告（不超过{shares}）" },
    { 0, "listing", "首次公开发行股票并在{board}上市公告书提示性公告" },
    { 0, "buyback", "关于回购股份进展的公告（累计{boughtMoney}）" },
    { 0, "buyback", "关于回购股份进展的公告" },
    { 0, "meeting", "关于召开{meeting}的通知" },
    { 0, "pledge", "关于大股东质押{pledgedPart}股份的公告" },
    { 0, "pledge", "关于大股东质押股份的公告" },
    { 0, "board", "董事会决议公告（{proposal}等三项议案）" },
    { 0, "guarantee", "关于为子公司提供{guarantee}担保的公告" },
    { 0, "guarantee", "关于为子公司提供担保的公告" },
    { 0, "accounting", "关于会计政策变更的公告" },
    { 0, "reduction", "关于大股东计划减持不超过{reducedPart}股份的公告" },
    { 0, "registration", "关于完成工商变更登记的公告" },
};

constexpr Sentence sentences[] = {
    { 11, "", "证券代码：{code}　　证券简称：{name}　　公告编号：{number}" },
    { 21, "", "本公司董事会及全体董事保证本公告内容不存在虚假记载、误导性陈述或者重大遗漏，并对其内容的真实性、准确性和完整性承担法律责任。" },

    { 30, "results", "#一、主要财务数据" },
    { 31, "results", "@report" },
    { 40, "results", "#二、经营与财务状况" },
    { 41, "results", "报告期内，公司实现营业收入{income}，{incomeMove}；归属于上市公司股东的{profit}，{profitMove}。" },
    { 42, "results marginUp", "净利率由上年同期的{formerMargin}提高到{margin}。" },
    { 42, "results marginDown", "净利率由上年同期的{formerMargin}降至{margin}。" },
    { 51, "results", "截至{end}，公司总资产{assets}，归属于上市公司股东的净资产{equity}，资产负债率{debt}。" },
    { 52, "results audited", "财务报表已经会计师事务所审计，审计意见为标准无保留意见。" },
    { 52, "results !audited", "本报告期的财务报表未经审计。" },
    { 61, "results audited", "本摘要来自年度报告全文。投资者欲全面了解公司的经营成果、财务状况和发展规划，应当阅读全文。" },

    { 30, "dividend", "@dividend" },
    { 31, "dividend", "公司{period}权益分派方案已获股东大会审议通过，现将实施事宜公告如下。" },
    { 40, "dividend", "#一、分派方案" },
    { 41, "dividend", "以公司总股本{allShares}为基数，向全体股东每10股{paid}，共计派发{paidInAll}。" },
    { 42, "dividend", "以资本公积金向全体股东每10股{bonus}。" },
    { 43, "dividend", "按{closeDate}收盘价{close}元计算，税前股息率为{yield}。" },
    { 50, "dividend", "#二、日期与对象" },
    { 51, "dividend", "股权登记日为{recordDate}，除权除息日为{exDate}。登记日收市后登记在册的全体股东均可参与分派。" },
    { 60, "dividend", "#三、税收" },
    { 61, "dividend", "个人股东持股超过一年的，股息红利暂免征收个人所得税；持股一个月以内的，税率为20%；一个月以上至一年的，税率为10%。税款在卖出股票时补扣。" },

    { 31, "halts control", "公司收到控股股东通知，其正在筹划股份转让，可能导致公司控制权变更。" },
    { 31, "halts assets", "公司正在筹划发行股份购买资产，交易各方仍在商讨方案。" },
    { 31, "halts approval", "公司正在筹划一项重大事项，须由有关主管部门事先批准。" },
    { 32, "halts", "鉴于该事项存在不确定性，为保证公平披露信息，避免股价异常波动，经公司申请，公司股票自{fullDate}开市起停牌，预计停牌时间不超过{longest}个交易日。" },
    { 41, "halts", "停牌前最后一个交易日（{lastDate}），公司股票收盘价为{lastPrice}元。" },
    { 42, "halts", "停牌期间，公司将根据进展及时披露信息，事项确定后申请复牌。该事项能否达成尚不确定，请投资者注意风险。" },

    { 30, "resumes", "#一、停牌事由与进展" },
    { 31, "resumes control", "公司因控股股东筹划股份转让，自{firstDate}开市起停牌。" },
    { 31, "resumes assets", "公司因筹划发行股份购买资产，自{firstDate}开市起停牌。" },
    { 31, "resumes approval", "公司因筹划须经主管部门事先批准的重大事项，自{firstDate}开市起停牌。" },
    { 32, "resumes ended control", "停牌期间，转让双方未能就价格和付款安排达成一致，决定终止筹划。公司控股股东和实际控制人不变。" },
    { 32, "resumes ended assets", "停牌期间，交易各方未能就标的资产的估值达成一致，公司决定终止筹划，并承诺一个月内不再筹划重大资产重组。" },
    { 32, "resumes ended approval", "有关主管部门对方案提出了不同意见，公司决定终止筹划。" },
    { 32, "resumes !ended control", "控股股东已与受让方签署框架协议。转让比例和价格以正式协议为准，能否完成尚不确定。" },
    { 32, "resumes !ended assets", "公司董事会已审议通过交易预案。标的资产的审计和评估尚未完成，交易价格尚未确定；方案还须经股东大会批准、交易所审核并报中国证监会注册。" },
    { 32, "resumes !ended approval", "有关主管部门已原则同意，公司将在方案确定后提交董事会和股东大会审议。" },
    { 40, "resumes", "#二、复牌安排" },
    { 41, "resumes", "公司股票停牌{rested}个交易日，自{fullDate}开市起复牌。停牌前收盘价为{lastPrice}元（{lastDate}）。" },
    { 42, "resumes ended", "公司目前生产经营正常，终止筹划不会对经营造成重大不利影响。" },

    { 30, "swing", "#一、异常波动的情况" },
    { 31, "swing", "公司股票{days}连续{count}个交易日收盘价格{direction}偏离值累计达到{deviation}，超过{threshold}，属于交易所规定的股票交易异常波动。" },
    { 32, "swing", "@swing" },
    { 40, "swing", "#二、公司核实的情况" },
    { 41, "swing", "经自查并向控股股东和实际控制人核实，公司生产经营正常，内外部环境没有重大变化，也没有应披露而未披露的重大信息。" },
    { 42, "swing traded", "波动期间，{trader}，公司已另行公告；其他董事、高级管理人员没有买卖公司股票。" },
    { 42, "swing !traded", "波动期间，公司控股股东、董事和高级管理人员没有买卖公司股票。" },
    { 50, "swing", "#三、风险提示" },
    { 51, "swing earns", "截至{date}收盘，公司股票市盈率为{pe}倍。" },
    { 51, "swing !earns", "公司最近四个季度合计亏损。" },
    { 52, "swing rises", "公司股价短期涨幅较大，可能高于基本面所能支持的水平，请投资者理性决策，注意二级市场交易风险。" },
    { 52, "swing !rises", "公司股价短期跌幅较大，请投资者理性决策，注意二级市场交易风险。" },

    { 31, "buys !several", "公司收到{people}的通知，其于{tradeDate}通过{exchange}集中竞价交易增持公司股份{shares}。" },
    { 31, "buys several", "公司收到{people}的通知，其于{tradeDate}通过{exchange}集中竞价交易增持公司股份，合计{shares}。" },
    { 31, "sells", "公司此前披露了{people}的减持计划，数量不超过{planned}。公司收到其通知，该计划已于{tradeDate}实施完毕，实际通过集中竞价交易减持{shares}。" },
    { 31, "sellsLater", "公司收到{people}的通知，其因个人资金需求，计划自本公告披露十五个交易日后的三个月内，以集中竞价方式减持公司股份不超过{shares}，价格按市场价格确定。" },
    { 40, "buys", "@executives" },
    { 40, "sells", "@executives" },
    { 40, "sellsLater", "@executives" },
    { 51, "buys", "增持资金为自有资金。本次增持基于对公司发展的信心，不会导致公司控制权变更，也不影响公司上市条件。" },
    { 51, "sells", "减持情况与此前披露的计划一致，没有违反相关承诺，不会导致公司控制权变更。" },
    { 51, "sellsLater", "减持人将视市场情况决定是否实施，减持的时间、数量和价格均不确定。计划的实施不会导致公司控制权变更。" },

    { 31, "listing", "经{exchange}同意，公司首次公开发行的人民币普通股股票于{fullDate}在{exchange}{board}上市，证券简称“{name}”，证券代码“{code}”。" },
    { 32, "listing", "本次上市流通的股份为{freeShares}，其余股份按承诺锁定。" },
    { 40, "listing", "@listing" },
    { 51, "listing", "新股上市初期价格波动往往较大。投资者应当充分了解风险，理性参与；公司详细情况见上市公告书全文。" },

    { 30, "meeting", "#一、会议基本情况" },
    { 31, "meeting", "经董事会审议通过，公司定于{meetingDate}14:30在公司会议室召开{meeting}。会议采用现场投票与网络投票相结合的方式，网络投票时间为当日交易时段。股权登记日为{recordDate}，当日收市后登记在册的股东均有权出席。" },
    { 32, "meeting", "#二、会议审议事项" },
    { 40, "meeting", "@proposals" },
    { 50, "meeting", "#三、登记方法" },
    { 51, "meeting", "出席会议的股东请于股权登记日次日持身份证明和持股凭证到公司证券部登记，异地股东可以信函方式登记。会期半天，食宿及交通费用自理。" },

    { 31, "board", "公司董事会会议于{date}以现场结合通讯表决的方式召开。应出席董事九名，实际出席九名，监事和高级管理人员列席。会议的召集、召开符合公司法和公司章程的规定。" },
    { 40, "board", "@votes" },
    { 51, "board", "上述议案中须经股东大会批准的，公司将另行发出会议通知。" },

    { 31, "buyback", "公司自{firstMonth}起以集中竞价交易方式回购股份，拟用于员工持股计划或股权激励。现将截至上月末的进展公告如下。" },
    { 32, "buyback", "截至{monthEnd}，公司累计回购股份{boughtBack}万股，占总股本的{boughtPart}，成交价格区间为{lowest}元/股至{highest}元/股，支付总金额{boughtMoney}（不含交易费用）。" },
    { 41, "buyback", "本次回购符合既定方案的要求。公司将根据市场情况继续实施，并及时履行信息披露义务。" },

    { 31, "reduction", "公司收到持股5%以上股东的通知，其计划在本公告披露十五个交易日后的三个月内，以集中竞价方式减持不超过公司总股本{reducedPart}的股份，价格按市场价格确定，原因是自身资金需求。" },
    { 32, "reduction", "该股东将视市场情况决定是否实施，减持的时间、数量和价格均不确定。减持不会导致公司控制权变更。" },

    { 30, "accounting", "#一、变更概述" },
    { 31, "accounting", "财政部发布了企业会计准则解释，对流动负债与非流动负债的划分等事项作出规定。公司自规定之日起执行，其他未变更部分仍按此前的准则和有关规定处理。" },
    { 40, "accounting", "#二、对公司的影响" },
    { 41, "accounting", "本次变更不涉及以前年度的追溯调整，不影响公司已披露的营业收入、净利润和净资产，也不存在损害公司及股东利益的情形。" },

    { 30, "guarantee", "#一、担保情况" },
    { 31, "guarantee", "为满足日常经营的资金需要，公司为全资子公司向银行申请的综合授信提供连带责任保证，担保金额{guarantee}，期限一年。" },
    { 31, "guarantee !guaranteed", "为满足日常经营的资金需要，公司为全资子公司向银行申请的综合授信提供连带责任保证，期限一年。" },
    { 32, "guarantee", "该金额占公司{year}年末经审计净资产的{guaranteePart}，在股东大会批准的年度额度以内，无须再次审议。" },
    { 40, "guarantee", "#二、董事会意见" },
    { 41, "guarantee", "被担保方经营正常，公司对其拥有控制权，担保风险可控。截至公告日，公司没有逾期担保。" },

    { 31, "pledge", "公司收到持股5%以上股东的通知，其所持部分股份办理了质押，具体如下。" },
    { 40, "pledge", "@pledge" },
    { 51, "pledge", "该股东资信状况良好，质押股份不存在平仓风险，不会导致公司控制权变更。若后续出现风险，股东将采取补充质押或提前还款等措施。" },

    { 31, "registration", "公司已办理完毕工商变更登记手续，并取得{place}市场监督管理部门换发的营业执照。变更后的登记信息如下。" },
    { 40, "registration", "@registration" },

    { 91, "", "特此公告。" },
    { 101, "", "{name}董事会　　{fullDate}" },
};
} // namespace

std::span<const Sentence> noticeHeadlines() { return headlines; }
std::span<const Sentence> noticeSentences() { return sentences; }
} // namespace market
