/*
 * Keeps a file's sections, the objects in it that paths can refer to, and the functions that wait
 * until its content has been transferred. The file owns its sections and deletes them, but it only
 * observes the objects: it subscribes to their destruction, so that none stays listed as a
 * dangling pointer.
 */
#include "files/QvFile.h"

#include "Qv/AllSteps.h"
#include "Qv/QvBaseReference.h"
#include "files/QvFileSection.h"

#include <algorithm>
#include <utility>

namespace QvPersistence {

QvFile::QvFile()
{
    setName("QvFile");
}

QvFile::~QvFile()
{
    clear();
}

void QvFile::addSection(QvFileSection* section)
{
    if (!contains(section)) {
        m_sections.push_back(section);
    }
}

// The section is not deleted; the caller has to take care of it from now on.
void QvFile::removeSection(QvFileSection* section)
{
    m_sections.eraseOnce(section);
}

bool QvFile::contains(QvFileSection* section) const
{
    return std::find(m_sections.begin(), m_sections.end(), section) != m_sections.end();
}

void QvFile::clearSections()
{
    // The list is emptied before the first deletion, so code that a destructor calls finds no
    // deleted section in it.
    for (QvFileSection* const section : std::exchange(m_sections, {})) {
        delete section;
    }
    clearReferencableObjects();
}

void QvFile::clear()
{
    clearSections();
    m_callbacks.clear();
    m_description.clear();
    m_information.clear();
}

void QvFile::registerReferencableObject(Qv::QvBase* object)
{
    if (object &&
        std::find(m_referencableObjects.begin(), m_referencableObjects.end(), object) == m_referencableObjects.end()) {
        m_referencableObjects.push_back(object);
        object->addSubscriber(Qv::QvBase::eDestroyed, this);
    }
}

void QvFile::clearReferencableObjects()
{
    for (Qv::QvBase* const object : std::exchange(m_referencableObjects, {})) {
        object->removeSubscriber(Qv::QvBase::eDestroyed, this);
    }
}

void QvFile::notify(int, Qv::QvBase* object)
{
    m_referencableObjects.eraseAll(object);
}

void QvFile::addPostProcess(std::function<void()> function, int priority)
{
    m_callbacks[priority].push_back(std::move(function));
}

// Lower priorities run first. A function may add others for its own or a later priority; one that
// is added for an earlier priority is dropped without a call.
void QvFile::processCallbacks()
{
    // Functions may add others: iterators of the map and the lists stay valid.
    for (auto const& [priority, functions] : m_callbacks) {
        for (std::function<void()> const& function : functions) {
            function();
        }
    }
    m_callbacks.clear();
}

void QvFile::setCurrentFilename(std::string const& filename)
{
    if (m_currentFilename.empty()) {
        m_currentFilename = filename;
    }
}

void QvFile::_cleanupAfterLoading()
{
    Qv::AllSteps cleanups;
    // Each section returns to the list just before its own cleanup, so it can remove itself there
    // without disturbing the loop.
    for (QvFileSection* const section : std::exchange(m_sections, {})) {
        m_sections.push_back(section);
        cleanups.run([&] { section->cleanupAfterLoading(this); });
    }
    Qv::QvBaseReference::clearCache();
    cleanups.finish();
}

} // namespace QvPersistence
