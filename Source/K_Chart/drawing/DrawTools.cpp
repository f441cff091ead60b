#include "K_Chart/drawing/DrawTools.h"

#include "K_Chart/drawing/Brush.h"
#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/drawing/LineSettings.h"
#include "QZ_Common/MessageThread.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "widgets/Fonts.h"
#include "widgets/LargePictures.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int titleHeight = 30, iconSize = 24, arrowWidth = 8, gap = 6, uprightRowHeight = 40;       // an upright palette has two buttons a row
constexpr int iconStrip = 8, litIconStrip = 9, arrowPicture = 10, litArrowPicture = 11, closePicture = 12, litClosePicture = 13;

// Cuts the icon of an entry out of a picture in which the icons of all entries stand side by side. All icons are squares.
juce::Image cutIcon (const PaletteEntry& entry, int pictureOfAllIcons)
{
    const auto allIcons = getEmbeddedImage (pictureOfAllIcons);
    const int side = allIcons.getHeight();
    return allIcons.isValid() ? cutPicture (allIcons, { entry.iconNumber * side, 0, side, side }) : juce::Image();
}
}

class CDrawLineTools::CDrawItem final : public juce::Component, public juce::SettableTooltipClient
{
public:
    // A palette button for one tool or a group of tools. It shows the tool that was chosen last, at first the first one. An arrow offers the others.
    CDrawItem (CDrawLineTools& palette, std::vector<PaletteEntry> group) : owner (palette), entries (std::move (group))
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
        setWantsKeyboardFocus (false);
        show (entries[0]);
    }

    bool hasArrow() const { return entries[0].group != singleGroup; }
    int getPreferredWidth() const { return hasArrow() ? iconSize + arrowWidth : iconSize; }
    int getId() const { return current.id; }
    bool offers (int id) const { return std::ranges::find (entries, id, &PaletteEntry::id) != entries.end(); }

    // Shows a tool on the button and presses the button, if it offers this tool.
    void choose (int id)
    {
        if (! offers (id))
            return;
        show (*std::ranges::find (entries, id, &PaletteEntry::id));
        setPressed (true);
        owner.buttonClicked (*this);
    }

    void setPressed (bool on)
    {
        if (on == isPressed)
            return;
        isPressed = on;
        repaint();
    }

    void mouseEnter (const juce::MouseEvent&) override { repaint(); }
    void mouseExit (const juce::MouseEvent&) override { repaint(); }

    // Presses or releases the button. A click on its arrow opens a menu instead.
    void mouseDown (const juce::MouseEvent& event) override
    {
        const bool isOnArrow = event.x >= iconSize - 2;
        if (isOnArrow && entries.size() > 1)
            return showMenu();
        platform::DesktopWindows::ignoreRestOfDoubleClick();                     // a second click would undo the first
        setPressed (! isPressed);
        owner.buttonClicked (*this);
    }

    void paint (juce::Graphics& g) override
    {
        const bool lit = isPressed || isMouseOver();
        g.setOpacity (lit ? 1.0f : 0.7f);
        g.drawImageAt (cutIcon (current, lit ? litIconStrip : iconStrip), 0, 0);
        if (hasArrow())
            g.drawImageAt (getEmbeddedImage (lit ? litArrowPicture : arrowPicture), iconSize, 0);
    }

    bool isPressed = false;

private:
    void show (const PaletteEntry& entry)
    {
        current = entry;
        setTooltip (entry.caption);
        repaint();
    }

    // This button on the palette of drawing tools stands for a group of tools, and shows only one of them (`current`).
    // The menu offers the others. It opens at the right of an upright palette, or below a level one.
    void showMenu()
    {
        juce::PopupMenu menu;
        for (const auto& entry : entries)
            if (entry.id != current.id)
                menu.addItem (entry.id, entry.caption, /*isEnabled*/ true, /*isTicked*/ false, cutIcon (entry, iconStrip));

        // The toolkit opens a menu below its target area, at the left edge of it.
        const auto palette = owner.getScreenBounds(), button = getScreenBounds();
        const juce::Rectangle<int> pointAtRightEdge (palette.getRight(), button.getY(), 1, 1);
        const juce::Rectangle<int> stripToBottomEdge (button.getX(), button.getY(), 1, palette.getBottom() - button.getY());
        const auto targetArea = owner.isUpright ? pointAtRightEdge : stripToBottomEdge;

        // The user chooses after this function has returned. If the button is gone by then, nothing happens.
        menu.showMenuAsync (juce::PopupMenu::Options().withTargetScreenArea (targetArea).withStandardItemHeight (30),
                            toMessageThread (*this, [] (CDrawItem& self, int id) { self.choose (id); }));
    }

    CDrawLineTools& owner;
    const std::vector<PaletteEntry> entries;
    PaletteEntry current;
};

