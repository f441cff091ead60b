// HTTP to real hosts: any number of requests on one thread, which starts with the first one.
// Certificates are checked; redirects are followed for GET only, at most five and never from https to http.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "runtime/Executor.h"

namespace runtime
{
struct HttpRequest
{
    std::string url;
    std::optional<std::string> body {};                  // POST with this body; none: GET
    bool        json = false;                            // the body is JSON, not a form
    Milliseconds limit { 15'000 };                       // for everything, redirects included
};

struct HttpAnswer { int status = 0; std::string body; }; // status 0: no answer

std::string httpAddress (const std::string& base, unsigned port, const std::string& path);
std::string hostOf (const std::string& address);         // lower case, without port; empty: no http address

class HttpClient
{
public:
    using Callback = std::function<void (const HttpAnswer&)>;

    HttpClient();
    ~HttpClient();
    void send (HttpRequest request, Callback callback);  // the callback runs on the client's thread: hand over, don't work there
    void stop();                                         // what runs is given up without an answer

private:
    struct Transfer;
    void runTransfers(), begin (std::unique_ptr<Transfer> transfer), transferEnded (void* handle, int result);
    bool beginNewTransfersUnlessStopped();
    void followRedirect (const Transfer& transfer, const std::string& newAddress);

    std::mutex mutex;
    std::thread thread;
    std::vector<std::unique_ptr<Transfer>> newTransfers;
    std::map<void*, std::unique_ptr<Transfer>> runningTransfers; // by curl's handle; the client's thread only
    void* curlTransfers = nullptr;                       // curl's own list of those that run; null before the first request
    bool stopping = false;
};
}
