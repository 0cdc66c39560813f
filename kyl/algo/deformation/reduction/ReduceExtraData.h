#include "kyl/data/extradata/ReduceExtraData.h"  // has moved there
