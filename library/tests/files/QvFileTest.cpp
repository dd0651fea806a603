/*
 * Checks that files survive saving and loading in binary, XML and JSON form, that failures are
 * reported, and that a failed save spares the old file. The tests build files from NoteSection
 * objects, whose static call list, hook and live counter show in which order a file works and
 * whether it frees its sections. The fixture resets hook and list after each test, because the
 * whole process shares them. One test compares complete files with fixed contents, so
 * makeFields(), binaryFields() and the XML and JSON texts have to agree.
 */
#include "files/QvFile.h"

#include "../archives/Bytes.h"
#include "NoteSection.h"
#include "Qv/QvBaseReference.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/FieldArray.h"
#include "QvData/Vector.h"
#include "QvPlatform/QvVersion.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "files/QvMagicTag.h"
#include "files/Scramble.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>
#include <stdexcept>
#include <string>
#include <sys/resource.h>

namespace {

using QvPersistence::QvArchive;
using QvPersistence::QvFile;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using FilePtr = Qv::QvSmartPtr<QvFile>;

constexpr int kBinary = 0;
constexpr int kJson = QvArchive::eJson;
constexpr int kXml = QvArchive::eXml;

// A file that cannot be opened gives an empty string and no error.
std::string readFile(std::string const& path)
{
    std::ifstream stream(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

class QvFileTest : public testing::Test
{
protected:
    ~QvFileTest() override
    {
        NoteSection::sOnStored = nullptr;
        NoteSection::sCalls.clear();
    }

    static FilePtr makeFile(std::initializer_list<char const*> texts)
    {
        FilePtr file(new QvFile);
        for (char const* const text : texts) {
            // The file takes over the section: nothing here deletes it, and tests check that
            // sAlive is 0 once their files are gone.
            auto* const section = new NoteSection;
            section->text = text;
            file->addSection(section);
        }
        return file;
    }

    static NoteSection& noteOf(QvFile const& file) { return dynamic_cast<NoteSection&>(*file.getSections()[0]); }

    static std::string textsOf(QvFile const& file)
    {
        std::string texts;
        for (QvPersistence::QvFileSection* const section : file.getSections()) {
            texts += dynamic_cast<NoteSection&>(*section).text + " ";
        }
        return texts;
    }

    static std::string save(int flags)
    {
        std::ostringstream stream;
        EXPECT_TRUE(makeFile({"a", "b"})->save(stream, "x", flags));
        // The calls made by this preparation would otherwise show up in a test's expectations.
        NoteSection::sCalls.clear();
        return stream.str();
    }

    /// What load() has to say about the bytes.
    static std::string errorOf(std::string const& bytes)
    {
        std::istringstream stream(bytes);
        // The file has a section before, so this also covers loading into a used file. Whatever
        // the bytes are, the return value, isValid() and an empty message have to agree.
        FilePtr const file = makeFile({"old"});
        bool const isLoaded = file->load(stream, "x", 0);
        EXPECT_EQ(isLoaded, file->isValid());
        EXPECT_EQ(isLoaded, file->getLastErrorMessage().empty());
        return file->getLastErrorMessage();
    }

    TemporaryFolder folder;
    std::string const path = folder.directory().file("a.qvo").toNativePath();
};

TEST_F(QvFileTest, KeepsSectionsInEveryForm)
{
    for (int const flags : {kBinary, kJson, kXml, kXml | kJson}) {
        SCOPED_TRACE(flags);
        FilePtr const file = makeFile({"a", "b"});
        file->setFileType(QvFile::eObject);
        EXPECT_TRUE(file->save(path, flags, ""));
        // Saving goes through the sections in whole passes: first both prepare, then both declare,
        // and the postponed work finishes once both are written.
        EXPECT_THAT(NoteSection::sCalls,
            ElementsAre("a prepares", "b prepares", "a declares", "b declares", "a finishes", "b finishes"));
        NoteSection::sCalls.clear();

        FilePtr const copy(new QvFile);
        // The flags are 0 for every form, so load() has to find the form in the file itself.
        EXPECT_TRUE(copy->load(path, 0, "")) << copy->getLastErrorMessage();
        EXPECT_EQ(textsOf(*copy), "a b ");
        EXPECT_EQ(copy->getFileType(), QvFile::eObject);
        EXPECT_THAT(NoteSection::sCalls,
            ElementsAre("a declares", "b declares", "a finishes", "b finishes", "a cleans up", "b cleans up"));
        NoteSection::sCalls.clear();
        EXPECT_EQ(QvFile::GetFileType(path), QvFile::eObject);
    }
    EXPECT_EQ(NoteSection::sAlive, 0);
}

/// A car with a field that has everything, an array and a vector.
std::unique_ptr<QvData::FieldBase> makeFields()
{
    using namespace QvData;
    // These values return in binaryFields() and in the XML and JSON texts, so a change here needs
    // the same change there.
    auto car = std::make_unique<Container>("car", nullptr);
    auto* const speed = new Field<double>("speed", 2.5, car.get());
    speed->setValidRange(0, 300);
    speed->setPhysicalDimension(Qv::QvPhysicalDimension::kLinearSpeed);
    speed->setDescription("in km/h");
    speed->setVisible(false);
    auto* const gears = new FieldArray<Field<int>>("gears", car.get());
    gears->resize(1);
    (*gears)[0] = 4;
    auto* const teeth = new Vector<short>("teeth", car.get());
    teeth->setElements({-5, 7});
    for (FieldBase* const field : std::initializer_list<FieldBase*>{car.get(), speed, gears, teeth}) {
        field->_setDeletable(true);
    }
    return car;
}

/// What binary files hold of these, behind other objects.
std::string binaryFields()
{
    // The tracking flag and the version, both 0; the XML shows them as tracking_level and version.
    std::string const noClassInfo = number(0, 1) + number(0, 8);
    // Class number -1 in 16 bits, which marks a null pointer as class_id="-1" does in the XML.
    std::string const null = number(0xffff, 2);
    auto const pointer = [](int classID, char const* className, unsigned int version, int id) {
        // A class is described in full only where it first appears: number, name, tracking flag
        // and version. The number of the object follows. Later objects of the class give just the
        // two numbers.
        return number(classID, 2) + text(className) + number(1, 1) + number(version, 8) + number(id, 4);
    };
    // Type, the mark of a short form, dimension, visible.
    auto const description = [](int type, int dimension, bool isVisible, std::string const& words) {
        // The mark is 0 here, so dimension, visibility and words follow. Where it is 1 they are
        // left out, as in internals and gear.
        return number(type, 4) + number(0, 1) + number(dimension, 4) + number(isVisible, 1) + text(words);
    };
    // Object numbers start at 3, since the file, the note and the note's base have 0, 1 and 2. The
    // last number counts the three children that follow.
    std::string const car = pointer(5, "QvData::Container", 0, 3) + number(1, 1) + number(620150922, 8) + number(4, 4) +
                            noClassInfo + text("car") + description(26, 0, true, "") + null + noClassInfo +
                            number(3, 8);
    // The first int field in the file, so it has to introduce class 11 by name; gear can then
    // refer to 11 alone.
    std::string const metaData = pointer(11, "QvData::Field_int_", 620170120, 10) + number(11, 4) + text("MetaData") +
                                 description(1, 0, true, "") + null + number(64, 4) + number(0, 1);
    // Extra data that belongs to speed: a container of the known class 5, in short form, with the
    // metadata as its single child.
    std::string const internals = number(8, 2) + number(1, 1) + number(0, 8) + number(7, 4) + number(5, 2) +
                                  number(8, 4) + number(9, 4) + text("InternalData") + number(26, 4) + number(1, 1) +
                                  null + number(1, 8) + metaData;
    // The long numbers are the bits of doubles: 0x4004000000000000 is 2.5, the value, and
    // 0x4072c00000000000 is 300, the upper bound. Between them are the flag for a range and the
    // lower bound 0.
    std::string const speed = pointer(10, "QvData::Field_Qv::QvReal_", 620170120, 5) + number(6, 4) + text("speed") +
                              description(3, 6, false, "in km/h") + internals + number(0x4004000000000000, 8) +
                              number(1, 1) + number(0, 8) + number(0x4072c00000000000, 8);
    // Class 11 is known since the metadata, so no name is needed. The element is called "0" after
    // its index and holds 4 without a range.
    std::string const gear = number(11, 2) + number(15, 4) + number(16, 4) + text("0") + number(1, 4) + number(1, 1) +
                             null + number(4, 4) + number(0, 1);
    std::string const gears = pointer(12, "QvData_FieldArray_int", 0, 12) + number(13, 4) + number(14, 4) +
                              text("gears") + description(26, 0, true, "") + null + number(0, 8) + noClassInfo +
                              number(1, 8) + gear;
    // Elements take 16 bits each, so -5 is 65536 - 5 = 0xfffb.
    std::string const teeth = pointer(14, "QvData_Vector_short", 0, 17) + number(18, 4) + text("teeth") +
                              description(31, 0, true, "") + null + noClassInfo + number(2, 8) + number(0xfffb, 2) +
                              number(7, 2);
    return car + speed + gears + teeth;
}

/// Files of this release stay as they are for good.
TEST_F(QvFileTest, WritesAndReadsWholeFilesAsTheyStand)
{
    std::string const information = "who, when\n";
    std::string const name = Qv::QvVersion::QuorinVersion.getMarketingName();
    // The length of the name is a raw byte, not digits. Both change with the marketing name of the
    // version.
    std::string const tag = std::string("1") + static_cast<char>(name.size()) + "0000000001-->" + name;
    std::string const noClassInfo = number(0, 1) + number(0, 8);
    std::string const binary = "<!--QvB3UB12" + tag + Header().bytes() + number(0, 1) + number(620160428, 8) +
                               text("") + text(information) + number(1, 1) + number(520100709, 8) + number(0, 4) +
                               text("QvFile") + noClassInfo + number(1, 8) + number(3, 2) + text("NoteSection") +
                               number(1, 1) + number(0, 8) + number(1, 4) + noClassInfo + number(2, 4) + text("note") +
                               text("a") + binaryFields();
    // Classes and objects have the same numbers as in the binary file. Tabs and line breaks belong
    // to the expected bytes, since XML is compared as written.
    std::string const xml = "<!--QvB3UX12" + tag + R"(<?xml version="1.0" encoding="UTF-8" standalone="yes" ?>
<!DOCTYPE boost_serialization>
<boost_serialization signature="serialization::archive" version="14">
<File class_id="0" tracking_level="0" version="620160428">
	<Description></Description>
	<QuorinInformation>)" +
                            information + R"(</QuorinInformation>
	<Qv__QvBase class_id="1" tracking_level="1" version="520100709" object_id="_0">
		<Name>QvFile</Name>
	</Qv__QvBase>
	<Sections class_id="2" tracking_level="0" version="0">
		<size>1</size>
		<item class_id="3" class_name="NoteSection" tracking_level="1" version="0" object_id="_1">
			<QvFileSection class_id="4" tracking_level="0" version="0">
				<Qv__QvBase object_id="_2">
					<Name>note</Name>
				</Qv__QvBase>
			</QvFileSection>
			<text>a</text>
			<fields class_id="5" class_name="QvData::Container" tracking_level="1" version="0" object_id="_3">
				<FieldBase class_id="6" tracking_level="1" version="620150922" object_id="_4">
					<name class_id="7" tracking_level="0" version="0">
						<id>car</id>
					</name>
					<datatype>26</datatype>
					<minimal>0</minimal>
					<dimension>0</dimension>
					<visible>1</visible>
					<description></description>
					<fieldinternal class_id="-1"></fieldinternal>
				</FieldBase>
				<Children class_id="9" tracking_level="0" version="0">
					<size>3</size>
					<item class_id="10" class_name="QvData::Field_Qv::QvReal_" tracking_level="1" version="620170120" object_id="_5">
						<FieldBase object_id="_6">
							<name>
								<id>speed</id>
							</name>
							<datatype>3</datatype>
							<minimal>0</minimal>
							<dimension>6</dimension>
							<visible>0</visible>
							<description>in km/h</description>
							<fieldinternal class_id="8" tracking_level="1" version="0" object_id="_7">
								<Internals class_id_reference="5" object_id="_8">
									<FieldBase object_id="_9">
										<name>
											<id>InternalData</id>
										</name>
										<datatype>26</datatype>
										<minimal>1</minimal>
										<fieldinternal class_id="-1"></fieldinternal>
									</FieldBase>
									<Children>
										<size>1</size>
										<item class_id="11" class_name="QvData::Field_int_" tracking_level="1" version="620170120" object_id="_10">
											<FieldBase object_id="_11">
												<name>
													<id>MetaData</id>
												</name>
												<datatype>1</datatype>
												<minimal>0</minimal>
												<dimension>0</dimension>
												<visible>1</visible>
												<description></description>
												<fieldinternal class_id="-1"></fieldinternal>
											</FieldBase>
											<value>64</value>
											<Has_Range>0</Has_Range>
										</item>
									</Children>
								</Internals>
							</fieldinternal>
						</FieldBase>
						<value>2.50000000000000000e+00</value>
						<Has_Range>1</Has_Range>
						<Minimum>0.00000000000000000e+00</Minimum>
						<Maximum>3.00000000000000000e+02</Maximum>
					</item>
					<item class_id="12" class_name="QvData_FieldArray_int" tracking_level="1" version="0" object_id="_12">
						<Container object_id="_13">
							<FieldBase object_id="_14">
								<name>
									<id>gears</id>
								</name>
								<datatype>26</datatype>
								<minimal>0</minimal>
								<dimension>0</dimension>
								<visible>1</visible>
								<description></description>
								<fieldinternal class_id="-1"></fieldinternal>
							</FieldBase>
							<Children>
								<size>0</size>
							</Children>
						</Container>
						<Array class_id="13" tracking_level="0" version="0">
							<size>1</size>
							<item class_id_reference="11" object_id="_15">
								<FieldBase object_id="_16">
									<name>
										<id>0</id>
									</name>
									<datatype>1</datatype>
									<minimal>1</minimal>
									<fieldinternal class_id="-1"></fieldinternal>
								</FieldBase>
								<value>4</value>
								<Has_Range>0</Has_Range>
							</item>
						</Array>
					</item>
					<item class_id="14" class_name="QvData_Vector_short" tracking_level="1" version="0" object_id="_17">
						<FieldBase object_id="_18">
							<name>
								<id>teeth</id>
							</name>
							<datatype>31</datatype>
							<minimal>0</minimal>
							<dimension>0</dimension>
							<visible>1</visible>
							<description></description>
							<fieldinternal class_id="-1"></fieldinternal>
						</FieldBase>
						<values class_id="15" tracking_level="0" version="0">
							<size>2</size>
							<item>-5</item>
							<item>7</item>
						</values>
					</item>
				</Children>
			</fields>
		</item>
	</Sections>
</File>
</boost_serialization>

)";
    // JSON keeps less: speed is just 2.5, with no range, dimension or description. The list of
    // sections has no class number, so the note's class is 2 where the other forms have 3.
    std::string const json = "<!--QvB3UJ12" + tag + R"({
   "File" : {
      "Description" : "",
      "QuorinInformation" : "who, when\n",
      "Qv__QvBase" : {
         "Name" : "QvFile",
         "class_id" : 1,
         "class_version" : 520100709,
         "object_id" : 0,
         "tracking" : true
      },
      "Sections" : [
         {
            "QvFileSection" : {
               "Qv__QvBase" : {
                  "Name" : "note",
                  "object_id" : 2
               },
               "class_id" : 3,
               "tracking" : false
            },
            "class_id" : 2,
            "class_name" : "NoteSection",
            "fields" : {
               "class_id" : 4,
               "class_name" : "QvData::Container",
               "gears" : [ 4 ],
               "object_id" : 3,
               "speed" : 2.5,
               "teeth" : {
                  "Vector" : [ -5, 7 ]
               },
               "tracking" : true
            },
            "object_id" : 1,
            "text" : "a",
            "tracking" : true
         }
      ],
      "class_id" : 0,
      "class_version" : 620160428,
      "tracking" : false
   }
}
)";
    // What one form writes, and how the information looks in it; JSON shows the line break as a
    // backslash and an n. The file is a reference, so the strings above have to outlive the loop.
    struct Form
    {
        int flags;
        std::string const& file;
        std::string information;
    };
    for (auto const& [flags, expected, shownInformation] :
        {Form{kBinary, binary, information}, Form{kXml, xml, information}, Form{kJson, json, "who, when\\n"}}) {
        SCOPED_TRACE(flags);
        std::ostringstream out;
        FilePtr const original = makeFile({"a"});
        noteOf(*original).fields = makeFields();
        EXPECT_TRUE(original->save(out, "x", flags));
        // The information tells of this program and this moment; its length stands before it in binary files.
        std::string written = out.str();
        std::size_t const start = written.find("Ostrim Kalvenworks Inc. Quorin Tavrel 2020.3 2020.3.0 filesTests ");
        ASSERT_NE(start, std::string::npos);
        // What follows the nine characters of "who, when": the line break as this form writes it.
        // The information in the file is taken to reach up to the first one.
        std::string const end = shownInformation.substr(9);
        std::size_t const length = written.find(end, start) + end.size() - start;
        written.replace(start, length, shownInformation);
        // The count is checked against the real text first, then set to the 10 of the shorter one,
        // or the comparison of the whole file would fail on it.
        if (flags == kBinary) {
            EXPECT_EQ(written.substr(start - 8, 8), number(length, 8));
            written.replace(start - 8, 8, number(information.size(), 8));
        }
        // The layout of JSON is left open: blanks and line breaks are dropped on both sides, even
        // inside strings. The other forms are compared byte by byte.
        auto const compact = [flags = flags](std::string text) {
            std::erase_if(text, [&](char c) { return flags == kJson && (c == ' ' || c == '\n'); });
            return text;
        };
        EXPECT_EQ(compact(written), compact(expected));

        // Reads the expected text, not what was just written, so that existing files are shown to
        // load even if the writer changes.
        std::istringstream in(expected);
        FilePtr const file(new QvFile);
        EXPECT_TRUE(file->load(in, "x", 0)) << file->getLastErrorMessage();
        EXPECT_EQ(textsOf(*file), "a ");
        ASSERT_TRUE(noteOf(*file).fields);
        // JSON does not tell integers of 16 bits from others.
        QvData::FieldBase const& fields = *noteOf(*file).fields;
        EXPECT_EQ(fields.isEqual(*makeFields()), flags != kJson);
        EXPECT_TRUE(fields["speed"].isEqual((*makeFields())["speed"]));
        EXPECT_TRUE(fields["gears"].isEqual((*makeFields())["gears"]));
    }
}

