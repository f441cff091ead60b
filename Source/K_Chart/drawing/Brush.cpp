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

// A colour that can be seen on the panel: dark on a white panel, white on a dark one.
juce::Colour getPanelInk (const juce::Component& panel)
{
    const bool isPanelWhite = panel.findColour (skin::drawPalette::body) == juce::Colours::white;
    return isPanelWhite ? juce::Colour (0xff1c2234) : juce::Colours::white;
}
}

// A new brush is red and thin. It keeps the other settings of the saved style.
Brush::Brush()
{
    style = LineOptionMgr::getInstance()->getOption (freeBrush).value_or (LineOption());
    style.colour = red;
    style.thick = 1;
    updateCursor (/*isOverStroke*/ false);
}

// The settings of the user keep its colour and width.
Brush::~Brush()
{
    if (auto* options = LineOptionMgr::getInstance())
        options->setOption (freeBrush, style);
}

// Whether a click deletes the stroke under the mouse, or begins a new one.
void Brush::setErasing (bool shouldErase)
{
    isErasing = shouldErase;
    updateCursor (false);
}

// The mouse cursor is a pen while the user draws. While he erases, the cursor shows whether a click would delete a stroke.
void Brush::updateCursor (bool isOverStroke)
{
    if (isErasing)
        return setMouseCursor (isOverStroke ? eraserCursor : juce::MouseCursor::NormalCursor);
    const auto pen = getEmbeddedImage (penPicture);
    const juce::Point<int> penTip (0, pen.getHeight() - 1);
    if (pen.isValid())
        setMouseCursor (juce::MouseCursor (pen, penTip.x, penTip.y));
}

// The stroke under the mouse, or no more than 2 pixels beside it.
std::optional<size_t> Brush::findStroke (juce::Point<float> place) const
{
    constexpr float tolerance = 2;
    for (size_t i = 0; i < strokes.size(); ++i)
    {
        juce::Point<float> nearest;
        strokes[i].getNearestPoint (place, nearest);
        if (std::abs (nearest.x - place.x) <= tolerance && std::abs (nearest.y - place.y) <= tolerance)
            return i;
    }
    return std::nullopt;
}

void Brush::mouseMove (const juce::MouseEvent& event)
{
    if (isErasing)
        updateCursor (findStroke (event.position).has_value());
}

// Deletes the stroke at this place. The eraser serves for a single stroke, so the brush draws again.
void Brush::eraseStrokeAt (juce::Point<float> place)
{
    const auto stroke = findStroke (place);
    if (! stroke)
        return;
    strokes.erase (strokes.begin() + (std::ptrdiff_t) *stroke);
    repaint();
    setErasing (false);
    onErased();
}

// Begins a stroke, or deletes the stroke under the mouse if the user has chosen the eraser.
void Brush::mouseDown (const juce::MouseEvent& event)
{
    if (isErasing)
        return eraseStrokeAt (event.position);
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
    const auto newPart = juce::Rectangle<float> (formerEnd, event.position).expanded (getStrokeWidth() + 2);
    repaint (newPart.getSmallestIntegerContainer());
}

void Brush::mouseUp (const juce::MouseEvent&)
{
    const bool isMereClick = isDrawing && strokes.back().getLength() <= 0;
    if (isMereClick)
        strokes.pop_back();
    isDrawing = false;
}

void Brush::paint (juce::Graphics& g)
{
    g.setColour (juce::Colour (style.colour));
    for (const auto& stroke : strokes)
        g.strokePath (stroke, juce::PathStrokeType (getStrokeWidth()));
}

class CSetBrush::WidthButton final : public juce::Button
{
public:
    explicit WidthButton (int lineThickness) : juce::Button ({}), thickness (lineThickness)
    {
        constexpr int groupOfWidths = 1;                 // choosing a width turns off the others of its group
        setClickingTogglesState (true);
        setRadioGroupId (groupOfWidths);
    }

    // A dot that shows how thick the strokes get, with a frame around the chosen width and around the one under the mouse.
    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        if (over || getToggleState())
        {
            g.setColour (juce::Colour (0xff169dff));
            g.drawRect (getLocalBounds(), 2);
        }
        const auto diameter = (float) (2 * thickness + 1);
        const auto dot = juce::Rectangle<float> (diameter, diameter).withCentre (getLocalBounds().toFloat().getCentre());
        g.setColour (getPanelInk (*this));
        g.fillEllipse (dot);
    }

    const int thickness;
};

