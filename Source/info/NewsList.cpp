#include "info/NewsList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "constants/Servers.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 26, scrollBar = 13, refreshInterval = 300000, dateWidth = 100, dateMargin = 15;
}

juce::String addressOf (const NewsListRecord& article, CGongGaoData::Kind kind)
{
    if (kind == CGongGaoData::Kind::announcements)
        return article.link;
    return WebPageBaseUrl.toString() + "/info_detail/2?url=" + urlEncode (article.content) + "&title=" + urlEncode (article.title)
         + "&date=" + urlEncode (article.date).replace ("+", "%20");
}

CNewsListView::CNewsListView (const PanelContext& context, CGongGaoData::Kind itsKind) : BaseComponent (context), kind (itsKind)
{
    list.setRowHeight (rowHeight);
    list.setWantsKeyboardFocus (false);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.getViewport()->setScrollBarThickness (scrollBar);
    addAndMakeVisible (list);
    if (const auto state = getStateToRestore()["List"]; state.hasProperty ("Article"))
    {
        leftAt = state["Scrolled"];
        readersPlace = { state["Article"], leftAt / rowHeight };
    }
    data.listener = this;
    data.request (0);
    startTimer (refreshInterval);
}

juce::var CNewsListView::getPageState() const
{
    const auto* record = data.getRecord (getTopRow());
    return getTopRow() > 0 && record != nullptr
         ? makeObject ({ { "List", makeObject ({ { "Article", record->id },
                                                 { "Scrolled", list.getViewport()->getViewPositionY() } }) } })
         : juce::var();
}

int CNewsListView::getTopRow() const { return list.getViewport()->getViewPositionY() / rowHeight; }

void CNewsListView::refresh()
{
    data.refresh();
    readersPlace.article.clear();
    requestRowsInSight();
}

void CNewsListView::requestRowsInSight()
{
    const int top = getTopRow();
    if (const auto* record = data.getRecord (top); readersPlace.article.isEmpty() && top > 0 && record != nullptr)
        readersPlace = { record->id, top };
    data.request (top);
}

// Whoever reads further down goes on reading where he was, although new rows came in above.
void CNewsListView::listArrived()
{
    hasFailed = false;
    list.updateContent();
    if (leftAt > 0)
    {
        list.getViewport()->setViewPosition (0, leftAt);
        leftAt = 0;
    }
    for (int row = readersPlace.row; readersPlace.article.isNotEmpty() && row < data.getNumRows(); ++row)
        if (const auto* record = data.getRecord (row); record != nullptr && record->id == readersPlace.article)
        {
            auto& view = *list.getViewport();
            view.setViewPosition (view.getViewPosition().translated (0, (row - readersPlace.row) * rowHeight));
            break;
        }
    requestRowsInSight();                                // again, if the new rows show that they have moved
    list.repaint();
    repaint();
}

void CNewsListView::listWasScrolled()
{
    if (leftAt == 0)                                     // else the list is only going back to where it was left
        readersPlace.article.clear();
    requestRowsInSight();
}

void CNewsListView::listFailed()
{
    hasFailed = true;
    repaint();
}

void CNewsListView::resized()
{
    list.setBounds (placeTabBar());
    data.request (getTopRow());
}

void CNewsListView::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (data.getNumRows() == 0 && hasFailed)
        drawFailure (g, list.getBounds());
}

void CNewsListView::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (row == hover.getRow() ? skin::list::lineOver : skin::list::grid));
    g.fillRect (0, height - 1, width, 1);

    const auto* record = data.getRecord (row);
    if (record == nullptr)
        return;
    g.setFont (makeYaHeiFont (18.0f));
    juce::Rectangle<int> area (5, 0, width - 10, height);
    const auto write = [&] (const juce::String& text)
    {
        drawText (g, text, area.removeFromLeft (getTextWidth (g.getCurrentFont(), text)), juce::Justification::centredLeft, false);
    };
    g.setColour (findColour (skin::list::newsTag));
    write ("[" + data.getKindName() + "]");
    g.setColour (findColour (skin::list::text));
    if (kind == CGongGaoData::Kind::papers && record->secName.isNotEmpty())
        write (record->secName + ":  ");
    const auto date = area.removeFromRight (dateWidth).withTrimmedRight (dateMargin);
    drawText (g, record->title, area, juce::Justification::centredLeft, true);
    drawText (g, record->date.upToFirstOccurrenceOf (" ", false, false), date, juce::Justification::centredRight, false);
}

void CNewsListView::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    if (const auto* record = data.getRecord (row); record != nullptr && event.mods.isLeftButtonDown())
        WebDialog::getInstance()->showUrl (addressOf (*record, kind));
}
