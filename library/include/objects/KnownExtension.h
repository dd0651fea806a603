#pragma once

#include "Qv/QvSmartPtr.h"

namespace QvSim {

class QvExtension;

/// An extension whose end somebody has to hear of. Until all have heard, it lives and stays in its application, also
/// outside its object: they may need the application's services to let it go. Belongs to the extension's thread.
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
