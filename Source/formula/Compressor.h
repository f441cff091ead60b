// LZHUF: the compressor of stored programs.
#pragma once

#include <string>
#include <string_view>

constexpr size_t maxStoredBytes = 512000;             // of a program and of every enciphered field

std::string lzhufCompress (std::string_view source);
std::string lzhufExpand (std::string_view source);    // at most maxStoredBytes; a truncated source ends in zero bits
