#pragma once

#include "package/app_description.h"

namespace rung {

constexpr std::string_view manifestName = "AndroidManifest.xml";
constexpr std::string_view androidNamespacePrefix = "android";
constexpr std::string_view androidNamespace = "http://schemas.android.com/apk/res/android";

/// The numbers are those of Android's typed values.
enum class AttributeType : uint8_t {
  Reference = 1,
  String = 3,
  Decimal = 16,
  Hexadecimal = 17,
  Boolean = 18,
};

struct ManifestAttribute {
  std::string_view name;
  uint32_t resourceId = 0;  // of the framework; 0 for an attribute outside its namespace
  AttributeType type = AttributeType::String;
  std::string text;   // String
  int64_t value = 0;  // all others; a boolean is 0 or 1
};

struct ManifestElement {
  std::string_view name;
  std::vector<ManifestAttribute> attributes;
  std::vector<ManifestElement> children;
};

/// The manifest of an app with one native activity, which loads the program's library.
ManifestElement buildManifest(const AppDescription& app);

/// Android's binary XML.
Bytes encodeBinaryXml(const ManifestElement& root);

}  // namespace rung
