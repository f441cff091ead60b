// Addresses: hosts that end in .test are answered here, others are asked for real.
#pragma once

#include <cstdint>
#include <vector>

#include "services/Service.h"

namespace service
{
bool isSimulatedHost (const std::string& base);

void sendToWebServer (const std::string& call, const Arguments& arguments, runtime::HttpRequest request, TextCallback callback);

std::string pngOf (const std::vector<uint32_t>& points, int width, int height);    // 0xrrggbb, row by row; empty: no memory
std::string digitsPicture (const std::string& digits);   // a PNG that a person can read
}
