#include "Inputs.h"

extern "C" int LLVMFuzzerTestOneInput (const uint8_t* data, size_t size)
{
    fuzzProgram ({ reinterpret_cast<const char*> (data), size });
    return 0;
}
