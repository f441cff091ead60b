// A window of the web engine with one page and nothing else, to compare the browser host with.
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

int main (int argc, char** argv)
{
    gtk_init (&argc, &argv);
    auto* window = gtk_window_new (GTK_WINDOW_TOPLEVEL);
    gtk_window_set_default_size (GTK_WINDOW (window), 1200, 700);
    auto* view = WEBKIT_WEB_VIEW (webkit_web_view_new());
    webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (view), WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    gtk_container_add (GTK_CONTAINER (window), GTK_WIDGET (view));
    webkit_web_view_load_uri (view, argc > 1 ? argv[1] : "about:blank");
    gtk_widget_show_all (window);
    gtk_main();
}