// The entries of the palette by buttons: the tools of a group share a button.
static std::vector<std::vector<PaletteEntry>> getEntriesOfButtons()
{
    std::vector<std::vector<PaletteEntry>> buttons;
    for (const auto& entry : getPaletteEntries())
    {
        const bool sharesButton = entry.group != singleGroup && ! buttons.empty() && buttons.back().front().group == entry.group;
        if (! sharesButton)
            buttons.emplace_back();
        buttons.back().push_back (entry);
    }
    return buttons;
}

// Makes the palette in which the user chooses a tool to draw on the chart. Similar tools share a button: the `entries`
// of a button are its tools.
CDrawLineTools::CDrawLineTools()
{
    setAlwaysOnTop (true);
    for (const auto& entries : getEntriesOfButtons())
        addAndMakeVisible (*items.emplace_back (std::make_unique<CDrawItem> (*this, entries)));
    closeButton.onClick = [this] { setVisible (false); };
    closeButton.setWantsKeyboardFocus (false);
    addAndMakeVisible (closeButton);

    // The user can drag the palette, but no part of it may go out of view. So the number of pixels that must stay in
    // view is larger than the palette.
    constexpr int allPixels = 0xffff;
    constrainer.setMinimumOnscreenAmounts (allPixels, allPixels, allPixels, allPixels);

    lookAndFeelChanged();
    setSize (getPreferredWidth(), getPreferredHeight());
}

CDrawLineTools::~CDrawLineTools()
{
    closeBrush();
    clearSingletonInstance();
}

// Shows the palette on the page of a chart, whose drawings it serves from now on. What the user has begun on another chart is given up.
void CDrawLineTools::openOver (juce::Component& page, CLine_Manager& drawings, juce::Point<int> position)
{
    if (target != &drawings)
    {
        setVisible (false);
        releaseAllTools();
    }
    target = &drawings;
    page.addChildComponent (this);
    placeOnPage (position);
    updateHideButton (drawings);
    setVisible (true);
    toFront (false);
}

// The tool whose button is pressed. The button 隐藏|显示 (hide|show) is no tool, and stays pressed while the drawings are hidden.
int CDrawLineTools::getActiveToolId() const
{
    for (const auto& item : items)
        if (item->isPressed && item->getId() != hideOrShowLines)
            return item->getId();
    return noTool;
}

void CDrawLineTools::releaseTool (int id)
{
    if (auto* item = findItem (id))
        item->setPressed (false);
}

void CDrawLineTools::releaseAllTools()
{
    for (auto& item : items)
        if (item->getId() != hideOrShowLines)
            item->setPressed (false);
}

CDrawLineTools::CDrawItem* CDrawLineTools::findItem (int id) const
{
    const auto found = std::ranges::find_if (items, [id] (const auto& item) { return item->getId() == id; });
    return found != items.end() ? found->get() : nullptr;
}

bool CDrawLineTools::isHidePressed() const { return findItem (hideOrShowLines)->isPressed; }

// The button 隐藏|显示 is pressed while a drawing of the palette's chart is hidden. While the brush is open, it tells of the brush instead.
void CDrawLineTools::updateHideButton (const CLine_Manager& drawings)
{
    if (target.get() == &drawings && brush == nullptr)
        findItem (hideOrShowLines)->setPressed (std::ranges::any_of (drawings.getCurrentLines(), [] (const auto& line) { return line->isHidden; }));
}

// Presses the button of a tool, as if the user had chosen it.
void CDrawLineTools::pressTool (int id)
{
    for (auto& item : items)
        if (item->offers (id))
            return item->choose (id);
}

