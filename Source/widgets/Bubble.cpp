#include "widgets/Bubble.h"

#include "platform/desktop_windows/Screens.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int warningPicture = 55, successPicture = 56;
constexpr int shownFor = 2000, textMargins = 100;

class QZBubble : public juce::Component, private juce::Timer, private juce::DeletedAtShutdown
{
public:
    QZBubble() : font (makeYaHeiFont (22.0f)) { setWantsKeyboardFocus (false); }
    ~QZBubble() override { clearSingletonInstance(); }

    void showMessage (const juce::String& newText, BubbleIcon newIcon, juce::Point<int> centre)
    {
        setOpaque (! juce::Desktop::canUseSemiTransparentWindows());
        addToDesktop (juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresMouseClicks);
        setAlwaysOnTop (true);

        text = newText;
        icon = newIcon;
        constexpr int usualWidth = 220, height = 80;     // the usual box stands in the middle, a longer one reaches further to the right
        setBounds (centre.x - usualWidth / 2, centre.y - height / 2, getTextWidth (font, text) + textMargins, height);
        setVisible (true);
        toFront (false);                                 // a click may have raised another window since the last time
        repaint();
        startTimer (shownFor);
    }

    void paint (juce::Graphics& g) override
    {
        const auto area = getLocalBounds().reduced (1);
        const bool hasRoundCorners = ! isOpaque();       // they need a window that can be transparent
        const float corner = hasRoundCorners ? 10.0f : 0.0f;
        if (! hasRoundCorners)
            g.fillAll (findColour (skin::bubble::fill));
        g.setColour (findColour (skin::bubble::fill));
        g.fillRoundedRectangle (area.toFloat(), corner);
        g.setColour (findColour (skin::bubble::outline));
        g.drawRoundedRectangle (hasRoundCorners ? area.toFloat() : getLocalBounds().toFloat().reduced (0.5f), corner, 1.0f);

        g.setColour (findColour (skin::bubble::text));
        g.setFont (font);
        if (icon == BubbleIcon::none)
            return drawText (g, text, area, juce::Justification::centred);

        const auto picture = findPicture (icon == BubbleIcon::warning ? warningPicture : successPicture);
        const int textWidth = getTextWidth (font, text), gap = 6;
        const int pictureX = (getWidth() - textWidth - picture.getWidth() - gap) / 2, textX = pictureX + picture.getWidth() + gap;
        if (picture.isValid())
            g.drawImageAt (picture, pictureX, (getHeight() - picture.getHeight()) / 2);
        drawText (g, text, area.withX (textX).withWidth (textWidth), juce::Justification::centred, false);
    }

    JUCE_DECLARE_SINGLETON (QZBubble, true)

private:
    void timerCallback() override
    {
        stopTimer();
        setVisible (false);
    }

    juce::Font font;
    juce::String text;
    BubbleIcon icon = BubbleIcon::none;
};

JUCE_IMPLEMENT_SINGLETON (QZBubble)
}

void showBubble (const juce::String& text)
{
    const auto* screen = platform::getMainScreen();
    if (auto* bubble = QZBubble::getInstance(); bubble != nullptr && screen != nullptr)
        bubble->showMessage (text, BubbleIcon::none, screen->userArea.getCentre());
}

void showBubbleOver (const juce::Component& component, const juce::String& text, BubbleIcon icon)
{
    if (auto* bubble = QZBubble::getInstance())
        bubble->showMessage (text, icon, component.getScreenBounds().getCentre());
}

void hideBubble()
{
    if (auto* bubble = QZBubble::getInstanceWithoutCreating())
        bubble->setVisible (false);
}
