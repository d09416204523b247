// The form in which version 6 writes and reads the bodies of records.

#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"
