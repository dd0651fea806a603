#include "TextIndex.h"

namespace QvSim {

TextIndex::TextIndex(Texts& texts)
    : m_texts(texts)
{
    // As for a connection, the changes now reach the root whether somebody observes them or not.
    m_texts._setParentHasConnections(true);
}

bool TextIndex::contains(std::string const& text)
{
    if (!isInStep()) {
        clear();
    }
    for (; m_count < m_texts.size(); ++m_count) {
        m_last = &m_texts[m_count];
        m_known.insert(m_texts[m_count].getValue());
    }
    return m_known.contains(text);
}

void TextIndex::onChanged(QvData::FieldBase const& changed)
{
    bool const isText = changed.getParent() == &m_texts && &changed != &m_texts.getSizeField();
    // A new text is the last one when it gets its value, and not known yet.
    bool const isNew = m_count < m_texts.size() && &changed == &m_texts[m_texts.size() - 1];
    if (!isInStep() || (isText && !isNew)) {
        clear();
    }
}

/// Whatever comes or goes among the known texts moves the last of them.
bool TextIndex::isInStep() const
{
    return m_count == 0 || (m_count <= m_texts.size() && &m_texts[m_count - 1] == m_last);
}

void TextIndex::clear()
{
    m_known.clear();
    m_count = 0;
}

} // namespace QvSim
