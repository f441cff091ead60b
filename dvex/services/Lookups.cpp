// Look-ups go straight to the exchange.
#include <dvex/lookups.h>

#include <algorithm>
#include <ctime>

#include "services/Library.h"

using service::Library;

int32_t v1::getSizeOfKline() { return sizeof (HisQuote); }

// Finds a security, or the one that stands `step` places after it in its list. The list goes round: after the last one comes the first.
bool v1::QZdata_GetGoodsinfo (ObjInfo& out, const std::string& code, int step)
{
    out = {};
    const auto library = Library::running();
    const auto* found = library ? library->exchange.find (code) : nullptr;
    if (found != nullptr && step != 0)
    {
        const auto& list = library->exchange.codesOfSameKind (found->code);
        const auto place = std::find (list.begin(), list.end(), found->code);
        if (place == list.end())
            return false;
        const auto count = static_cast<int64_t> (list.size());
        const auto next = ((place - list.begin() + step) % count + count) % count;       // 0 or more for steps back, too
        found = library->exchange.find (list[static_cast<size_t> (next)]);
    }
    if (found == nullptr)
        return false;
    out = *found;
    return true;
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

static int copyBlocks (const std::vector<const v1::stBlock*>& blocks, std::vector<v1::stBlock>& out)
{
    for (const auto* block : blocks)
        out.push_back (*block);
    return static_cast<int> (out.size());
}

int v1::QZdata_GetBlockInfoWithType (eBlockType type, std::vector<stBlock>& out)
{
    out.clear();
    const auto library = Library::running();
    return library ? copyBlocks (library->exchange.blocksOfType (type), out) : 0;
}

int v1::QZdata_getRelationBlockWithObj (const std::string& code, std::vector<stBlock>& out)
{
    out.clear();
    const auto library = Library::running();
    return library ? copyBlocks (library->exchange.blocksOf (code), out) : 0;
}

v1::stBlock dvex::QZdata_getIndustryBlockWithObj (const std::string& code)
{
    const auto library = Library::running();
    const auto* industry = library ? library->exchange.industryOf (code) : nullptr;
    return industry != nullptr ? *industry : v1::stBlock();
}

// The index that a security is compared with: that of its exchange or board. An index stands for itself.
std::string v1::QZdata_getIndexStockWithCode (const std::string& code)
{
    const auto library = Library::running();
    const auto* security = library ? library->exchange.find (code) : nullptr;
    if (security == nullptr)
        return {};
    if (security->isIndex() && ! security->isBlock())
        return security->code;

    struct Board { std::string_view beginningOfCode, index; };
    static constexpr Board boards[] { { "SH688", "SH000688" }, { "SH", "SH000001" }, { "SZ30", "SZ399006" }, { "SZ", "SZ399001" } };
    for (const auto& board : boards)
        if (security->code.starts_with (board.beginningOfCode))
            return std::string (board.index);
    return "SH000001";                                   // sectors are compared with Shanghai's index
}

// The codes of the list that a security stands in, such as all shares of its board.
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
