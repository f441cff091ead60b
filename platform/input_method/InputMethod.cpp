#include "platform/input_method/InputMethod.h"

#include <map>
#include <mutex>
#include <optional>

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
    explicit AnswerLimit (Window anyWindow) : hiddenWindow (anyWindow) {}
    ~AnswerLimit() override { stopTimer(); }

    // Calls a function of Xlib that waits for the input method. False: no answer has come within some seconds.
    template <typename Function> bool call (Function function)
    {
        beginWait();
        function();
        const std::scoped_lock lock (mutex);
        const int seconds = *std::exchange (secondsWaited, std::nullopt);
        return seconds <= longestWait;
    }

private:
    void beginWait()
    {
        const std::scoped_lock lock (mutex);
        secondsWaited = 0;
        if (! isTimerRunning())
            startTimer (1000);                           // it never stops: a new thread for each key would cost more
    }

    // Each second, on the timer's own thread: the message thread may be waiting inside Xlib.
    void hiResTimerCallback() override
    {
        const std::scoped_lock lock (mutex);
        if (! secondsWaited.has_value())
            return;
        ++*secondsWaited;
        if (*secondsWaited > longestWait)
            endWaitOfXlib();
    }

    // Xlib waits for a message of the input method, which doesn't answer. So this sends messages in its name that make no sense, and Xlib gives up.
    void endWaitOfXlib() const
    {
        auto* connection = XOpenDisplay (nullptr);       // the message thread waits with the program's usual one
        if (connection == nullptr)
            return;

        // While Xlib connects with the input method, it waits for the window of the method. The whole screen isn't that window.
        sendInNameOfMethod (connection, "_XIM_XCONNECT", DefaultRootWindow (connection), 0);

        // Later, it waits for an answer of some bytes in a property. This property doesn't exist.
        constexpr unsigned long numBytes = 4;
        sendInNameOfMethod (connection, "_XIM_PROTOCOL", numBytes, XInternAtom (connection, "_XIM_NO_ANSWER", False));
        XCloseDisplay (connection);
    }

    void sendInNameOfMethod (::Display* connection, const char* type, unsigned long firstNumber, unsigned long secondNumber) const
    {
        XEvent event {};
        event.xclient = { .type = ClientMessage, .window = hiddenWindow, .message_type = XInternAtom (connection, type, False), .format = 32 };
        event.xclient.data.l[0] = static_cast<long> (firstNumber);
        event.xclient.data.l[1] = static_cast<long> (secondNumber);
        XSendEvent (connection, hiddenWindow, False, NoEventMask, &event);
    }

    static constexpr int longestWait = 3;                // seconds
    const Window hiddenWindow;                           // of the connection that waits
    std::mutex mutex;
    std::optional<int> secondsWaited;                    // nothing: Xlib isn't waiting
};

// The focused component, if it is an editor whose text the input method may write: no password, and no field for numbers and codes.
juce::TextInputTarget* findEditorForInputMethod (juce::Component* focused)
{
    auto* editor = dynamic_cast<juce::TextInputTarget*> (focused);
    const bool isForAnyText = editor != nullptr && editor->isTextInputActive() && editor->getKeyboardType() == juce::TextInputTarget::textKeyboard;
    const auto* textEditor = dynamic_cast<juce::TextEditor*> (focused);
    const bool isPassword = textEditor != nullptr && textEditor->getPasswordCharacter() != 0;
    return isForAnyText && ! isPassword ? editor : nullptr;
}
}

// Events pass through the input method before the toolkit sees them. What the input method takes is replaced by an
// event that nobody handles; the text that it makes of it is put into the focused editor.
struct InputMethod::Bridge : private juce::Timer
{
    Bridge()
    {
        instance = this;
        startTimer (usualInterval);
    }

    // The connection with the input method ends with the program. To close it here would wait for the method, which may have ended as well.
    ~Bridge() override { instance = nullptr; }

