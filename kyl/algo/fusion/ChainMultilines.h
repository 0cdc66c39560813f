#include "kyl/data/line/ChainMultilines.h"  // has moved there
