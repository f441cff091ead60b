// What pages fetch through the program: everything on the servers that only the market-data library answers for. The page that
// tells of an error is read from the host's own folder.
#pragma once

#include <map>
#include <string>

#include <webkit2/webkit2.h>

#include "browser_host/Program.h"

namespace browser_host
{
class PageRequests
{
public:
    PageRequests (WebKitWebContext* context, Program& mainProgram, std::string errorFile);

    void setSkin (const std::string& name) { skin = name; }                      // of the page that tells of an error
    void answerArrived (const std::string& text);        // from the program

private:
    void requested (WebKitURISchemeRequest* request);
    void answer (WebKitURISchemeRequest* request, const std::string& body);
    std::string readErrorPage() const;

    Program& program;
    const std::string errorFile;
    std::string skin;
    std::map<unsigned, WebKitURISchemeRequest*> waitingForProgram;               // by number
    unsigned lastNumber = 0;
};
}
