#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeels.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"
#include "widgets/SkinColours.h"
#include "widgets/TitleBarButton.h"
#include "widgets/Toolkit.h"

namespace
{
constexpr float labelHeight = 17.0f;

Skin getCurrentSkin()
{
    auto* manager = CLookAndFeelMgr::getInstance();
    return manager != nullptr ? manager->getStyle() : Skin::black;
}

juce::Path makeChevron (juce::Rectangle<float> area)     // points down
{
    juce::Path path;
    path.startNewSubPath (area.getTopLeft());
    path.lineTo (area.getCentreX(), area.getBottom());
    path.lineTo (area.getTopRight());
    return path;
}
constexpr float tooltipHeight = 16.0f, tooltipWidth = 400.0f;
}

juce::Colour getSkinColour (int colourId) { return juce::LookAndFeel::getDefaultLookAndFeel().findColour (colourId); }
LookAndFeelBase::LookAndFeelBase() : LookAndFeelBase (getCurrentSkin()) {}
LookAndFeelBase::LookAndFeelBase (Skin skin) { LookAndFeelBase::setSkin (skin); }

void LookAndFeelBase::setSkin (Skin skin)
{
    for (auto& colour : getSkinColours())
        setColour (colour.id, juce::Colour (skin == Skin::black ? colour.dark : colour.light));
}

juce::Image LookAndFeelBase::loadPicture (const juce::String& name) const { return loadImageFile (name); }

std::unique_ptr<juce::LowLevelGraphicsContext> LookAndFeelBase::createGraphicsContext (
    const juce::Image& window, juce::Point<int> origin, const juce::RectangleList<int>& clip)
{
    return makeRenderer (window, origin, clip);
}

juce::Typeface::Ptr LookAndFeelBase::getTypefaceForFont (const juce::Font& font) { return findTypeface (font); }

void LookAndFeelBase::drawDocumentWindowTitleBar (juce::DocumentWindow& window, juce::Graphics& g, int width, int height, int titleSpaceX,
                                                  int titleSpaceWidth, const juce::Image*, bool)
{
    if (width * height == 0)
        return;
    constexpr int margin = 10;
    const int titleEnd = titleSpaceX + titleSpaceWidth;
    g.fillAll (findColour (skin::window::titleBar));
    g.setColour (findColour (skin::window::titleText));
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, window.getName(), margin, 0, titleEnd - margin, height, juce::Justification::centredLeft);
}

juce::Button* LookAndFeelBase::createDocumentWindowButton (int buttonType) { return new LookAndFeelBase_DocumentWindowButton (*this, buttonType); }

void LookAndFeelBase::positionDocumentWindowButtons (juce::DocumentWindow&, int titleBarX, int titleBarY, int titleBarWidth,
                                                     int titleBarHeight, juce::Button* minimise, juce::Button* maximise, juce::Button* close,
                                                     bool buttonsOnLeft)
{
    const int buttonSize = titleBarHeight;
    placeTitleBarButtons ({ titleBarX, titleBarY, titleBarWidth, titleBarHeight }, buttonSize, { minimise, maximise, close }, buttonsOnLeft);
}

// A line around the window. The rest of the border, where the mouse can drag the window's edge, has the colour of the title bar.
void LookAndFeelBase::drawResizableWindowBorder (juce::Graphics& g, int width, int height, const juce::BorderSize<int>& border,
                                                 juce::ResizableWindow&)
{
    if (border.isEmpty())
        return;
    g.setColour (findColour (skin::window::titleBar));
    for (int distance = 1; distance < border.getTop(); ++distance)
        g.drawRect (distance, distance, width - 2 * distance, height - 2 * distance);
    g.setColour (findColour (skin::window::border));
    g.drawRect (0, 0, width, height);
}

void LookAndFeelBase::drawButtonBackground (juce::Graphics& g, juce::Button&, const juce::Colour& colour, bool, bool) { g.fillAll (colour); }
juce::Font LookAndFeelBase::getTextButtonFont (juce::TextButton&, int) { return makeYaHeiFont (labelHeight); }

void LookAndFeelBase::drawToggleButton (juce::Graphics& g, juce::ToggleButton& button, bool over, bool down)
{
    constexpr int boxSize = 14, gap = 6;
    const auto area = button.getLocalBounds();
    const float boxX = 1.0f, boxY = (float) (area.getHeight() - boxSize) * 0.5f;
    drawTickBox (g, button, boxX, boxY, (float) boxSize, (float) boxSize, button.getToggleState(), button.isEnabled(), over, down);
    g.setColour (button.findColour (juce::ToggleButton::textColourId).withMultipliedAlpha (button.isEnabled() ? 1.0f : 0.5f));
    g.setFont (makeYaHeiFont (labelHeight));
    drawText (g, button.getButtonText(), area.withTrimmedLeft (boxSize + gap), juce::Justification::centredLeft);
}

