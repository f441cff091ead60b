#include "K_Chart/drawing/Brush.h"

#include "K_Chart/drawing/LineStore.h"
#include "K_Chart/drawing/ToolTable.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr juce::uint32 red = 0xffff0000;
constexpr juce::uint32 brushColours[] { 0xffffe400, red, 0xfffd7dfe, 0xff2367cc, 0xff00ffff, 0xffffffff };
constexpr int penPicture = 24;

// The colour of the dots for the widths, and of the arrow beside the colours: dark on a white panel, white on a dark one.
juce::Colour getPanelInk (const juce::Component& panel)
{
    const bool isPanelWhite = panel.findColour (skin::drawPalette::body) == juce::Colours::white;
    return isPanelWhite ? juce::Colour (0xff1c2234) : juce::Colours::white;
}
}

Brush::Brush()
{
    style = LineOptionMgr::getInstance()->getOption (freeBrush).value_or (LineOption { .colour = red });
    updateCursor (false);
}

// The settings of the user keep its colour and width.
Brush::~Brush()
{
    if (auto* options = LineOptionMgr::getInstance())
        options->setOption (freeBrush, style);
}

void Brush::setStyle (const LineOption& newStyle)
{
    style = newStyle;
    repaint();
}

void Brush::setColour (juce::uint32 argb)
{
    style.colour = argb;
    repaint();
}

void Brush::setThickness (float thick)
{
    style.thick = thick;
    repaint();
}

// Whether a click deletes the stroke under the mouse, or begins a new one.
void Brush::setErasing (bool shouldErase)
{
    isErasing = shouldErase;
    updateCursor (false);
}

void Brush::clearStrokes()
{
    strokes.clear();
    repaint();
}

// While the user erases, the mouse shows whether a click would delete a stroke. Else it is a pen.
void Brush::updateCursor (bool isOverStroke)
{
    if (isErasing)
        setMouseCursor (isOverStroke ? eraserCursor : juce::MouseCursor::NormalCursor);
    else if (const auto pen = getEmbeddedImage (penPicture); pen.isValid())
        setMouseCursor (juce::MouseCursor (pen, 0, pen.getHeight() - 1));
}

// The stroke under the mouse: a hand may miss it by 2 pixels.
std::optional<size_t> Brush::findStroke (juce::Point<float> place) const
{
    for (size_t i = 0; i < strokes.size(); ++i)
    {
        juce::Point<float> nearest;
        strokes[i].getNearestPoint (place, nearest);
        if (std::abs (nearest.x - place.x) <= 2 && std::abs (nearest.y - place.y) <= 2)
            return i;
    }
    return std::nullopt;
}

void Brush::mouseMove (const juce::MouseEvent& event)
{
    if (isErasing)
        updateCursor (findStroke (event.position).has_value());
}

// Begins a stroke, or deletes one if the user has chosen the eraser. After one deletion, the brush draws again.
void Brush::mouseDown (const juce::MouseEvent& event)
{
    if (isErasing)
    {
        if (const auto stroke = findStroke (event.position))
        {
            strokes.erase (strokes.begin() + (std::ptrdiff_t) *stroke);
            repaint();
            setErasing (false);
            if (onErased)
                onErased();
        }
        return;
    }
    isDrawing = event.mods.isLeftButtonDown();
    if (isDrawing)
        strokes.emplace_back().startNewSubPath (event.position);
}

void Brush::mouseDrag (const juce::MouseEvent& event)
{
    if (! isDrawing)
        return;
    const auto formerEnd = strokes.back().getCurrentPosition();
    strokes.back().lineTo (event.position);
    repaint (juce::Rectangle<float> (formerEnd, event.position).expanded (getStrokeWidth() + 2).getSmallestIntegerContainer());
}

void Brush::mouseUp (const juce::MouseEvent&)
{
    const bool isMereClick = isDrawing && strokes.back().getLength() <= 0;
    if (isMereClick)
        strokes.pop_back();
    isDrawing = false;
}

void Brush::lookAndFeelChanged() { updateCursor (false); }

void Brush::paint (juce::Graphics& g)
{
    g.setColour (juce::Colour (style.colour));
    for (const auto& stroke : strokes)
        g.strokePath (stroke, juce::PathStrokeType (getStrokeWidth()));
}

