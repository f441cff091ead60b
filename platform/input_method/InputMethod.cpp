#include "platform/input_method/InputMethod.h"

#include <map>
#include <mutex>

#include "platform/desktop_windows/WindowKeys.h"
#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/DeadKeys.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

namespace
{
constexpr Window noWindow = 0;

// Xlib waits without end for answers of the input method, which may end or hang meanwhile. This ends such a wait after some seconds: by
// messages from outside that Xlib takes for an unreadable answer.
class AnswerLimit final : private juce::HighResolutionTimer
{
public:
    explicit AnswerLimit (Window windowOfWaiting) : mailbox (windowOfWaiting) {}
    ~AnswerLimit() override { stopTimer(); }

    template <typename Question> bool isAnswered (Question question)
    {
        begin();
        question();
        return end();
    }

private:
    void begin()
    {
        const std::scoped_lock lock (mutex);
        asking = true;
        seconds = 0;
        if (! isTimerRunning())
            startTimer (1000);                           // for good: a thread for each key would cost more than the keys
    }

    bool end()
    {
        const std::scoped_lock lock (mutex);
        asking = false;
        return seconds <= longestWait;
    }

    void hiResTimerCallback() override
    {
        const std::scoped_lock lock (mutex);
        if (! asking || ++seconds <= longestWait)
            return;
        auto* display = XOpenDisplay (nullptr);
        if (display == nullptr)
            return;

        auto tell = [&] (const char* type, unsigned long first, unsigned long second)
        {
            XEvent event {};
            event.xclient.type = ClientMessage;
            event.xclient.window = mailbox;
            event.xclient.message_type = XInternAtom (display, type, False);
            event.xclient.format = 32;
            event.xclient.data.l[0] = (long) first;
            event.xclient.data.l[1] = (long) second;
            XSendEvent (display, mailbox, False, NoEventMask, &event);
        };
        tell ("_XIM_XCONNECT", DefaultRootWindow (display), 0);              // connected with nobody
        tell ("_XIM_PROTOCOL", 4, XInternAtom (display, "_XIM_NO_ANSWER", False));       // four bytes in a property that isn't there
        XCloseDisplay (display);
    }

    static constexpr int longestWait = 3;
    const Window mailbox;
    std::mutex mutex;
    bool asking = false;
    int seconds = 0;
};

// The editor that would take typed text now. Passwords, and fields for numbers and codes, are typed without an input method.
juce::TextInputTarget* findTarget (juce::Component* focused)
{
    auto* target = dynamic_cast<juce::TextInputTarget*> (focused);
    const auto* editor = dynamic_cast<juce::TextEditor*> (focused);
    const bool hidden = editor != nullptr && editor->getPasswordCharacter() != 0;
    const bool takesText = target != nullptr && target->isTextInputActive() && target->getKeyboardType() == juce::TextInputTarget::textKeyboard;
    return takesText && ! hidden ? target : nullptr;
}
}

// Events pass through the input method before the toolkit sees them. What the input method takes is replaced by an
// event that nobody handles; the text that it makes of it is put into the focused editor.
struct InputMethod::Bridge : private juce::Timer
{
    Bridge()
    {
        instance = this;
        startTimer (queueCheckInterval);
    }

    ~Bridge() override
    {
        instance = nullptr;                              // context and method end with the connection: closing them here would
                                                         // wait for the input method, which may have ended as well
    }

    int nextEvent (::Display* connection, XEvent* event)
    {
        const int result = toolkitNextEvent.original (connection, event);
        latest = *event;
        if (event->type >= keyPress && event->type <= FocusOut)                  // of keys, mouse and focus
        {
            lastUse = juce::Time::getMillisecondCounter();
            checkQueueEvery (queueCheckInterval);
        }

        if (event->type == DestroyNotify && event->xdestroywindow.window == askedMethod)
            askedMethod = noWindow;                      // the window of the next input method may get the same number
        if (event->type == SelectionNotify && event->xselection.requestor == mailbox && event->xselection.property != noWindow && method == nullptr)
            connect();
        if (method != nullptr && event->type != 0)       // 0: a key that doesn't count
            offer (*event);
        if (event->type == keyPress && event->xkey.keycode != 0)
            offerToDeadKeys (*event);
        return result;
    }

    void offer (XEvent& event)
    {
        // Where no text is typed, keys are commands and do not concern the input method.
        const bool isKey = event.type == keyPress || event.type == keyRelease;
        if (isKey)
        {
            tellFocus();
            if (toldWindow == noWindow)
                return;
            lastKey = juce::Time::getMillisecondCounter();
        }

        const bool isFirst = isKey && event.xkey.keycode != 0 && std::exchange (isNewField, false);
        bool taken = false;
        ask ([&]
        {
            // Xlib may still wait for a key that the input method gave back after the former field had closed, and take this one for it. So the
            // first key of a field is offered twice.
            const auto source = isKey ? contextWindow : noWindow;                // beside web pages, keys come to a part of the window
            taken = XFilterEvent (&event, source) != 0 || (isFirst && XFilterEvent (&event, source) != 0);
        });
        if (taken && event.type == keyPress)
            WindowKeys::takenByInputMethod();
        if (event.type == keyRelease)                    // the toolkit may have seen it go down: Shift would stay pressed
            return;
        if (taken || (event.type == keyPress && event.xkey.keycode == 0 && insertText (event.xkey)))
            event = {};
    }