    // The toolkit asks for its next event. An event that the input method or the dead keys take is emptied, so that the toolkit ignores it.
    int nextEvent (::Display* connection, XEvent* event)
    {
        const int result = toolkitNextEvent.original (connection, event);
        latestEvent = *event;                            // for repeatKey
        if (event->type == 0)
            return result;                               // DesktopWindows has emptied the event
        const bool isFromUser = event->type >= keyPress && event->type <= FocusOut;          // keys, mouse and focus
        if (isFromUser)
        {
            lastUseTime = juce::Time::getMillisecondCounter();
            setTimerInterval (usualInterval);            // timerCallback is called less often while the user is away
        }

        watchMethodWindow (*event);
        if (method != nullptr)
            offerToMethod (*event);
        const bool isPressedKey = event->type == keyPress && ! isTextOfMethod (*event);      // it is emptied if the input method has taken it
        if (isPressedKey)
            offerToDeadKeys (*event);
        return result;
    }

    // The input method tells a text that it has made of several keys by an event: a press of a key without a number.
    static bool isTextOfMethod (const XEvent& event) { return event.type == keyPress && event.xkey.keycode == 0; }

    // Waits for the answer of the input method that lookForMethod has asked, and then connects with it.
    void watchMethodWindow (const XEvent& event)
    {
        const bool isAnswer = event.type == SelectionNotify && event.xselection.requestor == hiddenWindow && event.xselection.property != noWindow;
        if (isAnswer && method == nullptr)
            connect();
        const bool hasMethodEnded = event.type == DestroyNotify && event.xdestroywindow.window == askedMethodWindow;
        if (hasMethodEnded)
            askedMethodWindow = noWindow;                // the next input method is asked even if its window gets the same number
    }

    // Offers an event to the input method. The event is emptied if the method takes it, or if it is text of the method, which goes into the editor.
    void offerToMethod (XEvent& event)
    {
        const bool isKey = event.type == keyPress || event.type == keyRelease;
        if (isKey)
        {
            tellFocus();
            if (windowWithTextField == noWindow)
                return;                                  // where no text is typed, keys are commands and don't concern the input method
            lastKeyTime = juce::Time::getMillisecondCounter();
        }

        const bool isTaken = isTakenByMethod (event);
        if (event.type == keyRelease)
            return;                                      // the toolkit has to see it, too, or would believe that Shift is still down
        if (isTaken && event.type == keyPress)
            WindowKeys::keyBecameText();
        if (isTaken || (isTextOfMethod (event) && insertText (event.xkey)))
            event = {};
    }

    // Whether the input method takes an event. Once it has given a key back, Xlib keeps the next key from it, which usually is the same one. But
    // after a change of the text field, that may be the first key of the new field. So the first key of a field is offered again if it isn't taken.
    bool isTakenByMethod (XEvent& event)
    {
        const bool isKey = event.type == keyPress || event.type == keyRelease;
        const bool isFirstKey = isKey && event.xkey.keycode != 0 && isNewField;
        if (isFirstKey)
            isNewField = false;
        const auto window = isKey ? contextWindow : noWindow;                    // the event itself may name only a part of this window
        bool isTaken = false;
        callWithTimeLimit ([&] { isTaken = XFilterEvent (&event, window) != 0 || (isFirstKey && XFilterEvent (&event, window) != 0); });
        return isTaken;
    }

