/*
 * Defers a function to the post-processing of the archive's current file and skips it if the
 * field's RefCheck is gone by then; without a current file it queues nothing and answers false.
 */
#include "archives/WhenLoaded.h"

#include "Qv/QvWeakPtr.h"
#include "QvData/FieldBase.h"
#include "archives/QvArchive.h"
#include "files/QvFile.h"

#include <utility>

namespace QvPersistence {

bool whenLoaded(QvArchive& archive, QvData::FieldBase const& field, int priority, std::function<void()> function)
{
    QvFile* const file = archive.getCurrentFile();
    if (!file) {
        return false;
    }
    file->addPostProcess(
        [isAlive = Qv::QvWeakPtr<QvData::RefCheck>(field._getRefCheck()), function = std::move(function)] {
            if (isAlive.get()) {
                function();
            }
        },
        priority);
    return true;
}

} // namespace QvPersistence
