/*
 * Completes the export that lets archives store NoteSection through base pointers.
 */
#include "NoteSection.h"

BOOST_CLASS_EXPORT_IMPLEMENT(NoteSection)
