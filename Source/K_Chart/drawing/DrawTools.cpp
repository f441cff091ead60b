#include "K_Chart/drawing/DrawTools.h"

#include "K_Chart/drawing/Brush.h"
#include "K_Chart/drawing/BrushSettings.h"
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
constexpr int titleHeight = 30, iconSize = 24, arrowWidth = 8, gap = 6, uprightRow = 40;     // upright, there are two buttons a row
constexpr int strip = 8, litStrip = 9, arrowPicture = 10, litArrowPicture = 11, closePicture = 12, litClosePicture = 13;

juce::Image iconOf (const PaletteEntry& entry, int picture)
{
    const auto all = getEmbeddedImage (picture);
    return all.isValid() ? cutPicture (all, { entry.picture * all.getHeight(), 0, all.getHeight(), all.getHeight() }) : juce::Image();
}
}

// One button: for a tool, or for a group of them. Then it stands for the tool chosen last, and its arrow offers the others.
class CDrawLineTools::CDrawItem final : public juce::Component, public juce::SettableTooltipClient
{
public:
    CDrawItem (CDrawLineTools& palette, std::vector<PaletteEntry> group) : owner (palette), entries (std::move (group))
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
        setWantsKeyboardFocus (false);
        show (entries[0]);
    }

    bool hasOthers() const { return entries.size() > 1; }
    int getPreferredWidth() const { return iconSize + (entries[0].group == singleGroup ? 0 : arrowWidth); }
    int getId() const { return current.id; }

    bool choose (int id)
    {
        const auto found = std::ranges::find (entries, id, &PaletteEntry::id);
        if (found == entries.end())
            return false;
        show (*found);
        setPressed (true);
        owner.pressed (*this);
        return true;
    }

    void setPressed (bool on)
    {
        if (std::exchange (isPressed, on) != on)
            repaint();
    }

    void mouseEnter (const juce::MouseEvent&) override { repaint(); }
    void mouseExit (const juce::MouseEvent&) override { repaint(); }
    void mouseDown (const juce::MouseEvent& event) override
    {
        if (event.x >= iconSize - 2 && hasOthers())      // the arrow is narrow: the room around it counts, too
            return showMenu();
        platform::DesktopWindows::ignoreRestOfDoubleClick();                     // the second click would release the tool
        setPressed (! isPressed);
        owner.pressed (*this);
    }

    void paint (juce::Graphics& g) override
    {
        const bool lit = isPressed || isMouseOver();
        g.setOpacity (lit ? 1.0f : 0.7f);
        g.drawImageAt (iconOf (current, lit ? litStrip : strip), 0, 0);
        if (entries[0].group != singleGroup)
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

    void showMenu()
    {
        juce::PopupMenu menu;
        for (const auto& entry : entries)
            if (entry.id != current.id)
                menu.addItem (entry.id, entry.caption, true, false, iconOf (entry, strip));
        const auto palette = owner.getScreenBounds();
        const auto beside = owner.isUpright ? juce::Rectangle (palette.getRight(), getScreenY(), 1, 1)
                                            : getScreenBounds().withWidth (1).withBottom (palette.getBottom());
        menu.showMenuAsync (juce::PopupMenu::Options().withTargetScreenArea (beside).withStandardItemHeight (30),
                            toMessageThread (*this, [] (CDrawItem& self, int id) { self.choose (id); }));
    }

    CDrawLineTools& owner;
    const std::vector<PaletteEntry> entries;
    PaletteEntry current;
};

//======================================================================================================================
JUCE_IMPLEMENT_SINGLETON (CDrawLineTools)

