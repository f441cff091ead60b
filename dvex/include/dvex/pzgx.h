// Data files of the program that are newer than those of a version.
#pragma once

#include <dvex/status.h>

namespace pzgx
{
void get (const std::string& version, JsonCallback callback);
void subscribe (const std::string& version, JsonCallback callback);
void unsubscribe (const std::string& version);
}
namespace dataFileUpdates = pzgx;
