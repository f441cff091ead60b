#include "Directory.h"

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "Calendar.h"
#include "Listings.h"
#include "Random.h"
#include "RecordNumbers.h"

namespace market
{
namespace
{
constexpr uint64_t directoryKey = 0x7a11c0de;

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

struct Special
{
    const char* code;
    const char* name;          // null: invented
    const char* industry;
    Scenario scenario;
    double price, circulatingShares;
    bool   isInStockConnect, isOnMarginList;
};
constexpr Special specials[] = {
    { "SH600000", "浦发银行", "银行", Scenario::dividends, 23.5, 2.9352e10, true, true },
    { "SZ000001", "平安银行", "银行", Scenario::lively, 24.2, 1.9405e10, true, true },
    { "SZ000002", "万科A", "房地产", Scenario::lively, 22.8, 9.7170e9, true, true },
    { "SH600519", "贵州茅台", "白酒", Scenario::lively, 1760, 1.2562e9, true, true },
    { "SH688100", nullptr, "仪器仪表", Scenario::lively, 62, 4.3e8, true, true },
    { "SZ300800", nullptr, "环保", Scenario::lively, 38, 2.4e8, true, true },
    { "SH900950", nullptr, nullptr, Scenario::lively, 2.6, 3.1e8, false, false },
    { "SZ200950", nullptr, nullptr, Scenario::lively, 24, 2.2e8, false, false },
    { "SH600950", nullptr, "专用设备", Scenario::lively, 21, 5.1e8, false, false },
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

int homeOf (std::string_view name)                       // -1: anywhere
{
    const auto regions = regionTable();
    for (const auto& home : homes)
        if (name.starts_with (home.beginning))
            return static_cast<int> (std::find (regions.begin(), regions.end(), home.region) - regions.begin());
    return -1;
}

// Beginnings that belong to real companies.
constexpr std::string_view takenNames[] = {
    "海尔", "中信", "兴业", "宁德", "中兴", "海信", "康佳", "长安", "长江", "万达", "恒力", "荣盛", "国信", "国元", "中泰", "华安", "东兴", "华泰", "国泰",
    "恒瑞", "海康", "华能", "京东", "同花", "格力", "中海", "中航", "中远", "中天", "国金", "方正", "西部", "东方", "光大", "平安", "浦发", "华润", "招商",
    "申万", "安信", "长城", "南京", "江南", "天山", "金山", "华夏", "宝能", "恒大", "万科", "三安", "通威", "隆基", "科大", "美林", "高盛", "高通", "三星", "金发",
};

std::string upperCase (std::string_view text)
{
    std::string upper (text);
    for (auto& c : upper)
        if (c >= 'a' && c <= 'z')
            c = static_cast<char> (c - 32);
    return upper;
}

template <typename Table> int rowOf (const Table& table, std::string_view name)
{
    for (size_t i = 0; i < table.size(); ++i)
        if (table[i].name == name)
            return static_cast<int> (i);
    return -1;
}

// Chooses an industry at random: the more companies usually work in it, the more often. Returns its row in the table.
int pickIndustry (Random& random)
{
    const auto table = industryTable();
    static const int sumOfWeights = std::accumulate (table.begin(), table.end(), 0, [] (int sum, const Industry& i) { return sum + i.weight; });
    int luck = random.below (sumOfWeights);
    int row = 0;
    while (luck >= table[static_cast<size_t> (row)].weight)
    {
        luck -= table[static_cast<size_t> (row)].weight;
        ++row;
    }
    return row;
}

// Small companies of which much is expected: neither banks nor mines.
bool isYoung (const Industry& industry) { return industry.priceEarnings > 15 && industry.companyValue < 150; }

bool isYoungScience (const Industry& industry)
{
    constexpr unsigned sciences = technology | medicine | energy | material | machinery;
    return isYoung (industry) && industry.priceEarnings >= 20 && (industry.business & sciences) != 0;
}

// Two boards are for young companies, and one of them for science only. The others list every industry.
bool isListedOn (Board board, const Industry& industry)
{
    if (board == Board::star)
        return isYoungScience (industry);
    if (board == Board::chiNext)
        return isYoung (industry);
    return true;
}

constexpr size_t bytesOfCharacter = 3;                   // of a Chinese one, in UTF-8

std::string codeText (const char* prefix, int number)
{
    const auto digits = std::to_string (number);
    return prefix + std::string (6 - digits.size(), '0') + digits;
}

const Special* specialOf (std::string_view code)         // null: an ordinary company
{
    const auto found = std::ranges::find (specials, code, &Special::code);
    return found == std::end (specials) ? nullptr : found;
}

// Gives a share its usual price, and the company its number of shares.
void setSize (Share& share, const CodeRange& range, const Industry& business, Random& random)
{
    share.priceLevel = 13 * (0.5 + business.priceEarnings / 50) * exponential (0.6 * random.normal());
    // The company's place in its industry, 0 for the middle. The leaders stand far above, most of all where the state runs the business.
    const double place = std::min (random.normal(), 2.3);
    const double leadership = (business.companyValue > 120 ? 1.1 : 0.85) + 0.15 * place;
    double value = 1e8 * business.companyValue * range.companySize * exponential (place < 0 ? 0.65 * place : place * leadership);
    value = std::min (value, 2e12);                      // no company is worth more
    if (range.board == Board::star)
        share.priceLevel *= 1.7;
    if (share.hasRiskWarning)
    {
        share.priceLevel = 2.2 + 4 * random.fraction();
        value = std::min (0.4 * value, 6e9);
    }
    if (share.isBShare())
        share.priceLevel = (share.isInShanghai ? 0.5 : 4) * exponential (0.4 * random.normal());
    share.priceLevel = std::max (share.priceLevel, share.isBShare() ? 0.2 : 1.8);
    share.totalShares = std::max (value / share.priceLevel, 6e7);
    share.circulatingShares = share.totalShares * (random.below (100) < 45 ? 1 : 0.35 + 0.6 * random.fraction());
}

// The day on which a share was listed. Of those listed before 2011, no day is known: they are there from the beginning of the exchange's records.
void setListedDay (Share& share, const CodeRange& range, Random& random)
{
    const int year = range.firstYear + (random.below (100) < 45 ? 0 : random.below (2024 - range.firstYear));
    const bool isFirstYearOfStarBoard = year == 2019 && range.board == Board::star;
    const int tradingDaysBefore = isFirstYearOfStarBoard ? 134 : 1;      // the board opened in July
    if (year > 2010)
        share.listedDay = tradingDayNumber (timeOfDate (year, 1, 1)) + tradingDaysBefore + random.below (100);
    share.listedDay = std::min (share.listedDay, static_cast<int> (allTradingDays().size()) - 1);
}

// Gives a share the figures that the table of well-known companies and examples has for it. All but the newcomer have been listed for long.
void makeSpecial (Share& share, const Special& special)
{
    share.scenario = special.scenario;
    share.isReal = special.name != nullptr;
    share.priceLevel = special.price;
    share.circulatingShares = special.circulatingShares;
    share.totalShares = special.circulatingShares;
    share.isInStockConnect = special.isInStockConnect;
    share.isOnMarginList = special.isOnMarginList;
    constexpr int bothYoungBoardsOpen = 2400;            // a day in 2019
    if (share.scenario != Scenario::newcomer)
        share.listedDay = std::min (share.listedDay, share.isOnYoungBoard() ? bothYoungBoardsOpen : 0);
}

// Whether a company loses money, and whether analysts write about it.
void setProspects (Share& share, const Industry& business, std::string_view code)
{
    enum Subject : uint64_t { losses = 0xf1, forecasts = 0xd3 };
    const bool hasScenario = share.scenario != Scenario::none;
    const bool isSafe = share.priceLevel * share.totalShares > 3e10 || business.business == finance;     // large companies hardly ever lose money
    const double chanceOfLoss = share.hasRiskWarning ? 0.7 : isSafe ? 0 : 0.16;
    share.losesEveryYear = share.scenario == Scenario::loss || (! hasScenario && randomFraction (share.key, losses, 2) < chanceOfLoss);
    share.isForecast = hasScenario || randomFraction (share.key, forecasts) >= 0.2;
    share.hasResearch = randomBits (hashText (code), 3) % 3 == 0;
    // Companies that turn from a profit to a loss and back are chosen among those that analysts have left alone. From now on they follow them, too.
    const bool isLeftAlone = ! share.isForecast && ! share.hasResearch;
    share.mayLoseSomeYears = chanceOfLoss > 0 && isLeftAlone && ! share.losesEveryYear && ! share.hasRiskWarning && ! share.isBShare();
    if (share.mayLoseSomeYears)
        share.isForecast = share.hasResearch = true;
}

v1::ObjInfo infoOf (const std::string& code, const std::string& name, int type, int kind)
{
    v1::ObjInfo info;
    info.code = code;
    info.name = name;
    info.shortCode = code.substr (2);
    info.type = type;
    info.kind = kind;
    return info;
}

v1::ObjInfo infoOf (const Share& share, const std::string& code, const std::string& name)
{
    constexpr int inStockConnect = 3, notInStockConnect = 0;
    auto info = infoOf (code, name, share.isBShare() ? securityTypes::bShare : securityTypes::share, searchKinds::share);
    info.decimals = share.isBShare() && share.isInShanghai ? 3 : 2;
    info.connect = share.isInStockConnect ? inStockConnect : notInStockConnect;
    info.limit = share.limitPercent / 100.0;
    return info;
}

constexpr std::string_view specialWithRiskWarning = "SH600950";

// Draws everything about a company but its name. `special` is null for an ordinary one.
Share makeShare (const std::string& code, const CodeRange& range, const Special* special, Random& random)
{
    const auto industries = industryTable();
    const auto businessOf = [&] (int industry) -> const Industry& { return industries[static_cast<size_t> (industry)]; };
    Share share;
    share.key = random.next();
    share.board = range.board;
    share.isInShanghai = code.starts_with ("SH");
    const bool hasGivenIndustry = special != nullptr && special->industry != nullptr;
    share.industry = hasGivenIndustry ? rowOf (industries, special->industry) : pickIndustry (random);
    while (special == nullptr && ! isListedOn (range.board, businessOf (share.industry)))
        share.industry = pickIndustry (random);
    const auto& business = businessOf (share.industry);

    if (range.board == Board::main)
        share.hasRiskWarning = code == specialWithRiskWarning
                            || (special == nullptr && random.below (100) < 4 && business.business != finance);
    share.limitPercent = share.isOnYoungBoard() ? 20 : share.hasRiskWarning ? 5 : 10;
    setSize (share, range, business, random);
    setListedDay (share, range, random);
    const bool isSound = ! share.isBShare() && ! share.hasRiskWarning;
    share.isInStockConnect = isSound && share.usualValue() > 4e9 && random.below (100) < 88;
    share.isOnMarginList = isSound && random.below (100) < 72;
    if (special != nullptr)
        makeSpecial (share, *special);
    setProspects (share, business, code);
    for (auto* shares : { &share.circulatingShares, &share.totalShares })
        *shares = static_cast<double> (static_cast<int64_t> (*shares / 10000)) * 10000;
    return share;
}

std::vector<std::string_view> wordsOf (std::string_view text)
{
    std::vector<std::string_view> words;
    while (! text.empty())
    {
        const auto end = std::min (text.find (' '), text.size());
        words.push_back (text.substr (0, end));
        text.remove_prefix (std::min (end + 1, text.size()));
    }
    return words;
}

template <typename Texts> auto pickOne (const Texts& texts, Random& random)
{
    return texts[static_cast<size_t> (random.below (static_cast<int> (texts.size())))];
}

bool isA (const Share& share) { return ! share.isBShare(); }
bool isShanghaiA (const Share& share) { return isA (share) && share.isInShanghai; }
bool isShenzhenA (const Share& share) { return isA (share) && ! share.isInShanghai; }
bool isShanghaiB (const Share& share) { return share.isBShare() && share.isInShanghai; }
bool isShenzhenB (const Share& share) { return share.isBShare() && ! share.isInShanghai; }
bool isOnStarBoard (const Share& share) { return share.board == Board::star; }
bool isOnChiNext (const Share& share) { return share.board == Board::chiNext; }
bool isOnSmallBoard (const Share& share) { return isA (share) && share.info->code.starts_with ("SZ002"); }

// Which shares an index counts: those of a market, or only its largest companies, from one rank to another.
struct IndexRule
{
    std::string_view code;
    bool (*isOfMarket) (const Share&);
    size_t firstRank = 0, endRank = 0;                   // endRank 0: all shares of the market
};
constexpr IndexRule indexRules[] = {
    { "SH000001", isShanghaiA },           { "SH000002", isShanghaiA },         { "SH000003", isShanghaiB },
    { "SH000009", isShanghaiA, 180, 560 }, { "SH000010", isShanghaiA, 0, 180 }, { "SH000016", isShanghaiA, 0, 50 },
    { "SH000300", isA, 0, 300 },           { "SH000688", isOnStarBoard, 0, 50 }, { "SH000852", isA, 800, 1800 },
    { "SH000905", isA, 300, 800 },         { "SZ399001", isShenzhenA, 0, 500 }, { "SZ399005", isOnSmallBoard, 0, 100 },
    { "SZ399006", isOnChiNext, 0, 100 },   { "SZ399102", isOnChiNext },         { "SZ399106", isShenzhenA },
    { "SZ399107", isShenzhenA },           { "SZ399108", isShenzhenB },         { "SZ399330", isShenzhenA, 0, 100 },
    { "SZ399673", isOnChiNext, 0, 50 },
};
} // namespace

// Invented company names, each once.
class Names
{
public:
    // A name of four or five characters. The last ones tell the industry: mostly by its usual word of two characters instead of a longer one.
    std::string make (const Industry& industry, Random& random)
    {
        const auto words = wordsOf (industry.companyWords);
        while (true)
        {
            const std::string_view first = pickOne (nameBeginnings(), random), second = pickOne (nameMiddles(), random);
            auto name = std::string (first).append (second);
            if (first == second || std::ranges::find (takenNames, name) != std::end (takenNames))
                continue;
            const auto word = pickOne (words, random);
            const bool isLong = word.size() >= 3 * bytesOfCharacter;
            name += isLong && random.below (3) != 0 ? words[0] : word;
            if (used.insert (name).second)               // nobody has it yet
                return name;
        }
    }

private:
    std::unordered_set<std::string> used;
};

Directory::Directory()
{
    makeShares();
    chooseConcepts();
    makeSectors();
    makeThemes();
    makeIndices();
    makeLists();
    learnPlaces();
}

// The name that lists show: B shares and shares with a risk warning are marked, and have room for two characters besides.
static std::string shownName (const Share& share, const std::string& code, const std::string& name, Random& random)
{
    const auto shortName = name.substr (0, 2 * bytesOfCharacter);
    if (share.isBShare())
        return shortName + "B股";
    if (! share.hasRiskWarning)
        return name;
    const bool isWarningUsual = code == specialWithRiskWarning || random.below (3) != 0;
    return (isWarningUsual ? "ST" : "*ST") + shortName;
}

// Decides for each possible code whether a company has it, and draws this company.
void Directory::makeShares()
{
    Names names;
    shareList.reserve (5400);
    all.reserve (5900);                                  // Share::info points into it
    for (const auto& range : codeRanges)
        for (int number = range.first; number <= range.last; ++number)
        {
            const auto code = codeText (range.prefix, number);
            const auto* special = specialOf (code);
            Random random (randomBits (directoryKey, hashText (code)));
            const bool isInUse = random.below (100) < range.percentUsed;
            if (! isInUse && special == nullptr)
                continue;

            auto share = makeShare (code, range, special, random);
            share.number = static_cast<int> (shareList.size());
            auto name = names.make (industryTable()[static_cast<size_t> (share.industry)], random);
            if (share.isReal)
                name = special->name;
            all.push_back (infoOf (share, code, shownName (share, code, name, random)));
            share.info = &all.back();
            if (share.isBShare())
                share.industry = -1;
            else
            {
                const int anyRegion = random.below (static_cast<int> (regionTable().size())), home = homeOf (name);
                share.region = home >= 0 ? home : anyRegion;
            }
            shareCodes.push_back (code);
            shareList.push_back (share);
        }
}

// How likely companies of one kind of business belong to each theme: running sums over the rows of the table.
static std::vector<int> sumsOfWeights (unsigned business)
{
    std::vector<int> sums;
    int sum = 0;
    for (const auto& theme : conceptTable())
    {
        const bool isPossible = (theme.businesses & business) != 0;
        if (isPossible)
            sum += theme.weight * (theme.businesses == everyBusiness ? 1 : 4);
        sums.push_back (sum);
    }
    return sums;
}

// Chooses some themes for each company, among those that fit its business.
void Directory::chooseConcepts()
{
    const int marginTrading = rowOf (conceptTable(), "融资融券"), specialisedCompanies = rowOf (conceptTable(), "专精特新");
    shareConcepts.resize (shareList.size());
    std::unordered_map<unsigned, std::vector<int>> sumsByBusiness;
    for (const auto& share : shareList)
    {
        if (share.isBShare())
            continue;
        const unsigned business = industryTable()[static_cast<size_t> (share.industry)].business;
        auto& sums = sumsByBusiness[business];
        if (sums.empty())
            sums = sumsOfWeights (business);

        auto& chosen = shareConcepts[static_cast<size_t> (share.number)];
        constexpr uint64_t themesOfCompany = 0xc0;
        Random random (randomBits (share.key, themesOfCompany));
        chosen.reserve (7);
        for (int wanted = 1 + random.below (6); wanted > 0; --wanted)
        {
            const int theme = static_cast<int> (std::ranges::upper_bound (sums, random.below (sums.back())) - sums.begin());
            if (theme != marginTrading && std::ranges::find (chosen, theme) == chosen.end())
                chosen.push_back (theme);
        }
        if (share.isOnMarginList)
            chosen.push_back (marginTrading);
        if (chosen.empty())
            chosen.push_back (specialisedCompanies);
        std::ranges::sort (chosen);
    }
}

// Adds an index, a sector or a list of shares. Returns its number.
int Directory::addBlock (std::string id, std::string name, std::string code, int kind, std::vector<int> shares)
{
    const int number = static_cast<int> (blockList.size());
    v1::stBlock block;
    block.id = std::move (id);
    block.name = std::move (name);
    block.code = std::move (code);
    block.kind = kind;
    places[upperCase (block.id)].block = number;
    blockList.push_back (std::move (block));
    members.push_back (std::move (shares));
    return number;
}

// What examples did in the last days depends on the day on which the program was started. The figures of an index or a sector must stay the same.
static std::vector<int> withoutExamples (std::vector<int> numbers, const std::vector<Share>& shares)
{
    std::erase_if (numbers, [&] (int share) { return shares[static_cast<size_t> (share)].hasStagedDays(); });
    return numbers;
}

template <typename Condition> static std::vector<int> numbersOf (const std::vector<Share>& shares, const Condition& isWanted)
{
    std::vector<int> numbers;
    for (const auto& share : shares)
        if (isWanted (share))
            numbers.push_back (share.number);
    return numbers;
}

// Adds an industry, a region or a theme. Its figures don't count examples, but each share knows all sectors it belongs to.
void Directory::addSector (int code, const char* name, int kind, std::vector<int> shares)
{
    const auto text = "QZ" + std::to_string (code);
    all.push_back (infoOf (text, name, securityTypes::sector, searchKinds::sector));
    sectorCodes[kind - blockKinds::theme].push_back (text);
    const int number = addBlock (text, name, text, kind, withoutExamples (shares, shareList));
    for (const int share : shares)
        shareBlocks[static_cast<size_t> (share)].push_back (number);
}

// The sectors of all industries and regions.
void Directory::makeSectors()
{
    constexpr int firstIndustryCode = 881101, firstRegionCode = 882001;
    const auto industries = industryTable();
    const auto regions = regionTable();
    std::vector<std::vector<int>> sharesByIndustry (industries.size()), sharesByRegion (regions.size());
    for (const auto& share : shareList)
    {
        if (share.isBShare())
            continue;
        sharesByIndustry[static_cast<size_t> (share.industry)].push_back (share.number);
        sharesByRegion[static_cast<size_t> (share.region)].push_back (share.number);
    }
    shareBlocks.resize (shareList.size());
    for (size_t row = 0; row < industries.size(); ++row)
        addSector (firstIndustryCode + static_cast<int> (row), industries[row].name, blockKinds::industry, std::move (sharesByIndustry[row]));
    for (size_t row = 0; row < regions.size(); ++row)
        addSector (firstRegionCode + static_cast<int> (row), regions[row], blockKinds::region, std::move (sharesByRegion[row]));
}

// The sectors of all themes. Two have codes that the program knows: the shares of Stock Connect in Shanghai and in Shenzhen.
void Directory::makeThemes()
{
    constexpr int firstCode = 885301, connectShanghai = 885520, connectShenzhen = 885694;
    const auto themes = conceptTable();
    std::vector<std::vector<int>> sharesByTheme (themes.size());
    for (const auto& share : shareList)
        for (const int theme : shareConcepts[static_cast<size_t> (share.number)])
            sharesByTheme[static_cast<size_t> (theme)].push_back (share.number);
    size_t next = 0;                                     // the first theme that has no code yet
    for (int code = firstCode; next < themes.size() || code <= connectShenzhen; ++code)
    {
        if (code == connectShanghai)
            addSector (code, "沪股通", blockKinds::theme, numbersOf (shareList, [] (const Share& s) { return s.isInStockConnect && s.isInShanghai; }));
        else if (code == connectShenzhen)
            addSector (code, "深股通", blockKinds::theme, numbersOf (shareList, [] (const Share& s) { return s.isInStockConnect && ! s.isInShanghai; }));
        else if (next < themes.size())
        {
            addSector (code, themes[next].name, blockKinds::theme, std::move (sharesByTheme[next]));
            ++next;
        }
    }
}

// The companies of a market from one rank up to another, in the order of their codes.
static std::vector<int> companiesByRank (const std::vector<const Share*>& largestFirst, const IndexRule& rule)
{
    std::vector<int> numbers;
    size_t rank = 0;
    for (const auto* share : largestFirst)
        if (rule.isOfMarket (*share))
        {
            if (rank >= rule.firstRank && rank < rule.endRank)
                numbers.push_back (share->number);
            ++rank;
        }
    std::ranges::sort (numbers);
    return numbers;
}

void Directory::makeIndices()
{
    std::vector<const Share*> largestFirst;
    for (const auto& share : shareList)
        if (isA (share) && ! share.hasRiskWarning && ! share.hasStagedDays())
            largestFirst.push_back (&share);
    std::ranges::stable_sort (largestFirst, std::greater(), &Share::usualValue);
    for (const auto& index : indexTable())
    {
        all.push_back (infoOf (index.code, index.name, securityTypes::index, searchKinds::index));
        indexCodes.emplace_back (index.code);
        const auto& rule = *std::ranges::find (indexRules, index.code, &IndexRule::code);
        auto shares = rule.endRank > 0 ? companiesByRank (largestFirst, rule) : withoutExamples (numbersOf (shareList, rule.isOfMarket), shareList);
        addBlock (index.code, index.name, index.code, 0, std::move (shares));
    }
}

// The lists of shares, sectors and indices that the program asks for.
void Directory::makeLists()
{
    const auto addList = [&] (const char* id, const char* name, auto isWanted) { addBlock (id, name, "", 0, numbersOf (shareList, isWanted)); };
    addList ("qz_1_sec_8", "沪深A股", isA);
    addList ("SHind365", "上证A股", isShanghaiA);
    addList ("SZI00051", "深证A股", isShenzhenA);
    addList ("qz_1_sec_101", "科创板", isOnStarBoard);
    addList ("SZI00052", "中小板", isOnSmallBoard);
    addList ("SZI00131", "创业板", isOnChiNext);
    addList ("SHind366", "上证B股", isShanghaiB);
    addList ("SZI00132", "深证B股", isShenzhenB);
    addList ("qz_1_sec_10", "沪深股通", [] (const Share& share) { return share.isInStockConnect; });

    const auto addCodes = [&] (const char* id, const char* name, std::vector<std::string> codes)
    {
        const int number = addBlock (id, name, "", 0, {});
        blockList[static_cast<size_t> (number)].members = std::move (codes);
    };
    std::vector<std::string> sectors, shanghaiIndices, shenzhenIndices;
    for (const auto& codes : sectorCodes)
        sectors.insert (sectors.end(), codes.begin(), codes.end());
    std::ranges::sort (sectors);
    for (const auto& code : indexCodes)
        (code.starts_with ("SH") ? shanghaiIndices : shenzhenIndices).push_back (code);
    addCodes ("qz_1_sec_1", "全部板块", sectors);
    addCodes ("qz_1_sec_3", "概念板块", sectorCodes[0]);
    addCodes ("qz_1_sec_4", "地区板块", sectorCodes[1]);
    addCodes ("qz_1_sec_5", "行业板块", sectorCodes[2]);
    addCodes ("qz_1_sec_2", "重要指数", { "SH000001", "SZ399001", "SZ399006", "SH000688", "SH000300", "SH000016", "SZ399005", "SZ399106" });
    addCodes ("qz_1_sec_6", "上证指数", shanghaiIndices);
    addCodes ("qz_1_sec_7", "深证指数", shenzhenIndices);
}

// Remembers the place of each security, so that it is found by its code, and its initials. Shares come first among all securities.
void Directory::learnPlaces()
{
    filled = std::make_unique<std::once_flag[]> (blockList.size());
    initials.reserve (all.size());
    for (size_t i = 0; i < all.size(); ++i)
    {
        initials.push_back (initialsOfText (all[i].name));
        auto& place = places[all[i].code];
        place.info = static_cast<int> (i);
        place.share = i < shareList.size() ? static_cast<int> (i) : -1;
    }
}

// An index, a sector or a list with its members, written when it is first asked for. Examples are listed, though they don't count for its figures.
const v1::stBlock& Directory::block (int number) const
{
    auto& block = blockList[static_cast<size_t> (number)];
    const auto writeMembers = [&]
    {
        auto shares = members[static_cast<size_t> (number)];
        for (const auto& share : shareList)
            if (share.hasStagedDays() && std::ranges::count (blocksOfShare (share.number), number) > 0)
                shares.insert (std::ranges::lower_bound (shares, share.number), share.number);
        block.members.reserve (shares.size());
        for (const int share : shares)
            block.members.push_back (shareList[static_cast<size_t> (share)].info->code);
    };
    std::call_once (filled[static_cast<size_t> (number)], writeMembers);
    return block;
}

Directory::Place Directory::place (std::string_view code) const
{
    const auto found = places.find (upperCase (code));
    return found != places.end() ? found->second : Place();
}

const v1::ObjInfo* Directory::find (std::string_view code) const
{
    const int number = place (code).info;
    return number < 0 ? nullptr : &all[static_cast<size_t> (number)];
}

const Share* Directory::findShare (std::string_view code) const
{
    const int number = place (code).share;
    return number < 0 ? nullptr : &shareList[static_cast<size_t> (number)];
}

std::string_view Directory::initialsOf (std::string_view code) const
{
    const int number = place (code).info;
    return number < 0 ? std::string_view() : std::string_view (initials[static_cast<size_t> (number)]);
}

int Directory::findBlock (std::string_view idOrCode) const { return place (idOrCode).block; }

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
        return sectorCodes[blockList[static_cast<size_t> (findBlock (code))].kind - blockKinds::theme];
    return shareCodes;
}

// The industries, regions or themes, ordered by the first letters of their names.
std::vector<int> Directory::blocksOfKind (int kind) const
{
    std::vector<std::pair<std::string_view, int>> sorted;                // by initials
    for (size_t i = 0; i < blockList.size(); ++i)
        if (blockList[i].kind == kind)
            sorted.emplace_back (initialsOf (blockList[i].code), static_cast<int> (i));
    std::sort (sorted.begin(), sorted.end());
    std::vector<int> numbers;
    for (const auto& [letters, number] : sorted)
        numbers.push_back (number);
    return numbers;
}

} // namespace market
