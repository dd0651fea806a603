/*
 * Sets the flag behind m_deletedInTransfer, if given, when the functor is destroyed.
 */
#include "Qv/QvConnectionFunctor.h"

namespace Qv {

QvConnectionFunctor::~QvConnectionFunctor()
{
    if (m_deletedInTransfer) {
        *m_deletedInTransfer = true;
    }
}

} // namespace Qv
