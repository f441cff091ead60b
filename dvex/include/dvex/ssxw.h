// The latest news on listed companies.
#pragma once

#include <dvex/status.h>

namespace ssxw
{
void get (JsonCallback callback);
void subscribe (JsonCallback callback);
void unsubscribe();
}
namespace companyNews = ssxw;
