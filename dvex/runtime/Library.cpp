#include <dvex/dvex.h>
