// Everything that is listed, and the blocks it belongs to. The same for every seed, so that lists a user keeps stay valid.
#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <dvex/records.h>

namespace market
{
enum class Board : uint8_t { main, star, chiNext, bShares };

// What a few well-known securities show on every day on which the exchange is started.
enum class Scenario : uint8_t
{
    none,
    lively,         // trades at many prices early in the day
    dividends,      // lively, pays once a year; on 10 May 2024, the dividend was 60 trading days ago and a share bonus 300 days ago
    suspended,      // for ten days
    limitRun,       // at the upper limit since the opening, on the third day in a row
    limitBroken,    // reached the upper limit early today and broke away
    newcomer,       // listed 15 trading days ago, without company figures
    loss            // lively, and the company loses money
};

struct Share
{
    const v1::ObjInfo* info = nullptr;
    uint64_t key = 0;                     // its own root of randomness, to be mixed with the seed
    int      number = 0;                  // place in Directory::shares()
    int      industry = -1, region = -1;  // rows of the tables; -1 for B shares
    Board    board = Board::main;
    Scenario scenario = Scenario::none;
    bool     isInShanghai = false, isInStockConnect = false, isOnMarginList = false;
    bool     hasRiskWarning = false;      // "ST" before its name
    bool     losesEveryYear = false;      // money
    bool     mayLoseSomeYears = false;    // see DailyModel::losesMoneyIn
    bool     isForecast = true;           // analysts say what they expect it to earn
    bool     hasResearch = false;         // houses write about it
    bool     isReal = false;              // the name belongs to a company outside this exchange
    int      limitPercent = 10;
    int      listedDay = 0;               // day number; 0: before the exchange's records begin
    double   usualPrice = 10;             // the price that it keeps coming back to
    double   circulatingShares = 0, totalShares = 0;     // at the beginning of 2024

    bool isBShare() const { return board == Board::bShares; }
    bool hasKnownInvestors() const { return ! isBShare(); }              // how much money they move into it and out of it
    bool isTradedAfterHours() const { return board == Board::star; }
    // It is there to show users something, such as a suspension or a company that loses money.
    bool isDemo() const { return scenario != Scenario::none; }
    bool isOnYoungBoard() const { return board == Board::star || board == Board::chiNext; }              // for young companies
    // It has other last days whenever the exchange is started on another day. So no index or sector counts it: their past must stay the same.
    bool hasStagedDays() const
    {
        return scenario == Scenario::suspended || scenario == Scenario::newcomer
            || scenario == Scenario::limitRun || scenario == Scenario::limitBroken;
    }
    double usualValue() const { return usualPrice * circulatingShares; }
};

class Directory
{
public:
    Directory();
    Directory (const Directory&) = delete;

    const std::vector<v1::ObjInfo>& securities() const { return securityList; }
    const v1::ObjInfo* find (std::string_view code) const;
    std::string_view   initialsOf (std::string_view code) const;
    const std::vector<std::string>& codesOfSameKind (std::string_view code) const;

    const std::vector<Share>& shares() const { return shareList; }
    const Share* findShare (std::string_view code) const;

    // Blocks, by number: indices, sectors and lists. Figures count all members but those with staged days.
    int blockCount() const { return static_cast<int> (blocks.size()); }
    const v1::stBlock& block (int number) const;
    int findBlock (std::string_view idOrCode) const;                                 // -1: unknown
    const std::vector<int>& memberShares (int block) const { return blocks[static_cast<size_t> (block)].sharesForStatistics; }
    const std::vector<int>& sectorsOfShare (int share) const { return sectorsOfShares[static_cast<size_t> (share)]; }
    std::vector<int> sectorsOfKind (int kind) const;                                 // of blockKinds

private:
    struct Entry                                      // what is listed under a code or an id
    {
        const v1::ObjInfo* info = nullptr;
        const Share* share = nullptr;
        std::string initials;                         // of its name
        int block = -1;                               // its number; -1: none
    };
    struct Block
    {
        v1::stBlock record;
        std::vector<int> shares, sharesForStatistics; // all members, and those that figures count
        std::once_flag areMembersWritten;             // into the record
    };

    void makeShares();
    void addIndustriesAndRegions();
    void addThemes();
    void addIndices();
    void addListsOfShares();
    void addListsOfSectorsAndIndices();
    void addSector (int number, const char* name, int kind, const std::vector<int>& shares);
    void addBlock (v1::stBlock record, std::vector<int> shares);
    void addShare (Share share, const v1::ObjInfo& info);
    Entry& addSecurity (const v1::ObjInfo& info);
    const Entry& entryOf (std::string_view code) const;

    std::vector<v1::ObjInfo> securityList;
    std::vector<Share> shareList;
    std::vector<std::vector<int>> sectorsOfShares;    // numbers of blocks
    mutable std::deque<Block> blocks;
    std::unordered_map<std::string, Entry> entries;   // by code or id in capital letters
    std::vector<std::string> shareCodes, indexCodes;
    std::map<int, std::vector<std::string>> sectorCodes;                             // by kind: themes, regions, industries
};

} // namespace market
