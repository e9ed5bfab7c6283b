#include <algorithm>
#include <set>
#include <utility>

#include "pkcs11-provider/attributes.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

constexpr CK_ULONG MAX_TEMPLATE_ENTRIES = 64;
constexpr CK_ULONG MAX_VALUE_SIZE = 1 << 20;
constexpr CK_ULONG MAX_TEMPLATE_SIZE = 2 << 20;

// Where the entries of one template fail differently, the first of these is told.
constexpr CK_RV ATTRIBUTE_FAILURES[] = {CKR_BUFFER_TOO_SMALL, CKR_ATTRIBUTE_SENSITIVE,
                                        CKR_ATTRIBUTE_TYPE_INVALID};

bool is_template(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
  return count <= MAX_TEMPLATE_ENTRIES && (count == 0 || attributes);
}

bool has_readable_values(std::span<const CK_ATTRIBUTE> wanted) {
  CK_ULONG size = 0;
  for (const CK_ATTRIBUTE& attribute : wanted) {
    if (attribute.ulValueLen > MAX_VALUE_SIZE || (attribute.ulValueLen > 0 && !attribute.pValue))
      return false;
    size += attribute.ulValueLen;
  }
  return size <= MAX_TEMPLATE_SIZE;
}

bool exists(ObjectKind kind, const SlotEntry& slot) {
  return kind != ObjectKind::private_key || slot.login;
}

std::vector<CK_OBJECT_HANDLE> matching_objects(std::span<const CK_ATTRIBUTE> wanted, const SlotEntry& slot) {
  std::vector<CK_OBJECT_HANDLE> handles;
  for (const ObjectKind kind : {ObjectKind::certificate, ObjectKind::public_key, ObjectKind::private_key}) {
    const auto matches = [&](const CK_ATTRIBUTE& attribute) {
      const auto value = object_attribute_value(kind, attribute.type, slot.token);
      const ByteView asked(static_cast<const std::uint8_t*>(attribute.pValue), attribute.ulValueLen);
      return value && std::ranges::equal(*value, asked);
    };
    if (exists(kind, slot) && std::ranges::all_of(wanted, matches))
      handles.push_back(std::to_underlying(kind));
  }
  return handles;
}

CK_RV fill(CK_ATTRIBUTE& attribute, ObjectKind kind, const BackendToken& token) {
  const auto value = object_attribute_value(kind, attribute.type, token);
  if (!value) {
    attribute.ulValueLen = CK_UNAVAILABLE_INFORMATION;
    return value.error() == AttributeError::sensitive ? CKR_ATTRIBUTE_SENSITIVE : CKR_ATTRIBUTE_TYPE_INVALID;
  }
  const bool fits = !attribute.pValue || attribute.ulValueLen >= value->size();
  attribute.ulValueLen = value->size();
  if (!fits) return CKR_BUFFER_TOO_SMALL;
  if (attribute.pValue) std::ranges::copy(*value, static_cast<std::uint8_t*>(attribute.pValue));
  return CKR_OK;
}

}  // namespace

CK_RV Module::find_objects_init(CK_SESSION_HANDLE handle, const CK_ATTRIBUTE* attributes, CK_ULONG count) {
  if (!is_template(attributes, count) || !has_readable_values({attributes, count})) return CKR_ARGUMENTS_BAD;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const auto found = session_with_token(handle);
  if (!found) return found.error();

  const auto& [session, slot] = *found;
  if (session.find) return CKR_OPERATION_ACTIVE;
  session.find = FindOperation{matching_objects({attributes, count}, slot)};
  return CKR_OK;
}

CK_RV Module::find_objects(CK_SESSION_HANDLE handle, CK_OBJECT_HANDLE* objects, CK_ULONG room,
                           CK_ULONG* count) {
  // Room has no upper limit: p11tool offers 8192 places, and finds nothing where that is refused.
  if (!count || (room > 0 && !objects)) return CKR_ARGUMENTS_BAD;
  const auto lock = enter();
  if (!lock) return lock.error();
  SessionState* session = find_session(handle);
  if (!session) return CKR_SESSION_HANDLE_INVALID;
  if (!session->find) return CKR_OPERATION_NOT_INITIALIZED;

  auto& left = session->find->handles;
  const auto end = left.begin() + static_cast<std::ptrdiff_t>(std::min(room, left.size()));
  *count = static_cast<CK_ULONG>(end - left.begin());
  std::copy(left.begin(), end, objects);
  left.erase(left.begin(), end);
  return CKR_OK;
}

CK_RV Module::find_objects_final(CK_SESSION_HANDLE handle) {
  const auto lock = enter();
  if (!lock) return lock.error();
  SessionState* session = find_session(handle);
  if (!session) return CKR_SESSION_HANDLE_INVALID;
  return std::exchange(session->find, std::nullopt) ? CKR_OK : CKR_OPERATION_NOT_INITIALIZED;
}

CK_RV Module::get_attribute_value(CK_SESSION_HANDLE handle, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes,
                                  CK_ULONG count) {
  if (!is_template(attributes, count)) return CKR_ARGUMENTS_BAD;
  if (object < CERTIFICATE_OBJECT_HANDLE || object > PRIVATE_KEY_OBJECT_HANDLE)
    return CKR_OBJECT_HANDLE_INVALID;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const auto found = session_with_token(handle);
  if (!found) return found.error();
  const ObjectKind kind{object};
  if (!exists(kind, found->slot)) return CKR_OBJECT_HANDLE_INVALID;

  std::set<CK_RV> results;
  for (CK_ATTRIBUTE& attribute : std::span(attributes, count))
    results.insert(fill(attribute, kind, found->slot.token));
  for (const CK_RV failure : ATTRIBUTE_FAILURES)
    if (results.contains(failure)) return failure;
  return CKR_OK;
}

}  // namespace vezuz_izev::pkcs11_provider
