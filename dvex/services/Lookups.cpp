// Look-ups go straight to the exchange.
#include <dvex/lookups.h>

#include <algorithm>
#include <ctime>

#include "services/Library.h"

using service::Library;

int32_t v1::getSizeOfKline() { return sizeof (HisQuote); }

// The security that stands so many places after this one in its list, or before it if `places` is negative. After the last one comes the first.
static const v1::ObjInfo* findNeighbour (const market::Exchange& exchange, const v1::ObjInfo& security, int places)
{
    const auto& list = exchange.codesOfSameKind (security.code);
    const auto own = std::ranges::find (list, security.code);
    if (own == list.end())
        return nullptr;
    auto neighbour = (own - list.begin() + places) % std::ssize (list);
    if (neighbour < 0)
        neighbour += std::ssize (list);
    return exchange.find (list[static_cast<size_t> (neighbour)]);
}

// Finds a security by its code, or with a step the security that stands so many places after it in its list.
bool v1::QZdata_GetGoodsinfo (ObjInfo& out, const std::string& code, int step)
{
    out = {};
    const auto library = Library::running();
    const auto* found = library ? library->exchange.find (code) : nullptr;
    if (found != nullptr && step != 0)
        found = findNeighbour (library->exchange, *found, step);
    if (found != nullptr)
        out = *found;
    return found != nullptr;
}

// The Chinese name of a security or a block.
bool v1::QZdata_GetCNName (Minimal& out, const std::string& code)
{
    out = {};
    const auto library = Library::running();
    if (! library)
        return false;
    if (const auto* security = library->exchange.find (code))
        out = { security->code, security->name };
    else if (const auto* block = library->exchange.findBlock (code))
        out = { block->code.empty() ? block->id : block->code, block->name };
    return ! out.code.empty();
}

bool v1::QZdata_GetBlockInfo (const std::string& idOrCode, stBlock& out)
{
    out = {};
    const auto library = Library::running();
    const auto* block = library ? library->exchange.findBlock (idOrCode) : nullptr;
    if (block != nullptr)
        out = *block;
    return block != nullptr;
}

// All industries, concepts or regions. Returns how many there are.
int v1::QZdata_GetBlockInfoWithType (eBlockType type, std::vector<stBlock>& out)
{
    out.clear();
    if (const auto library = Library::running())
        for (const auto* block : library->exchange.sectorsOfType (type))
            out.push_back (*block);
    return static_cast<int> (out.size());
}

// The industry, the region and the concepts that a share belongs to. Returns how many there are.
int v1::QZdata_getRelationBlockWithObj (const std::string& code, std::vector<stBlock>& out)
{
    out.clear();
    if (const auto library = Library::running())
        for (const auto* block : library->exchange.sectorsOf (code))
            out.push_back (*block);
    return static_cast<int> (out.size());
}

v1::stBlock dvex::QZdata_getIndustryBlockWithObj (const std::string& code)
{
    const auto library = Library::running();
    const auto* industry = library ? library->exchange.industryOf (code) : nullptr;
    return industry != nullptr ? *industry : v1::stBlock();
}

// The index that a security is compared with: that of its board or exchange. An index is compared with itself, a sector with Shanghai's index.
std::string v1::QZdata_getIndexStockWithCode (const std::string& code)
{
    const auto library = Library::running();
    const auto* security = library ? library->exchange.find (code) : nullptr;
    if (security == nullptr)
        return {};
    if (security->checkType (market::securityTypes::index))
        return security->code;

    struct Board { std::string_view beginningOfCode, index; };
    static constexpr Board boards[] { { "SH688", "SH000688" }, { "SH", "SH000001" }, { "SZ30", "SZ399006" }, { "SZ", "SZ399001" } };
    for (const auto& board : boards)
        if (security->code.starts_with (board.beginningOfCode))
            return std::string (board.index);
    return "SH000001";                                   // for sectors, whose codes begin with "QZ"
}

// The codes of the list that a security stands in, such as all shares of its board. Returns how many there are.
int v1::QZdata_GetObjList (const std::string& code, std::vector<std::string>& out)
{
    out.clear();
    const auto library = Library::running();
    if (const auto* security = library ? library->exchange.find (code) : nullptr)
        out = library->exchange.codesOfSameKind (security->code);
    return static_cast<int> (out.size());
}

std::list<std::shared_ptr<v1::Financial>> v1::QZdata_getFin (const std::vector<std::string>& codes)
{
    std::list<std::shared_ptr<Financial>> figures;
    if (const auto library = Library::running())
        for (const auto& code : codes)
            if (auto record = library->exchange.financial (code))
                figures.push_back (std::move (record));
    return figures;
}

// How many shares of a company could be traded at a time.
int64_t dvex::QZdata_getCapital (const std::string& code, int64_t time)
{
    const auto library = Library::running();
    return library ? static_cast<int64_t> (library->exchange.circulatingSharesOn (code, time)) : 0;
}

// The clock of the simulated exchange. Without an exchange, that of the computer.
int64_t dvex::marketTime()
{
    const auto library = Library::running();
    return library ? library->exchange.now() : std::time (nullptr);
}
