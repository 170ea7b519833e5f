#include "reporting/model/records/tasks.h"

QON_RECORD(bl::reporting::TaskStateChangedEvent)
QON_RECORD(bl::reporting::TaskExecutionFailedEvent)
