// The four lines of northbound money through the day: net inflow and net buying of each channel.
#pragma once

#include "capital/NorthData.h"
#include "minute/CrossStar.h"
#include "minute/MinuteIndicatorView.h"
#include "shell/framework/BaseComponent.h"

enum class NorthAmountKind { netIn, netBuy };
double getAmount (const NorthPoint& point, NorthAmountKind amountKind);

class NorthXCoordinate final : public BasicXCoordinate
{
public:
    explicit NorthXCoordinate (const NorthChartData& chartData) : data (chartData) {}

    void refreshDates() override;
    std::vector<std::pair<int, int>> getTradingPeriods() const override { return { { 930, 1130 }, { 1300, 1500 } }; }
    int getLeftMargin() const override;
    int getRightMargin() const override;
    juce::String getHoverTimeText() const override;

protected:
    int getMarkTextX (int x, int textWidth) const override;

private:
    const NorthChartData& data;
};

class NorthYCoordinate final : public BasicYCoodinate                            // in 亿
{
public:
    NorthYCoordinate (const NorthChartData& chartData, NorthAmountKind shownKind);

    void computeRange() override;
    void buildMarks() override;
    void showValueAt (double y) override;

private:
    void divideIntoSteps (const ValueRange& amounts, int wantedSteps);

    const NorthChartData& data;
    const NorthAmountKind amountKind;
    int numSteps = 0;                                    // from one mark to the next
};

class NorthChart final : public juce::Component, private CrossStar::Listener
{
public:
    NorthChart (const NorthChartData& data, NorthAmountKind amountKind);
    ~NorthChart() override;

    void refresh();                                      // after the data changed

    void paint (juce::Graphics& g) override;
    void resized() override;
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseExit (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    bool keyPressed (const juce::KeyPress& key) override;

private:
    class NorthView;

    void showCross (bool shown);
    void crossStarMoved() override { repaintTitle(); }
    void repaintTitle();
    std::optional<double> getAmountInTitle() const;
    int64_t getMinuteAtMouse() const { return getStartOfMinute (timeAxis.timeAtX (mousePosition.x - timeAxis.getX())); }

    const NorthChartData& data;
    const NorthAmountKind amountKind;
    NorthXCoordinate timeAxis;
    NorthYCoordinate valueAxis;
    std::unique_ptr<NorthView> view;
    CrossStar cross;
    juce::Point<int> mousePosition;                      // the last one, where the cross-hair is, too
};

class NorthChartMarket final : public juce::Component
{
public:
    explicit NorthChartMarket (const NorthChannel& channel);

    void reload() { data.reload(); }
    void resized() override;

private:
    NorthChartData data;
    NorthChart inflow { data, NorthAmountKind::netIn }, buying { data, NorthAmountKind::netBuy };
};

class NorthChartFull final : public BaseComponent                                // panel "NorthChart"
{
public:
    explicit NorthChartFull (const PanelContext& context);

    void reloadData() override { shanghai.reload(); shenzhen.reload(); }
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    NorthChartMarket shanghai { shanghaiChannel }, shenzhen { shenzhenChannel };
};