// Carries out what the user wants with a click on a button of the palette.
void CDrawLineTools::buttonClicked (CDrawItem& item)
{
    const int id = item.getId();
    if (item.isPressed)
        for (auto& other : items)
            if (other.get() != &item)
                other->setPressed (false);
    if (brush != nullptr && id != deleteOneLine)
        brush->setErasing (false);                       // the eraser's button was released
    const bool takesOverMouse = findTool (id) != nullptr || id == deleteOneLine || id == freeBrush;
    if (target != nullptr && takesOverMouse)
        target->deselect();                              // also gives up a drawing that isn't finished yet

    switch (id)
    {
        case switchLayout:
            item.setPressed (false);
            return turn();

        case hideOrShowLines:
            showBrush (! item.isPressed);                // the button stays pressed while all is hidden
            if (target != nullptr)
                target->onPaletteAction (id);
            return;

        case deleteOneLine:
            if (isBrushShown())
                brush->setErasing (item.isPressed);
            return;

        case deleteAllLines:
        case lineSettings:
            item.setPressed (false);
            if (isBrushShown())
                return id == deleteAllLines ? askToClearBrush() : changeBrushStyle();
            if (target != nullptr)
                target->onPaletteAction (id);
            return;

        case freeBrush:
            if (! item.isPressed)
                closeBrush();
            else if (! isBrushShown())                   // else the user comes back from the eraser
                openBrush();
            return;

        default: closeBrush(); return;                   // a drawing tool
    }
}

// Makes a level palette upright, or an upright one level.
void CDrawLineTools::turn()
{
    isUpright = ! isUpright;
    placeOnPage (getPosition());
    updateBrushButton();
    placeBrushPanel();
}

// Presses the button of the brush if the brush is open. Any click on another button has released it.
void CDrawLineTools::updateBrushButton() { findItem (freeBrush)->setPressed (brush != nullptr); }

// Lets the user draw by hand on the whole page of the chart. Opens a brush over the page, and a panel for the width and
// colour of the brush beside this palette of drawing tools.
void CDrawLineTools::openBrush()
{
    auto* page = getParentComponent();
    if (page == nullptr)
        return;

    // There may be a hidden brush.
    closeBrush();
    brush = std::make_unique<Brush>();

    // The eraser only serves for one stroke. Then its button is released, and that of the brush is pressed again.
    brush->onErased = [this]
    {
        releaseTool (deleteOneLine);
        updateBrushButton();
    };
    brush->setBounds (page->getLocalBounds());
    page->addAndMakeVisible (*brush);
    brushPanel = std::make_unique<CSetBrush> (*brush);
    page->addAndMakeVisible (*brushPanel);
    placeBrushPanel();
    updateBrushButton();

    // The brush covers the page. The palette and the panel lie above it, so that the user can still click on them.
    toFront (/*takesKeyboard*/ false);
    brushPanel->toFront (/*takesKeyboard*/ false);
}

bool CDrawLineTools::isBrushShown() const { return brush != nullptr && brush->isVisible(); }

void CDrawLineTools::showBrush (bool shown)
{
    if (brush == nullptr)
        return;
    brush->setVisible (shown);
    brushPanel->setVisible (shown);
    findItem (freeBrush)->setPressed (shown);
}

// Lets the user change the colour and width of the brush, and then shows them in the panel beside the palette.
void CDrawLineTools::changeBrushStyle()
{
    letUserChangeStyle (*brush);
    const bool isBrushStillOpen = brushPanel != nullptr;
    if (isBrushStillOpen)
        brushPanel->showStyle();
    updateBrushButton();
}

// Deletes all strokes of the brush if the user agrees. The brush may be closed while he is asked.
void CDrawLineTools::askToClearBrush()
{
    if (askToDeleteAllLines() && brush != nullptr)
        brush->clearStrokes();
    updateBrushButton();
}

void CDrawLineTools::closeBrush()
{
    brushPanel = nullptr;
    brush = nullptr;
    updateBrushButton();
}

