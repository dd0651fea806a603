#pragma once

/// What the JSON archives agree on.
namespace QvPersistence::JsonForm {

/// Members of a JSON object that tell about the class of what it holds.
inline constexpr char kClassID[] = "class_id";
inline constexpr char kClassName[] = "class_name";
inline constexpr char kClassVersion[] = "class_version";
inline constexpr char kObjectID[] = "object_id";
inline constexpr char kTracking[] = "tracking";

inline constexpr char const* kClassInformation[] = {kClassID, kClassName, kClassVersion, kObjectID, kTracking};

/// A field that is written through a pointer has a record: an object with the members above, and with the members of
/// the field's value beside them when that is an object. Any other value stands in the record under this name, and so
/// does a container with a child that is called like one of the members.
inline constexpr char kFieldValue[] = "field_value";

/// The greatest number of values inside one another, the document included. Each level takes some nested calls, so a
/// deeper document could use up the stack.
inline constexpr int kDeepestNesting = 1000;

} // namespace QvPersistence::JsonForm
