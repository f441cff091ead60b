// The user picks blocks: markets, regions, concepts, industries, and groups of his watch lists.
#pragma once

#include <memory>
#include <vector>

#include <dvex/records.h>

#include "QZ_Common/CallbackList.h"
#include "widgets/Toggles.h"

namespace block_chooser
{
class Data;
class BX;
class pageSignComponent;
class AlterNativeAreaComponent;
class CBlockLookComponent;
}

// Content of the dialog 选股范围. It has no OK: what is chosen when the dialog closes is taken.
class blockChooseComponent : public juce::Component
{
public:
    explicit blockChooseComponent (const std::vector<v1::stBlock>& preselected);
    ~blockChooseComponent() override;

    const std::vector<v1::stBlock>& getChosenBlocks() const;                     // id and name, in the order chosen

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void addPageView();
    void addSelectAll();
    void showPage (int family);
    void updateSelectAll();

    std::shared_ptr<block_chooser::Data> data;
    int shownFamily = -1;
    std::unique_ptr<block_chooser::BX> page;
    juce::Viewport pageView;
    std::unique_ptr<block_chooser::pageSignComponent> familyList;
    std::unique_ptr<block_chooser::AlterNativeAreaComponent> chosenArea;
    std::unique_ptr<block_chooser::CBlockLookComponent> searchField;
    CToggleButton selectAll;
    CallbackHandle blockChoiceChanges;
};

// Opens the dialog and returns what was chosen, or `preselected` at once while it is open already.
std::vector<v1::stBlock> runBlockChooser (const std::vector<v1::stBlock>& preselected);