    // In passwords and fields for numbers and codes, too.
    void offerToDeadKeys (XEvent& event)
    {
        auto* target = dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent());
        if (target == nullptr || ! target->isTextInputActive())
            return;
        const auto sign = deadKeys.take (event);
        if (! sign.has_value())
            return;
        WindowKeys::takenByInputMethod();
        event = {};
        if (sign->isNotEmpty())
            target->insertTextAtCaret (*sign);
    }

    // Ahead of all that has been typed since.
    bool repeatKey()
    {
        if (method == nullptr || latest.type != keyPress || findTarget (juce::Component::getCurrentlyFocusedComponent()) == nullptr)
            return false;
        XPutBackEvent (display, &latest);
        return true;
    }

    // Does something that may wait for the input method. One that doesn't answer is left alone for a while; method and context stay
    // open, because closing them would wait as well.
    template <typename Question>
    void ask (Question question)
    {
        if (limit.isAnswered (question))
            return;
        forget();
        juce::Timer::callAfterDelay (pauseAfterSilence, []
        {
            if (instance != nullptr)
                instance->askedMethod = noWindow;
        });
    }

    void forget()
    {
        method = nullptr;
        context = nullptr;
        contexts.clear();
        contextWindow = toldWindow = noWindow;
    }

    bool insertText (XKeyEvent& event)
    {
        if (context == nullptr)
            return false;

        // Committed text comes as a key without a code.
        std::string text (256, 0);
        KeySym symbol = 0;
        Status status = 0;
        int length = Xutf8LookupString (context, &event, text.data(), (int) text.size(), &symbol, &status);
        if (status == XBufferOverflow)
        {
            text.resize ((size_t) length);
            length = Xutf8LookupString (context, &event, text.data(), (int) text.size(), &symbol, &status);
        }
        if (status != XLookupChars && status != XLookupBoth)
            return false;
        if (auto* target = findTarget (juce::Component::getCurrentlyFocusedComponent()))
            target->insertTextAtCaret (juce::String::fromUTF8 (text.data(), length));
        return true;
    }

    // A call that waits for an answer of the display also takes in the events that come before it. The toolkit wakes up only
    // for later ones, so these would lie in the queue until the mouse moves: committed text, or the picture under a closed menu.
    void timerCallback() override
    {
        if (XQLength (display) > 0)
            juce::LinuxEventLoopInternal::invokeEventLoopCallbackForFd (XConnectionNumber (display));
        if (juce::Time::getMillisecondCounter() - lastUse > restsAfter)
            checkQueueEvery (restingCheckInterval);

        if (method == nullptr && juce::Component::getCurrentlyFocusedComponent() != nullptr)
            look();                                      // before there is a field: the first letters for it would pass the input method by
        tellFocus();

        // Not between two keys: those that the input method returns while Xlib waits for something else come in reverse order.
        if (context != nullptr && juce::Time::getMillisecondCounter() - lastKey > typingPause)
            moveToCaret();
    }

    void checkQueueEvery (int interval)
    {
        if (getTimerInterval() != interval)
            startTimer (interval);
    }

    //==============================================================================
    // "@im=fcitx" and the like: from the environment, else from the input method that has announced itself.
    juce::String findMethodName() const
    {
        const juce::String fromEnvironment (std::getenv ("XMODIFIERS"));
        if (fromEnvironment.contains ("@im="))
            return fromEnvironment;

        const Atom servers = XInternAtom (display, "XIM_SERVERS", False);
        Atom type = 0;
        int format = 0;
        unsigned long count = 0, left = 0;
        unsigned char* data = nullptr;
        juce::String name;
        if (XGetWindowProperty (display, DefaultRootWindow (display), servers, 0, 64, False, XA_ATOM, &type, &format, &count, &left, &data) == Success
            && type == XA_ATOM && format == 32)
            for (unsigned long i = 0; i < count && name.isEmpty(); ++i)
                if (const Atom server = reinterpret_cast<Atom*> (data)[i]; XGetSelectionOwner (display, server) != noWindow)
                    if (char* text = XGetAtomName (display, server))
                    {
                        if (juce::String (text).startsWith ("@server="))
                            name = "@im=" + juce::String (text).fromFirstOccurrenceOf ("=", false, false);
                        XFree (text);
                    }
        if (data != nullptr)
            XFree (data);
        return name;
    }

    // Asks an input method whether it is there: to connect with one that hangs would never end. It answers by an event.
    void look()
    {
        const auto now = juce::Time::getMillisecondCounter();
        if (now - lastLook < lookInterval)
            return;
        lastLook = now;

        const auto name = findMethodName();
        const Atom server = XInternAtom (display, ("@server=" + name.fromFirstOccurrenceOf ("@im=", false, false)).toRawUTF8(), False);
        const auto owner = XGetSelectionOwner (display, server);
        if (owner == noWindow || std::exchange (askedMethod, owner) == owner)
            return;
        XSelectInput (display, owner, StructureNotifyMask);                      // to hear when it ends
        const Atom languages = XInternAtom (display, "LOCALES", False);
        XConvertSelection (display, server, languages, languages, mailbox, CurrentTime);
    }

    void connect()
    {
        const Utf8Locale locale;
        XSetLocaleModifiers (findMethodName().toRawUTF8());
        ask ([this] { method = XOpenIM (display, nullptr, nullptr, nullptr); });
        if (method == nullptr)
            return;

        // Xlib frees method and context itself when the input method ends.
        XIMCallback ended { nullptr, [] (XIM which, XPointer, XPointer)
        {
            if (instance != nullptr && instance->method == which)
                instance->forget();
        } };
        ask ([&] { XSetIMValues (method, XNDestroyCallback, &ended, nullptr); });
    }

    // One context for each window: there, fcitx remembers whether Chinese is typed.
    void openContext (Window focusedWindow)
    {
        if (contextWindow == focusedWindow && context != nullptr)
            return;
        if (context != nullptr)
            XUnsetICFocus (context);
        std::erase_if (contexts, [] (const auto& entry)
        {
            const auto& [itsWindow, itsContext] = entry;
            const bool isClosed = findPeer (itsWindow) == nullptr;
            if (isClosed && itsContext != nullptr)
                XDestroyIC (itsContext);
            return isClosed;
        });
        contextWindow = focusedWindow;
        context = contexts[contextWindow];
        caret = {};
        if (context != nullptr)
            return;
        const Utf8Locale locale;
        context = contexts[contextWindow] = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                                       XNClientWindow, contextWindow, XNFocusWindow, contextWindow, nullptr);
    }

    // Called before each key, too: the timer waits until all events that have come are handled.
    void tellFocus()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        const auto* peer = findTarget (focused) != nullptr ? focused->getPeer() : nullptr;
        const Window field = peer != nullptr ? getWindow (*peer) : noWindow;
        if (method == nullptr || std::exchange (toldWindow, field) == field)
            return;
        isNewField = true;
        ask ([&]
        {
            if (field != noWindow)
                openContext (field);
            if (context != nullptr)
                (field != noWindow ? XSetICFocus : XUnsetICFocus) (context);
        });
        moveToCaret();
    }

    // The list of candidates stands below the caret.
    void moveToCaret()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        auto* target = findTarget (focused);
        auto* peer = focused != nullptr ? focused->getPeer() : nullptr;
        if (target == nullptr || peer == nullptr || context == nullptr)
            return;

        const auto area = peer->getComponent().getLocalArea (focused, target->getCaretRectangleForCharIndex (target->getCaretPosition()));
        const auto place = (area.getBottomLeft().toFloat() * focused->getDesktopScaleFactor()).roundToInt();
        if (place == caret)
            return;
        caret = place;

        XPoint spot { (short) place.x, (short) place.y };
        if (auto* attributes = XVaCreateNestedList (0, XNSpotLocation, &spot, nullptr))
        {
            ask ([&] { XSetICValues (context, XNPreeditAttributes, attributes, nullptr); });
            XFree (attributes);
        }
    }

    static constexpr juce::uint32 lookInterval = 1000;
    static constexpr juce::uint32 typingPause = 150;
    static constexpr juce::uint32 restsAfter = 2000;     // without a user there is little to wait for
    static constexpr int queueCheckInterval = 30, restingCheckInterval = 250, pauseAfterSilence = 60'000;
    static inline Bridge* instance = nullptr;

    ::Display* const display = getDisplay();
    const Window mailbox = XCreateSimpleWindow (display, DefaultRootWindow (display), 0, 0, 1, 1, 0, 0, 0);
    AnswerLimit limit { mailbox };
    DeadKeys deadKeys { mailbox };
    XIM method = nullptr;
    XIC context = nullptr;
    std::map<Window, XIC> contexts;
    Window contextWindow = noWindow;
    Window askedMethod = noWindow;                       // the input method's own window, which was asked whether it is there
    Window toldWindow = noWindow;                        // the input method was told that a field in this window has the focus
    bool isNewField = false;                             // no key has come since
    XEvent latest {};
    juce::Point<int> caret;
    juce::uint32 lastLook = 0, lastKey = 0, lastUse = 0;

    Replaced<juce::X11Symbols::XNextEvent> toolkitNextEvent { juce::X11Symbols::getInstance()->xNextEvent, [] (::Display* connection, XEvent* event)
    {
        return instance->nextEvent (connection, event);
    } };
};

InputMethod::InputMethod() : bridge (std::make_unique<Bridge>()) {}
InputMethod::~InputMethod() = default;

bool InputMethod::isConnected() const
{
    return bridge->method != nullptr;
}

bool InputMethod::repeatKey()
{
    return Bridge::instance != nullptr && Bridge::instance->repeatKey();
}

}