//======================================================================================================================
// A dot that shows how thick the strokes get.
class CSetBrush::WidthButton final : public juce::Button
{
public:
    explicit WidthButton (int lineThickness) : juce::Button ({}), thickness (lineThickness)
    {
        setClickingTogglesState (true);
        setRadioGroupId (20181024);
    }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        if (over || getToggleState())
        {
            g.setColour (juce::Colour (0xff169dff));
            g.drawRect (getLocalBounds(), 2);
        }
        const auto diameter = (float) (2 * thickness + 1);
        g.setColour (getPanelInk (*this));
        g.fillEllipse (juce::Rectangle<float> (diameter, diameter).withCentre (getLocalBounds().toFloat().getCentre()));
    }

    const int thickness;
};

// Paints the box with the brush's colour, and each entry of its menu with the colour that its text names.
struct CSetBrush::ColourLook final : juce::LookAndFeel_V3
{
    explicit ColourLook (const Brush& shown) : brush (shown) {}

    void drawComboBox (juce::Graphics& g, int width, int height, bool, int buttonX, int buttonY, int buttonW, int buttonH,
                       juce::ComboBox& box) override
    {
        const auto& panel = *box.getParentComponent();
        const int colourWidth = buttonX - 5;
        g.setColour (juce::Colour (brush.getStyle().colour));
        g.fillRect (0, 0, colourWidth, height);
        g.setColour (panel.findColour (skin::drawPalette::border));
        g.fillRect (colourWidth, 0, 1, height);
        g.drawRect (0, 0, width, height);
        g.setColour (getPanelInk (panel));
        juce::Path arrow;
        const auto x = (float) buttonX - 2, y = (float) buttonY, w = (float) buttonW, h = (float) buttonH;
        arrow.addTriangle (x + 0.5f * w, y + 0.7f * h, x + 0.8f * w, y + 0.4f * h, x + 0.2f * w, y + 0.4f * h);
        g.fillPath (arrow);
    }

    void drawPopupMenuItem (juce::Graphics& g, const juce::Rectangle<int>& area, bool, bool, bool, bool, bool,
                            const juce::String& text, const juce::String&, const juce::Drawable*, const juce::Colour*) override
    {
        const auto argb = (juce::uint32) text.getHexValue64();
        g.setColour (juce::Colour (argb));
        g.fillRect (area.reduced (1));
    }

    const Brush& brush;
};

// Whatever the user chooses here, the brush has at once. It begins with the thinnest strokes, in red.
CSetBrush::CSetBrush (Brush& brush) : look (std::make_unique<ColourLook> (brush))
{
    for (const int thickness : { 1, 2, 3 })
    {
        auto& button = *widths.emplace_back (std::make_unique<WidthButton> (thickness));
        button.onClick = [&brush, &button]
        {
            if (button.getToggleState())
                brush.setThickness ((float) button.thickness);
        };
        addAndMakeVisible (button);
    }
    widths[0]->setToggleState (true, juce::dontSendNotification);
    brush.setThickness (1);

    for (const auto colour : brushColours)               // the entries are numbered from 1
        colours.addItem ("0x" + juce::String::toHexString ((int) colour), colours.getNumItems() + 1);
    colours.setLookAndFeel (look.get());                 // paints colours instead of these texts
    colours.setColour (juce::ComboBox::textColourId, juce::Colours::transparentBlack);
    colours.onChange = [this, &brush] { brush.setColour (brushColours[colours.getSelectedItemIndex()]); };
    colours.setSelectedItemIndex (1, juce::sendNotificationSync);                // red
    addAndMakeVisible (colours);
    setSize (84, 66);
}

CSetBrush::~CSetBrush() { colours.setLookAndFeel (nullptr); }

// Marks the brush's width and colour after they were chosen elsewhere. A colour that isn't offered here leaves no entry chosen.
void CSetBrush::showStyle()
{
    const auto& style = look->brush.getStyle();
    for (auto& button : widths)
        button->setToggleState (button->thickness == juce::roundToInt (style.thick), juce::dontSendNotification);
    const auto* colour = std::ranges::find (brushColours, style.colour);
    const int index = colour != std::end (brushColours) ? (int) (colour - std::begin (brushColours)) : -1;
    colours.setSelectedItemIndex (index, juce::dontSendNotification);
    colours.repaint();
}

void CSetBrush::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::drawPalette::body));
    g.setColour (findColour (skin::drawPalette::border));
    g.drawRect (getLocalBounds());
}

void CSetBrush::resized()
{
    for (size_t i = 0; i < widths.size(); ++i)
        widths[i]->setBounds (6 + 26 * (int) i, 9, 20, 20);
    colours.setBounds (5, 36, 74, 20);
}
