// IBlockSort: members of a block in the order of one quote field.
#include <dvex/objects.h>

#include <algorithm>
#include <cmath>

#include "services/Watch.h"

struct norvek::SortMessage
{
    std::vector<IBlockSort::SortEntity> rows {};
    std::vector<std::string> names {};
};

namespace service
{
static const std::string sortInterface = "IBlockSort";

// The quote fields by which members can be ranked. By any other field they stand in the order of their codes.
constexpr int sortableFields[] { 33, 34, 36, 37, 38, 40, 42, 43, 195, 196, 197, 198, 199, 200, 201, 202, 203, 205, 213, 214, 216, 217, 220, 222,
                                 230, 231, 256, 258, 259, 260, 261, 289, 1000, 1001, 1002, 1003 };

// A member of a block with its value in the field by which the block is ranked. NaN: it has none.
struct RankedMember { const std::string* code = nullptr; double value = 0; };

// The order of two members. Those without a value come last, and members with equal values are ordered by their codes.
static bool isBefore (const RankedMember& a, const RankedMember& b, bool descending)
{
    const bool hasValueA = ! std::isnan (a.value), hasValueB = ! std::isnan (b.value);
    if (hasValueA != hasValueB)
        return hasValueA;
    if (! hasValueA || a.value == b.value)
        return *a.code < *b.code;
    return descending ? a.value > b.value : a.value < b.value;
}

// The members of a block with their values in a quote field, such as the price.
static std::vector<RankedMember> readValues (const market::Exchange& exchange, const std::vector<std::string>& codes, int fieldId)
{
    const bool canBeRanked = std::ranges::find (sortableFields, fieldId) != std::end (sortableFields);
    const auto values = canBeRanked ? exchange.fieldValues (codes, fieldId) : std::vector<double> (codes.size(), 0.0);
    std::vector<RankedMember> members (codes.size());
    for (size_t i = 0; i < codes.size(); ++i)
        members[i] = { &codes[i], values[i] };
    return members;
}

// Ranks the members of a block, and returns the wanted part of the ranking.
static std::vector<RankedMember> rankMembers (const market::Exchange& exchange, const std::vector<std::string>& codes, const LabelExSort& wanted)
{
    auto members = readValues (exchange, codes, wanted.fieldId);
    const auto size = std::ssize (members);
    const auto first = std::clamp<ptrdiff_t> (wanted.start, 0, size);
    const auto end = wanted.count > 0 ? std::min (first + wanted.count, size) : size;
    std::partial_sort (members.begin(), members.begin() + end, members.end(),
                       [&] (const auto& a, const auto& b) { return isBefore (a, b, wanted.descending); });
    return { members.begin() + first, members.begin() + end };
}

static norvek::FullSortResponse sortMessage (const market::Exchange& exchange, const std::vector<RankedMember>& ranking)
{
    auto message = std::make_shared<norvek::SortMessage>();
    message->rows.reserve (ranking.size());
    message->names.reserve (ranking.size());
    for (const auto& [code, value] : ranking)
    {
        const auto* security = exchange.find (*code);
        message->rows.push_back ({ *code, std::isnan (value) ? 0 : value });
        message->names.push_back (security == nullptr ? "" : security->name);
    }
    return { message };
}

// Names a ranking in the record of calls and in the keys of its receivers.
static std::string labelText (const LabelExSort& label)
{
    return label.blockId + " " + std::to_string (label.fieldId) + (label.descending ? " descending " : " ascending ")
         + std::to_string (label.start) + "+" + std::to_string (label.count);
}

// Sends the program the order of a block's members whenever it changes.
class SortWatch : public Watch<norvek::FullSortResponse>
{
public:
    SortWatch (Library& owner, std::string kindOfObject, std::string text, const LabelExSort& chosen, IBlockSort::Callback callback)
        : Watch (owner, std::move (kindOfObject), std::move (text), std::move (callback)),
          wantedOrder (chosen), codes (owner.exchange.findBlock (chosen.blockId)->members) { pausesEvenIfUrgent = true; }

private:
    void sendSnapshot (bool) override { deliver (rankMembers (exchange, codes, wantedOrder)); }

