#pragma once

#include "Qv/QvString.h"
#include "Qv/QvWeakPtr.h"
#include "QvData/EnumField.h"
#include "QvData/FieldArray.h"
#include "QvData/FilenameField.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "objects/QvObject.h"
#include "state/QvSimulationFileManager.h"

#include <string>
#include <vector>

namespace QvSim {

class QvSimulationFileManagerImpl;

} // namespace QvSim

namespace QvContent {

/// Loads its content files into the simulation while it is part of the application. Only the master's loader works:
/// what it loads comes to the other processes by itself. The application drives it on the simulation thread.
class ContentLoader : public QvSim::IExtension
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit ContentLoader(QvSim::QvExtension* proxy);
    ~ContentLoader() override;

    /// Loads the files once all processes are ready; until then it tries again every frame.
    void loadContent();
    /// Unloads those objects of loadContent() that are still there.
    void unloadContent();

private:
    using eLoadingStatus = QvSim::QvSimulationFileManager::eLoadingStatus;

    void loadContentLater();
    void loadFile(QvSim::QvSimulationFileManagerImpl& manager, std::string const& path, int number);

    QvData::FieldArray<QvData::Field<Qv::QvString<512>>> m_contentFiles;
    QvData::Field<eLoadingStatus> m_loadingStatus;
    std::vector<Qv::QvWeakPtr<QvSim::QvObject>> m_loadedObjects;
};

} // namespace QvContent
