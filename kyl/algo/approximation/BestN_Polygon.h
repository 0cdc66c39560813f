#include "kyl/data/cloud/fit/BestN_Polygon.h"  // has moved there
