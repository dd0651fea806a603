#pragma once

#include "Qv/QvSmartPtr.h"

namespace QvSim {

class QvExtension;

/// Keeps an extension alive and in its application while this handle exists, even after the extension has left its
/// object: listeners that are told of its removal may need the services of the application to release it. Belongs to
/// the extension's thread.
class HeldInApplication
{
public:
    explicit HeldInApplication(QvExtension* extension);
    HeldInApplication(HeldInApplication&&) noexcept = default;
    HeldInApplication& operator=(HeldInApplication&&) = delete;
    ~HeldInApplication();

    QvExtension* get() const { return m_extension.get(); }

private:
    Qv::QvSmartPtr<QvExtension> m_extension;
};

} // namespace QvSim
