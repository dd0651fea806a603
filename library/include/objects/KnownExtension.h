#pragma once

#include "Qv/QvSmartPtr.h"

namespace QvSim {

class QvExtension;

/// Keeps an extension alive and in its application while this handle exists, even after the extension has left its
/// object: listeners that are told of its removal may need the services of the application to release it. Belongs to
/// the extension's thread.
class KnownExtension
{
public:
    explicit KnownExtension(QvExtension* extension);
    KnownExtension(KnownExtension&&) noexcept = default;
    KnownExtension& operator=(KnownExtension&&) = delete;
    ~KnownExtension();

    QvExtension* get() const { return m_extension.get(); }

private:
    Qv::QvSmartPtr<QvExtension> m_extension;
};

} // namespace QvSim
