#include "kyl/data/cloud/fit/FitLineToCloud.h"  // has moved there
