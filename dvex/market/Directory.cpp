#include "Directory.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <set>
#include <unordered_set>

#include "Calendar.h"
#include "Listings.h"
#include "Random.h"
#include "RecordNumbers.h"
#include "runtime/Text.h"

namespace market
{
namespace
{
uint64_t seedOf (std::string_view code) { return randomBits (0x7a11c0de, hashText (code)); }

// Code ranges of the boards, how many percent of their codes are in use, and how large their companies are compared with others.
struct CodeRange { const char* prefix; int first, last, percentUsed; Board board; double companySize; int firstYear; };
constexpr CodeRange codeRanges[] = {
    { "SH", 600000, 600999, 82, Board::main, 1.1, 2010 },    { "SH", 601000, 601999, 24, Board::main, 4.0, 2010 },
    { "SH", 603000, 603999, 68, Board::main, 0.8, 2014 },    { "SH", 605000, 605599, 22, Board::main, 0.6, 2020 },
    { "SH", 688001, 688799, 71, Board::star, 1.0, 2019 },    { "SH", 900901, 900957, 75, Board::bShares, 0.1, 2010 },
    { "SZ", 1, 999, 42, Board::main, 1.2, 2010 },            { "SZ", 1200, 1399, 30, Board::main, 0.7, 2021 },
    { "SZ", 2001, 2999, 95, Board::main, 0.9, 2010 },        { "SZ", 200002, 200999, 4, Board::bShares, 0.1, 2010 },
    { "SZ", 300001, 300999, 90, Board::chiNext, 0.9, 2010 }, { "SZ", 301001, 301599, 72, Board::chiNext, 0.7, 2021 },
};

// Well-known companies, and examples for each scenario. Everything that isn't said here is drawn at random.
struct PresetShare
{
    const char *code, *name, *industry;                  // no name: it is invented; no industry: any
    Scenario scenario;
    double price, circulatingShares;
    bool   isInStockConnect, isOnMarginList, hasRiskWarning = false;
};
constexpr PresetShare presetShares[] = {
    { "SH600000", "浦发银行", "银行", Scenario::dividends, 23.5, 2.9352e10, true, true },
    { "SZ000001", "平安银行", "银行", Scenario::lively, 24.2, 1.9405e10, true, true },
    { "SZ000002", "万科A", "房地产", Scenario::lively, 22.8, 9.7170e9, true, true },
    { "SH600519", "贵州茅台", "白酒", Scenario::lively, 1760, 1.2562e9, true, true },
    { "SH688100", nullptr, "仪器仪表", Scenario::lively, 62, 4.3e8, true, true },
    { "SZ300800", nullptr, "环保", Scenario::lively, 38, 2.4e8, true, true },
    { "SH900950", nullptr, nullptr, Scenario::lively, 2.6, 3.1e8, false, false },
    { "SZ200950", nullptr, nullptr, Scenario::lively, 24, 2.2e8, false, false },
    { "SH600950", nullptr, "专用设备", Scenario::lively, 21, 5.1e8, false, false, true },
    { "SH600951", nullptr, "化学原料", Scenario::suspended, 17, 7.4e8, true, true },
    { "SH600952", nullptr, "电网设备", Scenario::limitRun, 19, 6.2e8, true, true },
    { "SH600953", nullptr, "通信设备", Scenario::limitBroken, 27, 8.8e8, true, true },
    { "SZ002950", nullptr, "通用设备", Scenario::newcomer, 46, 1.1e8, false, false },
    { "SZ000950", nullptr, "纺织制造", Scenario::loss, 20, 6.6e8, false, false },
};

// Companies whose names say where they are at home.
struct Home { std::string_view beginning, region; };
constexpr Home homes[] = {
    { "浦发银行", "上海" }, { "平安银行", "广东" }, { "万科A", "广东" }, { "贵州", "贵州" }, { "申", "上海" }, { "京", "北京" },
    { "北", "北京" }, { "川", "四川" }, { "楚", "湖北" }, { "汉", "湖北" }, { "广", "广东" }, { "桂", "广西" }, { "闽", "福建" },
    { "昆", "云南" }, { "云", "云南" }, { "秦", "陕西" }, { "齐", "山东" }, { "青", "青海" }, { "宁", "宁夏" }, { "江", "江苏" },
};

// The region where a company is at home, as a row of the table: the one that its name tells, or any.
int chooseRegion (std::string_view companyName, Random& random)
{
    const auto regions = regionTable();
    for (const auto& home : homes)
        if (companyName.starts_with (home.beginning))
            return static_cast<int> (std::ranges::find (regions, home.region) - regions.begin());
    return random.below (static_cast<int> (regions.size()));
}

// Names of this exchange's companies don't begin like those of real ones.
constexpr std::string_view beginningsOfRealNames[] = {
    "海尔", "中信", "兴业", "宁德", "中兴", "海信", "康佳", "长安", "长江", "万达", "恒力", "荣盛", "国信", "国元", "中泰", "华安", "东兴", "华泰", "国泰",
    "恒瑞", "海康", "华能", "京东", "同花", "格力", "中海", "中航", "中远", "中天", "国金", "方正", "西部", "东方", "光大", "平安", "浦发", "华润", "招商",
    "申万", "安信", "长城", "南京", "江南", "天山", "金山", "华夏", "宝能", "恒大", "万科", "三安", "通威", "隆基", "科大", "美林", "高盛", "高通", "三星", "金发",
};

template <typename Table> int rowOf (const Table& table, std::string_view name)
{
    return static_cast<int> (std::ranges::find (table, name, &Table::value_type::name) - table.begin());
}

auto pickOne (const auto& list, Random& random) { return list[static_cast<size_t> (random.below (static_cast<int> (list.size())))]; }

// Whether a board lists companies of an industry. ChiNext and STAR want small companies whose shares are expensive compared with their earnings.
bool isListedOn (Board board, const Industry& industry)
{
    constexpr unsigned sciences = technology | medicine | energy | material | machinery;
    const bool areCompaniesSmall = industry.companyValue < 150;          // in hundred million yuan
    if (board == Board::chiNext)
        return areCompaniesSmall && industry.priceEarnings > 15;
    if (board == Board::star)
        return areCompaniesSmall && industry.priceEarnings >= 20 && (industry.business & sciences) != 0;
    return true;
}

// The rows of a table, each as often as its weight says, so that a random one can be picked.
template <typename Table, typename WeightOf> std::vector<int> rowsByWeight (const Table& table, const WeightOf& weightOf)
{
    std::vector<int> rows;
    for (size_t row = 0; row < table.size(); ++row)
        rows.insert (rows.end(), static_cast<size_t> (weightOf (table[row])), static_cast<int> (row));
    return rows;
}

// Picks an industry for a company, as a row of the table: the one that `preset` names, or a random one whose companies may be listed on the board.
int chooseIndustry (Board board, const PresetShare* preset, Random& random)
{
    const auto industries = industryTable();
    if (preset != nullptr && preset->industry != nullptr)
        return rowOf (industries, preset->industry);
    static const auto rows = rowsByWeight (industries, [] (const Industry& industry) { return industry.weight; });
    while (true)
    {
        const int row = pickOne (rows, random);
        if (isListedOn (board, industries[static_cast<size_t> (row)]))
            return row;
    }
}

constexpr size_t bytesOfCharacter = 3;                   // of a Chinese one, in UTF-8

const PresetShare* findPreset (std::string_view code)    // null: an ordinary company
{
    const auto found = std::ranges::find (presetShares, code, &PresetShare::code);
    return found == std::end (presetShares) ? nullptr : found;
}

// Makes up a share's usual price: in yuan, or for B shares in US dollars in Shanghai and in Hong Kong dollars in Shenzhen.
double choosePrice (const Share& share, const Industry& industry, double luck, Random& random)
{
    const double typicalBSharePrice = share.isInShanghai ? 0.5 : 4;
    if (share.isBShare())
        return std::max (0.2, typicalBSharePrice * exponential (0.4 * random.normal()));
    if (share.hasRiskWarning)
        return 2.2 + 4 * random.fraction();
    const double typicalPrice = 13 * (0.5 + industry.priceEarnings / 50);
    const double price = typicalPrice * exponential (0.6 * luck);
    return std::max (1.8, share.board == Board::star ? 1.7 * price : price);
}

// Makes up what a simulated company is worth compared with others in its industry: 1 is usual, and 2 is twice as much.
double chooseSuccess (const Industry& industry, Random& random)
{
    // `luck` is about 0 on average, and below 0 if it is bad.
    const double mostLuck = 2.3;
    const double luck = std::min (mostLuck, random.normal());

    // The value of a typical company is given in hundred million yuan. Where it is high, some companies are giants.
    const bool hasGiants = industry.companyValue > 120;

    // Good luck weighs more than bad luck, and the more so the greater it is.
    const double weightOfGoodLuck = (hasGiants ? 1.1 : 0.85) + 0.15 * luck;
    const double weightOfLuck = luck < 0 ? 0.65 : weightOfGoodLuck;
    return exponential (weightOfLuck * luck);
}

// Makes up what a simulated company is worth, in yuan. It is less if the exchange warns of the risk of its shares.
// `relativeSize` says how large the companies in its part of the exchange are: 1 is usual, and 2 is twice as large.
double chooseCompanyValue (const Share& share, const Industry& industry, double relativeSize, Random& random)
{
    constexpr double hundredMillion = 1e8, largestCompany = 2e12, largestWithRiskWarning = 6e9;
    const double value = hundredMillion * industry.companyValue * relativeSize * chooseSuccess (industry, random);
    return share.hasRiskWarning ? std::min (largestWithRiskWarning, 0.4 * value) : std::min (largestCompany, value);
}

double choosePartInCirculation (Random& random) { return random.below (100) < 45 ? 1 : 0.35 + 0.6 * random.fraction(); }

// Makes up the usual price of a simulated company's share, and how many shares there are.
// `relativeSize` says how large the companies in its part of the exchange are: 1 is usual, and 2 is twice as large.
void setPriceAndShareCount (Share& share, double relativeSize, const Industry& industry, Random& random)
{
    // Always drawn first, even if it isn't needed: another order of random numbers would change all companies.
    const double luckWithPrice = random.normal();

    const double companyValue = chooseCompanyValue (share, industry, relativeSize, random);
    share.usualPrice = choosePrice (share, industry, luckWithPrice, random);
    constexpr double fewestShares = 6e7;
    share.totalShares = std::max (fewestShares, companyValue / share.usualPrice);

    // Only circulating shares can be traded on the exchange.
    share.circulatingShares = share.totalShares * choosePartInCirculation (random);
}

int chooseYear (int first, Random& random) { return random.below (100) < 45 ? first : first + random.below (2024 - first); }
int64_t openingOf (Board board) { return board == Board::star ? timeOfDate (2019, 7, 22) : 0; }

// Makes up the number of the trading day on which a share was listed. It is 0 for all days before 2011.
int chooseListedDay (const CodeRange& range, Random& random)
{
    const int year = chooseYear (range.firstYear, random);
    if (year < 2011)
        return 0;
    const int firstDay = firstTradingDayFrom (std::max (timeOfDate (year, 1, 1), openingOf (range.board)));
    return firstDay + random.below (100);
}

// Gives a share the properties that `preset` holds. Unless its board is young, it was listed before the exchange's records begin.
void applyPreset (Share& share, const PresetShare& preset)
{
    share.scenario = preset.scenario;
    share.usualPrice = preset.price;
    share.circulatingShares = share.totalShares = preset.circulatingShares;
    share.isInStockConnect = preset.isInStockConnect;
    share.isOnMarginList = preset.isOnMarginList;
    if (! share.isOnYoungBoard())
        share.listedDay = 0;                             // 0 stands for all days before the records
}

bool isSafe (const Share& share, const Industry& i) { return share.usualPrice * share.totalShares > 3e10 || i.business == finance; }
bool canHaveBadYears (const Share& s, const Industry& i) { return ! s.losesEveryYear && ! s.hasRiskWarning && ! s.isBShare() && ! isSafe (s, i); }
constexpr uint64_t forLosses = 0xf1, inAllYears = 2, forForecasts = 0xd3, forResearch = 3, forThemes = 0xc0;      // subjects of random numbers

// Makes up whether a simulated company is one that loses money every year.
bool chooseLosses (const Share& share, const Industry& industry)
{
    // Some shares are there to demonstrate a scenario to users. One scenario is a company with losses.
    if (share.isDemo())
        return share.scenario == Scenario::loss;

    // Large companies and those in finance are safe. If the exchange warns of a share's risk, losses are likely.
    const double usualChance = isSafe (share, industry) ? 0 : 0.16;
    const double chance = share.hasRiskWarning ? 0.7 : usualChance;

    // The random number is always the same for this company.
    return randomFraction (share.key, forLosses, inAllYears) < chance;
}

// Chance picks four in five companies for a forecast by analysts, and one in three for a report. Companies that are
// there to demonstrate something to users always have a forecast.
bool isPickedForForecast (const Share& share) { return share.isDemo() || randomFraction (share.key, forForecasts) >= 0.2; }
bool isPickedForResearch (std::string_view code) { return randomBits (hashText (code), forResearch) % 3 == 0; }

// Makes up whether a simulated company loses money, and whether analysts forecast its profit and write about it.
void setProspects (Share& share, const Industry& industry, std::string_view code)
{
    const bool isForecastByChance = isPickedForForecast (share), hasResearchByChance = isPickedForResearch (code);
    share.losesEveryYear = chooseLosses (share, industry);

    // Only companies that chance has picked for neither a forecast nor a report may lose money in some years.
    share.mayLoseSomeYears = ! isForecastByChance && ! hasResearchByChance && canHaveBadYears (share, industry);

    // Analysts watch companies that may lose money in some years, so these get a forecast and a report after all.
    share.isForecast = share.mayLoseSomeYears || isForecastByChance;
    share.hasResearch = share.mayLoseSomeYears || hasResearchByChance;
}

// What lists and searches know of a share, an index or a sector. Its short code leaves out the two letters of the market.
v1::ObjInfo infoOf (const std::string& code, const std::string& name, int type, int kind)
{
    return { .code = code, .name = name, .shortCode = code.substr (2), .kind = kind, .type = type };
}

// What lists and searches know of a share, with the decimals of its price and how far that may move on a day.
v1::ObjInfo infoOfShare (const Share& share, const std::string& code, const std::string& name)
{
    constexpr int inStockConnect = 3;                    // foreign investors may buy it through Hong Kong
    auto info = infoOf (code, name, share.isBShare() ? securityTypes::bShare : securityTypes::share, searchKinds::share);
    if (share.isBShare() && share.isInShanghai)
        info.decimals = 3;                               // prices in US dollars
    if (share.isInStockConnect)
        info.connect = inStockConnect;
    info.limit = share.limitPercent / 100.0;
    return info;
}

// Whether a company carries a risk warning ("ST"), as after years of losses. This is made up (4% do, but no banks) unless `preset` says it.
bool chooseRiskWarning (const CodeRange& range, const Industry& industry, const PresetShare* preset, Random& random)
{
    if (preset != nullptr)
        return preset->hasRiskWarning;
    return range.board == Board::main && random.below (100) < 4 && industry.business != finance;
}

// Makes up whether investors from Hong Kong may trade a share (Stock Connect), and whether it can be bought on credit (margin list).
void chooseWaysToTrade (Share& share, Random& random)
{
    const bool isSound = ! share.isBShare() && ! share.hasRiskWarning;
    const bool isLarge = share.usualValue() > 4e9;       // yuan
    share.isInStockConnect = isSound && isLarge && random.below (100) < 88;              // 88% of them
    share.isOnMarginList = isSound && random.below (100) < 72;
}

void roundShareCounts (Share& s) { for (auto* count : { &s.circulatingShares, &s.totalShares }) *count = std::floor (*count / 10000) * 10000; }

// Makes up a company without its name. `preset` holds what is given for a well-known company or an example; it is null for all others.
Share makeShare (const std::string& code, const CodeRange& range, const PresetShare* preset, Random& random)
{
    Share share { .key = random.next(), .board = range.board, .isInShanghai = code.starts_with ("SH") };
    share.industry = chooseIndustry (range.board, preset, random);
    const auto& industry = industryTable()[static_cast<size_t> (share.industry)];
    share.hasRiskWarning = chooseRiskWarning (range, industry, preset, random);
    share.limitPercent = share.isOnYoungBoard() ? 20 : share.hasRiskWarning ? 5 : 10;
    setPriceAndShareCount (share, range.companySize, industry, random);
    share.listedDay = chooseListedDay (range, random);
    chooseWaysToTrade (share, random);
    if (preset != nullptr)
        applyPreset (share, *preset);
    setProspects (share, industry, code);
    roundShareCounts (share);
    return share;
}

// Makes up a Chinese company name that isn't among `namesSoFar`, and adds it to them.
// It has two characters as a beginning, and then a word of two or three for the industry.
std::string makeCompanyName (const Industry& industry, std::unordered_set<std::string>& namesSoFar, Random& random)
{
    const auto industryWords = runtime::split (industry.companyWords, " ");
    while (true)
    {
        // The beginning mustn't be the same character twice, nor that of a real company's name.
        const std::string_view first = pickOne (nameBeginnings(), random);
        const std::string_view second = pickOne (nameMiddles(), random);
        const auto beginning = std::string (first).append (second);
        const bool soundsReal = std::ranges::find (beginningsOfRealNames, beginning) != std::end (beginningsOfRealNames);
        if (first == second || soundsReal)
            continue;

        // Most names should be short. Two in three long words give way to the first one, which is nearly always short.
        auto industryWord = pickOne (industryWords, random);
        const bool isLong = industryWord.size() > 2 * bytesOfCharacter;
        if (isLong && random.below (3) != 0)
            industryWord = industryWords[0];

        const auto name = beginning + industryWord;
        const bool isNew = namesSoFar.insert (name).second;
        if (isNew)
            return name;
    }
}

bool isAShare (const Share& share) { return ! share.isBShare(); }
bool isShanghaiA (const Share& share) { return isAShare (share) && share.isInShanghai; }
bool isShenzhenA (const Share& share) { return isAShare (share) && ! share.isInShanghai; }
bool isShanghaiB (const Share& share) { return share.isBShare() && share.isInShanghai; }
bool isShenzhenB (const Share& share) { return share.isBShare() && ! share.isInShanghai; }
bool isOnStarBoard (const Share& share) { return share.board == Board::star; }
bool isOnChiNext (const Share& share) { return share.board == Board::chiNext; }
bool isOnSmallBoard (const Share& share) { return isAShare (share) && share.info->code.starts_with ("SZ002"); }
bool isInShanghaiConnect (const Share& share) { return share.isInStockConnect && share.isInShanghai; }
bool isInShenzhenConnect (const Share& share) { return share.isInStockConnect && ! share.isInShanghai; }

// An index counts all shares of a market, or only its largest companies from one rank up to another.
struct Index
{
    const char *code, *name;
    bool (*isOfMarket) (const Share&);
    size_t firstRank = 0, endRank = 0;                   // endRank 0: all shares of the market
    bool countsWholeMarket() const { return endRank == 0; }
};
constexpr Index indices[] = {
    { "SH000001", "上证指数", isShanghaiA },             { "SH000002", "A股指数", isShanghaiA },          { "SH000003", "B股指数", isShanghaiB },
    { "SH000009", "上证380", isShanghaiA, 180, 560 },    { "SH000010", "上证180", isShanghaiA, 0, 180 },  { "SH000016", "上证50", isShanghaiA, 0, 50 },
    { "SH000300", "沪深300", isAShare, 0, 300 },         { "SH000688", "科创50", isOnStarBoard, 0, 50 },  { "SH000852", "中证1000", isAShare, 800, 1800 },
    { "SH000905", "中证500", isAShare, 300, 800 },       { "SZ399001", "深证成指", isShenzhenA, 0, 500 }, { "SZ399005", "中小板指", isOnSmallBoard, 0, 100 },
    { "SZ399006", "创业板指", isOnChiNext, 0, 100 },     { "SZ399102", "创业板综", isOnChiNext },         { "SZ399106", "深证综指", isShenzhenA },
    { "SZ399107", "深证A指", isShenzhenA },              { "SZ399108", "深证B指", isShenzhenB },          { "SZ399330", "深证100", isShenzhenA, 0, 100 },
    { "SZ399673", "创业板50", isOnChiNext, 0, 50 },
};
} // namespace

Directory::Directory()
{
    makeShares();
    addIndustriesAndRegions();
    addThemes();
    addIndices();
    addListsOfShares();
    addListsOfSectorsAndIndices();
}

// The name that lists show for a share. If it needs a mark, only two characters of the company's name stay.
static std::string makeShownName (const Share& share, const std::string& companyName, Random& random)
{
    // B shares are those that are traded in foreign money.
    const auto shortName = companyName.substr (0, 2 * bytesOfCharacter);
    if (share.isBShare())
        return shortName + "B股";
    if (! share.hasRiskWarning)
        return companyName;

    // "ST" warns of a risk, as after years of losses. "*ST" says that the share may even be taken off the exchange.
    // Shares that are there to demonstrate something to users never get the star.
    const bool mayBeDelisted = ! share.isDemo() && random.below (3) == 0;
    return (mayBeDelisted ? "*ST" : "ST") + shortName;
}

// Makes up a company of the simulated exchange. Returns its share, and the name and other facts that lists show of it.
// `code` is the share's code, such as "SH600000".
static auto makeCompany (const std::string& code, const CodeRange& range, std::unordered_set<std::string>& namesSoFar, Random& random)
{
    // For a few companies, a preset holds what isn't left to chance. It only holds a name if the company really exists.
    const auto* preset = findPreset (code);
    auto share = makeShare (code, range, preset, random);
    share.isReal = preset != nullptr && preset->name != nullptr;

    // Each invented name depends on those invented before, as none is given twice. So a real company gets one, too,
    // though nobody sees it: without this name, later companies might get other names than they have always had.
    const auto& industry = industryTable()[static_cast<size_t> (share.industry)];
    const auto inventedName = makeCompanyName (industry, namesSoFar, random);
    const auto companyName = share.isReal ? preset->name : inventedName;

    // Lists may show a shorter name with a mark, such as "ST" for a risky company.
    const auto nameInLists = makeShownName (share, companyName, random);

    // B shares, which are traded in foreign money, belong to no industry (-1) and no region.
    if (share.isBShare())
        share.industry = -1;
    else
        share.region = chooseRegion (companyName, random);
    return std::pair (share, infoOfShare (share, code, nameInLists));
}

// Makes up all companies whose shares are traded on the simulated exchange. Each share has a code, such as "SZ000001":
// two letters for Shanghai or Shenzhen, and six digits.
void Directory::makeShares()
{
    std::unordered_set<std::string> namesSoFar;

    // Others keep pointers to the elements of these lists. With enough room from the start, the elements never move.
    shareList.reserve (5400);
    securityList.reserve (5900);

    for (const auto& range : codeRanges)
        for (int number = range.first; number <= range.last; ++number)
        {
            const auto digits = std::to_string (number), zeros = std::string (6 - digits.size(), '0');
            const auto code = range.prefix + zeros + digits;

            // The random numbers follow from the code, so the company is the same whenever the program starts.
            Random random (seedOf (code));

            // Chance decides whether a company has this code, unless a preset says that there is one.
            const bool isInUse = random.below (100) < range.percentUsed || findPreset (code) != nullptr;
            if (! isInUse)
                continue;
            const auto [share, info] = makeCompany (code, range, namesSoFar, random);
            addShare (share, info);
        }
}

// How often companies of a kind of business belong to a theme, compared with other themes. A theme that fits every business counts less.
static int weightOf (const Theme& theme, unsigned business)
{
    if ((theme.businesses & business) == 0)
        return 0;
    return theme.businesses == everyBusiness ? theme.weight : 4 * theme.weight;
}

// Makes up which themes a company belongs to, such as artificial intelligence. There is at least one.
static std::set<int> chooseThemes (const Share& share, const std::vector<int>& fittingThemes)
{
    static const int marginTrading = rowOf (themeTable(), "融资融券"), specialisedCompanies = rowOf (themeTable(), "专精特新");
    Random random (randomBits (share.key, forThemes));
    std::set<int> themes;
    for (int draws = 1 + random.below (6); draws > 0; --draws)
        themes.insert (pickOne (fittingThemes, random));
    if (share.isOnMarginList)
        themes.insert (marginTrading);
    else
        themes.erase (marginTrading);
    if (themes.empty())
        themes.insert (specialisedCompanies);
    return themes;
}

void Directory::addShare (Share share, const v1::ObjInfo& info)
{
    auto& entry = addSecurity (info);
    share.info = entry.info;
    share.number = static_cast<int> (shareList.size());
    entry.share = &shareList.emplace_back (std::move (share));
    shareCodes.push_back (info.code);
}

// Adds a share, an index or a sector, so that it can be found by its code.
Directory::Entry& Directory::addSecurity (const v1::ObjInfo& info)
{
    auto& entry = entries[info.code];
    entry.info = &securityList.emplace_back (info);
    entry.initials = initialsOfText (info.name);
    return entry;
}

static bool hasLastingPast (const Share& share) { return ! share.hasStagedDays(); }

// Adds a group of shares: an index, a sector or a list. `shares` has the numbers of its shares.
void Directory::addBlock (v1::stBlock record, std::vector<int> shares)
{
    auto& block = blocks.emplace_back();
    block.record = std::move (record);

    // Some shares always show users a rare event, such as a suspension of trade, around the day on which the program
    // starts. Statistics leave them out. Otherwise, the past of an index would change with the day of the start.
    for (const int number : shares)
        if (hasLastingPast (shareList[static_cast<size_t> (number)]))
            block.sharesForStatistics.push_back (number);
    block.shares = std::move (shares);

    // Lets the group be found by its id. Its own number is its place in `blocks`.
    entries[runtime::upperCase (block.record.id)].block = blockCount() - 1;
}

template <typename Condition> static std::vector<int> numbersOf (const std::vector<Share>& shares, const Condition& isWanted)
{
    std::vector<int> numbers;
    for (const auto& share : shares)
        if (isWanted (share))
            numbers.push_back (share.number);
    return numbers;
}

// Adds an industry, a region or a theme, with the numbers of its shares.
void Directory::addSector (int number, const char* name, int kind, const std::vector<int>& shares)
{
    const auto code = "QZ" + std::to_string (number);
    addSecurity (infoOf (code, name, securityTypes::sector, searchKinds::sector));
    sectorCodes[kind].push_back (code);
    addBlock ({ .id = code, .name = name, .code = code, .kind = kind }, shares);
    const int sector = findBlock (code);
    for (const int share : shares)
        sectorsOfShares[static_cast<size_t> (share)].push_back (sector);
}

// Groups the shares into sectors: one for each industry, such as banks, and one for each region of China.
void Directory::addIndustriesAndRegions()
{
    // Collect the shares of each industry and region. Only A shares, which are traded in yuan, belong to any.
    const auto industries = industryTable();
    const auto regions = regionTable();
    std::vector<std::vector<int>> sharesByIndustry (industries.size()), sharesByRegion (regions.size());
    for (const auto& share : shareList)
        if (isAShare (share))
        {
            sharesByIndustry[static_cast<size_t> (share.industry)].push_back (share.number);
            sharesByRegion[static_cast<size_t> (share.region)].push_back (share.number);
        }

    // addSector() also notes for each share to which sectors it belongs. This is the room for it.
    sectorsOfShares.resize (shareList.size());

    // Each sector gets a code of its own, counted up from these.
    constexpr int firstIndustryCode = 881101, firstRegionCode = 882001;
    for (size_t row = 0; row < industries.size(); ++row)
        addSector (firstIndustryCode + static_cast<int> (row), industries[row].name, blockKinds::industry, sharesByIndustry[row]);
    for (size_t row = 0; row < regions.size(); ++row)
        addSector (firstRegionCode + static_cast<int> (row), regions[row], blockKinds::region, sharesByRegion[row]);
}

// The themes that fit each industry. Each stands there as often as its weight says, so that a random pick finds common themes more often.
static std::vector<std::vector<int>> themesByIndustry()
{
    std::vector<std::vector<int>> list;
    for (const auto& industry : industryTable())
        list.push_back (rowsByWeight (themeTable(), [&] (const Theme& theme) { return weightOf (theme, industry.business); }));
    return list;
}

// Makes up which shares belong to each theme, such as artificial intelligence.
static std::vector<std::vector<int>> chooseSharesOfThemes (const std::vector<Share>& shares)
{
    const auto fittingThemes = themesByIndustry();
    std::vector<std::vector<int>> sharesByTheme (themeTable().size());
    for (const auto& share : shares)
        if (isAShare (share))
            for (const int theme : chooseThemes (share, fittingThemes[static_cast<size_t> (share.industry)]))
                sharesByTheme[static_cast<size_t> (theme)].push_back (share.number);
    return sharesByTheme;
}

// Adds a sector for each theme, and two for the shares that foreign investors may buy. The terminal knows the codes of
// these two.
void Directory::addThemes()
{
    struct Sector { const char* name; std::vector<int> shares; };
    std::map<int, Sector> sectors;                       // by code
    sectors[885520] = { "沪股通", numbersOf (shareList, isInShanghaiConnect) };
    sectors[885694] = { "深股通", numbersOf (shareList, isInShenzhenConnect) };

    const auto sharesByTheme = chooseSharesOfThemes (shareList);
    int code = 885301;
    for (size_t theme = 0; theme < sharesByTheme.size(); ++theme)
    {
        while (sectors.contains (code))
            ++code;
        sectors[code] = { themeTable()[theme].name, sharesByTheme[theme] };
    }
    for (const auto& [number, sector] : sectors)
        addSector (number, sector.name, blockKinds::theme, sector.shares);
}

// The shares of an index that counts the largest companies of its market, from one rank up to another. They are in the order of their codes.
static std::vector<int> largestOfMarket (const Index& index, const std::vector<const Share*>& largestFirst)
{
    std::vector<int> market;
    for (const auto* share : largestFirst)
        if (index.isOfMarket (*share))
            market.push_back (share->number);
    const auto ranks = market | std::views::take (index.endRank) | std::views::drop (index.firstRank);
    std::vector<int> numbers (ranks.begin(), ranks.end());
    std::ranges::sort (numbers);
    return numbers;
}

// Lists the shares that may belong to a stock index of large companies, the largest company first. B shares, which are
// made for foreign investors, and shares with a warning that the company is in trouble are left out.
static std::vector<const Share*> sortedBySize (const std::vector<Share>& shares)
{
    // Some shares demonstrate a rare event around the day on which the program is started, so each start gives these
    // shares another past. They are left out, as the past of an index must never change.
    std::vector<const Share*> sorted;
    for (const auto& share : shares)
        if (! share.isBShare() && ! share.hasRiskWarning && hasLastingPast (share))
            sorted.push_back (&share);
    std::ranges::stable_sort (sorted, std::greater(), &Share::usualValue);
    return sorted;
}

// The shares of an index that counts a whole market.
static std::vector<int> allOfMarket (const Index& index, const std::vector<Share>& shares)
{
    return numbersOf (shares, [&] (const Share& share) { return index.isOfMarket (share) && hasLastingPast (share); });
}

// Adds all stock indices with the shares that belong to them.
void Directory::addIndices()
{
    const auto largestFirst = sortedBySize (shareList);
    for (const auto& index : indices)
    {
        auto shares = index.countsWholeMarket() ? allOfMarket (index, shareList) : largestOfMarket (index, largestFirst);
        addSecurity (infoOf (index.code, index.name, securityTypes::index, searchKinds::index));
        indexCodes.emplace_back (index.code);
        addBlock ({ .id = index.code, .name = index.name, .code = index.code }, std::move (shares));
    }
}

// Adds the lists of shares that the terminal asks for by their ids, such as all shares of the STAR board.
void Directory::addListsOfShares()
{
    const auto addShares = [&] (const char* id, const char* name, auto isIn) { addBlock ({ .id = id, .name = name }, numbersOf (shareList, isIn)); };
    addShares ("qz_1_sec_8", "沪深A股", isAShare);
    addShares ("SHind365", "上证A股", isShanghaiA);
    addShares ("SZI00051", "深证A股", isShenzhenA);
    addShares ("qz_1_sec_101", "科创板", isOnStarBoard);
    addShares ("SZI00052", "中小板", isOnSmallBoard);
    addShares ("SZI00131", "创业板", isOnChiNext);
    addShares ("SHind366", "上证B股", isShanghaiB);
    addShares ("SZI00132", "深证B股", isShenzhenB);
    addShares ("qz_1_sec_10", "沪深股通", [] (const Share& share) { return share.isInStockConnect; });
}

// Adds the lists of sectors and indices that the terminal asks for by their ids, such as all indices of Shanghai.
void Directory::addListsOfSectorsAndIndices()
{
    std::vector<std::string> allSectors, shanghaiIndices, shenzhenIndices;
    for (const auto& [kind, codes] : sectorCodes)
        allSectors.insert (allSectors.end(), codes.begin(), codes.end());
    std::ranges::sort (allSectors);
    for (const auto& code : indexCodes)
        (code.starts_with ("SH") ? shanghaiIndices : shenzhenIndices).push_back (code);
    const auto addCodes = [&] (auto id, auto name, std::vector<std::string> codes) { addBlock ({ .id = id, .name = name, .members = codes }, {}); };
    addCodes ("qz_1_sec_1", "全部板块", allSectors);
    addCodes ("qz_1_sec_3", "概念板块", sectorCodes[blockKinds::theme]);
    addCodes ("qz_1_sec_4", "地区板块", sectorCodes[blockKinds::region]);
    addCodes ("qz_1_sec_5", "行业板块", sectorCodes[blockKinds::industry]);
    addCodes ("qz_1_sec_2", "重要指数", { "SH000001", "SZ399001", "SZ399006", "SH000688", "SH000300", "SH000016", "SZ399005", "SZ399106" });
    addCodes ("qz_1_sec_6", "上证指数", shanghaiIndices);
    addCodes ("qz_1_sec_7", "深证指数", shenzhenIndices);
}

// What is listed under a code, in capital or small letters; an empty entry if there is nothing.
const Directory::Entry& Directory::entryOf (std::string_view code) const
{
    static const Entry nothing;
    const auto found = entries.find (runtime::upperCase (code));
    return found != entries.end() ? found->second : nothing;
}

const v1::ObjInfo* Directory::find (std::string_view code) const { return entryOf (code).info; }
const Share* Directory::findShare (std::string_view code) const { return entryOf (code).share; }
std::string_view Directory::initialsOf (std::string_view code) const { return entryOf (code).initials; }
int Directory::findBlock (std::string_view idOrCode) const { return entryOf (idOrCode).block; }

// An index, a sector or a list. The codes of its members are written when it is asked for the first time.
const v1::stBlock& Directory::block (int number) const
{
    auto& block = blocks[static_cast<size_t> (number)];
    std::call_once (block.areMembersWritten, [&]
    {
        block.record.members.reserve (block.shares.size());
        for (const int share : block.shares)
            block.record.members.push_back (shareList[static_cast<size_t> (share)].info->code);
    });
    return block.record;
}

// The codes of all securities of the same kind: shares, indices, industries, regions or themes.
const std::vector<std::string>& Directory::codesOfSameKind (std::string_view code) const
{
    static const std::vector<std::string> none;
    const auto* info = find (code);
    if (info == nullptr)
        return none;
    if (info->type == securityTypes::index)
        return indexCodes;
    if (info->type == securityTypes::sector)
        return sectorCodes.at (block (findBlock (code)).kind);
    return shareCodes;
}

// Lists all sectors of a `kind`: industries, regions or themes. Each sector is given by its place in the directory.
// They are sorted by the initials of how their Chinese names are read, such as "BDT" for 半导体 ("ban dao ti").
std::vector<int> Directory::sectorsOfKind (int kind) const
{
    // A set of pairs is always in order, here by the initials.
    std::set<std::pair<std::string_view, int>> sectors;
    for (const auto& code : sectorCodes.at (kind))
        sectors.emplace (initialsOf (code), findBlock (code));
    const auto numbers = sectors | std::views::values;
    return { numbers.begin(), numbers.end() };
}

} // namespace market