CDrawLineTools::CDrawLineTools()
{
    setAlwaysOnTop (true);
    std::map<int, std::vector<PaletteEntry>> groups;
    std::vector<std::vector<PaletteEntry>> singles;
    for (const auto& entry : getPaletteEntries())
        if (entry.group == singleGroup)
            singles.push_back ({ entry });
        else
            groups[entry.group].push_back (entry);
    for (auto& [number, group] : groups)
        items.push_back (std::make_unique<CDrawItem> (*this, std::move (group)));
    for (auto& single : singles)
        items.push_back (std::make_unique<CDrawItem> (*this, std::move (single)));
    for (auto& item : items)
        addAndMakeVisible (*item);

    closeButton.onClick = [this] { setVisible (false); };
    closeButton.setWantsKeyboardFocus (false);
    addAndMakeVisible (closeButton);
    constrainer.setMinimumOnscreenAmounts (0xffff, 0xffff, 0xffff, 0xffff);      // more than it has: all of it stays in sight
    lookAndFeelChanged();
    setSize (getPreferredWidth(), getPreferredHeight());
}

CDrawLineTools::~CDrawLineTools()
{
    closeBrush();
    clearSingletonInstance();
}

void CDrawLineTools::openOver (juce::Component& page, CLine_Manager& drawings, juce::Point<int> position)
{
    if (target != &drawings)
    {
        setVisible (false);
        releaseTool();
    }
    target = &drawings;
    page.addChildComponent (this);
    placeOnPage (position);
    showHidden (drawings);
    setVisible (true);
    toFront (false);
}

int CDrawLineTools::getActiveToolId() const
{
    for (const auto& item : items)
        if (item->isPressed && item->getId() != hideOrShow)
            return item->getId();
    return -1;
}

void CDrawLineTools::releaseTool (int id)
{
    for (auto& item : items)
        if (item->getId() == id || (id == -1 && item->getId() != hideOrShow))
            item->setPressed (false);
}

CDrawLineTools::CDrawItem* CDrawLineTools::findItem (int id) const
{
    const auto found = std::ranges::find_if (items, [id] (const auto& item) { return item->getId() == id; });
    return found != items.end() ? found->get() : nullptr;
}

bool CDrawLineTools::isHidePressed() const { return findItem (hideOrShow)->isPressed; }

void CDrawLineTools::showHidden (const CLine_Manager& drawings)
{
    if (target.get() == &drawings && brush == nullptr)
        findItem (hideOrShow)->setPressed (std::ranges::any_of (drawings.getCurrentLines(), [] (const auto& line) { return line->isHidden; }));
}

void CDrawLineTools::pressTool (int id)
{
    for (auto& item : items)
        if (item->choose (id))
            return;
}

void CDrawLineTools::pressed (CDrawItem& item)
{
    const int id = item.getId();
    if (item.isPressed)
        for (auto& other : items)
            if (other.get() != &item)
                other->setPressed (false);
    if (brush != nullptr && id != deleteOne)
        brush->setErasing (false);                       // the eraser's button was released
    if (target != nullptr && (findTool (id) != nullptr || id == deleteOne || id == freeBrush))
        target->deselect();                              // also gives up an object that is being placed

    switch (id)
    {
        case switchLayout:
            item.setPressed (false);
            turn();
            return;

        case hideOrShow:
            showBrush (! item.isPressed);
            if (target != nullptr)
                target->onPaletteAction (id);
            return;

        // While the brush can be seen, these commands are meant for it.
        case deleteOne:
            if (isBrushShown())
                brush->setErasing (item.isPressed);
            return;

        case deleteAll:
        case lineSettings:
            item.setPressed (false);
            if (isBrushShown())
                openBrushDialog (id);
            else if (target != nullptr)
                target->onPaletteAction (id);
            return;

        case freeBrush:
            if (! item.isPressed)
                closeBrush();
            else if (! isBrushShown())                   // else the user comes back from the eraser
                openBrush();
            return;

        default: closeBrush(); return;                   // the chart asks for the pressed tool when the mouse goes down
    }
}

void CDrawLineTools::turn()
{
    isUpright = ! isUpright;
    placeOnPage (getPosition());
    resized();
    if (brush != nullptr)                                // still open, though the click has released its button
        findItem (freeBrush)->setPressed (true);
    placeBrushPanel();
}

