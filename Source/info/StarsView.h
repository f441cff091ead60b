// "StarsGraph": the hot-spot page's chart. What the user picks in it goes to the page's sector list, which the chart follows.
#pragma once

#include "info/StarsPlot.h"
#include "shell/framework/BaseComponent.h"
#include "stock/StockInfoData.h"
#include "widgets/Calendar.h"

class CStarsTitle final : public juce::Component         // the list, the chosen sector with its values, and the day
{
public:
    CStarsTitle();

    void setBlocks (const juce::String& listOfSectors, const juce::String& selected);
    void setValue (std::optional<CStarsData::stValue> newValue) { value = newValue; repaint(); }
    const juce::String& getSelectedCode() const { return selectedCode; }

    CDateBar dateBar { juce::String() };

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    juce::String blockName, selectedCode, selectedName;
    std::optional<CStarsData::stValue> value;            // of the chosen sector
};

class CStarsView final : public BaseComponent, private CStarsData::CListener, private CStockInfoData::Listener
{
public:
    explicit CStarsView (const PanelContext& context);

    void commandArrived (const ComponentCommand& command) override;
    void reloadData() override { data.refresh(); }
    void resized() override;

private:
    void onDataReady() override;
    void onDataFailed() override { plot.showFailure(); }
    void quoteChanged() override;
    void beginDay (Day newDay);
    void showDayInDateField();
    void showValueInTitle();
    void pickSector (const juce::String& sector);
    void pickDay();
    void tellOtherPanels (ComponentCommand choice);
    void updateCalendar();

    CStarsTitle title;
    CStarsXCoord xAxis;
    CStarsYCoord yAxis;
    CStarsMainBlock plot { xAxis, yAxis };
    CStarsData data;
    CStockInfoData indexQuote;                           // its day is the present one
    Day currentDay;
    bool areTradingDaysKnown = false;
    bool wasBeforeFirstTrade = false;                    // at the former quote
};
