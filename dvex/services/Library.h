// Everything that lives between dvx_init and dvx_fini.
#pragma once

#include "market/Articles.h"
#include "market/LimitUps.h"
#include "market/Northbound.h"
#include "runtime/Calls.h"
#include "runtime/Connection.h"
#include "runtime/ControlSocket.h"
#include "runtime/HttpClient.h"
#include "services/Diagnosis.h"
#include "services/Remembered.h"
#include "services/Search.h"
#include "runtime/Settings.h"
#include "services/AccountStore.h"
#include "services/Adviser.h"
#include "services/VerificationCodes.h"

namespace service
{
using namespace runtime;                                 // what every service is built upon

class Library : public std::enable_shared_from_this<Library>
{
public:
    static std::shared_ptr<Library> running();           // null before dvx_init and after dvx_fini
    static void start (const std::string& settings);    // the text of a dvex.ini; "": the file in the working directory
    static void finish();

    explicit Library (Settings chosen);
    ~Library();

    enum class Server { market, account };               // a lost connection concerns the market's servers only

    void request (const std::string& name, const Arguments& arguments, std::function<void (const Outcome&)> answer, Server server = Server::market);
    Milliseconds simulatedDelay() const;
    static constexpr Milliseconds leastDelay { 2 };      // the call that asks returns first

    const Settings settings;
    Executor executor;
    market::Exchange exchange;
    const market::Articles articles { exchange, settings.market.seed };
    market::LimitUps limitUps { exchange };
    const market::PositionAdvice positionAdvice { exchange };
    service::Diagnoses diagnoses { exchange };
    Registrations registrations { executor };
    Connection connection { executor, registrations };
    Calls calls;
    Search search { exchange };
    Remembered remembered { executor };
    HttpClient http;
    service::AccountStore accounts;
    std::atomic<int> latestCallNumber = 0;               // of WaitForConnected
    service::VerificationCodes verificationCodes;
    service::Adviser adviser;

private:
    void answerIfStillConnected (Milliseconds wait, const Outcome& outcome, const std::function<void (const Outcome&)>& answer);
    void answerOnceConnected (Milliseconds wait, const Outcome& outcome, const std::function<void (const Outcome&)>& answer, int retries = 20);

    std::unique_ptr<ControlSocket> control;
};
}
