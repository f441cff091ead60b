// What pages fetch through the main program: everything on the web servers that it simulates. The page that tells of an error is read from a file.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include <webkit2/webkit2.h>

#include "browser_host/MainProgram.h"

namespace browser_host
{
class PageRequests
{
public:
    PageRequests (WebKitWebContext* context, MainProgram& program, std::string fileOfErrorPage);

    void setSkin (const std::string& name) { skin = name; }                      // of the page that tells of an error
    void answerArrived (const std::string& answer);      // from the main program

private:
    void requestArrived (WebKitURISchemeRequest* request);
    void sendContent (WebKitURISchemeRequest* request, std::string_view content);
    std::string readErrorPage() const;

    MainProgram& mainProgram;
    const std::string errorPageFile;
    std::string skin;
    std::map<unsigned, WebKitURISchemeRequest*> waitingRequests;                 // those that the main program hasn't answered yet, by number
    unsigned lastNumber = 0;
};
}
