#include "kyl/data/line/ExtractMultilineClosestVertex.h"  // has moved there
