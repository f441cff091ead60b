// Where the program's servers are. Host names, telephone numbers and the analytics token are settings (system/servers.ini,
// read once); everything else is fixed here.
#pragma once

#include <juce_core/juce_core.h>

#include "constants/ConstantText.h"
#include "constants/Tables.h"

enum class ServerHost { account, update, web, news, live, liveapi, f10, home, company, chat, analytics };

juce::String getServerHost (ServerHost host);            // empty: not configured
bool isConfiguredHost (const juce::String& hostName);    // only these are given the user's token
juce::String getContactNumber (const juce::String& name); // telephone: "hotline", "complaints", "service"; empty: not configured
juce::String getAnalyticsUrl();                          // with the token of the project; empty: nothing is collected

// An address on one of the hosts. Its text is empty when the host is not configured.
struct ServerAddress
{
    ConstantText scheme;
    ServerHost host;
    ConstantText path {};

    juce::String toString() const;
    operator juce::String() const { return toString(); }
};

inline constexpr ServerAddress AccountApiBaseUrl   { "https://", ServerHost::account };
inline constexpr ServerAddress WebPageBaseUrl      { "https://", ServerHost::web };                // #addr#
inline constexpr ServerAddress WebPageBaseUrlHttp  { "http://", ServerHost::web };                 // #reportAddr#
inline constexpr ServerAddress NewsApiBaseUrl      { "http://", ServerHost::news };                // #newsAddr#
inline constexpr ServerAddress NewsArticlePageUrl  { "http://", ServerHost::news, "/soft_news/info_3.0.html?url=" };
inline constexpr ServerAddress AnnouncementPageUrl { "http://", ServerHost::news, "/soft_news/info_gg_3.0.html?url=" };
inline constexpr ServerAddress LivePageBaseUrl     { "http://", ServerHost::live };                // #Live#
inline constexpr ServerAddress LiveVideoPageUrl    { "http://", ServerHost::live, "/videos" };
inline constexpr ServerAddress LiveApiBaseUrl      { "https://", ServerHost::liveapi };
inline constexpr ServerAddress F10PageUrl          { "http://", ServerHost::f10, "/f10/cpbd" };    // #F10#
inline constexpr ServerAddress HomeSiteUrl         { "https://", ServerHost::home, "/" };
inline constexpr ServerAddress CompanySiteUrl      { "http://", ServerHost::company };
inline constexpr ServerAddress AnalyticsCollectUrl { "http://", ServerHost::analytics, "/sa?project=tewkzs" };

// Paths after a base address.
inline constexpr ConstantText LoginInfoPath     = "/api/twk/pc/v1/login_info";
inline constexpr ConstantText TokenAndLevelPath = "/api/twk/v1/get_power";
inline constexpr ConstantText UserCenterPath    = "/center/0";
inline constexpr ConstantText GrowthPagePath    = "/growth/0?token=#token#";
inline constexpr ConstantText VideoPagePath     = "/xzbVideo?type=";

// Pages whose placeholders are filled in when they are opened.
inline constexpr ConstantText LawPageTemplate          = "#addr#/declaration_law";
inline constexpr ConstantText DisclaimerPageTemplate   = "#addr#/declaration_disclaimer";
inline constexpr ConstantText FeedbackPageTemplate     = "#addr#/feedback";
inline constexpr ConstantText MessagePageTemplate      = "#addr#/message?pid=#level##newEachDay#";
inline constexpr ConstantText OpenAccountPageTemplate  = "#addr#/openAccount";
inline constexpr ConstantText DailySpecialPageTemplate = "#addr#/dailySpecial";

// Requests of the account server by number.
struct ServerEndpoint
{
    int id;
    ServerAddress base;
    unsigned port;
    ConstantText path;
};

// The version check leads to an installer, so it goes over https like everything that concerns the account.
inline constexpr ServerEndpoint RequestEndpoints[] =
{
    { 10001, AccountApiBaseUrl, 443, "/api/twk/pc/v1/login" },
    { 10002, AccountApiBaseUrl, 443, "/api/twk/pc/v1/no_login" },
    { 10003, AccountApiBaseUrl, 443, "/api/twk/pc/v1/loginByCode" },
    { 10004, AccountApiBaseUrl, 443, "/api/twk/pc/v1/wx_login" },
    { 10011, AccountApiBaseUrl, 443, "/api/twk/pc/v1/logout" },
    { 10013, AccountApiBaseUrl, 443, "/api/twk/v2/register" },
    { 10014, AccountApiBaseUrl, 443, "/api/twk/v2/forget_pass" },
    { 10015, AccountApiBaseUrl, 443, "/api/twk/v2/sms" },
    { 10018, AccountApiBaseUrl, 443, "/api/twk/pc/v2/bind_phone" },
    { 10021, { "https://", ServerHost::update }, 443, "/package/checkUpdate" },
    { 10022, AccountApiBaseUrl, 443, "/api/twk/v1/edit_pass" },
    { 10023, AccountApiBaseUrl, 443, "/api/twk/v2/reg_send_code" },
    { 10024, AccountApiBaseUrl, 443, "/api/twk/v2/send_ms" },
};
