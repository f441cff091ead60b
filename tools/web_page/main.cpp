// web_page ADDRESS [OPTION...]: loads a page of the simulated web servers as the program's browser does, takes a picture of it, and says how
// long it took. tools/web_page/show calls it on a virtual display.
//
//   --size 1280x800          of the panel
//   --style white            the light skin
//   --time "2024-05-10 10:30:00"
//   --stocks SH600000,...    the user's watch list
//   --do SCRIPT              runs in the page once it is complete, and its value is printed, also that of a promise; any number of them, one
//                            after the other
//   --wait MILLISECONDS      before the picture
//   --picture FILE           default: page.png
//
// What the page asks the program to do is printed: qzClient.toKPage SH600000.
#include <dvex/dvex.h>
#include <dvex/http.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iostream>
#include <map>
#include <vector>

#include <unistd.h>

namespace
{
namespace files = std::filesystem;

constexpr const char* scheme = "tarnwick";
constexpr unsigned quietTime = 150, longestLoad = 15000; // milliseconds

// The program's side of a page: quotes are real, everything else is printed.
constexpr const char* client = R"(
    const answers = { getMyStocks: () => '%s', getUserInfo: () => '{}', getUserId: () => '', getToken: () => '',
                      inMyStock: code => '%s'.includes (code), isLogin: () => false,
                      getTextWithKey: () => '', getBrowserInfoWithUser: () => '',
                      requestKData: () => {}, setStateWithBack: () => {}, cancelQuotation: () => {},
                      registerQuotation: code => webkit.messageHandlers.quotation.postMessage (code) }
    window.qzClient = new Proxy (answers, { get: (known, name) => known[name]
        || ((...values) => { webkit.messageHandlers.call.postMessage ([name, ...values].join (' ')) }) })
    addEventListener ('error', event =>
        webkit.messageHandlers.call.postMessage ('ERROR ' + event.message + ' at line ' + event.lineno))
    addEventListener ('unhandledrejection', event =>
        webkit.messageHandlers.call.postMessage ('ERROR ' + event.reason + ' ' + (event.reason && event.reason.stack || ''))))";

void onMainThread (std::function<void()> run)
{
    g_idle_add ([] (gpointer pointer) -> gboolean
    {
        const std::unique_ptr<std::function<void()>> function (static_cast<std::function<void()>*> (pointer));
        (*function)();
        return FALSE;
    }, new std::function<void()> (std::move (run)));
}

class Page
{
public:
    std::string address, style = "black", stocks, picture = "page.png";
    std::vector<std::string> scripts;
    int width = 1280, height = 800;
    unsigned wait = 0;
    bool hasFailed = false;                              // a script, a question to the exchange, or there is no such page

