// Lets signals and later turns of the event loop call functions of an object.
#pragma once

#include <type_traits>

#include <glib-object.h>

namespace browser_host
{
// For connect() below. The last parameter is the function once more: from it, the compiler learns what the function takes and returns.
template <auto function, typename Owner, typename Result, typename... Arguments>
void connectByType (gpointer sender, const char* signal, Owner* owner, Result (Owner::*) (Arguments...))
{
    using Returned = std::conditional_t<std::is_same_v<Result, bool>, gboolean, Result>;
    g_signal_connect (sender, signal, G_CALLBACK (+[] (gpointer, Arguments... arguments, gpointer self) -> Returned
                      { return (static_cast<Owner*> (self)->*function) (arguments...); }), owner);
}
// connect<&Browser::loadChanged> (view, "load-changed", this). The function gets what the signal brings, without the object that sends it; true:
// nobody else needs to hear of it.
template <auto function, typename Owner> void connect (gpointer sender, const char* signal, Owner* owner)
{
    connectByType<function> (sender, signal, owner, function);
}

// Calls the function as soon as nothing else waits to be done.
template <auto function, typename Owner> void callLater (Owner* owner)
{
    g_idle_add ([] (gpointer self) -> gboolean
    {
        (static_cast<Owner*> (self)->*function)();
        return G_SOURCE_REMOVE;
    }, owner);
}
}