    // The receiver shows shares in the order of some value, such as the price. It gets the ranking again when this order
    // has changed, but not for new values alone.
    void sendChanges() override
    {
        const auto ranking = rankMembers (exchange, codes, wantedOrder);

        // Each `code` is a pointer into the same list, so the same share always has the same pointer.
        const bool isSameOrder = std::ranges::equal (ranking, sentRanking, {}, &RankedMember::code, &RankedMember::code);
        if (! isSameOrder)
            deliver (ranking);
    }

    void deliver (const std::vector<RankedMember>& ranking)
    {
        sentRanking = ranking;
        send (sortMessage (exchange, ranking), Status::data);
    }

    // A ranking of shares is computed again when this number has changed. The number changes each second during trade,
    // and whenever somebody changes the simulated market by hand, to test the program.
    uint64_t changeCount() const override
    {
        const auto now = exchange.now();
        const auto changesByHand = library.registrations.countChangesByHand();
        if (! exchange.isTrading (now))
            return changesByHand;

        // The time (in seconds) and the count of changes only grow. So their sum is new whenever one of them has grown.
        return static_cast<uint64_t> (now) + changesByHand;
    }

    const LabelExSort wantedOrder;
    const std::vector<std::string>& codes;               // of the block's members; lives as long as the exchange
    std::vector<RankedMember> sentRanking;
};

// Sends the ranking of a block's members. A test can have this fail, or have an empty ranking sent.
static void sendRanking (const market::Exchange& exchange, const LabelExSort& label, const IBlockSort::Callback& callback, const Outcome& testOutcome)
{
    const auto* block = exchange.findBlock (label.blockId);
    if (block == nullptr || wantsFailure (testOutcome))
        callback ({}, Status::failed);
    else if (wantsEmptyMessage (testOutcome))
        callback ({}, Status::data);
    else
        callback (sortMessage (exchange, rankMembers (exchange, block->members, label)), Status::data);
}
}

using namespace service;
using SortObject = Object<IBlockSort, LabelExSort>;

// The object from which the program gets the order of a block's members. Null: the block is unknown, or the exchange isn't running.
std::shared_ptr<IBlockSort> IBlockSort::get (const LabelExSort& label)
{
    const auto library = Library::running();
    return library && library->exchange.findBlock (label.blockId) != nullptr ? std::make_shared<SortObject> (SortObject { {}, label }) : nullptr;
}

std::string IBlockSort::addCallback (Callback callback)
{
    const auto& label = static_cast<SortObject*> (this)->label;
    return addWatch<SortWatch> (sortInterface, labelText (label), label, std::move (callback));
}

unsigned IBlockSort::removeCallback (const std::string& key)
{
    return removeWatch (sortInterface, labelText (static_cast<SortObject*> (this)->label), key);
}

// Answers a request for a ranking: the members of a block, which is a group of shares or sectors, in the order of some
// value, such as the price. `label` names the block and the value. The callback doesn't hear of later changes.
void IBlockSort::get_once (const LabelExSort& label, Callback callback)
{
    const auto library = Library::running();
    if (! library)
        return;

    // The answer comes after a short wait, as from a real server. The `outcome` is a failure if the connection is lost
    // meanwhile. Tests can also plan a failure or an empty answer.
    const auto sendAnswer = [label, callback, &exchange = library->exchange] (const Outcome& outcome)
    {
        if (callback)
            sendRanking (exchange, label, callback, outcome);
    };
    library->request ("IBlockSort::get_once", ForLog { labelText (label) }, sendAnswer);
}

// The code and name of each member of a ranking, in its order. A failed subscription sends none.
std::vector<v1::Minimal> IBlockSort::to_minimal (const norvek::FullSortResponse& response)
{
    std::vector<v1::Minimal> members;
    if (response.message)
        for (size_t i = 0; i < response.message->rows.size(); ++i)
            members.push_back ({ response.message->rows[i].code, response.message->names[i] });
    return members;
}

std::vector<IBlockSort::SortEntity> IBlockSort::to_entity (const norvek::FullSortResponse& response)
{
    return response.message ? response.message->rows : std::vector<SortEntity>();
}
