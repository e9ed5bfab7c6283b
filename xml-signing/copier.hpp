#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/xml.hpp"
#include "xml-signing/copy.hpp"

namespace vezuz_izev {

enum class Kept { no, yes };

// Where the document's own declaration is not kept, white space may stand before it.
enum class Declaration {
  kept,
  dropped,
  replaced,  // the copy begins with <?xml version="1.0" encoding="utf-8"?>, and no line end
};

enum class Cdata { as_read, as_text };     // as text: & < > " ' become their entities
enum class EmptyTags { as_read, opened };  // opened: <a b="1" /> becomes <a b="1" ></a>
enum class StartTags { as_read, tidied };  // tidied: one space before each attribute, double quotes

enum class XmlChecks {
  // Also refuses what verifiers would: undeclared and reserved prefixes, xmlns:p="", an attribute that stands
  // twice under two prefixes of one namespace, and a kept declaration that names an encoding in which the
  // text would read otherwise.
  for_verifiers,
  well_formed,
};

// Whatever the habits, text and references stay as they are written, end tags lose their white space, and a
// byte order mark is left out.
struct CopyHabits {
  Declaration declaration = Declaration::kept;
  Kept comments = Kept::yes;
  Kept instructions = Kept::yes;
  Cdata cdata = Cdata::as_read;
  EmptyTags empty_tags = EmptyTags::opened;
  StartTags start_tags = StartTags::as_read;
  XmlChecks checks = XmlChecks::for_verifiers;
};

// Copies a document, and stops before each tag so that its caller can look, change and mark. The document
// must outlive the copier.
class XmlCopier {
 public:
  XmlCopier(std::string_view xml, CopyHabits habits);
  ~XmlCopier();

  // False at the end and at the first fault. Every element opens and closes, <a/> too.
  bool next_tag();

  // Copies what is left. Fails at the first fault; whether the marks were set is the caller's to know.
  XmlResult<XmlCopy> finish();

  // The tag at hand. Its element is on the path, and its declarations are in force, also when it closes.
  bool opens() const;
  bool closes() const { return !opens(); }
  bool is_empty_tag() const;  // read as <a/>
  std::string_view name() const { return path().back(); }
  std::string_view local_name() const { return xml_local_name(name()); }
  std::size_t depth() const { return path().size(); }  // 1 for the root
  const std::vector<std::string_view>& path() const;   // names with their prefixes, outermost first
  const XmlNamespaces& namespaces() const;

  bool path_is(std::span<const std::string> names) const;           // with their prefixes
  bool path_begins_with(std::span<const std::string> names) const;  // with their prefixes
  bool path_ends_with(std::initializer_list<std::string_view> local_names) const;
  bool is_inside(std::string_view local_name) const;  // of any ancestor

  // While a tag opens: its attributes with their values as written, changes included.
  const std::vector<XmlAttribute>& attributes();
  std::optional<std::string_view> attribute(std::string_view name);
  std::optional<std::string_view> first_id();  // of the first attribute that `is_id_attribute`

  // While a tag opens: changes.
  void add_attribute(std::string_view name, std::string_view value);  // last, with & < > " ' escaped
  void leave_out_element();                                           // with all in it; it does not close

  // Tidies the tag and gives every Id attribute this value; a tag without one gets `id`.
  void set_id(std::string_view value);

  // `free_xml_id` of the document, the Ids of the tag at hand aside. The first answer for a name stands.
  std::string free_id(std::string_view wanted);

  // Of each mark the first counts: a document with two such places is the caller's to refuse.
  //
  // While a tag opens: this is the element that the signature refers to. Some portals expect the declarations
  // that it inherits repeated on it, behind its attributes and in the order of their names.
  enum class Inherited { left_alone, repeated };
  void mark_reference(Inherited namespaces = Inherited::left_alone);

  // While a tag closes: the signature will be this element's last child, or the only child of a new last
  // child without attributes. An empty tag is opened for it.
  void mark_signature();
  void mark_signature_in_new_child(std::string_view name);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace vezuz_izev