void LookAndFeelBase::drawTickBox (juce::Graphics& g, juce::Component& component, float x, float y, float width, float height, bool ticked,
                                   bool enabled, bool over, bool)
{
    const auto paleColour = component.findColour (juce::ToggleButton::tickDisabledColourId);
    const auto tickColour = enabled ? component.findColour (juce::ToggleButton::tickColourId) : paleColour;
    const auto area = juce::Rectangle<float> (std::round (x), std::round (y), width, height);
    g.setColour (ticked || over ? tickColour : paleColour);
    g.drawRoundedRectangle (area.reduced (0.5f), 2.0f, 1.0f);
    if (ticked)
    {
        const auto tick = getTickShape (1.0f);
        g.fillPath (tick, tick.getTransformToScaleToFit (area.reduced (2.5f), true));
    }
}

juce::Font LookAndFeelBase::getPopupMenuFont() { return makeYaHeiFont (labelHeight); }

void LookAndFeelBase::drawTableHeaderBackground (juce::Graphics& g, juce::TableHeaderComponent& header)
{
    auto area = header.getLocalBounds();
    g.fillAll (findColour (skin::list::header));
    g.setColour (findColour (skin::list::headerLine));
    g.fillRect (area.removeFromBottom (1));
}

// The column by which the table is sorted has an arrow: it points down if the largest value stands first, which the toolkit calls "forwards".
void LookAndFeelBase::drawTableHeaderColumn (juce::Graphics& g, juce::TableHeaderComponent&, const juce::String& title, int, int width,
                                             int height, bool over, bool down, int columnFlags)
{
    const bool isSortedDown = (columnFlags & juce::TableHeaderComponent::sortedForwards) != 0;
    const bool isSortedUp = (columnFlags & juce::TableHeaderComponent::sortedBackwards) != 0;
    g.setColour (findColour (over || down ? skin::list::textHover : skin::list::text));
    auto area = juce::Rectangle<int> (width, height).reduced (4, 0);
    if (isSortedDown || isSortedUp)
    {
        const auto arrowArea = area.removeFromRight (10).toFloat().withSizeKeepingCentre (7.0f, 5.0f);
        juce::Path arrow;
        if (isSortedDown)
            arrow.addTriangle (arrowArea.getTopLeft(), arrowArea.getTopRight(), { arrowArea.getCentreX(), arrowArea.getBottom() });
        else
            arrow.addTriangle (arrowArea.getBottomLeft(), arrowArea.getBottomRight(), { arrowArea.getCentreX(), arrowArea.getY() });
        g.fillPath (arrow);
    }
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, title, area, juce::Justification::centredLeft);
}

void LookAndFeelBase::drawScrollbar (juce::Graphics& g, juce::ScrollBar& bar, int x, int y, int width, int height, bool vertical,
                                     int thumbStart, int thumbSize, bool over, bool down)
{
    g.setColour (bar.findColour (juce::ScrollBar::trackColourId));
    g.fillRect (x, y, width, height);
    if (thumbSize <= 0)
        return;
    const bool isThinBar = std::min (width, height) <= 8;
    const float sideMargin = isThinBar ? 0.5f : 2.0f, endMargin = 1.0f;
    const auto thumb = vertical ? juce::Rectangle<int> (x, thumbStart, width, thumbSize).toFloat().reduced (sideMargin, endMargin)
                                : juce::Rectangle<int> (thumbStart, y, thumbSize, height).toFloat().reduced (endMargin, sideMargin);
    const auto colour = bar.findColour (juce::ScrollBar::thumbColourId);
    g.setColour (over || down ? colour.contrasting (0.15f) : colour);
    g.fillRoundedRectangle (thumb, std::min (thumb.getWidth(), thumb.getHeight()) * 0.5f);
}

void LookAndFeelBase::fillTextEditorBackground (juce::Graphics& g, int, int, juce::TextEditor& editor)
{
    g.fillAll (editor.findColour (juce::TextEditor::backgroundColourId));
}

void LookAndFeelBase::drawTextEditorOutline (juce::Graphics& g, int width, int height, juce::TextEditor& editor)
{
    const bool focused = editor.hasKeyboardFocus (true) && ! editor.isReadOnly();
    g.setColour (editor.findColour (focused ? juce::TextEditor::focusedOutlineColourId : juce::TextEditor::outlineColourId));
    g.drawRect (0, 0, width, height);
}

void LookAndFeelBase::drawComboBox (juce::Graphics& g, int width, int height, bool, int buttonX, int buttonY, int buttonWidth,
                                    int buttonHeight, juce::ComboBox& box)
{
    g.fillAll (box.findColour (juce::ComboBox::backgroundColourId));
    const auto button = juce::Rectangle<int> (buttonX, buttonY, buttonWidth, buttonHeight);
    g.setColour (box.findColour (juce::ComboBox::buttonColourId));
    g.fillRect (button);
    g.setColour (box.findColour (juce::ComboBox::outlineColourId));
    g.drawRect (0, 0, width, height);
    g.setColour (box.findColour (juce::ComboBox::arrowColourId).withMultipliedAlpha (box.isEnabled() ? 1.0f : 0.4f));
    g.strokePath (makeChevron (button.toFloat().withSizeKeepingCentre (9.0f, 4.5f)), juce::PathStrokeType (1.5f));
}