// Places the panel for the width and colour of the brush beside the palette, on the side that has room.
void CDrawLineTools::placeBrushPanel()
{
    if (brushPanel == nullptr)
        return;
    const auto button = findItem (freeBrush)->getPosition();
    const auto page = getParentComponent()->getLocalBounds();
    auto place = brushPanel->getBounds();
    if (isUpright)
    {
        place.setPosition (getRight(), getY() + button.y);
        if (place.getRight() > page.getRight())
            place.setX (getX() - place.getWidth());
    }
    else
    {
        place.setPosition (getX() + button.x, getBottom());
        if (place.getBottom() > page.getBottom())
            place.setY (getY() - place.getHeight());
    }
    brushPanel->setBounds (place.constrainedWithin (page));
}

// Puts the palette where it was asked for, but so that the whole of it stays on the page.
void CDrawLineTools::placeOnPage (juce::Point<int> position)
{
    juce::Rectangle<int> bounds (position.x, position.y, getPreferredWidth(), getPreferredHeight());
    if (const auto* page = getParentComponent())
        bounds = bounds.constrainedWithin (page->getLocalBounds());
    setBounds (bounds);
}

void CDrawLineTools::parentSizeChanged()
{
    placeOnPage (getPosition());                         // keeps the palette within the page
    if (brush != nullptr)
        brush->setBounds (getParentComponent()->getLocalBounds());
    placeBrushPanel();
}

// Gives up the tools and unfinished drawings when the palette closes.
void CDrawLineTools::visibilityChanged()
{
    if (isVisible())
        return;
    if (target != nullptr && target->isPlacingLine())
        target->deselect();
    releaseAllTools();
    closeBrush();
}

// A chart that closes leaves the palette alive.
void CDrawLineTools::parentHierarchyChanged()
{
    if (getParentComponent() == nullptr)
        setVisible (false);
}

int CDrawLineTools::getPreferredWidth() const
{
    if (isUpright)
        return 2 * iconSize + 32;                        // two columns, with the room around them
    int width = 10;                                      // the room around a single row
    for (const auto& item : items)
        width += item->getPreferredWidth() + gap;
    return width;
}

int CDrawLineTools::getPreferredHeight() const { return isUpright ? titleHeight + uprightRowHeight * (((int) items.size() + 1) / 2) : 70; }

// An upright palette has two columns of buttons, a level one has a single row.
void CDrawLineTools::resized()
{
    constexpr int top = titleHeight + 8, leftColumn = 6, rightColumn = 45;
    int xInSingleRow = 8;
    for (int i = 0; i < (int) items.size(); ++i)
    {
        auto& item = *items[(size_t) i];
        const int widthWithGap = item.getPreferredWidth() + gap;                 // the gap takes clicks for the button, too
        const int row = i / 2, column = i % 2 == 0 ? leftColumn : rightColumn;
        if (isUpright)
            item.setBounds (column, top + uprightRowHeight * row, widthWithGap, iconSize);
        else
            item.setBounds (xInSingleRow, top, widthWithGap, iconSize);
        xInSingleRow += widthWithGap;
    }
    const int side = getEmbeddedImage (closePicture).getWidth();
    closeButton.setBounds (getWidth() - side - 1, 1, side, side);
}

void CDrawLineTools::lookAndFeelChanged() { setPictures (closeButton, getEmbeddedImage (closePicture), getEmbeddedImage (litClosePicture)); }

void CDrawLineTools::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::drawPalette::body));
    g.setColour (findColour (skin::drawPalette::title));
    g.fillRect (0, 0, getWidth(), titleHeight);
    g.setColour (findColour (skin::drawPalette::titleText));
    g.setFont (makeYaHeiFont (19.0f));
    drawText (g, "画线"_s, 12, 0, 60, titleHeight, juce::Justification::centredLeft);
    g.setColour (findColour (skin::drawPalette::border));
    g.drawRect (getLocalBounds());
}

void CDrawLineTools::mouseDown (const juce::MouseEvent& event) { dragger.startDraggingComponent (this, event); }
void CDrawLineTools::mouseDrag (const juce::MouseEvent& event) { dragger.dragComponent (this, event, &constrainer); }

JUCE_IMPLEMENT_SINGLETON (CDrawLineTools)
