#include "browser_host/PageKeys.h"

#include "browser_host/PageFunctions.h"
#include "browser_host/Signals.h"

namespace browser_host
{
PageKeys::PageKeys (WebKitWebView* pageView, GtkWidget* pageWindow, Program& mainProgram)
    : view (pageView), window (pageWindow), program (mainProgram)
{
    connect<&PageKeys::pressed> (window, "key-press-event", this);
    connect<&PageKeys::clicked> (view, "button-release-event", this);
}

// True: the toolkit needn't do anything more with this key.
bool PageKeys::pressed (GdkEventKey* key)
{
    // Escape always leads back from a page that hangs or isn't the program's own: such a page doesn't get it.
    const bool isWayBack = key->keyval == GDK_KEY_Escape && (showsForeignPage() || ! webkit_web_view_get_is_web_process_responsive (view));
    const bool isUsed = (! isWayBack && offerToPage (*key)) || useOutsidePage (*key);
    if (isUsed)
        return true;

    // The toolkit moves among the buttons of a question that the page asks. But while the page itself has the keyboard, it would only offer the
    // page the same key once more, and so on without end.
    const bool hasPageKeyboard = gtk_window_get_focus (GTK_WINDOW (window)) == GTK_WIDGET (view);
    return hasPageKeyboard;
}

// False: the page has no use for the key. After a Tab that has led past the last field or link, though, the engine refuses the next new key without
// showing it to the page, and accepts it only the second time.
bool PageKeys::offerToPage (GdkEventKey& key)
{
    const bool isNew = key.time != GDK_CURRENT_TIME && static_cast<gint32> (key.time - lastUsedKeyTime) > 0;
    const auto sendToPage = [&] { return gtk_window_propagate_key_event (GTK_WINDOW (window), &key) != FALSE; };
    bool isUsed = sendToPage();
    if (! isUsed && isNew)
        isUsed = sendToPage();
    if (isUsed)
        lastUsedKeyTime = key.time;
    return isUsed;
}

// What a key does that the page has no use for: Escape leads back, Ctrl and Z undo what was typed in the page, letters and digits begin a search in
// the program. False: nothing.
bool PageKeys::useOutsidePage (const GdkEventKey& key)
{
    if (key.keyval == GDK_KEY_Escape)
    {
        escapePressed();
        return true;
    }
    const bool isUndoKey = (key.state & GDK_CONTROL_MASK) != 0 && gdk_keyval_to_lower (key.keyval) == GDK_KEY_z;
    if (isUndoKey)
    {
        webkit_web_view_execute_editing_command (view, (key.state & GDK_SHIFT_MASK) != 0 ? WEBKIT_EDITING_COMMAND_REDO : WEBKIT_EDITING_COMMAND_UNDO);
        return true;
    }
    const auto isWithin = [&key] (guint first, guint last) { return key.keyval >= first && key.keyval <= last; };
    const bool isDigitOfPad = isWithin (GDK_KEY_KP_0, GDK_KEY_KP_9);
    const bool isCharacter = isWithin (GDK_KEY_a, GDK_KEY_z) || isWithin (GDK_KEY_A, GDK_KEY_Z) || isWithin (GDK_KEY_0, GDK_KEY_9) || isDigitOfPad;
    const bool isFunctionKey = key.keyval == GDK_KEY_F1 || key.keyval == GDK_KEY_F2 || key.keyval == GDK_KEY_F5;
    const bool isCommand = (key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) != 0;
    if (isCommand || ! (isCharacter || isFunctionKey))
        return false;
    program.tell ("qzKey=" + std::to_string (isDigitOfPad ? key.keyval - GDK_KEY_KP_0 + GDK_KEY_0 : key.keyval));
    return true;
}

// The click may lead to a field where one can type. That shows once the page has got it.
bool PageKeys::clicked (GdkEvent*)
{
    callLater<&PageKeys::tellWhetherOneCanType> (this);
    return false;
}

// The program gives the keyboard to the page only where one can type. The page's process finds that out: a script from here would use up the click,
// and then that click couldn't let a film fill the screen.
void PageKeys::tellWhetherOneCanType()
{
    webkit_web_view_send_message_to_page (view, webkit_user_message_new (typingMessage, nullptr), nullptr,
                                          [] (GObject* source, GAsyncResult* result, gpointer self)
    {
        if (auto* answer = webkit_web_view_send_message_to_page_finish (WEBKIT_WEB_VIEW (source), result, nullptr))
        {
            static_cast<PageKeys*> (self)->program.tell (g_variant_get_boolean (webkit_user_message_get_parameters (answer))
                                                         ? "qzTyping" : "qzClicked");
            g_object_unref (answer);
        }
    }, this);
}

// The program has the keyboard and hands over a key that moves the page, such as Page Down or Tab.
void PageKeys::press (unsigned keyValue, unsigned modifiers)
{
    if (keyValue == GDK_KEY_Tab)
        pretendKeyboard (true);
    auto* display = gtk_widget_get_display (window);
    GdkKeymapKey* keys = nullptr;
    int count = 0;
    if (! gdk_keymap_get_entries_for_keyval (gdk_keymap_get_for_display (display), keyValue, &keys, &count) || count == 0)
        return;
    for (const auto type : { GDK_KEY_PRESS, GDK_KEY_RELEASE })
    {
        auto* event = gdk_event_new (type);
        event->key.window = GDK_WINDOW (g_object_ref (gtk_widget_get_window (GTK_WIDGET (view))));
        event->key.keyval = keyValue;
        event->key.state = modifiers;
        event->key.hardware_keycode = static_cast<guint16> (keys[0].keycode);
        event->key.time = GDK_CURRENT_TIME;
        gdk_event_set_device (event, gdk_seat_get_keyboard (gdk_display_get_default_seat (display)));
        const bool isUsed = gtk_widget_event (GTK_WIDGET (view), event);
        if (! isUsed && type == GDK_KEY_PRESS)
            gtk_widget_event (GTK_WIDGET (view), event); // after some Tabs, the engine accepts the next key only the second time
        gdk_event_free (event);
    }
    g_free (keys);
}

// The program has the keyboard, but the page marks the link to which Tab has led only while it believes to have it.
void PageKeys::pretendKeyboard (bool hasKeyboard)
{
    const bool hasIndeed = gtk_window_has_toplevel_focus (GTK_WINDOW (window));
    if (hasIndeed)
        return;
    auto* event = gdk_event_new (GDK_FOCUS_CHANGE);
    event->focus_change.window = GDK_WINDOW (g_object_ref (gtk_widget_get_window (GTK_WIDGET (view))));
    event->focus_change.in = hasKeyboard;
    gtk_widget_send_focus_change (GTK_WIDGET (view), event);
    gdk_event_free (event);
}
}
