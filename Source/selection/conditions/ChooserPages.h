// The pages of the block chooser: a button for each block, lit while it is chosen.
#pragma once

#include <map>

#include "selection/conditions/ChooserData.h"

namespace block_chooser
{
class BlockButton : public juce::TextButton
{
public:
    explicit BlockButton (const v1::stBlock& itsBlock) : juce::TextButton (juce::String (itsBlock.name)), block (itsBlock) {}
    const v1::stBlock block;

    void paintButton (juce::Graphics& g, bool over, bool down) override;
};

// Content of a viewport: the owner gives the width, the page takes the height that it needs.
class BX : public juce::Component
{
public:
    explicit BX (std::shared_ptr<block_chooser::Data> chooserData);

    virtual void place (int width, int leastHeight) = 0;
    void selectAll();
    bool isAllChosen() const;                            // true for an empty page, too

    void paint (juce::Graphics& g) override;

protected:
    using Buttons = std::vector<BlockButton*>;
    struct RowLayout { int left = 15, buttonPadding = 30, buttonGap = 15, rowGap = 20; };
    Buttons addButtons (const Blocks& blocks);
    static int placeInRows (const Buttons& buttonsToPlace, const RowLayout& rows, int width, int y);         // returns the bottom

    std::shared_ptr<block_chooser::Data> data;
    std::vector<std::unique_ptr<BlockButton>> buttons;

private:
    void showSelection();

    CallbackHandle changes;
};

class BX1 final : public BX                              // common blocks and those used last
{
public:
    explicit BX1 (std::shared_ptr<block_chooser::Data> chooserData);
    void place (int width, int leastHeight) override;

private:
    juce::Label commonTitle, recentTitle;
    Buttons commonButtons, recentButtons;
};

class Detail final : public BX                           // all regions, concepts or industries, by initial
{
public:
    Detail (std::shared_ptr<block_chooser::Data> chooserData, int family);
    void place (int width, int leastHeight) override;

private:
    struct Group { std::unique_ptr<juce::Label> title; Buttons blocks; };
    std::map<juce::String, Group> blockGroups;
};

class BX3 final : public BX                              // the user's watch lists
{
public:
    explicit BX3 (std::shared_ptr<block_chooser::Data> chooserData);
    void place (int width, int leastHeight) override;

private:
    const Buttons watchLists;
};

juce::String getGroupKey (const juce::String& name);     // a letter or digit
}
