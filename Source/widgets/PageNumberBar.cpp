#include "widgets/PageNumberBar.h"

#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int height = 30, gap = 6, editorWidth = 50, buttonMargin = 9;
constexpr int mostNumbers = 7;
constexpr float fontHeight = 17.0f;
}

// A page number, "…" in place of omitted pages, or one of the words beside them.
class CPageNumberBar::PageButton : public juce::Button
{
public:
    explicit PageButton (const juce::String& caption) : juce::Button (caption), font (makeYaHeiFont (fontHeight))
    {
        setWantsKeyboardFocus (false);
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    }

    int getPage() const { return page; }

    void setPage (int newPage, bool isCurrent)
    {
        page = newPage;
        isEllipsis = (page == omittedPages);
        setName (isEllipsis ? "…"_s : juce::String (page));
        setInterceptsMouseClicks (! isEllipsis, false);
        setToggleState (isCurrent, juce::dontSendNotification);
        repaint();
    }

    int getPreferredWidth() const
    {
        return isEllipsis ? height / 2 : juce::jmax (height, getTextWidth (font, getName()) + 2 * buttonMargin);
    }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        const bool isCurrentPage = getToggleState();
        auto textColour = findColour (skin::list::text);
        if (isCurrentPage)
        {
            g.fillAll (findColour (skin::tabBar::tabOn));
            textColour = findColour (skin::tabBar::textOn);
        }
        else if (over && isEnabled())
            textColour = findColour (skin::list::textHover);

        const bool hasBorder = ! isCurrentPage && ! isEllipsis;
        if (hasBorder)
        {
            g.setColour (findColour (skin::sectorPicker::border));
            g.drawRect (getLocalBounds());
        }
        g.setColour (textColour.withMultipliedAlpha (isEnabled() ? 1.0f : 0.4f));
        g.setFont (font);
        drawText (g, getName(), getLocalBounds(), juce::Justification::centred, false);
    }

private:
    juce::Font font;
    bool isEllipsis = false;
    int page = 0;
};

CPageNumberBar::CPageNumberBar()
    : previousButton (std::make_unique<PageButton> ("上一页"_s)), nextButton (std::make_unique<PageButton> ("下一页"_s)),
      jumpButton (std::make_unique<PageButton> ("跳转"_s))
{
    previousButton->onClick = [this] { setCurrentPage (currentPage - 1); };
    nextButton->onClick = [this] { setCurrentPage (currentPage + 1); };
    addAndMakeVisible (*previousButton);
    addAndMakeVisible (*nextButton);

    constexpr int mostEllipses = 2;
    for (int i = 0; i < mostNumbers + mostEllipses; ++i)
    {
        auto& button = *numbersAndEllipses.emplace_back (std::make_unique<DoubleClickCountsOnce<PageButton>> (juce::String()));
        button.onClick = [this, &button] { setCurrentPage (button.getPage()); };
        addChildComponent (button);
    }

    pageEditor.setInputRestrictions (6, "0123456789");
    pageEditor.setSelectAllWhenFocused (true);
    pageEditor.setEscapeAndReturnKeysConsumed (false);   // Escape still closes the dialog around the bar.
    pageEditor.setKeyboardType (juce::TextInputTarget::numericKeyboard);
    pageEditor.setFont (makeYaHeiFont (fontHeight));
    pageEditor.setJustification (juce::Justification::centred);
    pageEditor.onReturnKey = [this] { returnKeyPressed(); };
    jumpButton->onClick = [this] { jumpButtonClicked(); };
    addAndMakeVisible (pageEditor);
    addAndMakeVisible (*jumpButton);
    rebuildControls();
}

CPageNumberBar::~CPageNumberBar() = default;

// Finds the page numbers that are shown below a long list, where the user can click them. If there are more than seven
// pages, these are the first, the last and five around the current one. Where pages are left out between two numbers,
// the result contains omittedPages, which is shown as an ellipsis.
std::vector<int> CPageNumberBar::getShownPages (int current, int count)
{
    std::vector<int> pages;
    if (count <= mostNumbers)
    {
        for (int page = 1; page <= count; ++page)
            pages.push_back (page);
        return pages;
    }

    // The current page is the middle one of the five, unless it is near the first or the last page.
    const int firstOfFive = juce::jlimit (2, count - 5, current - 2), lastOfFive = firstOfFive + 4;
    pages.push_back (1);
    if (firstOfFive > 2)
        pages.push_back (omittedPages);
    for (int page = firstOfFive; page <= lastOfFive; ++page)
        pages.push_back (page);
    if (lastOfFive < count - 1)
        pages.push_back (omittedPages);
    pages.push_back (count);
    return pages;
}

void CPageNumberBar::setPageCount (int count)
{
    pageCount = juce::jmax (0, count);
    currentPage = juce::jmin (currentPage, pageCount);
    rebuildControls();
}

// Goes to another page and reports it. A page that doesn't exist is ignored.
void CPageNumberBar::setCurrentPage (int page)
{
    if (page < 1 || page > pageCount || page == currentPage)
        return;
    showCurrentPage (page);
    if (onPage)
        onPage (page);
}

void CPageNumberBar::showCurrentPage (int page)
{
    currentPage = juce::jlimit (0, pageCount, page);
    rebuildControls();
}

// The number that the user has typed into the field, if any. The number is then selected, so that typing replaces it.
std::optional<int> CPageNumberBar::readTypedPage()
{
    if (pageEditor.isEmpty())
        return {};
    pageEditor.selectAll();
    return pageEditor.getText().getIntValue();
}

// The button 跳转: a page that doesn't exist is ignored.
void CPageNumberBar::jumpButtonClicked()
{
    if (const auto page = readTypedPage())
        setCurrentPage (*page);
}

// The Return key: beyond the last page, it leads to the last page.
void CPageNumberBar::returnKeyPressed()
{
    if (const auto page = readTypedPage())
        setCurrentPage (juce::jlimit (1, juce::jmax (1, pageCount), *page));
}

void CPageNumberBar::rebuildControls()
{
    const auto pages = getShownPages (currentPage, pageCount);
    for (size_t i = 0; i < numbersAndEllipses.size(); ++i)
    {
        auto& button = *numbersAndEllipses[i];
        button.setVisible (i < pages.size());
        if (i < pages.size())
            button.setPage (pages[i], pages[i] == currentPage);
    }
    previousButton->setEnabled (currentPage > 1);
    nextButton->setEnabled (currentPage < pageCount);
    resized();
}

// The buttons on show, from the left: previous page, numbers, next page.
std::vector<CPageNumberBar::PageButton*> CPageNumberBar::getShownButtons() const
{
    std::vector<PageButton*> shownButtons { previousButton.get() };
    for (const auto& button : numbersAndEllipses)
    {
        if (button->isVisible())
            shownButtons.push_back (button.get());
    }
    shownButtons.push_back (nextButton.get());
    return shownButtons;
}

void CPageNumberBar::resized()
{
    auto area = getLocalBounds().withHeight (height);
    const auto placeNext = [&area] (juce::Component& component, int width)
    {
        component.setBounds (area.removeFromLeft (width));
        area.removeFromLeft (gap);
    };
    for (auto* button : getShownButtons())
        placeNext (*button, button->getPreferredWidth());
    placeNext (pageEditor, editorWidth);
    placeNext (*jumpButton, jumpButton->getPreferredWidth());
}

void CPageNumberBar::lookAndFeelChanged()
{
    pageEditor.applyColourToAllText (pageEditor.findColour (juce::TextEditor::textColourId));
}