TEST_F(QvFileTest, RunsWhatWasLeftToDoByPriority)
{
    std::string order;
    FilePtr const file(new QvFile);
    // Smaller numbers run first, whatever the order of adding. "c" is added while "b" runs and
    // still gets its turn in the same call, ahead of "d". The second call must find nothing left
    // to run.
    file->addPostProcess([&] { order += 'd'; }, 2147483647);
    file->addPostProcess(
        [&] {
            order += 'b';
            file->addPostProcess([&] { order += 'c'; }, 1000);
        },
        1000);
    file->addPostProcess([&] { order += 'a'; }, 0);
    file->processCallbacks();
    file->processCallbacks();
    EXPECT_EQ(order, "abcd");

    // An empty function throws when its turn comes. After clear() a further call must not throw.
    file->addPostProcess(nullptr, 0);
    EXPECT_THROW(file->processCallbacks(), std::bad_function_call);
    file->clear();
    file->processCallbacks();
}

TEST_F(QvFileTest, ReferencesInAFileArePathsBelowIt)
{
    FilePtr const file = makeFile({"a"});
    Qv::QvBase* const section = file->getSections()[0];
    // Null and a second registration of the same object add nothing, so one entry remains.
    file->registerReferencableObject(nullptr);
    file->registerReferencableObject(section);
    file->registerReferencableObject(section);
    EXPECT_EQ(file->getReferencableObjects().size(), 1u);
    Qv::QvBaseReference const reference(section, file.get(), true);
    EXPECT_EQ(reference.getPath(), "base:///NoteSection/note");

    std::stringstream stream;
    // Each archive is a temporary that ends with its statement, so the writer is finished before
    // the reader starts on the same stream.
    QvPersistence::BinaryOutArchive(stream, 0) << reference;
    Qv::QvBaseReference copy;
    QvPersistence::BinaryInArchive(stream, 0) >> copy;
    // A reference that was read has no object yet. It finds one when parse() is given a file to
    // look in.
    EXPECT_EQ(copy.getBase(), nullptr);
    EXPECT_EQ(copy.parse(file.get()), section);

    // A removed section belongs to the caller, who has to delete it.
    file->removeSection(file->getSections()[0]);
    delete section;
    EXPECT_TRUE(file->getReferencableObjects().empty());
}

