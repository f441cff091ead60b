#include "mystock/Dialogs.h"

#include "mystock/AddStock.h"
#include "mystock/HistoryIncome.h"
#include "mystock/StockSelect.h"
#include "widgets/Dialogs.h"

void showAddStockDialog (const GroupName& group)
{
    CodeListComponent content (group);
    runComponentInDialog (content, "添加股票"_s);
}

ChosenStock showStockSelectDialog()
{
    CStockSelect content;
    return runComponentInDialog (content, "选择股票"_s) == dialogOk ? content.getResult() : ChosenStock();
}

void showHistoryRiseFallDialog (const juce::String& code)
{
    selfStockIncome content (code);
    runComponentInDialog (content, "历史涨跌统计"_s);
}
