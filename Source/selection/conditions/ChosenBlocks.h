// What is chosen, at the top of the block chooser, with a link that removes it all.
#pragma once

#include "selection/conditions/BlockChips.h"
#include "selection/conditions/ChooserData.h"

namespace block_chooser
{
class ClearButton : public juce::TextButton
{
public:
    ClearButton() : juce::TextButton ("清空"_s) {}
    void paintButton (juce::Graphics& g, bool over, bool down) override;
};

class AlterNativeAreaComponent : public juce::Component
{
public:
    explicit AlterNativeAreaComponent (std::shared_ptr<block_chooser::Data> chooserData);

    void paint (juce::Graphics& g) override;
    void resized() override { chips.setBounds (getLocalBounds()); }

private:
    void showSelection();
    void askToClear();

    std::shared_ptr<block_chooser::Data> data;
    ClearButton clearLink;
    BlockChips chips { {} };
    CallbackHandle changes;
};
}