//======================================================================================================================
// Brush

void CDrawLineTools::openBrush()
{
    auto* page = getParentComponent();
    if (page == nullptr)
        return;
    brushPanel = nullptr;                                // the panel of a hidden brush goes first
    brush = std::make_unique<Brush>();
    brush->onErased = [this]
    {
        releaseTool (deleteOne);
        findItem (freeBrush)->setPressed (true);
    };
    brush->setBounds (page->getLocalBounds());
    page->addAndMakeVisible (*brush);
    brushPanel = std::make_unique<CSetBrush> (*brush);
    page->addAndMakeVisible (*brushPanel);
    placeBrushPanel();
    toFront (false);
    brushPanel->toFront (false);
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

// The brush may be closed while the dialog is open.
void CDrawLineTools::openBrushDialog (int id)
{
    if (id == lineSettings)
    {
        showBrushSettings (*brush);
        if (brushPanel != nullptr)
            brushPanel->showStyle();
    }
    else if (askToDeleteAllLines() && brush != nullptr)
        brush->clearStrokes();
    findItem (freeBrush)->setPressed (brush != nullptr);
}

void CDrawLineTools::closeBrush()
{
    brushPanel = nullptr;
    brush = nullptr;
    if (auto* item = findItem (freeBrush))
        item->setPressed (false);
}

void CDrawLineTools::placeBrushPanel()
{
    if (brushPanel == nullptr)
        return;
    const auto item = findItem (freeBrush)->getPosition();
    const auto page = getParentComponent()->getLocalBounds();
    auto place = brushPanel->getBounds().withPosition (isUpright ? juce::Point (getRight(), getY() + item.y)
                                                                 : juce::Point (getX() + item.x, getBottom()));
    if (isUpright && place.getRight() > page.getRight())
        place.setX (getX() - place.getWidth());
    else if (! isUpright && place.getBottom() > page.getBottom())
        place.setY (getY() - place.getHeight());
    brushPanel->setBounds (place.constrainedWithin (page));
}

void CDrawLineTools::placeOnPage (juce::Point<int> position)
{
    juce::Rectangle<int> bounds (position.x, position.y, getPreferredWidth(), getPreferredHeight());
    if (const auto* page = getParentComponent())
        bounds = bounds.constrainedWithin (page->getLocalBounds());
    setBounds (bounds);
}

void CDrawLineTools::moved() { placeBrushPanel(); }

void CDrawLineTools::parentSizeChanged()
{
    placeOnPage (getPosition());
    if (brush != nullptr)
        brush->setBounds (getParentComponent()->getLocalBounds());
    placeBrushPanel();
}

void CDrawLineTools::visibilityChanged()
{
    if (isVisible())
        return;
    if (target != nullptr && target->isPlacingLine())
        target->deselect();                              // the wheel would go on waiting for the next point
    releaseTool();
    closeBrush();
}

// A chart that closes leaves the palette alive.
void CDrawLineTools::parentHierarchyChanged()
{
    if (getParentComponent() == nullptr)
        setVisible (false);
}

//======================================================================================================================
// Layout and look

int CDrawLineTools::getPreferredWidth() const
{
    if (isUpright)
        return 2 * iconSize + 32;
    int width = 10;
    for (const auto& item : items)
        width += item->getPreferredWidth() + gap;
    return width;
}

int CDrawLineTools::getPreferredHeight() const { return isUpright ? titleHeight + uprightRow * (((int) items.size() + 1) / 2) : 70; }

void CDrawLineTools::resized()
{
    int x = 8;
    for (size_t i = 0; i < items.size(); ++i)
    {
        auto& item = *items[i];
        const int width = item.getPreferredWidth() + gap;
        if (isUpright)
            item.setBounds (i % 2 == 0 ? 6 : 45, titleHeight + uprightRow * (int) (i / 2) + 8, width, iconSize);
        else
            item.setBounds (x, titleHeight + 8, width, iconSize);
        x += width;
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
