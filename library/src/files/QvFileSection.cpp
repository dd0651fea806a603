/*
 * Sections that need no preparation or cleanup inherit these empty steps.
 */
#include "files/QvFileSection.h"

namespace QvPersistence {

void QvFileSection::prepareBeforeSaving(QvFile*, int) {}

void QvFileSection::cleanupAfterLoading(QvFile*) {}

} // namespace QvPersistence
