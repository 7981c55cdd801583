#include "orchestration/item_arguments.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::ItemKeyArguments>;
template struct brask::RecordCode<brask::ListItemsArguments>;
