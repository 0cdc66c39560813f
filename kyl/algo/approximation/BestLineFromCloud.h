#include "kyl/data/cloud/fit/BestLineFromCloud.h"  // has moved there
