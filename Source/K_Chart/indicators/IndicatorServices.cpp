#include "K_Chart/indicators/IndicatorServices.h"

IndicatorServices& getIndicatorServices()
{
    static IndicatorServices services;
    return services;
}
