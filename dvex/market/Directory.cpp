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

// Code ranges of the boards, how many of each hundred codes are in use, and how large their companies are compared with others of
// their industry.
struct CodeRange { const char* prefix; int first, last, percentUsed; Board board; double size; int firstYear; };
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
    Story  story;
    double price, circulating;
    bool   connect, margin;
};
constexpr Special specials[] = {
    { "SH600000", "浦发银行", "银行", Story::dividends, 23.5, 2.9352e10, true, true },
    { "SZ000001", "平安银行", "银行", Story::lively, 24.2, 1.9405e10, true, true },
    { "SZ000002", "万科A", "房地产", Story::lively, 22.8, 9.7170e9, true, true },
    { "SH600519", "贵州茅台", "白酒", Story::lively, 1760, 1.2562e9, true, true },
    { "SH688100", nullptr, "仪器仪表", Story::lively, 62, 4.3e8, true, true },
    { "SZ300800", nullptr, "环保", Story::lively, 38, 2.4e8, true, true },
    { "SH900950", nullptr, nullptr, Story::lively, 2.6, 3.1e8, false, false },
    { "SZ200950", nullptr, nullptr, Story::lively, 24, 2.2e8, false, false },
    { "SH600950", nullptr, "专用设备", Story::lively, 21, 5.1e8, false, false },
    { "SH600951", nullptr, "化学原料", Story::suspended, 17, 7.4e8, true, true },
    { "SH600952", nullptr, "电网设备", Story::limitRun, 19, 6.2e8, true, true },
    { "SH600953", nullptr, "通信设备", Story::limitBroken, 27, 8.8e8, true, true },
    { "SZ002950", nullptr, "通用设备", Story::newcomer, 46, 1.1e8, false, false },
    { "SZ000950", nullptr, "纺织制造", Story::loss, 20, 6.6e8, false, false },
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

int pickByWeight (std::span<const Industry> table, Random& random)
{
    static const int sum = std::accumulate (table.begin(), table.end(), 0,
        [] (int total, const Industry& i) { return total + i.weight; });
    int rest = random.below (sum);
    int row = 0;
    while (rest >= table[static_cast<size_t> (row)].weight)
        rest -= table[static_cast<size_t> (row++)].weight;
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

// The price of a share, and how many there are.
void setSize (Share& share, const CodeRange& range, const Industry& business, Random& random)
{
    share.priceLevel = 13 * (0.5 + business.priceEarnings / 50) * exponential (0.6 * random.bell());
    // The company's place in its industry; the leaders stand far above, most of all where the state runs the business.
    const double place = std::min (random.bell(), 2.3);
    double value = 1e8 * business.companyValue * range.size
                 * exponential (place < 0 ? 0.65 * place : place * ((business.companyValue > 120 ? 1.1 : 0.85) + 0.15 * place));
    value = std::min (value, 2e12);                      // no company is worth more
    if (range.board == Board::star)
        share.priceLevel *= 1.7;
    if (share.st)
    {
        share.priceLevel = 2.2 + 4 * random.unit();
        value = std::min (0.4 * value, 6e9);
    }
    if (share.isB())
        share.priceLevel = (share.shanghai ? 0.5 : 4) * exponential (0.4 * random.bell());
    share.priceLevel = std::max (share.priceLevel, share.isB() ? 0.2 : 1.8);
    share.total = std::max (value / share.priceLevel, 6e7);
    share.circulating = share.total * (random.below (100) < 45 ? 1 : 0.35 + 0.6 * random.unit());
}

void setListedDay (Share& share, const CodeRange& range, Random& random)
{
    const int year = range.firstYear + (random.below (100) < 45 ? 0 : random.below (2024 - range.firstYear));
    const int firstDay = year == 2019 && range.board == Board::star ? 134 : 1;           // of that year: the STAR board opened in July
    if (year > 2010)
        share.listedDay = dayNumber (timeOfDate (year, 1, 1)) + firstDay + random.below (100);
    share.listedDay = std::min (share.listedDay, static_cast<int> (allTradingDays().size()) - 1);
}

void makeSpecial (Share& share, const Special& special)
{
    share.story = special.story;
    share.isReal = special.name != nullptr;
    share.priceLevel = special.price;
    share.circulating = special.circulating;
    share.total = special.circulating;
    share.connect = special.connect;
    share.margin = special.margin;
    constexpr int youngBoardsOpen = 2400;                // a day in 2019, when both had begun
    if (share.story != Story::newcomer)
        share.listedDay = std::min (share.listedDay, share.board == Board::star || share.board == Board::chiNext ? youngBoardsOpen : 0);
}

// Whether it loses money, and what analysts say about it.
void setProspects (Share& share, const Industry& business, std::string_view code)
{
    // Large companies hardly ever lose money.
    const double chance = share.st ? 0.7 : share.priceLevel * share.total > 3e10 || business.business == finance ? 0 : 0.16;
    share.loses = share.story == Story::loss || (share.story == Story::none && unitOf (mix (share.key, 0xf1, 2)) < chance);
    share.isForecast = share.story != Story::none || unitOf (mix (share.key, 0xd3)) >= 0.2;
    share.hasResearch = mix (hashText (code), 3) % 3 == 0;
    // Chosen among companies that nobody has followed. Now analysts do: everybody wants to know whether the profit turns into a loss.
    share.mayLose = chance > 0 && ! share.loses && ! share.st && ! share.isB() && ! share.isForecast && ! share.hasResearch;
    share.isForecast = share.isForecast || share.mayLose;
    share.hasResearch = share.hasResearch || share.mayLose;
}

v1::ObjInfo infoOf (const Share& share, const std::string& code, const std::string& name)
{
    v1::ObjInfo info;
    info.code = code;
    info.name = name;
    info.shortCode = code.substr (2);
    info.type = share.isB() ? securityTypes::bShare : securityTypes::share;
    info.decimals = share.isB() && share.shanghai ? 3 : 2;
    info.connect = share.connect ? 3 : 0;
    info.limit = share.limitPercent / 100.0;
    return info;
}
} // namespace

// Invented company names, each once.
class Names
{
public:
    std::string make (const Industry& industry, Random& random)
    {
        const auto starts = nameBeginnings(), middles = nameMiddles();
        std::vector<std::string_view> words;
        for (std::string_view rest = industry.companyWords; ! rest.empty();)
        {
            const auto end = std::min (rest.find (' '), rest.size());
            words.push_back (rest.substr (0, end));
            rest.remove_prefix (std::min (end + 1, rest.size()));
        }
        for (;;)
        {
            std::string name = starts[static_cast<size_t> (random.below (static_cast<int> (starts.size())))];
            const std::string middle = middles[static_cast<size_t> (random.below (static_cast<int> (middles.size())))];
            if (name == middle)
                continue;
            name += middle;
            if (std::find (std::begin (takenNames), std::end (takenNames), name) != std::end (takenNames))
                continue;
            const auto word = words[static_cast<size_t> (random.below (static_cast<int> (words.size())))];
            const bool isLong = word.size() >= 3 * bytesOfCharacter;
            name += isLong && random.below (3) != 0 ? words[0] : word;
            if (used.insert (name).second)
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
    makeBlocks();
    makeLists();
}

void Directory::makeShares()
{
    Names names;
    const auto industries = industryTable();
    shareList.reserve (5400);
    all.reserve (5900);   // Share::info points into it

    for (const auto& range : codeRanges)
        for (int number = range.first; number <= range.last; ++number)
        {
            const auto code = codeText (range.prefix, number);
            const auto* special = specialOf (code);
            Random random (mix (directoryKey, hashText (code)));
            if (random.below (100) >= range.percentUsed && special == nullptr)
                continue;

            Share share;
            share.key = random.next();
            share.number = static_cast<int> (shareList.size());
            share.board = range.board;
            share.shanghai = code[1] == 'H';

            int industry = special != nullptr && special->industry != nullptr ? rowOf (industries, special->industry)
                : pickByWeight (industries, random);
            while (special == nullptr && ! isListedOn (range.board, industries[static_cast<size_t> (industry)]))
                industry = pickByWeight (industries, random);
            const auto& business = industries[static_cast<size_t> (industry)];
            share.st = range.board == Board::main
                    && (code == "SH600950" || (special == nullptr && random.below (100) < 4 && business.business != finance));
            share.limitPercent = range.board == Board::star || range.board == Board::chiNext ? 20 : share.st ? 5 : 10;
            setSize (share, range, business, random);
            setListedDay (share, range, random);
            share.connect = ! share.isB() && ! share.st && share.size() > 4e9 && random.below (100) < 88;
            share.margin = ! share.isB() && ! share.st && random.below (100) < 72;
            if (special != nullptr)
                makeSpecial (share, *special);
            setProspects (share, business, code);
            for (auto* shares : { &share.circulating, &share.total })
                *shares = static_cast<double> (static_cast<int64_t> (*shares / 10000)) * 10000;

            auto name = names.make (business, random);
            if (share.isReal)
                name = special->name;
            const int home = homeOf (name);
            if (share.isB())
                name = name.substr (0, 2 * bytesOfCharacter) + "B股";
            if (share.st)
                name = (code == "SH600950" || random.below (3) != 0 ? "ST" : "*ST") + name.substr (0, 2 * bytesOfCharacter);
            if (! share.isB())
            {
                share.industry = industry;
                share.region = random.below (static_cast<int> (regionTable().size()));
                if (home >= 0)
                    share.region = home;
            }

            all.push_back (infoOf (share, code, name));
            share.info = &all.back();
            shareCodes.push_back (code);
            shareList.push_back (share);
        }
}

void Directory::chooseConcepts()
{
    const auto table = conceptTable();
    const int marginRow = rowOf (table, "融资融券"), usualRow = rowOf (table, "专精特新");
    shareConcepts.resize (shareList.size());

    // How often companies of each kind of business belong to each concept, as running sums.
    std::unordered_map<unsigned, std::vector<int>> weights;
    const auto weightsFor = [&] (unsigned business) -> const std::vector<int>&
    {
        auto& sums = weights[business];
        int sum = 0;
        if (sums.empty())
            for (const auto& row : table)
                sums.push_back (sum += (row.businesses & business) != 0 ? row.weight * (row.businesses == everyBusiness ? 1 : 4) : 0);
        return sums;
    };

    for (const auto& share : shareList)
    {
        if (share.isB())
            continue;
        Random random (mix (share.key, 0xc0));
        const auto& sums = weightsFor (industryTable()[static_cast<size_t> (share.industry)].business);
        auto& chosen = shareConcepts[static_cast<size_t> (share.number)];
        chosen.reserve (7);
        for (int wanted = 1 + random.below (6); wanted > 0; --wanted)
        {
            const int row = static_cast<int> (std::upper_bound (sums.begin(), sums.end(), random.below (sums.back())) - sums.begin());
            if (row != marginRow && std::find (chosen.begin(), chosen.end(), row) == chosen.end())
                chosen.push_back (row);
        }
        if (share.margin)
            chosen.push_back (marginRow);
        if (chosen.empty())
            chosen.push_back (usualRow);
        std::sort (chosen.begin(), chosen.end());
    }
}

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

void Directory::makeBlocks()
{
    const auto industries = industryTable();
    const auto concepts = conceptTable();
    const auto regions = regionTable();
    std::vector<std::vector<int>> byIndustry (industries.size()), byRegion (regions.size()), byConcept (concepts.size());
    std::vector<int> connectShanghai, connectShenzhen;

    for (const auto& share : shareList)
    {
        if (share.isB())
            continue;
        byIndustry[static_cast<size_t> (share.industry)].push_back (share.number);
        byRegion[static_cast<size_t> (share.region)].push_back (share.number);
        for (const int row : shareConcepts[static_cast<size_t> (share.number)])
            byConcept[static_cast<size_t> (row)].push_back (share.number);
        if (share.connect)
            (share.shanghai ? connectShanghai : connectShenzhen).push_back (share.number);
    }

    const auto addSector = [&] (int code, std::string name, int kind, std::vector<int> shares)
    {
        const auto text = "QZ" + std::to_string (code);
        v1::ObjInfo info;
        info.code = text;
        info.name = name;
        info.shortCode = text.substr (2);
        info.kind = 9900;
        info.type = 1;
        all.push_back (std::move (info));
        sectorCodes[kind - blockKinds::theme].push_back (text);
        addBlock (text, std::move (name), text, kind, std::move (shares));
    };

    for (size_t i = 0; i < industries.size(); ++i)
        addSector (881101 + static_cast<int> (i), industries[i].name, blockKinds::industry, std::move (byIndustry[i]));
    for (size_t i = 0; i < regions.size(); ++i)
        addSector (882001 + static_cast<int> (i), regions[i], blockKinds::region, std::move (byRegion[i]));

    for (int code = 885301, row = 0; row < static_cast<int> (concepts.size()) || code <= 885694; ++code)
    {
        if (code == 885520)
            addSector (code, "沪股通", blockKinds::theme, std::move (connectShanghai));
        else if (code == 885694)
            addSector (code, "深股通", blockKinds::theme, std::move (connectShenzhen));
        else if (row < static_cast<int> (concepts.size()))
        {
            addSector (code, concepts[static_cast<size_t> (row)].name, blockKinds::theme, std::move (byConcept[static_cast<size_t> (row)]));
            ++row;
        }
    }

    shareBlocks.resize (shareList.size());
    for (size_t block = 0; block < members.size(); ++block)
        for (const int share : members[block])
            shareBlocks[static_cast<size_t> (share)].push_back (static_cast<int> (block));
    for (auto& shares : members)
        std::erase_if (shares, [this] (int share) { return shareList[static_cast<size_t> (share)].isExample(); });
}

void Directory::makeLists()
{
    const auto choose = [&] (auto&& wanted)
    {
        std::vector<int> chosen;
        for (const auto& share : shareList)
            if (wanted (share))
                chosen.push_back (share.number);
        return chosen;
    };
    const auto isA = [] (const Share& s) { return ! s.isB(); };
    const auto shanghaiA = choose ([&] (const Share& s) { return isA (s) && s.shanghai; });
    const auto shenzhenA = choose ([&] (const Share& s) { return isA (s) && ! s.shanghai; });
    const auto star = choose ([] (const Share& s) { return s.board == Board::star; });
    const auto chiNext = choose ([] (const Share& s) { return s.board == Board::chiNext; });
    const auto smallBoard = choose ([&] (const Share& s) { return isA (s) && s.info->code.starts_with ("SZ002"); });
    const auto shanghaiB = choose ([] (const Share& s) { return s.isB() && s.shanghai; });
    const auto shenzhenB = choose ([] (const Share& s) { return s.isB() && ! s.shanghai; });
    const auto everyA = choose (isA);

    // The largest companies of a kind, from one rank to another, in code order.
    std::vector<std::pair<double, int>> bySize;
    bySize.reserve (everyA.size());
    for (const int i : everyA)
        if (const auto& s = shareList[static_cast<size_t> (i)]; ! s.st && ! s.isExample())
            bySize.emplace_back (-s.size(), i);
    std::sort (bySize.begin(), bySize.end());
    const auto largest = [&] (size_t first, size_t last, auto&& wanted)
    {
        std::vector<int> list;
        size_t rank = 0;
        for (const auto& [size, i] : bySize)
            if (wanted (shareList[static_cast<size_t> (i)]) && rank++ >= first)
            {
                if (rank > last)
                    break;
                list.push_back (i);
            }
        std::sort (list.begin(), list.end());
        return list;
    };
    const auto inShanghai = [] (const Share& s) { return s.shanghai; };
    const auto inShenzhen = [] (const Share& s) { return ! s.shanghai; };
    const auto onStar = [] (const Share& s) { return s.board == Board::star; };
    const auto onChiNext = [] (const Share& s) { return s.board == Board::chiNext; };
    const auto membersOfIndex = [&] (std::string_view code) -> std::vector<int>
    {
        if (code == "SH000001" || code == "SH000002") return shanghaiA;
        if (code == "SH000003") return shanghaiB;
        if (code == "SH000009") return largest (180, 560, inShanghai);
        if (code == "SH000010") return largest (0, 180, inShanghai);
        if (code == "SH000016") return largest (0, 50, inShanghai);
        if (code == "SH000300") return largest (0, 300, isA);
        if (code == "SH000688") return largest (0, 50, onStar);
        if (code == "SH000852") return largest (800, 1800, isA);
        if (code == "SH000905") return largest (300, 800, isA);
        if (code == "SZ399001") return largest (0, 500, inShenzhen);
        if (code == "SZ399005") return largest (0, 100, [] (const Share& s) { return s.info->code.starts_with ("SZ002"); });
        if (code == "SZ399006") return largest (0, 100, onChiNext);
        if (code == "SZ399102") return chiNext;
        if (code == "SZ399108") return shenzhenB;
        if (code == "SZ399330") return largest (0, 100, inShenzhen);
        if (code == "SZ399673") return largest (0, 50, onChiNext);
        return shenzhenA;
    };
    for (const auto& index : indexTable())
    {
        v1::ObjInfo info;
        info.code = index.code;
        info.name = index.name;
        info.shortCode = info.code.substr (2);
        info.kind = 0;
        info.type = 0;
        all.push_back (std::move (info));
        indexCodes.emplace_back (index.code);
        auto shares = membersOfIndex (index.code);
        std::erase_if (shares, [this] (int share) { return shareList[static_cast<size_t> (share)].isExample(); });
        addBlock (index.code, index.name, index.code, 0, std::move (shares));
    }

    const auto addList = [&] (const char* id, const char* name, const std::vector<int>& shares)
    { addBlock (id, name, "", 0, shares); };
    addList ("qz_1_sec_8", "沪深A股", everyA);
    addList ("SHind365", "上证A股", shanghaiA);
    addList ("SZI00051", "深证A股", shenzhenA);
    addList ("qz_1_sec_101", "科创板", star);
    addList ("SZI00052", "中小板", smallBoard);
    addList ("SZI00131", "创业板", chiNext);
    addList ("SHind366", "上证B股", shanghaiB);
    addList ("SZI00132", "深证B股", shenzhenB);
    addList ("qz_1_sec_10", "沪深股通", choose ([] (const Share& s) { return s.connect; }));

    const auto addCodes = [&] (const char* id, const char* name, std::vector<std::string> codes)
    { blockList[static_cast<size_t> (addBlock (id, name, "", 0, {}))].members = std::move (codes); };
    std::vector<std::string> sectors, shanghaiIndices, shenzhenIndices;
    for (const auto& codes : sectorCodes)
        sectors.insert (sectors.end(), codes.begin(), codes.end());
    std::sort (sectors.begin(), sectors.end());
    for (const auto& code : indexCodes)
        (code[1] == 'H' ? shanghaiIndices : shenzhenIndices).push_back (code);
    addCodes ("qz_1_sec_1", "全部板块", sectors);
    addCodes ("qz_1_sec_3", "概念板块", sectorCodes[0]);
    addCodes ("qz_1_sec_4", "地区板块", sectorCodes[1]);
    addCodes ("qz_1_sec_5", "行业板块", sectorCodes[2]);
    addCodes ("qz_1_sec_2", "重要指数", { "SH000001", "SZ399001", "SZ399006", "SH000688", "SH000300", "SH000016", "SZ399005",
        "SZ399106" });
    addCodes ("qz_1_sec_6", "上证指数", shanghaiIndices);
    addCodes ("qz_1_sec_7", "深证指数", shenzhenIndices);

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

const v1::stBlock& Directory::block (int number) const
{
    auto& block = blockList[static_cast<size_t> (number)];
    std::call_once (filled[static_cast<size_t> (number)], [&]
                    {
                        auto shares = members[static_cast<size_t> (number)];
                        for (const auto& share : shareList)
                            if (share.isExample() && std::ranges::count (blocksOfShare (share.number), number) > 0)
                                shares.insert (std::ranges::lower_bound (shares, share.number), share.number);
                        block.members.reserve (shares.size());
                        for (const int share : shares)
                            block.members.push_back (shareList[static_cast<size_t> (share)].info->code);
                    });
    return block;
}

const Directory::Place* Directory::place (std::string_view code) const
{
    const auto found = places.find (upperCase (code));
    return found == places.end() ? nullptr : &found->second;
}

const v1::ObjInfo* Directory::find (std::string_view code) const
{
    const auto* at = place (code);
    return at == nullptr || at->info < 0 ? nullptr : &all[static_cast<size_t> (at->info)];
}

const Share* Directory::findShare (std::string_view code) const
{
    const auto* at = place (code);
    return at == nullptr || at->share < 0 ? nullptr : &shareList[static_cast<size_t> (at->share)];
}

std::string_view Directory::initialsOf (std::string_view code) const
{
    const auto* at = place (code);
    return at == nullptr || at->info < 0 ? std::string_view() : std::string_view (initials[static_cast<size_t> (at->info)]);
}

int Directory::findBlock (std::string_view idOrCode) const
{
    const auto* at = place (idOrCode);
    return at == nullptr ? -1 : at->block;
}

const std::vector<std::string>& Directory::listOf (std::string_view code) const
{
    static const std::vector<std::string> none;
    const auto* info = find (code);
    if (info == nullptr)
        return none;
    if (info->type == 0)
        return indexCodes;
    if (info->type == 1)
        return sectorCodes[blockList[static_cast<size_t> (findBlock (code))].kind - blockKinds::theme];
    return shareCodes;
}

std::vector<int> Directory::blocksOfKind (int kind) const
{
    std::vector<std::pair<std::string_view, int>> sorted;
    for (size_t i = 0; i < blockList.size(); ++i)
        if (kind != 0 && blockList[i].kind == kind)
            sorted.emplace_back (initialsOf (blockList[i].code), static_cast<int> (i));
    std::sort (sorted.begin(), sorted.end());
    std::vector<int> numbers;
    for (const auto& [letters, number] : sorted)
        numbers.push_back (number);
    return numbers;
}

} // namespace market
