#include "kyl/data/line/MultilineArea.h"  // has moved there
