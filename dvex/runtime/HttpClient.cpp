#include "runtime/HttpClient.h"

#include <algorithm>
#include <utility>

#include <curl/curl.h>

#include "runtime/Log.h"
#include "runtime/Text.h"

namespace runtime
{
constexpr size_t largestBody = 20'000'000;
constexpr int mostRedirects = 5;

struct HttpClient::Transfer
{
    HttpRequest request;
    Callback callback;
    Clock::time_point deadline;
    int redirects = 0;
    std::string body;
    CURL* handle = nullptr;
    curl_slist* headers = nullptr;

    ~Transfer() { release(); }
    void release()
    {
        curl_easy_cleanup (std::exchange (handle, nullptr));
        curl_slist_free_all (std::exchange (headers, nullptr));
    }
};

HttpClient::HttpClient() = default;
HttpClient::~HttpClient() { stop(); }

static size_t receive (char* bytes, size_t, size_t count, void* target)
{
    auto& body = *static_cast<std::string*> (target);
    if (body.size() + count > largestBody)
        return 0;                                        // ends the transfer
    body.append (bytes, count);
    return count;
}

std::string hostOf (const std::string& base)
{
    const auto text = lowerCase (base);
    const size_t begin = text.starts_with ("https://") ? 8 : text.starts_with ("http://") ? 7 : std::string::npos;
    if (begin == std::string::npos)
        return {};
    const auto host = text.substr (begin, text.find_first_of (":/", begin) - begin);
    const bool plain = std::all_of (host.begin(), host.end(), [] (char c)
    {
        return std::isalnum (static_cast<unsigned char> (c)) || c == '.' || c == '-';
    });
    return plain ? host : std::string();
}

std::string httpAddress (const std::string& base, unsigned port, const std::string& path)
{
    const auto host = hostOf (base);
    if (host.empty() || port > 65535 || ! path.starts_with ("/"))
        return {};

    std::string address = lowerCase (base).starts_with ("https") ? "https://" : "http://";
    address += host;
    if (port != 0)
        address += ":" + std::to_string (port);
    for (const char c : path)                            // addresses are ASCII; what is encoded already stays
    {
        if (c > 0x20 && c < 0x7f)
            address += c;
        else
        {
            constexpr char digits[] = "0123456789ABCDEF";
            const auto byte = static_cast<unsigned char> (c);
            ((address += '%') += digits[byte >> 4]) += digits[byte & 15];
        }
    }
    return address;
}

void HttpClient::send (HttpRequest request, Callback callback)
{
    auto transfer = std::make_unique<Transfer>();
    transfer->deadline = Clock::now() + request.limit;
    transfer->request = std::move (request);
    transfer->callback = std::move (callback);

    std::lock_guard lock (mutex);
    if (stopping)
        return;
    if (multi == nullptr)
    {
        static std::once_flag once;
        std::call_once (once, [] { curl_global_init (CURL_GLOBAL_DEFAULT); });
        multi = curl_multi_init();
        thread = std::thread ([this] { run(); });
    }
    waiting.push_back (std::move (transfer));
    curl_multi_wakeup (multi);
}

void HttpClient::stop()
{
    {
        std::lock_guard lock (mutex);
        if (std::exchange (stopping, true) || multi == nullptr)
            return;
        curl_multi_wakeup (multi);
    }
    thread.join();
    running.clear();
    waiting.clear();
    curl_multi_cleanup (multi);
}

void HttpClient::run()
{
    for (;;)
    {
        std::vector<std::unique_ptr<Transfer>> fresh;
        {
            std::lock_guard lock (mutex);
            if (stopping)
                break;
            fresh.swap (waiting);
        }
        for (auto& transfer : fresh)
            begin (std::move (transfer));

        int active = 0, left = 0;
        curl_multi_perform (multi, &active);
        while (const auto* message = curl_multi_info_read (multi, &left))
            if (message->msg == CURLMSG_DONE)
                finished (message->easy_handle, message->data.result);
        curl_multi_poll (multi, nullptr, 0, running.empty() ? 3'600'000 : 1000, nullptr);
    }
    for (const auto& transfer : running)
        curl_multi_remove_handle (multi, transfer->handle);
}

void HttpClient::begin (std::unique_ptr<Transfer> transfer)
{
    const auto left = std::chrono::duration_cast<Milliseconds> (transfer->deadline - Clock::now()).count();
    if (left <= 0)
    {
        transfer->callback ({});
        return;
    }

    auto* handle = transfer->handle = curl_easy_init();
    curl_easy_setopt (handle, CURLOPT_URL, transfer->request.url.c_str());
    curl_easy_setopt (handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt (handle, CURLOPT_TIMEOUT_MS, static_cast<long> (left));
    curl_easy_setopt (handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt (handle, CURLOPT_QUICK_EXIT, 1L);   // ending the program doesn't wait for a name server
    curl_easy_setopt (handle, CURLOPT_ACCEPT_ENCODING, "");
    curl_easy_setopt (handle, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt (handle, CURLOPT_WRITEDATA, &transfer->body);
    if (const auto& form = transfer->request.form)
    {
        curl_easy_setopt (handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t> (form->size()));
        curl_easy_setopt (handle, CURLOPT_POSTFIELDS, form->data());
        if (transfer->request.json)
            transfer->headers = curl_slist_append (nullptr, "Content-Type: application/json; charset=utf-8");
        curl_easy_setopt (handle, CURLOPT_HTTPHEADER, transfer->headers);
    }
    curl_multi_add_handle (multi, handle);
    running.push_back (std::move (transfer));
}

void HttpClient::finished (void* handle, int result)
{
    const auto found = std::find_if (running.begin(), running.end(), [handle] (const auto& t) { return t->handle == handle; });
    if (found == running.end())
        return;
    auto transfer = std::move (*found);
    running.erase (found);
    curl_multi_remove_handle (multi, handle);

    long status = 0;
    curl_easy_getinfo (transfer->handle, CURLINFO_RESPONSE_CODE, &status);
    const char* next = nullptr;
    curl_easy_getinfo (transfer->handle, CURLINFO_REDIRECT_URL, &next);
    if (result == CURLE_OK && next != nullptr && ! transfer->request.form)
    {
        const std::string address = next;
        const bool secure = transfer->request.url.starts_with ("https:");
        if (transfer->redirects++ < mostRedirects && (address.starts_with ("https:") || (! secure && address.starts_with ("http:"))))
        {
            transfer->release();
            transfer->body.clear();
            transfer->request.url = address;
            begin (std::move (transfer));
            return;
        }
        status = 0;
    }

    if (result != CURLE_OK)
        log ("No answer from " + hostOf (transfer->request.url) + ": " + curl_easy_strerror (static_cast<CURLcode> (result)));
    transfer->callback (result == CURLE_OK ? HttpAnswer { static_cast<int> (status), std::move (transfer->body) } : HttpAnswer {});
}
}
