// What the block chooser offers and what is chosen there. Blocks are the same when their ids are.
#pragma once

#include <array>
#include <vector>

#include <dvex/records.h>
#include <juce_core/juce_core.h>

#include "QZ_Common/CallbackList.h"

// A range of shares is a block of the exchange or a watch list of the user, whose id is its name.
bool rangeExists (const v1::stBlock& range);
bool isExchangeBlock (const v1::stBlock& range);
v1::stBlock getPresentRange (const juce::String& id, const juce::String& name);  // id and name only: nobody needs the members

namespace block_chooser
{
using Blocks = std::vector<v1::stBlock>;
enum Family { common = 0, regions = 1, concepts = 2, industries = 3, groups = 4, recent = 5 };

class Data
{
public:
    explicit Data (Blocks chosenBefore);
    ~Data();                                             // adds what was chosen to the recent blocks of the user who opened the chooser

    const Blocks& getFamily (int family) const { return families.at (static_cast<size_t> (family)); }
    const Blocks& getSelection() const { return chosen; }                        // in the order in which they were chosen

    bool isChosen (const std::string& id) const;
    void addBlocks (const Blocks& blocks);               // those that are new
    void removeBlock (const std::string& id);
    void clearSelection();

    CallbackList<> changed;

private:
    Blocks readRecent() const;
    void writeRecent();

    std::array<Blocks, recent + 1> families;             // by Family
    Blocks chosen;
    const juce::File recentFile;
};
}
