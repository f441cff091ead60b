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

    // Calls a function of Xlib that waits for the input method. False: no answer has come within some seconds.
    template <typename Question> bool isAnswered (Question question)
    {
        beginWait();
        question();
        return endWait();
    }

private:
    void beginWait()
    {
        const std::scoped_lock lock (mutex);
        isWaiting = true;
        secondsWaited = 0;
        if (! isTimerRunning())
            startTimer (1000);                           // it never stops: there is a wait for each key, and a new thread each time would cost more
    }

    // False: there was no answer in time.
    bool endWait()
    {
        const std::scoped_lock lock (mutex);
        isWaiting = false;
        return secondsWaited <= longestWait;
    }

    // Each second, on the timer's own thread: the message thread may be waiting inside Xlib.
    void hiResTimerCallback() override
    {
        const std::scoped_lock lock (mutex);
        if (! isWaiting)
            return;
        ++secondsWaited;
        if (secondsWaited > longestWait)
            sendFalseAnswers();
    }

    // Frees the message thread, which waits inside Xlib for an input method that doesn't answer. Xlib waits either while it connects with the input
    // method or later: each of these two messages looks like the answer to one of both.
    void sendFalseAnswers() const
    {
        auto* display = XOpenDisplay (nullptr);          // the program's own connection is busy
        if (display == nullptr)
            return;
        const auto send = [&] (const char* type, unsigned long first, unsigned long second)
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
        send ("_XIM_XCONNECT", DefaultRootWindow (display), 0);              // connected with nobody
        send ("_XIM_PROTOCOL", 4, XInternAtom (display, "_XIM_NO_ANSWER", False));       // four bytes in a property that isn't there
        XCloseDisplay (display);
    }

    static constexpr int longestWait = 3;                // seconds
    const Window mailbox;                                // any window of the connection that waits
    std::mutex mutex;
    bool isWaiting = false;
    int secondsWaited = 0;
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

    // The toolkit asks for its next event. Keys that make text are taken out, and the events of the input method itself are handled here.
    int nextEvent (::Display* connection, XEvent* event)
    {
        const int result = toolkitNextEvent.original (connection, event);
        latestEvent = *event;
        const bool isFromUser = event->type >= keyPress && event->type <= FocusOut;          // keys, mouse and focus
        if (isFromUser)
        {
            lastUse = juce::Time::getMillisecondCounter();
            checkQueueEvery (queueCheckInterval);
        }

        if (event->type == DestroyNotify && event->xdestroywindow.window == askedMethod)
            askedMethod = noWindow;                      // the window of the next input method may get the same number
        const bool isAnswerOfMethod = event->type == SelectionNotify && event->xselection.requestor == mailbox
                                      && event->xselection.property != noWindow;
        if (isAnswerOfMethod && method == nullptr)
            connect();

        const bool isIgnored = event->type == 0;         // DesktopWindows has taken a key or click that mustn't count
        if (method != nullptr && ! isIgnored)
            offer (*event);
        if (event->type == keyPress && event->xkey.keycode != 0)
            offerToDeadKeys (*event);
        return result;
    }

    // Offers an event to the input method. What that takes, the toolkit mustn't see: the event is emptied.
    void offer (XEvent& event)
    {
        const bool isKey = event.type == keyPress || event.type == keyRelease;
        if (isKey)
        {
            tellFocus();
            if (toldWindow == noWindow)
                return;                                  // where no text is typed, keys are commands and don't concern the input method
            lastKey = juce::Time::getMillisecondCounter();
        }

        const bool isTaken = isTakenByMethod (event);
        if (isTaken && event.type == keyPress)
            WindowKeys::takenByInputMethod();
        if (event.type == keyRelease)
            return;                                      // the toolkit needs each release: it may have seen Shift go down, which would stay pressed
        const bool isText = event.type == keyPress && event.xkey.keycode == 0;   // that the input method has made of several keys
        if (isTaken || (isText && insertText (event.xkey)))
            event = {};
    }

    // The first key of a text field is offered twice. Xlib may still wait for a key that the input method gave back when the former field had closed
    // already. It would take this one for that, and not pass it on.
    bool isTakenByMethod (XEvent& event)
    {
        const bool isKey = event.type == keyPress || event.type == keyRelease;
        const bool isFirstKey = isKey && event.xkey.keycode != 0 && isNewField;
        if (isFirstKey)
            isNewField = false;
        const auto window = isKey ? contextWindow : noWindow;                    // beside web pages, the event names only a part of the window
        bool isTaken = false;
        ask ([&]
        {
            isTaken = XFilterEvent (&event, window) != 0;
            if (isFirstKey && ! isTaken)
                isTaken = XFilterEvent (&event, window) != 0;
        });
        return isTaken;
    }

    // Puts signs that take several keys into the focused text: in passwords and fields for numbers and codes, too.
    void offerToDeadKeys (XEvent& event)
    {
        auto* target = dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent());
        if (target == nullptr || ! target->isTextInputActive())
            return;
        const auto [isTaken, sign] = deadKeys.take (event);
        if (! isTaken)
            return;
        WindowKeys::takenByInputMethod();
        event = {};
        if (sign.isNotEmpty())
            target->insertTextAtCaret (sign);
    }

    // A key has opened a text field, and is to be the first one that is typed there. So it comes once more, ahead of all that has been typed since,
    // and the input method sees it, too. False: no input method is there, or the field hasn't got the focus.
    bool repeatKey()
    {
        if (method == nullptr || latestEvent.type != keyPress || findTarget (juce::Component::getCurrentlyFocusedComponent()) == nullptr)
            return false;
        XPutBackEvent (display, &latestEvent);
        return true;
    }

    // Calls a function of Xlib that waits for the input method. If that doesn't answer, it is left alone for a while; method and context stay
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

    // The input method has ended or doesn't answer.
    void forget()
    {
        method = nullptr;
        context = nullptr;
        contexts.clear();
        contextWindow = toldWindow = noWindow;
    }

    // The input method gives the text that it has made of several keys as a press of a key that doesn't exist. This puts the text into the focused
    // editor. False: it is no text.
    bool insertText (XKeyEvent& event)
    {
        if (context == nullptr)
            return false;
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
            lookForMethod();                             // before there is a field: the first letters for it would pass the input method by
        tellFocus();

        // Not between two keys: if the input method gives several back while Xlib waits for the answer to this, they come in reverse order.
        const bool isTyping = juce::Time::getMillisecondCounter() - lastKey <= typingPause;
        if (context != nullptr && ! isTyping)
            tellPlaceOfCaret();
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

        for (const Atom server : getWindowProperty (DefaultRootWindow (display), "XIM_SERVERS", XA_ATOM))
        {
            const bool isRunning = XGetSelectionOwner (display, server) != noWindow;
            char* const text = isRunning ? XGetAtomName (display, server) : nullptr;
            if (text == nullptr)
                continue;
            const juce::String name (text);              // "@server=fcitx"
            XFree (text);
            if (name.startsWith ("@server="))
                return "@im=" + name.fromFirstOccurrenceOf ("=", false, false);
        }
        return {};
    }

    // Asks an input method whether it is there: to connect with one that hangs would never end. It answers by an event.
    void lookForMethod()
    {
        const auto now = juce::Time::getMillisecondCounter();
        if (now - lastLook < lookInterval)
            return;
        lastLook = now;

        const auto name = findMethodName();
        const Atom server = XInternAtom (display, ("@server=" + name.fromFirstOccurrenceOf ("@im=", false, false)).toRawUTF8(), False);
        const auto owner = XGetSelectionOwner (display, server);
        if (owner == noWindow || owner == askedMethod)
            return;
        askedMethod = owner;
        XSelectInput (display, owner, StructureNotifyMask);                      // to hear when it ends
        const Atom languages = XInternAtom (display, "LOCALES", False);
        XConvertSelection (display, server, languages, languages, mailbox, CurrentTime);
    }

    // The input method has answered that it is there.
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
        toldPlaceOfCaret = {};
        if (context != nullptr)
            return;
        const Utf8Locale locale;
        context = contexts[contextWindow] = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                                       XNClientWindow, contextWindow, XNFocusWindow, contextWindow, nullptr);
    }

    // Tells the input method whether a text field has the focus, and in which window. The timer sees to that; but since it waits until all events
    // that have come are handled, this is called before each key, too.
    void tellFocus()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        const auto* peer = findTarget (focused) != nullptr ? focused->getPeer() : nullptr;
        const Window windowOfField = peer != nullptr ? getWindow (*peer) : noWindow;
        if (method == nullptr || windowOfField == toldWindow)
            return;
        toldWindow = windowOfField;
        isNewField = true;                               // for isTakenByMethod
        ask ([&]
        {
            if (windowOfField != noWindow)
                openContext (windowOfField);
            if (context == nullptr)
                return;
            if (windowOfField != noWindow)
                XSetICFocus (context);
            else
                XUnsetICFocus (context);
        });
        tellPlaceOfCaret();
    }

    // The input method shows its list of candidates below the caret.
    void tellPlaceOfCaret()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        auto* target = findTarget (focused);
        auto* peer = focused != nullptr ? focused->getPeer() : nullptr;
        if (target == nullptr || peer == nullptr || context == nullptr)
            return;

        const auto area = peer->getComponent().getLocalArea (focused, target->getCaretRectangleForCharIndex (target->getCaretPosition()));
        const auto place = (area.getBottomLeft().toFloat() * focused->getDesktopScaleFactor()).roundToInt();
        if (place == toldPlaceOfCaret)
            return;
        toldPlaceOfCaret = place;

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
    XEvent latestEvent {};
    juce::Point<int> toldPlaceOfCaret;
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
