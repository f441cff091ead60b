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

// The web page that shows an article. A research paper is shown by a page that gets its address, title and date.
juce::String addressOf (const NewsListRecord& article, NewsListData::Kind kind)
{
    if (kind == NewsListData::Kind::announcements)
        return article.link;
    return WebPageBaseUrl.toString() + "/info_detail/2?url=" + urlEncode (article.content) + "&title=" + urlEncode (article.title)
         + "&date=" + urlEncode (article.date).replace ("+", "%20");
}

CNewsListView::CNewsListView (const PanelContext& context, NewsListData::Kind itsKind) : BaseComponent (context), kind (itsKind)
{
    list.setRowHeight (rowHeight);
    list.setWantsKeyboardFocus (false);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.getViewport()->setScrollBarThickness (scrollBar);
    addAndMakeVisible (list);

    // The list goes back to where the user has left it, once its rows are there.
    const auto state = getStateToRestore()["List"];
    if (state.hasProperty ("Article"))
    {
        scrollOfLastVisit = state["Scrolled"];
        readersPlace = { state["Article"], scrollOfLastVisit / rowHeight };
    }
    data.listener = this;
    data.request (0);
    startTimer (refreshInterval);
}

juce::var CNewsListView::getPageState() const
{
    const bool isScrolled = getTopRow() > 0;
    const auto* topArticle = data.getRecord (getTopRow());
    if (! isScrolled || topArticle == nullptr)
        return {};
    return makeObject ({ { "List", makeObject ({ { "Article", topArticle->id },
                                                 { "Scrolled", list.getViewport()->getViewPositionY() } }) } });
}

int CNewsListView::getTopRow() const { return list.getViewport()->getViewPositionY() / rowHeight; }

// Asks for the newest articles.
void CNewsListView::refresh()
{
    data.refresh();
    readersPlace.article.clear();
    requestRowsInSight();
}

// Asks for the articles that the user sees. The top one is remembered, to find it again when new articles have moved it down.
void CNewsListView::requestRowsInSight()
{
    const int topRow = getTopRow();
    const auto* topArticle = data.getRecord (topRow);
    const bool isScrolled = topRow > 0;
    if (readersPlace.article.isEmpty() && isScrolled && topArticle != nullptr)
        readersPlace = { topArticle->id, topRow };
    data.request (topRow);
}

// Articles have come. The first time, the list goes back to where the user has left it. Later, he goes on reading where he was.
void CNewsListView::listArrived()
{
    hasFailed = false;
    list.updateContent();
    if (scrollOfLastVisit > 0)
    {
        list.getViewport()->setViewPosition (0, scrollOfLastVisit);
        scrollOfLastVisit = 0;
    }
    if (readersPlace.article.isNotEmpty())
        followReadersArticle();
    requestRowsInSight();                                // the list may have moved to rows that aren't there yet
    list.repaint();
    repaint();
}

// New articles come in at the top. The list moves down by as many rows, so that the user still sees the article that he was reading.
void CNewsListView::followReadersArticle()
{
    for (int row = readersPlace.row; row < data.getNumRows(); ++row)
    {
        const auto* article = data.getRecord (row);
        if (article == nullptr || article->id != readersPlace.article)
            continue;
        const int numNewRows = row - readersPlace.row;
        auto& view = *list.getViewport();
        view.setViewPosition (view.getViewPosition().translated (0, numNewRows * rowHeight));
        return;
    }
}

// When the user scrolls, another article is at the top. While the list itself goes back to the place of the last visit, the article
// of that visit still counts.
void CNewsListView::listWasScrolled()
{
    const bool isGoingBackToLastVisit = scrollOfLastVisit > 0;
    if (! isGoingBackToLastVisit)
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
    list.setBounds (placeTabBarAndGetRest());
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
    g.setColour (findColour (row == hover.getRow() ? skin::list::lineHover : skin::list::grid));
    g.fillRect (0, height - 1, width, 1);

    const auto* record = data.getRecord (row);
    if (record == nullptr)
        return;
    g.setFont (makeYaHeiFont (18.0f));
    juce::Rectangle<int> area (5, 0, width - 10, height);
    const auto drawFromLeft = [&] (const juce::String& text)
    {
        drawText (g, text, area.removeFromLeft (getTextWidth (g.getCurrentFont(), text)), juce::Justification::centredLeft, false);
    };
    g.setColour (findColour (skin::list::newsTag));
    drawFromLeft ("[" + data.getKindName() + "]");
    g.setColour (findColour (skin::list::text));
    if (kind == NewsListData::Kind::papers && record->secName.isNotEmpty())
        drawFromLeft (record->secName + ":  ");
    const auto date = area.removeFromRight (dateWidth).withTrimmedRight (dateMargin);
    drawText (g, record->title, area, juce::Justification::centredLeft, true);
    drawText (g, record->date.upToFirstOccurrenceOf (" ", false, false), date, juce::Justification::centredRight, false);
}

void CNewsListView::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    if (const auto* record = data.getRecord (row); record != nullptr && event.mods.isLeftButtonDown())
        WebDialog::getInstance()->showUrl (addressOf (*record, kind));
}
