#include "browser_host/PageKeys.h"

#include "browser_host/PageFunctions.h"

namespace browser_host
{
// This process shows a web page for the main program. When the user presses a key in the page, a PageKeys object offers
// the key to the page. If the page has no use for the key, the main program may get it.
PageKeys::PageKeys (WebKitWebView* view, GtkWidget* windowOfPage, MainProgram& program)
    : webView (view), pageWindow (windowOfPage), mainProgram (program)
{
    // The toolkit gives each key to the window around the page. keyPressed() then offers the key to the page.
    connect<&PageKeys::keyPressed> (pageWindow, "key-press-event", this);

    // A click may lead to a field where the user can type. The main program is told whether it does.
    connect<&PageKeys::mouseReleased> (webView, "button-release-event", this);
}

// Offers a key to the page, and then to the program. False: neither has used it, and a dialog is open, which gets it then.
bool PageKeys::keyPressed (GdkEventKey* key)
{
    const bool isUsed = (mayPageGet (*key) && offerToPage (*key)) || useOutsidePage (*key);
    return isUsed || ! isDialogOpen();
}

// Escape always leads back from a page that hangs or isn't the main program's own. Such a page doesn't get the key.
bool PageKeys::mayPageGet (const GdkEventKey& key) const
{
    return key.keyval != GDK_KEY_Escape || (! isForeignPageOnShow() && webkit_web_view_get_is_web_process_responsive (webView));
}

// Offers a key that the user has pressed to the web page. False: the page has no use for it.
bool PageKeys::offerToPage (GdkEventKey& key)
{
    bool isTaken = gtk_window_propagate_key_event (GTK_WINDOW (pageWindow), &key);

    // After some presses of Tab, WebKit takes the next key only the second time. So the page gets a second offer.
    if (! isTaken && isNewKeyPress (key))
        isTaken = gtk_window_propagate_key_event (GTK_WINDOW (pageWindow), &key);

    // WebKit takes a key before it knows whether the page uses it. If the page doesn't, WebKit sends the same key to
    // this function again. By the time noted here, isNewKeyPress() then knows that the page needs no second offer.
    if (isTaken)
        lastTakenKeyTime = key.time;
    return isTaken;
}

// Whether the user has just pressed this key. Otherwise, WebKit gives it back because the page didn't use it.
bool PageKeys::isNewKeyPress (const GdkEventKey& key) const
{
    const auto millisecondsSinceLastKey = static_cast<gint32> (key.time - lastTakenKeyTime);
    return key.time != GDK_CURRENT_TIME && millisecondsSinceLastKey > 0;
}

// The number by which the main program knows a key that it uses: a letter, a digit, F1, F2 or F5. 0: it has no use for the key.
static guint32 numberForMainProgram (const GdkEventKey& key)
{
    const auto character = gdk_keyval_to_unicode (key.keyval);
    const bool isLetterOrDigit = character < 128 && g_ascii_isalnum (static_cast<char> (character));
    if (isLetterOrDigit)
        return character;
    const bool isUsed = key.keyval == GDK_KEY_F1 || key.keyval == GDK_KEY_F2 || key.keyval == GDK_KEY_F5;
    return isUsed ? key.keyval : 0;
}

// Goes back, undoes what the user has typed, or gives the key to the main program. False: the key means nothing outside the page.
bool PageKeys::useOutsidePage (const GdkEventKey& key)
{
    const bool isControlDown = (key.state & GDK_CONTROL_MASK) != 0;
    const bool isShiftDown = (key.state & GDK_SHIFT_MASK) != 0;
    const bool isAltDown = (key.state & GDK_MOD1_MASK) != 0;
    const auto number = numberForMainProgram (key);
    if (key.keyval == GDK_KEY_Escape)
        goBack();
    else if (isControlDown && gdk_keyval_to_lower (key.keyval) == GDK_KEY_z)
        webkit_web_view_execute_editing_command (webView, isShiftDown ? WEBKIT_EDITING_COMMAND_REDO : WEBKIT_EDITING_COMMAND_UNDO);
    else if (number != 0 && ! isControlDown && ! isAltDown)
        mainProgram.tell ("qzKey=" + std::to_string (number));
    else
        return false;
    return true;
}

// Asks the web page whether the user can type where he has clicked, and tells the main program. If he can, the main
// program gives the keyboard to the page.
void PageKeys::reportWhetherUserCanType()
{
    const auto pageAnswered = [] (GObject* view, GAsyncResult* result, gpointer self)
    {
        // There is no answer if the page has crashed, for example.
        auto* answer = webkit_web_view_send_message_to_page_finish (WEBKIT_WEB_VIEW (view), result, nullptr);
        if (answer == nullptr)
            return;
        const bool canUserType = g_variant_get_boolean (webkit_user_message_get_parameters (answer));
        static_cast<PageKeys*> (self)->mainProgram.tell (canUserType ? "qzTyping" : "qzClicked");
        g_object_unref (answer);
    };

    // Sends the question to the process that runs the page, where canUserType() answers. To run a script in the page
    // would be simpler, but then WebKit wouldn't let this click open a full-screen video any more.
    webkit_web_view_send_message_to_page (webView, webkit_user_message_new (typingMessage, nullptr), nullptr, pageAnswered, this);
}

// Presses and releases a key in the page. If WebKit misses the key, it is pressed once more.
void PageKeys::pressKey (unsigned keyValue, unsigned modifiers)
{
    if (keyValue == GDK_KEY_Tab)
        pretendFocus (true);                             // Pages mark the link to which Tab leads only while they have the focus.
    if (! sendKeyToPage (GDK_KEY_PRESS, keyValue, modifiers))
        sendKeyToPage (GDK_KEY_PRESS, keyValue, modifiers);
    sendKeyToPage (GDK_KEY_RELEASE, keyValue, modifiers);
}

// The number by which the keyboard knows a key. 0: it has no such key.
static guint16 findKeyCode (GdkKeymap* keyboard, unsigned keyValue)
{
    GdkKeymapKey* keys = nullptr;
    int keyCount = 0;
    gdk_keymap_get_entries_for_keyval (keyboard, keyValue, &keys, &keyCount);
    const auto code = keyCount > 0 ? keys[0].keycode : 0;
    g_free (keys);
    return static_cast<guint16> (code);
}

// Presses or releases a key in the page, as if the user did it on the keyboard. False: the page doesn't accept the key.
bool PageKeys::sendKeyToPage (GdkEventType type, unsigned keyValue, unsigned modifiers)
{
    auto* display = gtk_widget_get_display (pageWindow);
    const auto keyCode = findKeyCode (gdk_keymap_get_for_display (display), keyValue);
    if (keyCode == 0)
        return false;
    auto* event = gdk_event_new (type);
    g_set_object (&event->key.window, gtk_widget_get_window (GTK_WIDGET (webView)));
    event->key.keyval = keyValue;
    event->key.state = modifiers;
    event->key.hardware_keycode = keyCode;
    event->key.time = GDK_CURRENT_TIME;
    gdk_event_set_device (event, gdk_seat_get_keyboard (gdk_display_get_default_seat (display)));
    const bool isAccepted = gtk_widget_event (GTK_WIDGET (webView), event);
    gdk_event_free (event);
    return isAccepted;
}

// Makes a page without the keyboard focus believe that it has got the focus, or lost it again.
void PageKeys::pretendFocus (bool hasFocus)
{
    if (gtk_window_has_toplevel_focus (GTK_WINDOW (pageWindow)))
        return;
    auto* event = gdk_event_new (GDK_FOCUS_CHANGE);
    g_set_object (&event->focus_change.window, gtk_widget_get_window (GTK_WIDGET (webView)));
    event->focus_change.in = hasFocus;
    gtk_widget_send_focus_change (GTK_WIDGET (webView), event);
    gdk_event_free (event);
}
}
