// IBlockSort: members of a block in the order of one quote field.
#include <dvex/objects.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "services/Watch.h"

struct norvek::SortMessage
{
    std::vector<IBlockSort::SortEntity> rows {};
    std::vector<std::string> names {};
};

namespace service
{
static const std::string sortKind = "IBlockSort";

// The quote fields by which members can be ranked. By any other field they stand in the order of their codes.
constexpr int sortableFields[] { 33, 34, 36, 37, 38, 40, 42, 43, 195, 196, 197, 198, 199, 200, 201, 202, 203, 205, 213, 214, 216, 217, 220, 222,
                                 230, 231, 256, 258, 259, 260, 261, 289, 1000, 1001, 1002, 1003 };

// Ranks the members of a block by one quote field. Returns the wanted part: each member's position in the block, and its value.
static std::vector<std::pair<size_t, double>> sortedMembers (const market::Exchange& exchange,
                                                             const std::vector<std::string>& members, const LabelExSort& label)
{
    const bool sortable = std::ranges::find (sortableFields, label.fieldId) != std::end (sortableFields);
    auto values = sortable ? exchange.fieldValues (members, label.fieldId) : std::vector<double> (members.size(), 0.0);
    values.resize (members.size(), std::nan (""));

    std::vector<size_t> order (members.size());
    std::iota (order.begin(), order.end(), size_t { 0 });
    const auto begin = std::min (static_cast<size_t> (std::max (label.start, 0)), order.size());
    const auto end = label.count <= 0 ? order.size() : std::min (begin + static_cast<size_t> (label.count), order.size());
    std::partial_sort (order.begin(), order.begin() + static_cast<ptrdiff_t> (end), order.end(), [&] (size_t a, size_t b)
    {
        const bool hasValueA = ! std::isnan (values[a]), hasValueB = ! std::isnan (values[b]);
        if (hasValueA != hasValueB)
            return hasValueA;                            // members without a value come last
        if (! hasValueA || values[a] == values[b])
            return members[a] < members[b];
        return label.descending ? values[a] > values[b] : values[a] < values[b];
    });

    std::vector<std::pair<size_t, double>> rows;
    for (auto i = begin; i < end; ++i)
        rows.emplace_back (order[i], std::isnan (values[order[i]]) ? 0.0 : values[order[i]]);
    return rows;
}

static norvek::FullSortResponse sortMessage (const market::Exchange& exchange, const std::vector<std::string>& members,
                                             const std::vector<std::pair<size_t, double>>& rows)
{
    auto message = std::make_shared<norvek::SortMessage>();
    message->rows.reserve (rows.size());
    message->names.reserve (rows.size());
    for (const auto& [member, value] : rows)
    {
        const auto* security = exchange.find (members[member]);
        message->rows.push_back ({ members[member], value });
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

class SortWatch : public Watch<norvek::FullSortResponse>
{
public:
    SortWatch (Library& owner, std::string kindOfObject, std::string text, const LabelExSort& chosen, IBlockSort::Callback callback)
        : Watch (owner, std::move (kindOfObject), std::move (text), std::move (callback)),
          wantedOrder (chosen), members (owner.exchange.findBlock (chosen.blockId)->members)
    {
        urgentCheckSkipsPause = false;
    }

private:
    void sendSnapshot (bool) override { deliverRows (sortedMembers (exchange, members, wantedOrder)); }

    void sendChanges() override
    {
        const auto rows = sortedMembers (exchange, members, wantedOrder);
        const auto isSameMember = [] (const auto& row, size_t member) { return row.first == member; };
        const bool isSameOrder = std::equal (rows.begin(), rows.end(), sentMembers.begin(), sentMembers.end(), isSameMember);
        if (! isSameOrder)
            deliverRows (rows);
    }

    void deliverRows (const std::vector<std::pair<size_t, double>>& rows)
    {
        sentMembers.clear();
        for (const auto& row : rows)
            sentMembers.push_back (row.first);
        send (sortMessage (exchange, members, rows), Status::data);
    }

    // While the market trades, the order may change every second. Otherwise it changes only by hand, which asks for an urgent check.
    uint64_t changeCount() const override
    {
        const auto now = exchange.now();
        return (exchange.isTrading (now) ? static_cast<uint64_t> (now) << 16 : 0) + library.registrations.urgentCheckCount();
    }

    const LabelExSort wantedOrder;
    const std::vector<std::string>& members;             // lives as long as the exchange
    std::vector<size_t> sentMembers;                     // positions in the block, in the order that was sent last
};
}

using SortObject = service::Object<IBlockSort, LabelExSort>;

std::shared_ptr<IBlockSort> IBlockSort::get (const LabelExSort& label)
{
    const auto library = service::Library::running();
    return library && library->exchange.findBlock (label.blockId) != nullptr ? std::make_shared<SortObject> (SortObject { {}, label }) : nullptr;
}

std::string IBlockSort::addCallback (Callback callback)
{
    const auto& label = static_cast<SortObject*> (this)->label;
    return service::addWatch<service::SortWatch> (service::sortKind, service::labelText (label), label, std::move (callback));
}

unsigned IBlockSort::removeCallback (const std::string& key)
{
    return service::removeWatch (service::sortKind, service::labelText (static_cast<SortObject*> (this)->label), key);
}

// Ranks the members of a block once, without telling later changes.
void IBlockSort::get_once (const LabelExSort& label, Callback callback)
{
    const auto library = service::Library::running();
    if (! library)
        return;
    library->request ("IBlockSort::get_once", { service::labelText (label) },
                      [&exchange = library->exchange, label, callback = std::move (callback)] (const service::Outcome& outcome)
    {
        const auto* block = exchange.findBlock (label.blockId);
        if (! callback)
            return;
        if (outcome.kind == service::Outcome::Kind::failed || block == nullptr)
            callback ({}, service::Status::failed);
        else if (outcome.kind == service::Outcome::Kind::normal)
            callback (service::sortMessage (exchange, block->members, service::sortedMembers (exchange, block->members, label)),
                      service::Status::data);
        else
            callback ({}, service::Status::data);        // a tester has planned an empty answer
    });
}

std::vector<v1::Minimal> IBlockSort::to_minimal (const norvek::FullSortResponse& response)
{
    std::vector<v1::Minimal> rows;
    if (response.message)
        for (size_t i = 0; i < response.message->rows.size(); ++i)
            rows.push_back ({ response.message->rows[i].code, response.message->names[i] });
    return rows;
}

std::vector<IBlockSort::SortEntity> IBlockSort::to_entity (const norvek::FullSortResponse& response)
{
    return response.message ? response.message->rows : std::vector<SortEntity>();
}