TEST_F(QvFileTest, SaysWhyItDoesNotLoad)
{
    RecordedLog const log(Qv::eLogWarn);
    // Made before the hook is set, since the hook would break this saving as well.
    std::string const good = save(kBinary);
    EXPECT_EQ(errorOf(good), "");
    EXPECT_EQ(errorOf("<?xml version=\"1.0\" encoding=\"UTF-8\" ?><x/>"),
        "File 'x' was saved using Quorin version 4.2, it cannot be used in the current version 2020.3. Please use a "
        "previous version of the Quorin Tavrel Editor to load and save your file before using it in the current "
        "version.\n");
    std::string changed = good;
    // This byte tells the form: it is B, X or J in the whole files above.
    changed[9] = '?';
    EXPECT_EQ(errorOf(changed), "QvPersistence: Cannot load , invalid format.\n");
    EXPECT_EQ(errorOf(good.substr(0, good.size() - 1)),
        "QvPersistence: An error occurred while loading:\n\ninput stream error\n");
    NoteSection::sOnStored = [] { throw 5; };
    EXPECT_EQ(errorOf(good), "QvPersistence: exception when loading\".\nx\"\n");
    // Neither the old section nor those read before the failure may be left.
    EXPECT_EQ(NoteSection::sAlive, 0);
    // One entry for each of the four failures; the good file adds none.
    EXPECT_EQ(log.messages().size(), 4u);

    FilePtr const file(new QvFile);
    EXPECT_FALSE(file->load("", 0, ""));
    EXPECT_EQ(file->getLastErrorMessage(), "QvFile: no filename was given for loading.\n");
    EXPECT_FALSE(file->load(path, 0, ""));
    EXPECT_EQ(file->getLastErrorMessage(), "QvFile: cannot open " + path + " for loading.\n");
    EXPECT_EQ(QvFile::GetFileType(path), QvFile::eUnknown);
}