struct CSetBrush::ColourLook final : juce::LookAndFeel_V3
{
    explicit ColourLook (const Brush& shown) : brush (shown) {}

    // Paints the box for the colours: the colour of the brush, a line, and an arrow that points down.
    void drawComboBox (juce::Graphics& g, int width, int height, bool, int buttonX, int buttonY, int buttonW, int buttonH,
                       juce::ComboBox& box) override
    {
        const auto& panel = *box.getParentComponent();
        const int colourWidth = buttonX - 5;             // the separating line stands there
        g.setColour (juce::Colour (brush.getStyle().colour));
        g.fillRect (0, 0, colourWidth, height);
        g.setColour (panel.findColour (skin::drawPalette::border));
        g.fillRect (colourWidth, 0, 1, height);
        g.drawRect (0, 0, width, height);
        g.setColour (getPanelInk (panel));
        const auto button = juce::Rectangle (buttonX - 2, buttonY, buttonW, buttonH).toFloat();
        juce::Path arrow;
        arrow.addTriangle (button.getRelativePoint (0.5f, 0.7f), button.getRelativePoint (0.8f, 0.4f), button.getRelativePoint (0.2f, 0.4f));
        g.fillPath (arrow);
    }

    // Paints a colour in the menu. Its text is the value of the colour, such as "0xffff0000".
    void drawPopupMenuItem (juce::Graphics& g, const juce::Rectangle<int>& area, bool, bool, bool, bool, bool,
                            const juce::String& text, const juce::String&, const juce::Drawable*, const juce::Colour*) override
    {
        const auto argb = (juce::uint32) text.getHexValue64();
        g.setColour (juce::Colour (argb));
        g.fillRect (area.reduced (1));
    }

    const Brush& brush;
};

// Makes the panel in which the user chooses the width and the colour of the brush, with which he draws on the chart by
// hand. Each choice changes the brush at once.
CSetBrush::CSetBrush (Brush& brush) : look (std::make_unique<ColourLook> (brush))
{
    for (const int thickness : { 1, 2, 3 })
    {
        auto& button = *widthButtons.emplace_back (std::make_unique<WidthButton> (thickness));

        // A click also releases the button of the former width. The toolkit then calls `onClick` of both buttons.
        button.onClick = [&brush, &button]
        {
            if (button.getToggleState())
                brush.setThickness ((float) button.thickness);
        };
        addAndMakeVisible (button);
    }

    // The text of an entry is the value of its colour, such as "0xffff0000". `look` paints the colour instead.
    // The entries have numbers from 1 on, as 0 means to the toolkit that none is chosen.
    colours.setLookAndFeel (look.get());
    for (const auto colour : brushColours)
        colours.addItem ("0x" + juce::String::toHexString ((int) colour), colours.getNumItems() + 1);

    // This hides the text of the chosen entry, too.
    colours.setColour (juce::ComboBox::textColourId, juce::Colours::transparentBlack);
    colours.onChange = [this, &brush] { brush.setColour (brushColours[colours.getSelectedItemIndex()]); };
    addAndMakeVisible (colours);
    showStyle();
    setSize (84, 66);
}

CSetBrush::~CSetBrush() { colours.setLookAndFeel (nullptr); }

// Marks the present width and colour of the brush. If the panel doesn't offer this colour, no colour is marked.
void CSetBrush::showStyle()
{
    const auto& style = look->brush.getStyle();
    for (auto& button : widthButtons)
        button->setToggleState (button->thickness == juce::roundToInt (style.thick), juce::dontSendNotification);
    const auto* colour = std::ranges::find (brushColours, style.colour);
    const bool isOffered = colour != std::end (brushColours);
    const int index = isOffered ? (int) (colour - std::begin (brushColours)) : -1;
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
    for (size_t i = 0; i < widthButtons.size(); ++i)
        widthButtons[i]->setBounds (6 + 26 * (int) i, 9, 20, 20);
    colours.setBounds (5, 36, 74, 20);
}
