#include "remote/DemoWindow.h"

#include "remote/RemoteDialogs.h"
#include "remote/RemoteRoom.h"
#include "widgets/Bubble.h"
#include "widgets/Fonts.h"

namespace
{
class URTCComponent final : public juce::Component
{
public:
    explicit URTCComponent (const RoomLogin& room)
    {
        setOpaque (true);
        setSize (640, 360);
        engine.onPicture = [this] (juce::Rectangle<int> changed)
        {
            message.clear();
            if (changed.isEmpty())
                repaint();
            else
                repaint (changed.toFloat().transformedBy (place).getSmallestIntegerContainer().expanded (1));
        };
        engine.onRoomEnded = [this]
        {
            engine.leaveRoom();
            over = true;
            repaint();
            showBubbleOver (*this, "远程演示已结束"_s);
        };
        engine.onJoinFailed = [this] { say ("无法连接远程演示，请联系您的专属客服"_s); };
        if (engine.joinRoom (room) != 0)
            engine.onJoinFailed();
    }

    void leaveRoom() { engine.leaveRoom(); }

    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::black);
        if (over)
            return;
        engine.withPicture ([&] (const juce::Image& picture)
        {
            if (! picture.isValid())
                return;
            // Sharp at its own size; only what is larger than the window gets smaller.
            const juce::RectanglePlacement placement (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
            place = placement.getTransformToFit (picture.getBounds().toFloat(), getLocalBounds().toFloat());
            if (place.isOnlyTranslation())
                place = juce::AffineTransform::translation (std::round (place.getTranslationX()), std::round (place.getTranslationY()));
            g.drawImageTransformed (picture, place);
        });
        if (message.isEmpty())
            return;
        g.setColour (juce::Colours::white);
        g.setFont (makeYaHeiFont (20.0f));
        g.drawText (message, getLocalBounds(), juce::Justification::centred, true);
    }

private:
    void say (const juce::String& text)
    {
        message = text;
        repaint();
    }

    URTCEngineImpl engine;
    juce::AffineTransform place;
    juce::String message { "正在连接远程演示..."_s };
    bool over = false;
};

class URTCDlgComponent final : public juce::Component
{
public:
    explicit URTCDlgComponent (const RoomLogin& room) : view (room)
    {
        addAndMakeVisible (view);
        setSize (640, 410);
    }

    void leaveRoom() { view.leaveRoom(); }
    void resized() override { view.setBounds (getLocalBounds().withTrimmedBottom (40)); }
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::black); }

private:
    URTCComponent view;
};

class URTCWindow final : public juce::DocumentWindow
{
public:
    explicit URTCWindow (const RoomLogin& room)
        : juce::DocumentWindow ("远程演示"_s, juce::Colour (0xff3a4053), maximiseButton | closeButton), content (room)
    {
        setUsingNativeTitleBar (true);
        setTitleBarHeight (30);
        setContentNonOwned (&content, true);
        setResizable (true, true);
        centreWithSize (getWidth(), getHeight());
        setWantsKeyboardFocus (true);
        setVisible (true);
        setFullScreen (true);
        toFront (true);
    }

    ~URTCWindow() override
    {
        if (asking)
            closeRemoteAssistMessage();
    }

    void closeButtonPressed() override
    {
        if (asking)
            return;
        asking = true;
        const SafePointer self (this);
        const bool leave = confirmLeaveRemoteDemo();
        if (self == nullptr)
            return;
        asking = false;
        if (leave)
        {
            content.leaveRoom();
            setVisible (false);
        }
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        if (key != juce::KeyPress (juce::KeyPress::escapeKey))
            return juce::DocumentWindow::keyPressed (key);
        closeButtonPressed();
        return true;
    }

private:
    URTCDlgComponent content;
    bool asking = false;
};

std::unique_ptr<URTCWindow>& getWindow()
{
    static std::unique_ptr<URTCWindow> window;
    return window;
}
}

void showRemoteDemoWindow (const RoomLogin& room)
{
    closeRemoteDemo();                                   // leaves the former room before the next one is joined
    getWindow() = std::make_unique<URTCWindow> (room);
}

void closeRemoteDemo() { getWindow() = nullptr; }
