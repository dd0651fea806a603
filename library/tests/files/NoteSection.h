#pragma once

#include "archives/Storable.h"
#include "files/QvFile.h"
#include "files/QvFileSection.h"

#include <boost/serialization/string.hpp>

#include <functional>
#include <string>
#include <vector>

/// A section with a text, which tells what the file does with it.
class NoteSection : public QvPersistence::QvFileSection
{
public:
    NoteSection()
    {
        setName("note");
        ++sAlive;
    }

    ~NoteSection() override { --sAlive; }

    char const* getClassName() const override { return "NoteSection"; }

    void declareReferencableObjects(QvPersistence::QvFile* file) override
    {
        sCalls.push_back(text + " declares");
        file->registerReferencableObject(this);
    }

    void prepareBeforeSaving(QvPersistence::QvFile*, int) override { sCalls.push_back(text + " prepares"); }

    void cleanupAfterLoading(QvPersistence::QvFile*) override { sCalls.push_back(text + " cleans up"); }

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        using boost::serialization::make_nvp;
        archive& make_nvp("QvFileSection", boost::serialization::base_object<QvPersistence::QvFileSection>(*this));
        archive& make_nvp("text", text);
        archive.addPostProcess([text = text] { sCalls.push_back(text + " finishes"); });
        if (sOnStored) {
            sOnStored();
        }
    }

    std::string text;

    static inline int sAlive = 0;
    static inline std::vector<std::string> sCalls;
    /// Runs at the end of every section that is read or written.
    static inline std::function<void()> sOnStored;
};

BOOST_CLASS_EXPORT_KEY2(NoteSection, "NoteSection")