    // Puts signs that take several keys, as é does, into the focused text: in passwords and fields for numbers and codes, too.
    void offerToDeadKeys (XEvent& event)
    {
        auto* target = dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent());
        if (target == nullptr || ! target->isTextInputActive())
            return;
        const auto [isTaken, sign] = deadKeys.take (event);
        if (! isTaken)
            return;
        WindowKeys::keyBecameText();
        event = {};
        if (sign.isNotEmpty())
            target->insertTextAtCaret (sign);
    }

    // A key has opened a text field. It comes once more, so that the input method sees it. False: there is none, or the field hasn't got the focus.
    bool repeatKey()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        if (method == nullptr || latestEvent.type != keyPress || findEditorForInputMethod (focused) == nullptr)
            return false;
        XPutBackEvent (display, &latestEvent);
        return true;
    }

    // Calls a function of Xlib that waits for the input method. If no answer comes within some seconds, the method is left alone for a minute.
    template <typename Function>
    void callWithTimeLimit (Function function)
    {
        if (answerLimit.call (function))
            return;                                      // the method has answered
        forgetMethod();
        juce::Timer::callAfterDelay (pauseAfterSilence, []
        {
            if (instance != nullptr)
                instance->askedMethodWindow = noWindow;  // lookForMethod doesn't ask a window again while it is noted here
        });
    }

    // The input method has ended or doesn't answer. Its contexts stay open, because Xlib would wait for it to close them.
    void forgetMethod()
    {
        method = nullptr;
        context = nullptr;
        contexts.clear();
        contextWindow = windowWithTextField = noWindow;
    }

    // Text that the input method has made of several keys comes as a press of a key. This puts it into the focused editor. False: it is no text.
    bool insertText (XKeyEvent& press)
    {
        if (context == nullptr)
            return false;
        std::string text (256, 0);
        KeySym symbol = 0;
        Status status = 0;
        int length = Xutf8LookupString (context, &press, text.data(), static_cast<int> (text.size()), &symbol, &status);
        if (status == XBufferOverflow)
        {
            text.resize (static_cast<size_t> (length));
            length = Xutf8LookupString (context, &press, text.data(), static_cast<int> (text.size()), &symbol, &status);
        }
        if (status != XLookupChars && status != XLookupBoth)
            return false;
        if (auto* editor = findEditorForInputMethod (juce::Component::getCurrentlyFocusedComponent()))
            editor->insertTextAtCaret (juce::String::fromUTF8 (text.data(), length));
        return true;
    }

    // Called all the time, less often while the user is away.
    void timerCallback() override
    {
        handleWaitingEvents();
        const bool isUserAway = juce::Time::getMillisecondCounter() - lastUseTime > awayAfter;
        if (isUserAway)
            setTimerInterval (restingInterval);

        const bool mayTypeSoon = juce::Component::getCurrentlyFocusedComponent() != nullptr;
        if (method == nullptr && mayTypeSoon)
            lookForMethod();
        tellFocus();

        // Not between two keys: this waits for an answer of the input method, and keys that it gives back meanwhile would come in reverse order.
        const bool isTyping = juce::Time::getMillisecondCounter() - lastKeyTime <= typingPause;
        if (! isTyping)
            tellPlaceOfCaret();
    }

    // Handles the events that Xlib has read while it waited for an answer. The toolkit itself would only handle them when the next event comes.
    void handleWaitingEvents()
    {
        if (XQLength (display) > 0)
            juce::LinuxEventLoopInternal::invokeEventLoopCallbackForFd (XConnectionNumber (display));
    }

    void setTimerInterval (int interval)
    {
        if (getTimerInterval() != interval)
            startTimer (interval);
    }

    // The name of the input method, "@im=fcitx" for instance: from the environment, else from the input method that has announced itself.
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

    // Asks the input method for its languages, only to see whether it answers: Xlib would hold the program up if it connected with one that hangs.
    void lookForMethod()
    {
        const auto now = juce::Time::getMillisecondCounter();
        if (now - lastLookTime < lookInterval)
            return;
        lastLookTime = now;

        const auto name = findMethodName();
        const Atom server = XInternAtom (display, ("@server=" + name.fromFirstOccurrenceOf ("@im=", false, false)).toRawUTF8(), False);
        const auto methodWindow = XGetSelectionOwner (display, server);
        if (methodWindow == noWindow || methodWindow == askedMethodWindow)
            return;
        askedMethodWindow = methodWindow;
        XSelectInput (display, methodWindow, StructureNotifyMask);               // to hear when it closes
        const Atom languages = XInternAtom (display, "LOCALES", False);
        XConvertSelection (display, server, languages, languages, hiddenWindow, CurrentTime);
    }

    // The input method has answered that it is there.
    void connect()
    {
        const ScopedUtf8Locale locale;
        XSetLocaleModifiers (findMethodName().toRawUTF8());
        callWithTimeLimit ([this] { method = XOpenIM (display, nullptr, nullptr, nullptr); });
        if (method == nullptr)
            return;
        XIMCallback callback { nullptr, methodEnded };
        callWithTimeLimit ([&] { XSetIMValues (method, XNDestroyCallback, &callback, nullptr); });
    }

    // Called by Xlib, which has freed the input method and its contexts itself.
    static void methodEnded (XIM endedMethod, XPointer, XPointer)
    {
        if (instance != nullptr && instance->method == endedMethod)
            instance->forgetMethod();
    }

    // Tells the input method which window's text field has the focus, if any. This is called before each key, too, because the timer may be late.
    void tellFocus()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        const auto* peer = findEditorForInputMethod (focused) != nullptr ? focused->getPeer() : nullptr;
        const Window window = peer != nullptr ? getWindow (*peer) : noWindow;
        if (method == nullptr || window == windowWithTextField)
            return;
        windowWithTextField = window;
        isNewField = true;                               // isTakenByMethod treats its first key in another way
        callWithTimeLimit ([&]
        {
            if (window != noWindow)
                enterContext (window);
            else if (context != nullptr)
                XUnsetICFocus (context);
        });
        tellPlaceOfCaret();
    }

    // Each window has a context of its own, in which the input method remembers whether the user types Chinese in that window.
    void enterContext (Window window)
    {
        if (contextWindow != window || context == nullptr)
        {
            if (context != nullptr)
                XUnsetICFocus (context);
            closeContextsOfClosedWindows();
            contextWindow = window;
            context = getContext (window);
            toldPlaceOfCaret = {};
        }
        if (context != nullptr)
            XSetICFocus (context);
    }

    void closeContextsOfClosedWindows()
    {
        std::erase_if (contexts, [] (const auto& entry)
        {
            const auto& [window, contextOfWindow] = entry;
            const bool isClosed = findPeer (window) == nullptr;
            if (isClosed && contextOfWindow != nullptr)
                XDestroyIC (contextOfWindow);
            return isClosed;
        });
    }

    // Null: the input method opens no context.
    XIC getContext (Window window)
    {
        if (contexts[window] == nullptr)
        {
            const ScopedUtf8Locale locale;
            contexts[window] = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                          XNClientWindow, window, XNFocusWindow, window, nullptr);
        }
        return contexts[window];
    }

    // Tells the input method where the caret is. Below the caret, the method lists the Chinese characters that the typed keys may stand for.
    void tellPlaceOfCaret()
    {
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        auto* editor = findEditorForInputMethod (focused);
        auto* peer = focused != nullptr ? focused->getPeer() : nullptr;
        if (editor == nullptr || peer == nullptr || context == nullptr)
            return;

        const auto caret = peer->getComponent().getLocalArea (focused, editor->getCaretRectangleForCharIndex (editor->getCaretPosition()));
        const auto place = (caret.getBottomLeft().toFloat() * focused->getDesktopScaleFactor()).roundToInt();
        if (place == toldPlaceOfCaret)
            return;
        toldPlaceOfCaret = place;

        XPoint spot { static_cast<short> (place.x), static_cast<short> (place.y) };
        if (auto* attributes = XVaCreateNestedList (0, XNSpotLocation, &spot, nullptr))
        {
            callWithTimeLimit ([&] { XSetICValues (context, XNPreeditAttributes, attributes, nullptr); });
            XFree (attributes);
        }
    }

    static constexpr juce::uint32 lookInterval = 1000;
    static constexpr juce::uint32 typingPause = 150;
    static constexpr juce::uint32 awayAfter = 2000;      // without a user there is little to wait for
    static constexpr int usualInterval = 30, restingInterval = 250, pauseAfterSilence = 60'000;
    static inline Bridge* instance = nullptr;

    ::Display* const display = getDisplay();
    const Window hiddenWindow = XCreateSimpleWindow (display, DefaultRootWindow (display), 0, 0, 1, 1, 0, 0, 0);
    AnswerLimit answerLimit { hiddenWindow };
    DeadKeys deadKeys { hiddenWindow };
    XIM method = nullptr;
    XIC context = nullptr;
    std::map<Window, XIC> contexts;
    Window contextWindow = noWindow;                     // of the present context
    Window askedMethodWindow = noWindow;                 // the input method's own window, which was asked whether it is there
    Window windowWithTextField = noWindow;               // the input method was told that a text field in this window has the focus
    bool isNewField = false;                             // no key has come since
    XEvent latestEvent {};
    juce::Point<int> toldPlaceOfCaret;
    juce::uint32 lastLookTime = 0, lastKeyTime = 0, lastUseTime = 0;

    Replaced<juce::X11Symbols::XNextEvent> toolkitNextEvent { juce::X11Symbols::getInstance()->xNextEvent, [] (::Display* connection, XEvent* event)
    {
        return instance->nextEvent (connection, event);
    } };
};

InputMethod::InputMethod() : bridge (std::make_unique<Bridge>()) {}
InputMethod::~InputMethod() = default;

bool InputMethod::isConnected() const { return bridge->method != nullptr; }
bool InputMethod::repeatKey() { return Bridge::instance != nullptr && Bridge::instance->repeatKey(); }

}
