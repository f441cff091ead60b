#include "widgets/Bubble.h"

#include "platform/desktop_windows/Screens.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int warningPicture = 55, successPicture = 56;
constexpr int displayTime = 2000;                        // milliseconds

class QZBubble : public juce::Component, private juce::Timer, private juce::DeletedAtShutdown
{
public:
    QZBubble() : font (makeYaHeiFont (22.0f)) { setWantsKeyboardFocus (false); }
    ~QZBubble() override { clearSingletonInstance(); }

    // Shows a text for two seconds, in a small window around a point of the screen. A long text reaches further to the right.
    void showMessage (const juce::String& newText, BubbleIcon newIcon, juce::Point<int> point)
    {
        setOpaque (! juce::Desktop::canUseSemiTransparentWindows());
        addToDesktop (juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresMouseClicks);
        setAlwaysOnTop (true);

        text = newText;
        icon = newIcon;
        constexpr int widthLeftOfPoint = 110, height = 80, textMargins = 100;
        setBounds (point.x - widthLeftOfPoint, point.y - height / 2, getTextWidth (font, text) + textMargins, height);
        setVisible (true);
        constexpr bool takesKeyboard = false;
        toFront (takesKeyboard);
        repaint();
        startTimer (displayTime);
    }

    void paint (juce::Graphics& g) override
    {
        paintBox (g);
        g.setColour (findColour (skin::bubble::text));
        g.setFont (font);
        if (icon == BubbleIcon::none)
            return drawText (g, text, getLocalBounds().reduced (1), juce::Justification::centred);

        constexpr int gap = 6;
        const auto picture = findPicture (icon == BubbleIcon::warning ? warningPicture : successPicture);
        const int textWidth = getTextWidth (font, text);
        const int pictureX = (getWidth() - picture.getWidth() - gap - textWidth) / 2;
        const int textX = pictureX + picture.getWidth() + gap;
        if (picture.isValid())
            g.drawImageAt (picture, pictureX, (getHeight() - picture.getHeight()) / 2);
        drawText (g, text, textX, 0, textWidth, getHeight(), juce::Justification::centred, false);
    }

    JUCE_DECLARE_SINGLETON (QZBubble, true)

private:
    // The box has round corners, unless the desktop can't show transparent windows.
    void paintBox (juce::Graphics& g)
    {
        const auto fill = findColour (skin::bubble::fill), outline = findColour (skin::bubble::outline);
        const auto area = getLocalBounds().toFloat();
        if (isOpaque())
        {
            g.fillAll (fill);
            g.setColour (outline);
            g.drawRoundedRectangle (area.reduced (0.5f), 0.0f, 1.0f);
            return;
        }
        constexpr float corner = 10.0f;
        g.setColour (fill);
        g.fillRoundedRectangle (area.reduced (1.0f), corner);
        g.setColour (outline);
        g.drawRoundedRectangle (area.reduced (1.0f), corner, 1.0f);
    }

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
