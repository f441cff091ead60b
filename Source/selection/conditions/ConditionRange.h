// 范围条件: the blocks that a selection looks through.
#pragma once

#include "selection/conditions/BlockChips.h"
#include "selection/conditions/ConditionFrame.h"

class CConditionRange : public CBaseConditionCom
{
public:
    CConditionRange();                                   // all A shares

    const std::vector<v1::stBlock>& getRanges() const { return ranges; }
    void setRanges (std::vector<v1::stBlock> newRanges);
    void chooseAllShares();
    void dropMissingRanges();                            // watch lists that are gone

    void resized() override;
    void lookAndFeelChanged() override;

private:
    void showRanges();
    void choose();
    void askToClear();

    std::vector<v1::stBlock> ranges;                     // id and name
    CHvButton chooseButton { "范围选股"_s };
    CFormulaHyperlinkButton clearLink { "清空"_s };
    BlockChips chips { { .left = 40, .top = 2, .gap = 5, .columns = 4 } };
};
