#include "ArticleTexts.h"

namespace market
{
namespace
{
// Headlines, the most remarkable first: the first that fits is taken. An article without one isn't written.
const Sentence newsHeadlines[] = {
    { 0, "company results turned", "{name}{span}扭亏为盈，{profit}" },
    { 0, "company results losesLess", "{name}{span}{profit}，亏损收窄" },
    { 0, "company results losesMore", "{name}{span}{profit}，亏损扩大" },
    { 0, "company results loses", "{name}由盈转亏，{span}{profit}" },
    { 0, "company results profitUp incomeDown", "{name}{span}收入下降，净利润增长{profitPercent}" },
    { 0, "company results profitDown incomeUp", "{name}{span}增收不增利，净利润下降{profitPercent}" },
    { 0, "company results profitUp marginUp", "{name}{span}净利润增长{profitPercent}，净利率升至{margin}" },
    { 0, "company results", "{name}{span}{profit}，{profitMove}" },
    { 0, "northbound buying", "北向资金连续{days}日增持{name}，持股升至{held}" },
    { 0, "northbound selling", "北向资金连续{days}日减持{name}，持股降至{held}" },
    { 0, "margin buying", "{name}融资余额连增{days}日，升至{balance}" },
    { 0, "margin selling", "{name}融资余额连降{days}日，降至{balance}" },
    { 0, "order", "{name}中标{deal}项目，相当于{year}年营收的{dealPart}" },
    { 0, "purchase", "{name}拟以{deal}收购同行，相当于{year}年营收的{dealPart}" },
    { 0, "price", "{name}上调主要产品价格，幅度约{percentage}" },
    { 0, "plant", "{name}拟投资{deal}扩建{place}基地" },
    { 0, "fine", "{name}子公司被罚款{deal}" },
    { 0, "drug", "{name}一款新药进入三期临床，已投入{deal}" },
    { 0, "stores", "{name}计划一年内新开{count}家门店，投入{deal}" },
    { 0, "supply", "{name}签下{deal}供货合同，期限三年" },
    { 0, "sale", "{name}拟出售一家子公司，作价{deal}" },
    { 0, "placement", "{name}拟增发募资{deal}，用于新项目和还债" },
    { 0, "land", "{name}以{deal}拿下{place}一宗工业用地" },
    { 0, "lostOrder", "{name}最大客户削减订单，涉及{year}年营收的{dealPart}" },
    { 0, "abroad", "{name}获得{deal}海外订单" },
    { 0, "jointVenture", "{name}出资{deal}与同行设立合资公司" },
    { 0, "halt", "{name}部分产线停产检修，影响全年产量约{percentage}" },
    { 0, "licence", "{name}签下{deal}许可合同" },
    { 0, "lawsuit", "{name}因专利纠纷被索赔{deal}" },
    { 0, "fleet", "{name}拟投入{deal}增加运力" },
    { 0, "bond", "{name}发行{deal}债券，票面利率{rate}" },
    { 0, "capital", "{name}向子公司增资{deal}" },
    { 0, "badLoans", "{name}转让{deal}债权资产" },
    { 0, "credit", "{name}为{place}重点项目提供{deal}融资" },
    { 0, "offices", "{name}拟出售自有房产，作价{deal}" },
    { 0, "financeFine", "{name}因内部控制不足被罚款{deal}" },

    { 0, "running limitUp limits", "{name}盘中再度涨停，冲击{limits}连板" },
    { 0, "running limitUp", "{name}盘中涨停，报{price}元" },
    { 0, "running limitDown limits", "{name}盘中再度跌停，连续第{limits}日" },
    { 0, "running limitDown", "{name}盘中跌停，报{price}元" },
    { 0, "running strong", "{name}盘中{shortMove}，报{price}元" },

    { 0, "listed limitUp limits institutions", "{name}{limits}连板，{institutions}" },
    { 0, "listed limitUp limits", "{name}{limits}连板，成交{amount}" },
    { 0, "listed limitDown limits", "{name}连续{limits}日跌停，主力资金净{flow}" },
    { 0, "listed limitUp highest much", "{name}放量涨停创60日新高，成交额为前五日均值的{ratio}倍" },
    { 0, "listed limitUp highest", "{name}涨停创60日新高，成交{amount}" },
    { 0, "listed limitUp againstMarket", "{name}逆市涨停，成交{amount}" },
    { 0, "listed limitUp institutions", "{name}涨停，{institutions}" },
    { 0, "listed limitUp", "{name}涨停，成交{amount}" },
    { 0, "listed limitDown lowest", "{name}跌停创60日新低，成交{amount}" },
    { 0, "listed limitDown againstMarket", "{name}逆市跌停，主力资金净{flow}" },
    { 0, "listed limitDown institutions", "{name}跌停，{institutions}" },
    { 0, "listed limitDown", "{name}跌停，主力资金净{flow}" },
    { 0, "listed clear highest", "{name}{shortMove}创60日新高，成交{amount}" },
    { 0, "listed clear lowest", "{name}{shortMove}创60日新低，成交{amount}" },
    { 0, "listed strong much", "{name}放量{shortMove}，成交额为前五日均值的{ratio}倍" },
    { 0, "listed strong institutions", "{name}{shortMove}，{institutions}" },
    { 0, "listed strong", "{name}{shortMove}，龙虎榜席位{seatsNet}" },
    { 0, "listed", "{name}登上龙虎榜：{reason}" },
};

// Behind the company's name.
const Sentence researchHeadlines[] = { { 0, "", "{thesis}" } };

const Sentence focusHeadlines[] = {
    { 0, "now rallies limitUps", "{name}板块盘中走强，{limitUps}股涨停" },
    { 0, "now rallies", "{name}板块盘中平均涨{averagePercent}，{best}" },
    { 0, "now slides", "{name}板块盘中平均跌{averagePercent}，{worst}" },
    { 0, "ahead highest limitUps", "{name}板块{shortMove}创60日新高，{limitUps}股涨停" },
    { 0, "ahead highest haveRisers", "{name}板块{shortMove}创60日新高，{best}" },
    { 0, "behind lowest haveFallers", "{name}板块{shortMove}创60日新低，{worst}" },
    { 0, "ahead againstMarket haveRisers", "{name}板块逆市{shortMove}，{best}" },
    { 0, "behind againstMarket haveFallers", "{name}板块逆市{shortMove}，{worst}" },
    { 0, "ahead longUp", "{name}板块连涨{streak}日，累计{streakMove}" },
    { 0, "behind longDown", "{name}板块连跌{streak}日，累计{streakMove}" },
    { 0, "ahead limitUps", "{name}板块{shortMove}，{limitUps}股涨停" },
    { 0, "ahead much", "{name}板块放量{shortMove}，{best}" },
    { 0, "ahead haveRisers", "{name}板块{shortMove}，{best}" },
    { 0, "behind haveFallers", "{name}板块{shortMove}，{worst}" },
};

const Sentence marketHeadlines[] = {
    { 0, "marketDuringTrade !noon crowded", "开盘半小时{limitUps}股涨停，{limitTrade}占{limitsOfTrade}只" },
    { 0, "marketDuringTrade !noon limitUps", "开盘半小时{rising}股上涨，{limitUps}股涨停" },
    { 0, "marketDuringTrade !noon", "开盘半小时{rising}股上涨、{falling}股下跌" },
    { 0, "marketDuringTrade noon", "上午{rising}股上涨、{falling}股下跌，{limitUps}股涨停" },
    { 0, "opened main allUp far", "三大指数高开，{farthest}" },
    { 0, "opened main allDown far", "三大指数低开，{farthest}" },
    { 0, "opened main far", "指数开盘分化，{farthest}" },
    { 0, "opened main allUp", "三大指数小幅高开，{name}报{points}点" },
    { 0, "opened main allDown", "三大指数小幅低开，{name}报{points}点" },
    { 0, "opened main", "三大指数开盘变动不大，{name}报{points}点" },
    { 0, "marketFlows", "主力资金全天净{flow}，{bestSector}净流入最多" },
    { 0, "marketFlows", "主力资金全天净{flow}，{worstSector}净流出最多" },
    { 0, "marketSeats", "龙虎榜：机构净买入{best}{bestMoney}" },
    { 0, "marketSeats", "龙虎榜：机构净卖出{worst}{worstMoney}" },
    { 0, "closed main highest up", "{name}{shortMove}创60日新高，成交{amount}" },
    { 0, "closed main lowest down", "{name}{shortMove}创60日新低，成交{amount}" },
    { 0, "closed main longUp", "{name}连涨{streak}日，累计{streakMove}" },
    { 0, "closed main longDown", "{name}连跌{streak}日，累计{streakMove}" },
    { 0, "closed main allUp far", "三大指数齐涨，{farthest}" },
    { 0, "closed main allDown far", "三大指数齐跌，{farthest}" },
    { 0, "closed main far", "指数涨跌不一，{farthest}" },
    { 0, "closed main otherAmount", "{name}{shortMove}，成交{amountPercent}至{amount}" },
    { 0, "closed main", "{name}{shortMove}，成交{amount}" },
    { 0, "closed ahead", "{name}{shortMove}，强于上证指数{excess}个百分点" },
    { 0, "closed behind", "{name}{shortMove}，弱于上证指数{excess}个百分点" },
};

// Paragraphs
const Sentence news[] = {
    { 11, "company results", "{name}（{code}）公布{shortReport}：营业收入{income}，{incomeMove}；{profit}，{profitMove}。" },
    { 12, "company results marginUp", "净利率由{formerMargin}提高到{margin}。" },
    { 12, "company results marginDown incomeUp", "净利率由{formerMargin}降至{margin}，收入增加的部分没有全部变成利润。" },
    { 12, "company results marginDown !incomeUp", "净利率由{formerMargin}降至{margin}。" },
    { 13, "company results", "每股收益{eps}元，净资产收益率{roe}。" },
    { 14, "company results", "@report" },
    { 11, "northbound buying", "截至{until}，北向资金已连续{days}个交易日增持{name}（{code}），持股占流通股的比例由{heldBefore}升至{held}。" },
    { 11, "northbound selling", "截至{until}，北向资金已连续{days}个交易日减持{name}（{code}），持股占流通股的比例由{heldBefore}降至{held}。" },
    { 11, "margin buying", "{name}（{code}）的融资余额连续{days}个交易日增加，升至{balance}，期间增幅{balanceMove}。" },
    { 11, "margin selling", "{name}（{code}）的融资余额连续{days}个交易日减少，降至{balance}，期间减少{balanceMove}。" },
    { 12, "margin buying", "融资买入放大涨幅，也放大跌幅：股价回落时，这部分资金往往先卖出。" },
    { 12, "margin selling", "融资客在归还借款，买盘中杠杆资金的比重下降。" },
    { 11, "order", "{name}（{code}）中标一个{deal}的项目，相当于公司{year}年营业收入的{dealPart}。项目预计两年内完工，收入按进度确认。" },
    { 11, "purchase", "{name}（{code}）拟以{deal}现金收购一家同业公司的全部股权，金额相当于公司{year}年营业收入的{dealPart}。交易尚须股东大会批准。" },
    { 11, "price", "{name}（{code}）通知客户，主要产品自下月起提价，幅度约{percentage}。公司称原因是原材料和运费上涨。" },
    { 12, "price", "提价能否留住利润，要看客户是否接受，以及成本还涨不涨。" },
    { 11, "plant", "{name}（{code}）拟投资{deal}扩建{place}基地，相当于公司{year}年营业收入的{dealPart}。建设期两年，资金来自自有资金和银行借款。" },
    { 12, "plant", "投产之前，折旧和利息会先进入成本。" },
    { 11, "fine", "{name}（{code}）一家子公司因排放超标被处以{deal}罚款，已按要求整改。金额相当于公司{year}年营业收入的{dealPart}。" },
    { 11, "drug", "{name}（{code}）一款自主研发的新药获准进入三期临床试验，累计研发投入{deal}。从三期到上市通常还要三年以上，结果并不确定。" },
    { 11, "stores", "{name}（{code}）计划在一年内新开{count}家门店，投入{deal}，重点在{place}及周边。" },
    { 12, "stores", "新店一般要一年左右才能盈利。" },
    { 11, "supply", "{name}（{code}）与一家客户签下三年期供货合同，总额{deal}，相当于公司{year}年营业收入的{dealPart}。价格每季度按原料成本调整。" },
    { 11, "sale", "{name}（{code}）拟以{deal}出售一家子公司的全部股权，所得用于偿还借款和补充流动资金。该子公司与主业关联不大。" },
    { 11, "placement", "{name}（{code}）拟向不超过35名投资者增发股票，募集资金{deal}，其中七成投入新项目，其余偿还借款。金额相当于公司{year}年营业收入的{dealPart}。" },
    { 12, "placement", "新股会摊薄每股收益，直到新项目带来利润。方案尚须股东大会和交易所通过。" },
    { 11, "land", "{name}（{code}）以{deal}竞得{place}一宗工业用地，使用期限五十年，用于建设新厂区。公司尚未公布开工时间。" },
    { 11, "lostOrder", "{name}（{code}）的最大客户通知公司削减今后一年的订单，减少的金额相当于公司{year}年营业收入的{dealPart}。公司称正在与其他客户洽谈，能补上多少尚不确定。" },
    { 11, "abroad", "{name}（{code}）获得一份{deal}的海外订单，相当于公司{year}年营业收入的{dealPart}，一年内交付。货款以美元结算，利润受汇率影响。" },
    { 11, "jointVenture", "{name}（{code}）出资{deal}，与一家同行设立合资公司，持股51%。合资公司将并入公司报表，双方约定三年内不分红。" },
    { 11, "halt", "{name}（{code}）部分产线停产检修，为期一个月，预计影响全年产量约{percentage}。公司称库存可以满足已签订单。" },
    { 11, "licence", "{name}（{code}）签下一份{deal}的许可合同，期限五年，对方按年付款。金额相当于公司{year}年营业收入的{dealPart}。" },
    { 11, "lawsuit", "{name}（{code}）因专利纠纷被同行起诉，对方索赔{deal}，相当于公司{year}年营业收入的{dealPart}。案件尚未开庭，公司暂未计提损失。" },
    { 11, "fleet", "{name}（{code}）拟投入{deal}购置运输工具，分两年交付，相当于公司{year}年营业收入的{dealPart}。" },
    { 11, "bond", "{name}（{code}）发行{deal}债券，期限三年，票面利率{rate}，资金用于补充营运资金和偿还到期债务。" },
    { 11, "capital", "{name}（{code}）向全资子公司增资{deal}，以满足其业务规模扩大后的资本要求。" },
    { 11, "badLoans", "{name}（{code}）公开转让一批债权资产，账面金额{deal}。转让后，这部分资产的后续损失不再由公司承担。" },
    { 11, "credit", "{name}（{code}）为{place}的重点项目提供{deal}融资，分三年投放。" },
    { 11, "offices", "{name}（{code}）拟出售一处自有办公用房，作价{deal}，所得计入当期收益。" },
    { 11, "financeFine", "{name}（{code}）因内部控制不足被监管部门罚款{deal}，相关负责人受到警告。公司称已完成整改。" },

    { 11, "running strong up !limitUp", "{name}（{code}）{date}盘中走强，{clock}报{price}元，上涨{percent}，已成交{amount}。" },
    { 11, "running strong up limitUp", "{date}{clock}，{name}（{code}）涨停，报{price}元，已成交{amount}。" },
    { 11, "running strong down !limitDown", "{name}（{code}）{date}盘中走低，{clock}报{price}元，下跌{percent}，已成交{amount}。" },
    { 11, "running strong down limitDown", "{date}{clock}，{name}（{code}）跌停，报{price}元，已成交{amount}。" },
    { 12, "running limits !company", "算上今天，这是连续第{limits}个交易日。" },

    { 11, "listed limitUp", "{name}（{code}）{date}涨停，收报{price}元，成交{amount}，换手率{turnover}。" },
    { 11, "listed limitDown", "{name}（{code}）{date}跌停，收报{price}元，成交{amount}，换手率{turnover}。" },
    { 11, "listed !limitUp !limitDown", "{name}（{code}）{date}{move}，收报{price}元，成交{amount}，换手率{turnover}。" },
    { 12, "listed limits", "这是连续第{limits}个交易日，期间累计{limitsMove}。" },
    { 13, "listed much", "成交额是此前五日均值的{ratio}倍。" },
    { 14, "listed", "因“{reason}”，交易所公布了当日成交最大的席位：前五大买入与卖出席位合计{seatsNet}。" },
    { 15, "listed institutions", "其中{institutions}。" },
    { 16, "listed", "@seats" },

    { 21, "!known before", "该股上一个交易日没有成交。" },
    { 21, "!known !before", "截至发稿，该股当日没有成交。" },
    { 21, "company running", "截至当日{clock}，该股{move}，报{price}元，成交额{amount}。" },
    { 21, "company closed", "当日该股{move}，收报{price}元，成交额{amount}，换手率{turnover}。" },
    { 21, "company before", "上一个交易日（{date}），该股{move}，收报{price}元，成交额{amount}，换手率{turnover}。" },
    { 22, "beats", "同期{trade}{industryMove}，{index}{indexMove}，该股强于行业{excess}个百分点，在{peers}只同业股票中排第{rank}位。" },
    { 22, "lags", "同期{trade}{industryMove}，{index}{indexMove}，该股弱于行业{excess}个百分点，在{peers}只同业股票中排第{rank}位。" },
    { 22, "running", "同一时刻，{trade}的{peers}只股票中有{risingPeers}只上涨，该股排第{rank}位。" },
    { 23, "flowWithPrice", "主力资金净{flow}，占成交额的{flowShare}，与股价同向。" },
    { 23, "flowAgainstPrice", "主力资金净{flow}，占成交额的{flowShare}，与股价方向相反。" },

    { 31, "streakUp !limits", "该股已连续{streak}个交易日上涨，近20个交易日{move20}。" },
    { 31, "streakDown !limits", "该股已连续{streak}个交易日下跌，近20个交易日{move20}。" },
    { 31, "!streakUp !streakDown", "近5个交易日，该股{move5}；近20个交易日{move20}。" },
    { 32, "highest", "最新价格为近60个交易日收盘新高。" },
    { 32, "lowest", "最新价格为近60个交易日收盘新低。" },
    { 33, "", "近5个交易日主力资金合计净{flow5}。" },
    { 40, "", "@line" },

    { 51, "", "{name}属{trade}，总部位于{region}，题材涉及{concepts}。" },
    { 52, "!results", "{year}年实现营业收入{income}，{incomeMove}；{profit}，{profitMove}。" },
    { 53, "earns", "按最近四个季度利润计算，市盈率为{pe}倍，行业中位数为{medianPe}倍。" },
    { 53, "!earns", "最近四个季度合计亏损，市盈率不适用，市净率为{pb}倍。" },
    { 60, "", "@peers" },
};

const Sentence focus[] = {
    { 11, "now rallies", "{today}{clock}，{name}板块{sides}，平均{average}。" },
    { 11, "now slides", "{today}{clock}，{name}板块{sides}，平均{average}。" },
    { 11, "closed up", "{name}板块{date}上涨{percent}，收于{points}点，成交{amount}；{index}同日{indexMove}。" },
    { 11, "closed down", "{name}板块{date}下跌{percent}，收于{points}点，成交{amount}；{index}同日{indexMove}。" },
    { 11, "closed !up !down", "{name}板块{date}平收于{points}点，成交{amount}；{index}同日{indexMove}。" },
    { 12, "closed oneWay", "{sides}。" },
    { 12, "closed !oneWay broad", "上涨面较宽，{sides}。" },
    { 12, "closed !oneWay narrow", "下跌个股占多数，{sides}。" },
    { 12, "closed !broad !narrow", "内部分化，{sides}。" },
    { 13, "", "其中{limitUps}只涨停。" },
    { 14, "narrow", "{limitDowns}只跌停。" },
    { 15, "now", "同一时刻，上证50的成分股平均{largeMove}。" },

    { 21, "haveRisers haveFallers", "涨幅居前的是{leaders}，跌幅最大的是{last}。" },
    { 21, "haveRisers !haveFallers", "涨幅居前的是{leaders}，表现最弱的是{last}。" },
    { 21, "!haveRisers haveFallers", "跌幅居前的是{losers}，表现最好的是{first}。" },
    { 30, "", "@leaders" },
    { 31, "", "@losers" },
    { 41, "closed", "主力资金当日净{flow}，在{sectors}个{kind}板块中排第{flowRank}位；近5个交易日合计净{flow5}。" },
    { 42, "closed more", "成交额是此前五日均值的{ratio}倍。" },
    { 42, "closed less", "成交额只有此前五日均值的{ratio}倍。" },
    { 51, "now", "截至前一交易日，该板块近5个交易日{move5}，近20个交易日{move20}。" },
    { 51, "closed streakUp", "该板块已连续{streak}个交易日上涨，近20个交易日{move20}。" },
    { 51, "closed streakDown", "该板块已连续{streak}个交易日下跌，近20个交易日{move20}。" },
    { 51, "closed !streakUp !streakDown", "该板块近5个交易日{move5}，近20个交易日{move20}。" },
    { 60, "", "@line" },
};

const Sentence markets[] = {
    { 11, "marketDuringTrade", "截至{date}{clock}，沪深两市{rising}只股票上涨，{falling}只下跌；{limitUps}只涨停，{limitDowns}只跌停。" },
    { 12, "marketDuringTrade", "两市成交{amount}，比前一交易日同一时刻{amountMove}。" },
    { 21, "marketDuringTrade crowded", "涨停股最多的行业是{limitTrade}，有{limitsOfTrade}只。" },

    { 11, "marketFlows", "{date}，沪深两市主力资金净{flow}，{inflows}个行业净流入，{outflows}个行业净流出。" },
    { 12, "marketFlows", "净流入最多的是{bestSector}，净流出最多的是{worstSector}。" },
    { 13, "marketFlows", "大单买卖不等于股价涨跌：资金流入的行业当天也可能下跌。" },
    { 20, "marketFlows", "@flows" },
    { 11, "marketSeats", "{date}，{count}只股票因涨跌幅、振幅或换手率异常登上龙虎榜，其中{traded}只有机构席位参与。" },
    { 12, "marketSeats", "机构净买入最多的是{best}，为{bestMoney}。" },
    { 13, "marketSeats", "净卖出最多的是{worst}，为{worstMoney}。" },
    { 20, "marketSeats", "@seats" },

    { 11, "opened", "{date}开盘，{name}报{points}点，{move}；{others}。" },
    { 11, "closed up", "{date}，{name}上涨{percent}，收于{points}点；{others}。" },
    { 11, "closed down", "{date}，{name}下跌{percent}，收于{points}点；{others}。" },
    { 11, "closed !up !down", "{date}，{name}平收于{points}点；{others}。" },
    { 12, "closed", "{name}成交{amount}，比前一交易日{amountMove}。" },
    { 12, "opened", "前一交易日，{name}{yesterday}。" },
    { 20, "", "@indices" },
    { 31, "opened", "{members}只成分股中，{rising}只高开，{falling}只低开。" },
    { 31, "closed broad", "上涨个股占优，{sides}。" },
    { 31, "closed narrow", "下跌个股占多数，{sides}。" },
    { 31, "closed !broad !narrow", "个股涨跌互现，{sides}。" },
    { 32, "closed", "{limitUps}只涨停。" },
    { 33, "sectorsRise sectorsFall", "行业中，{bestSector}和{secondSector}涨幅居前，{worstSector}跌幅最大。" },
    { 33, "sectorsRise !sectorsFall", "行业全线上涨，{bestSector}涨幅最大，{worstSector}涨幅最小。" },
    { 33, "!sectorsRise sectorsFall", "多数行业下跌，{worstSector}跌幅最大，{bestSector}表现最好。" },
    { 33, "!wholeMarket haveRisers haveFallers", "涨幅居前的是{leaders}，跌幅最大的是{last}。" },
    { 34, "closed", "{name}成分股的主力资金全天净{flow}，近5个交易日合计净{flow5}。" },
    { 40, "wholeMarket", "@sectors" },
    { 40, "!wholeMarket", "@leaders" },
    { 41, "!wholeMarket", "@losers" },
    { 41, "marketDuringTrade", "@limits" },
    { 51, "streakUp", "{name}已连续{streak}个交易日上涨，近20个交易日{move20}。" },
    { 51, "streakDown", "{name}已连续{streak}个交易日下跌，近20个交易日{move20}。" },
    { 51, "!streakUp !streakDown", "{name}近5个交易日{move5}，近20个交易日{move20}。" },
    { 52, "highest", "最新点位为近60个交易日收盘新高。" },
    { 52, "lowest", "最新点位为近60个交易日收盘新低。" },
    { 60, "", "@line" },
};
} // namespace

std::span<const Sentence> headlinesOf (Subject subject)
{
    switch (subject)
    {
        case Subject::news:         return newsHeadlines;
        case Subject::announcement: return noticeHeadlines();
        case Subject::research:     return researchHeadlines;
        case Subject::focus:        return focusHeadlines;
        case Subject::markets:      return marketHeadlines;
    }
    return {};
}

std::span<const Sentence> sentencesOf (Subject subject)
{
    switch (subject)
    {
        case Subject::news:         return news;
        case Subject::announcement: return noticeSentences();
        case Subject::research:     return researchSentences();
        case Subject::focus:        return focus;
        case Subject::markets:      return markets;
    }
    return {};
}
} // namespace market