    void load()
    {
        auto* context = webkit_web_context_new_ephemeral();
        webkit_web_context_register_uri_scheme (context, scheme, [] (WebKitURISchemeRequest* request, gpointer self)
        {
            static_cast<Page*> (self)->fetch (request);
        }, this, nullptr);
        auto* security = webkit_web_context_get_security_manager (context);
        webkit_security_manager_register_uri_scheme_as_secure (security, scheme);
        webkit_security_manager_register_uri_scheme_as_cors_enabled (security, scheme);

        auto* contents = webkit_user_content_manager_new();
        const auto listen = [&] (const char* name, void (*heard) (Page*, const std::string&))
        {
            struct Listener { Page* page; void (*heard) (Page*, const std::string&); };
            const auto arrived = +[] (WebKitUserContentManager*, WebKitJavascriptResult* result, gpointer pointer)
            {
                const auto* listener = static_cast<Listener*> (pointer);
                char* text = jsc_value_to_string (webkit_javascript_result_get_js_value (result));
                listener->heard (listener->page, text);
                g_free (text);
            };
            auto* listener = new Listener { this, heard };
            g_signal_connect (contents, (std::string ("script-message-received::") + name).c_str(), G_CALLBACK (arrived), listener);
            webkit_user_content_manager_register_script_message_handler (contents, name);
        };
        listen ("call", [] (Page* self, const std::string& text)
        {
            const bool isError = text.starts_with ("ERROR");
            self->hasFailed |= isError;
            std::cout << (isError ? "" : "qzClient.") << text << std::endl;
        });
        listen ("quotation", [] (Page* self, const std::string& code) { self->followQuote (code); });
        std::string script = client;
        for (size_t place; (place = script.find ("%s")) != std::string::npos;)
            script.replace (place, 2, stocks);
        webkit_user_content_manager_add_script (contents,
            webkit_user_script_new (script.c_str(), WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES,
                                    WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr));

        view = WEBKIT_WEB_VIEW (g_object_new (WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager", contents, nullptr));
        webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (view), WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
        webkit_settings_set_enable_write_console_messages_to_stdout (webkit_web_view_get_settings (view), TRUE);
        auto* window = gtk_offscreen_window_new();
        gtk_widget_set_size_request (GTK_WIDGET (view), width, height);
        gtk_window_set_default_size (GTK_WINDOW (window), width, height);
        gtk_container_add (GTK_CONTAINER (window), GTK_WIDGET (view));
        gtk_widget_show_all (window);

        lastChange = g_get_monotonic_time();
        const auto place = std::min (address.find ('#'), address.size());
        const auto divider = address.find ('?') < place ? "&" : "?";
        address.insert (place, divider + ("style=" + style));
        webkit_web_view_load_uri (view, (std::string (scheme) + "://" + address).c_str());
        g_timeout_add (10, [] (gpointer self) -> gboolean { return static_cast<Page*> (self)->lookWhetherComplete(); }, this);
    }

private:
    void fetch (WebKitURISchemeRequest* request)
    {
        ++waiting;
        if (start == 0)                                  // the engine is ready
            start = g_get_monotonic_time();
        g_object_ref (request);
        const std::string uri = webkit_uri_scheme_request_get_uri (request), rest = uri.substr (std::string (scheme).size() + 3);
        const auto slash = rest.find ('/');
        const auto path = slash == std::string::npos ? "/" : rest.substr (slash, rest.find ('#') - slash);
        const auto asked = g_get_monotonic_time();
        dvex::QZdata_get ("https://" + rest.substr (0, slash), 443, path,
                          [=, this] (const std::string& body, const std::string&, dvex::getter_indicator status)
        {
            onMainThread ([=, this]
            {
                std::printf ("%5ld ms  %s%s\n", static_cast<long> ((g_get_monotonic_time() - asked) / 1000), path.c_str(),
                             status == dvex::getter_indicator::data ? "" : "  FAILED");
                answer (request, path.substr (0, path.find ('?')), body, status == dvex::getter_indicator::data);
            });
        });
    }

    void answer (WebKitURISchemeRequest* request, const std::string& path, const std::string& body, bool good)
    {
        --waiting;
        lastChange = g_get_monotonic_time();
        if (body.find ("<title>页面不存在</title>") != std::string::npos)
        {
            std::cout << "ERROR there is no such page" << std::endl;
            hasFailed = true;
        }
        hasFailed |= ! good;
        if (good)
        {
            auto* bytes = g_bytes_new (body.data(), body.size());
            auto* stream = g_memory_input_stream_new_from_bytes (bytes);
            webkit_uri_scheme_request_finish (request, stream, static_cast<gint64> (body.size()),
                                              path.ends_with (".png")    ? "image/png"
                                              : path.ends_with (".webm") ? "video/webm"
                                              : body.starts_with ('{')   ? "application/json"
                                                                         : "text/html");
            g_object_unref (stream);
            g_bytes_unref (bytes);
        }
        else
        {
            auto* error = g_error_new_literal (g_quark_from_static_string ("library"), 1, "no answer");
            webkit_uri_scheme_request_finish_error (request, error);
            g_error_free (error);
        }
        g_object_unref (request);
    }

    void followQuote (const std::string& code)
    {
        auto& quote = quotes[code];
        quote = IFullQuoteStock::get (code);             // a new one each time: whoever follows a price gets the present one at once
        if (quote == nullptr)
            return;
        quote->addCallback ([this, code] (const norvek::GluedQuote& message, dvex::getter_indicator status)
        {
            if (status != dvex::getter_indicator::data && status != dvex::getter_indicator::complete)
                return;
            const auto q = IFullQuoteStock::to_dyna (message);
            char script[800];
            std::snprintf (script, sizeof (script),
                           "window.getHQdata && getHQdata (JSON.stringify ({ StockCode: '%s', ZuiXinJia: %.17g, ZuoShouJia: %.17g,"
                           " ZhangDie: %.17g, ZhangFu: %.17g, ChengJiaoLiang: %.17g, ChengJiaoE: %.17g,"
                           " JunJia: %.17g, HuanShouLv: %.17g, LiangBi: %.17g }))",
                           code.c_str(), q.last, q.previousClose,
                           q.change, q.changePercent, static_cast<double> (q.volume), q.amount,
                           q.averagePrice, static_cast<double> (q.turnover), static_cast<double> (q.volumeRatio));
            onMainThread ([this, text = std::string (script)]
            {
                webkit_web_view_evaluate_javascript (view, text.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
            });
        });
    }

    gboolean lookWhetherComplete()
    {
        const auto now = g_get_monotonic_time(), quiet = (now - lastChange) / 1000;
        if (start == 0
            || ((waiting > 0 || webkit_web_view_is_loading (view) || quiet < quietTime)
                && (now - std::max (start, lastStep)) / 1000 < longestLoad))
            return TRUE;
        if (! told)
            std::printf ("complete after %ld ms\n", static_cast<long> ((lastChange - start) / 1000));
        told = true;
        if (! scripts.empty())
        {
            const auto script = scripts.front();
            scripts.erase (scripts.begin());
            lastChange = lastStep = g_get_monotonic_time();
            ++waiting;
            auto* arguments = g_variant_new_parsed ("{'script': <%s>}", script.c_str());
            webkit_web_view_call_async_javascript_function (view, "return await (0, eval) (script)", -1, arguments, nullptr, nullptr, nullptr,
                                                            [] (GObject* itsView, GAsyncResult* result, gpointer pointer)
            {
                auto* self = static_cast<Page*> (pointer);
                --self->waiting;
                self->lastChange = g_get_monotonic_time();
                GError* error = nullptr;
                if (auto* value = webkit_web_view_call_async_javascript_function_finish (WEBKIT_WEB_VIEW (itsView), result, &error))
                {
                    char* text = jsc_value_to_string (value);
                    std::cout << text << std::endl;
                    g_free (text);
                    g_object_unref (value);
                }
                else
                {
                    std::cout << "ERROR " << error->message << std::endl;
                    self->hasFailed = true;
                }
            }, this);
            return TRUE;
        }
        g_timeout_add (wait + 50, [] (gpointer self) -> gboolean
        {
            static_cast<Page*> (self)->takePicture();
            return FALSE;
        }, this);
        return FALSE;
    }

    void takePicture()
    {
        webkit_web_view_get_snapshot (view, WEBKIT_SNAPSHOT_REGION_VISIBLE, WEBKIT_SNAPSHOT_OPTIONS_NONE, nullptr,
                                      [] (GObject* itsView, GAsyncResult* result, gpointer self)
        {
            if (auto* surface = webkit_web_view_get_snapshot_finish (WEBKIT_WEB_VIEW (itsView), result, nullptr))
                cairo_surface_write_to_png (surface, static_cast<Page*> (self)->picture.c_str());
            gtk_main_quit();
        }, this);
    }

    WebKitWebView* view = nullptr;
    std::map<std::string, std::shared_ptr<IFullQuoteStock>> quotes;
    int waiting = 0;
    gint64 start = 0, lastChange = 0, lastStep = 0;      // lastStep: when the latest script began
    bool told = false;
};

int usage()
{
    std::cerr << "usage: web_page web.tarnwick.test/strategy?kind=theme [--size 1280x800] [--style white]"
                 " [--time \"2024-05-10 10:30:00\"] [--stocks SH600000,...] [--do SCRIPT]... [--wait MS] [--picture FILE]\n";
    return 1;
}
}

int main (int argc, char** argv)
{
    Page page;
    std::string time;
    for (int i = 1; i < argc; ++i)
    {
        const std::string word = argv[i];
        if (! word.starts_with ("--"))
        {
            page.address = word;
            continue;
        }
        if (++i == argc)
            return usage();
        const std::string value = argv[i];
        if (word == "--size" && std::sscanf (argv[i], "%dx%d", &page.width, &page.height) == 2) {}
        else if (word == "--style")   page.style = value;
        else if (word == "--time")    time = value;
        else if (word == "--stocks")  page.stocks = value;
        else if (word == "--do")      page.scripts.push_back (value);
        else if (word == "--wait")    page.wait = static_cast<unsigned> (std::atoi (argv[i]));
        else if (word == "--picture") page.picture = value;
        else return usage();
    }
    if (page.address.empty())
        return usage();

    // The exchange gets a folder of its own, so that it can run beside the program.
    page.picture = files::absolute (page.picture);
    char folder[] = "/tmp/web_page.XXXXXX";
    if (mkdtemp (folder) == nullptr)
        return 1;
    const auto own = files::read_symlink ("/proc/self/exe").parent_path();
    files::create_directories (std::string (folder) + "/market");
    files::create_symlink (own / "market/www", std::string (folder) + "/market/www");
    files::current_path (folder);
    setenv ("TZ", "Asia/Shanghai", 1);
    dvx_init (std::string ("[market]\n") + (time.empty() ? "" : "start=" + time + "\n") + "[net]\ndelay=0-1\n");
    int result = 1;
    if (gtk_init_check (&argc, &argv))
    {
        page.load();
        gtk_main();
        result = page.hasFailed ? 1 : 0;
    }
    else
        std::cerr << "web_page needs a display: xvfb-run -a web_page ...\n";
    dvx_fini();
    std::error_code ignored;
    files::remove_all (folder, ignored);
    std::cout << std::flush;
    std::_Exit (result);                                 // the engine's processes end by themselves
}
