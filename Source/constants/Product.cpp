#include "constants/Product.h"

constinit const ConstantText ProgramVersion = TARNWICK_VERSION;