TEST_F(QvFileTest, LoadsJsonWithoutAFile)
{
    std::string json = save(kJson);
    // The new key has the same length but is not the one that loading looks for. The load counts
    // as done and yet the file is not valid, so errorOf(), where both must agree, is of no use
    // here.
    json.replace(json.find("\"File\""), 6, "\"Else\"");
    std::istringstream stream(json);
    FilePtr const file = makeFile({"old"});
    EXPECT_TRUE(file->load(stream, "x", 0));
    EXPECT_FALSE(file->isValid());
}

/// Limits the size of files, which for a writer is like a full disk.
class FullDisk
{
public:
    explicit FullDisk(rlim_t bytes)
    {
        ::getrlimit(RLIMIT_FSIZE, &m_former);
        // Lowers the soft limit only. A lowered hard limit could not be raised again by an
        // ordinary process.
        rlimit const limit{bytes, m_former.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
    }

    ~FullDisk()
    {
        ::setrlimit(RLIMIT_FSIZE, &m_former);
        std::signal(SIGXFSZ, m_formerHandler);
    }

private:
    rlimit m_former;
    // Writing past the limit raises SIGXFSZ, which ends the process unless it is ignored; then the
    // write just fails. As a member initializer this runs before the constructor's body sets the
    // limit.
    void (*m_formerHandler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

TEST_F(QvFileTest, KeepsTheOldFileWhenSavingFails)
{
    RecordedLog const log(Qv::eLogWarn);
    std::string const temporary = path + ".temp";
    FilePtr const file = makeFile({"a"});
    EXPECT_FALSE(file->save("", 0, ""));
    EXPECT_EQ(file->getLastErrorMessage(), "QvFile: no filename was given for saving.\n");
    for (int const flags : {kBinary, kJson, kXml}) {
        SCOPED_TRACE(flags);
        folder.write("a.qvo", "old");
        NoteSection::sOnStored = [] { throw std::runtime_error("no"); };
        EXPECT_FALSE(file->save(path, flags, ""));
        EXPECT_EQ(file->getLastErrorMessage(), "QvPersistence: error no when saving.\n");
        // Without the hook, the failures below come from the full disk alone.
        NoteSection::sOnStored = nullptr;
        for (rlim_t const room : {0, 100}) {
            FullDisk const full(room);
            EXPECT_FALSE(file->save(path, flags, ""));
            EXPECT_EQ(file->getLastErrorMessage(), "QvPersistence: error output stream error when saving.\n");
        }
        EXPECT_EQ(readFile(path), "old");
        // A failed save must not leave its temporary file behind.
        EXPECT_FALSE(QvPlatform::File(temporary).exists());
        EXPECT_FALSE(Qv::QvBaseReference::isCacheEnabled());
        // An empty name means the last one used, even though saving there has failed. The same
        // call fails at the top of the test, when the file has no name yet.
        EXPECT_TRUE(file->save("", flags, ""));
        EXPECT_THAT(readFile(path), StartsWith("<!--Qv"));
    }

    std::string const missing = folder.directory().toNativePath() + "/missing/a.qvo";
    EXPECT_FALSE(file->save(missing, 0, ""));
    EXPECT_EQ(file->getLastErrorMessage(), "QvFile: cannot create a temporary file to save " + missing + ".\n");

    // A directory with something in it cannot be replaced by a file, so the save fails there, and
    // the temporary file has to go again.
    folder.write("taken/a.txt");
    std::string const taken = folder.directory().file("taken").toNativePath();
    EXPECT_FALSE(file->save(taken, 0, ""));
    EXPECT_THAT(file->getLastErrorMessage(), StartsWith("QvFile: cannot overwrite existing " + taken + ".\n"));
    EXPECT_FALSE(QvPlatform::File(taken + ".temp").exists());
}

TEST_F(QvFileTest, ReadsSignedObjectFiles)
{
    std::string const text(200000, 'x');
    FilePtr const file = makeFile({text.c_str()});
    file->setFileType(QvFile::eObject);
    std::stringstream plain;
    ASSERT_TRUE(file->save(plain, "x", 0));

    constexpr char kSign = 3;
    QvPersistence::QvMagicTag tag(-1, -1);
    // Loading the tag moves plain behind it, so that Scramble() takes just the rest. The changed
    // tag is saved in front without being scrambled.
    tag.load(plain);
    tag.setSigned(kSign);
    std::stringstream scrambled;
    tag.save(scrambled);
    auto const key = QvFile::getSigningKey().getBytes();
    QvPersistance::Scramble(plain, scrambled, reinterpret_cast<char const*>(key.data()), key.size(), kSign);
    std::string const bytes = scrambled.str();
    EXPECT_THAT(bytes, testing::Not(HasSubstr("QuorinTavrelFileArchiveID")));

    FilePtr const copy(new QvFile);
    EXPECT_TRUE(copy->load(scrambled, "x", 0)) << copy->getLastErrorMessage();
    EXPECT_EQ(textsOf(*copy), text + " ");

    // Files of other types are read as they are.
    std::string const state = std::string(bytes).replace(8, 1, "K");
    EXPECT_THAT(errorOf(state), HasSubstr("invalid signature"));
}

} // namespace
