// Lets signals and later turns of the event loop call functions of an object.
#pragma once

#include <type_traits>

#include <glib-object.h>

namespace browser_host
{
// Has a signal of WebKit or GTK call a member function of `owner`, without the object that sends the signal. The last parameter is the function once
// more: from it, the compiler learns the types of the arguments.
template <auto function, typename Owner, typename Result, typename... Arguments>
void connectByType (gpointer sender, const char* signal, Owner* owner, Result (Owner::*) (Arguments...))
{
    const auto callback = +[] (gpointer, Arguments... arguments, gpointer self) -> gboolean
    {
        auto& object = *static_cast<Owner*> (self);
        if constexpr (std::is_same_v<Result, bool>)
            return (object.*function) (arguments...);
        (object.*function) (arguments...);
        return FALSE;                                    // others hear of the signal, too
    };
    g_signal_connect (sender, signal, G_CALLBACK (callback), owner);
}

// Has a signal call a member function: connect<&Browser::loadChanged> (webView, "load-changed", this). True: nobody else hears of the signal.
template <auto function, typename Owner> void connect (gpointer sender, const char* signal, Owner* owner)
{
    connectByType<function> (sender, signal, owner, function);
}

// Calls a member function of `owner` as soon as the event loop has nothing else to do.
template <auto function, typename Owner> void callLater (Owner* owner)
{
    g_idle_add ([] (gpointer self) -> gboolean
    {
        (static_cast<Owner*> (self)->*function)();
        return G_SOURCE_REMOVE;
    }, owner);
}
}