// Makes the text of a combo box. The toolkit would give an accessible box the keyboard whenever its list closes, even if the user is elsewhere.
juce::Label* LookAndFeelBase::createComboBoxTextBox (juce::ComboBox& box)
{
    box.setAccessible (false);
    return LookAndFeel_V3::createComboBoxTextBox (box);
}

// Lets the list of a combo box open below the box. Release 9 of the toolkit covers the box with the list if an item must be visible.
juce::PopupMenu::Options LookAndFeelBase::getOptionsForComboBoxPopupMenu (juce::ComboBox& box, juce::Label& label)
{
    constexpr int noItem = 0;
    const auto options = LookAndFeel_V3::getOptionsForComboBoxPopupMenu (box, label);
    return isToolkitRelease9 ? options.withItemThatMustBeVisible (noItem) : options;
}

juce::Font LookAndFeelBase::getComboBoxFont (juce::ComboBox& box) { return makeYaHeiFont (std::min (labelHeight, (float) box.getHeight() * 0.8f)); }

void LookAndFeelBase::positionComboBoxText (juce::ComboBox& box, juce::Label& label)
{
    label.setBounds (1, 1, std::max (0, box.getWidth() - 25), box.getHeight() - 2);
    label.setFont (getComboBoxFont (box));
}

// A tooltip lies beside the mouse, towards the middle of the screen.
juce::Rectangle<int> LookAndFeelBase::getTooltipBounds (const juce::String& text, juce::Point<int> mouse, juce::Rectangle<int> screen)
{
    const auto font = makeYaHeiFont (tooltipHeight);
    const auto lines = wrapText (font, text, tooltipWidth);
    int textWidth = 0;
    for (auto& line : lines)
        textWidth = std::max (textWidth, getTextWidth (font, line));
    constexpr int lineHeight = 18, horizontalMargins = 16, verticalMargins = 8, gapAtLeft = 12, gapAtRight = 24, verticalGap = 6;
    const int width = textWidth + horizontalMargins, height = lines.size() * lineHeight + verticalMargins;
    const bool isLeftOfMouse = mouse.x > screen.getCentreX(), isAboveMouse = mouse.y > screen.getCentreY();
    const int x = isLeftOfMouse ? mouse.x - gapAtLeft - width : mouse.x + gapAtRight;
    const int y = isAboveMouse ? mouse.y - verticalGap - height : mouse.y + verticalGap;
    return juce::Rectangle<int> (x, y, width, height).constrainedWithin (screen);
}

void LookAndFeelBase::drawTooltip (juce::Graphics& g, const juce::String& text, int width, int height)
{
    g.fillAll (findColour (juce::TooltipWindow::backgroundColourId));
    g.setColour (findColour (juce::TooltipWindow::outlineColourId));
    g.drawRect (0, 0, width, height);
    const auto font = makeYaHeiFont (tooltipHeight);
    g.setColour (findColour (juce::TooltipWindow::textColourId));
    g.setFont (font);
    drawLines (g, wrapText (font, text, tooltipWidth), juce::Rectangle<int> (width, height).reduced (7, 4), juce::Justification::centredLeft);
}

// The mark of a group in a tree, which opens and closes it: a chevron that points down while the group is open, and to the right otherwise.
void LookAndFeelBase::drawTreeviewPlusMinusBox (juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour, bool open, bool over)
{
    auto chevron = makeChevron (area.withSizeKeepingCentre (9.0f, 4.5f));
    if (! open)
        chevron.applyTransform (juce::AffineTransform::rotation (-juce::MathConstants<float>::halfPi, area.getCentreX(), area.getCentreY()));
    g.setColour (findColour (over ? skin::list::textHover : skin::list::text));
    g.strokePath (chevron, juce::PathStrokeType (1.5f));
}

// While the progress is unknown, a piece travels along the bar again and again.
void LookAndFeelBase::drawProgressBar (juce::Graphics& g, juce::ProgressBar& bar, int width, int height, double progress, const juce::String& text)
{
    g.fillAll (bar.findColour (juce::ProgressBar::backgroundColourId));
    g.setColour (bar.findColour (juce::ProgressBar::foregroundColourId));
    const bool isProgressKnown = progress >= 0.0 && progress <= 1.0;
    if (isProgressKnown)
        g.fillRect (0.0f, 0.0f, (float) (width * progress), (float) height);
    else
    {
        constexpr int travelTime = 1500;                 // milliseconds
        const float partOfWay = (float) (juce::Time::getMillisecondCounter() % travelTime) / travelTime, pieceWidth = (float) width * 0.25f;
        g.fillRect (partOfWay * ((float) width + pieceWidth) - pieceWidth, 0.0f, pieceWidth, (float) height);
    }
    if (text.isNotEmpty())
    {
        g.setColour (juce::Colours::white);
        g.setFont (makeYaHeiFont (std::min (16.0f, (float) height * 0.8f)));
        drawText (g, text, 0, 0, width, height, juce::Justification::centred);
    }
}
