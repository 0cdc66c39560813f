#include "kyl/data/feature/DiscretizeToMultiline.h"  // has moved there
