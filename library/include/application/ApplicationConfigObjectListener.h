#pragma once

#include "objects/QvObject.h"

namespace QvSim {

class ApplicationConfigImplementation;

/// Tells a setup of the children that come to its object and leave it. The setup owns it.
class ApplicationConfigObjectListener : public QvObject::Listener
{
public:
    explicit ApplicationConfigObjectListener(ApplicationConfigImplementation* setup);
    ~ApplicationConfigObjectListener() override;

    void onExtensionAdded(QvObject* object, QvExtension* extension) override;
    void onExtensionRemoved(QvObject* object, QvExtension* extension) override;

private:
    ApplicationConfigImplementation* m_setup;
};

} // namespace QvSim
