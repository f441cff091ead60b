#include "K_Chart/IndicatorServices.h"

IndicatorServices& getIndicatorServices()
{
    static IndicatorServices services;
    return services;
}
