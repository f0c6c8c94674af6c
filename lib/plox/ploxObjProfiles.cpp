// The storage policies of volumes that are made without one.
#include "plox/ploxObjInt.h"

namespace {

// The names by which the provider knows the parts of a policy.
#define SCHEMA "urn:storage-awareness:"
constexpr char profileSchema[] = SCHEMA "profile";
constexpr char capabilitySchema[] = SCHEMA "capability";
constexpr char typesSchema[] = SCHEMA "capability-types";
constexpr char capabilitySet[] = SCHEMA "standard-capabilities";
#undef SCHEMA

std::string Element(const std::string& name, const std::string& attributes,
                    const std::string& contents) {
    return "<" + name + attributes + ">" + contents + "</" + name + ">";
}

std::string TypeOf(const char* type) {
    return std::string(" xsi:type=\"") + type + "\"";
}

std::string SchemaOf(const char* schema) {
    return std::string(" xmlns=\"") + schema + "\"";
}

std::string Capability(const char* efficiency) {
    const std::string id = Element("id", "", "spaceEfficiency");
    const std::string value =
        Element("value",
                " xmlns:capabilityTypes=\"" + std::string(typesSchema) + "\"" +
                    TypeOf("capabilityTypes:DiscreteSet"),
                Element("values", SchemaOf(typesSchema) + TypeOf("xsd:string"), efficiency));
    return Element(
        "capability",
        " xmlns:capability=\"" + std::string(capabilitySchema) + "\"" +
            TypeOf("capability:CapabilityInstance"),
        Element("capabilityId", SchemaOf(capabilitySchema) + TypeOf("capability:CapabilityId"),
                id + Element("namespace", "", capabilitySet)) +
            Element(
                "constraint", SchemaOf(capabilitySchema) + TypeOf("capability:ConstraintInstance"),
                Element("propertyInstance", TypeOf("capability:PropertyInstance"), id + value)));
}

}  // namespace

std::string PloxObjBuiltInProfile(bool isThin) {
    const std::string user = "Temporary user handle";
    const std::string time = "2014-10-01T12:00:00Z";
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" +
           Element(
               "storageProfile",
               SchemaOf(profileSchema) + " xmlns:profile=\"" + profileSchema +
                   "\" xmlns:SOAP-ENV=\"http://schemas.xmlsoap.org/soap/envelope/\""
                   " xmlns:SOAP-ENC=\"http://schemas.xmlsoap.org/soap/encoding/\""
                   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\""
                   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"" +
                   TypeOf("profile:StorageProfile"),
               Element("constraints", TypeOf("profile:CapabilityConstraints"),
                       Element("subProfiles", TypeOf("profile:SubProfile"),
                               Capability(isThin ? "Thin" : "Thick") +
                                   Element("name", "", "Rule-Set 1"))) +
                   Element("createdBy", "", user) + Element("creationTime", "", time) +
                   Element("description", "", "") + Element("generationId", "", "0") +
                   Element("lastUpdatedBy", "", user) + Element("lastUpdatedTime", "", time) +
                   Element("name", "", isThin ? "Zandor thin profile" : "Zandor thick profile") +
                   Element("profileId", "",
                           isThin ? "7508ed62-e4a9-4cf1-9ef9-fb1f07b72bc0"
                                  : "7508ed62-e4a9-4cf1-9ef9-fb1f07b72bc1"));
}
