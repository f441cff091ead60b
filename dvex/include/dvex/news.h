// What was written about one security, and the lists of everything that was written.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <utility>

#include <dvex/status.h>

namespace v1
{
// (title, link) by the time of their day bar in MILLISECONDS. A link with "10/xw/" is news, any other an announcement.
using NewsOfDays   = std::map<uint64_t, std::list<std::pair<std::string, std::string>>>;
using NewsCallback = std::function<void (const std::string& code, const NewsOfDays&)>;

void QZdata_getNews (const std::string& code, NewsCallback callback);         // one answer; an empty map if it fails or there is no news
}

namespace dvex
{
// Announcements and research papers, newest first, in pages counted from 1. No codes: of all securities.
void QZdata_getGongGao (const std::vector<std::string>& codes, int page, CodesCallback callback, int pageSize);
void QZdata_getYanBao  (const std::vector<std::string>& codes, int page, CodesCallback callback, int pageSize);

inline constexpr auto getAnnouncements  = QZdata_getGongGao;
inline constexpr auto getResearchPapers = QZdata_getYanBao;
}
