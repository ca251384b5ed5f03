/*
 * Reads and writes JSON piece by piece, without building a tree. Reader and writer each keep a
 * stack with the number of items in every open scope, which tells them where a comma belongs. On
 * top of that, ReadAllFields fills a set of registered fields from an object, and the handler of
 * any stores a value next to its registered type name, so that reading can find the matching
 * function. Malformed input ends in a fatal error that quotes the place.
 */
#include <kestro/json.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <locale>
#include <set>

namespace kestro {
namespace {

/*! \brief A character for a message. */
std::string Shown(int ch) { return ch == EOF ? "the end" : std::string(1, static_cast<char>(ch)); }

}  // namespace

JSONReader::JSONReader(std::istream* is) : is_(is) { is_->imbue(std::locale::classic()); }

// Goes to the buffer directly, so spaces are not skipped and the end of input leaves the state of
// the stream alone.
int JSONReader::NextChar() { return is_->rdbuf()->sbumpc(); }

int JSONReader::NextNonSpace() {
  int ch;
  do {
    ch = NextChar();
    if (ch == '\n') ++line_count_n_;
    if (ch == '\r') ++line_count_r_;
  } while (std::isspace(ch));
  return ch;
}

// The character put back is never a space, so no line is counted twice.
int JSONReader::PeekNextNonSpace() {
  const int ch = NextNonSpace();
  if (ch != EOF) is_->rdbuf()->sungetc();
  return ch;
}

void JSONReader::Expect(char expected) {
  const int ch = NextNonSpace();
  CHECK(ch == expected) << "Error at" << line_info() << ", Expect '" << expected << "' but get '"
                        << Shown(ch) << "'";
}

void JSONReader::BeginObject() {
  Expect('{');
  scope_counter_.push_back(0);
}

void JSONReader::BeginArray() {
  Expect('[');
  scope_counter_.push_back(0);
}

// Before the first item the next character is only looked at, since it may be the quote of a key.
// Later it has to be a comma or the closing bracket, and is consumed. The caller must have read
// the whole previous value by then.
bool JSONReader::NextObjectItem(std::string* key) {
  const bool first = scope_counter_.back() == 0;
  const int ch = first ? PeekNextNonSpace() : NextNonSpace();
  if (ch == '}') {
    // Was only peeked at, so the bracket of an empty object is still to be taken.
    if (first) NextChar();
    scope_counter_.pop_back();
    return false;
  }
  if (!first) {
    CHECK(ch == ',') << "Error at" << line_info() << ", JSON object expect '}' or ',' '"
                     << Shown(ch) << "'";
  }
  ++scope_counter_.back();
  ReadString(key);
  Expect(':');
  return true;
}

bool JSONReader::NextArrayItem() {
  const bool first = scope_counter_.back() == 0;
  const int ch = first ? PeekNextNonSpace() : NextNonSpace();
  if (ch == ']') {
    if (first) NextChar();
    scope_counter_.pop_back();
    return false;
  }
  if (!first) {
    CHECK(ch == ',') << "Error at" << line_info() << ", JSON array expect ']' or ','. Get '"
                     << Shown(ch) << "' instead";
  }
  // For [7, 8] the count goes from 0 to 1 to 2, and the closing bracket then removes it.
  ++scope_counter_.back();
  return true;
}

void JSONReader::ReadString(std::string* value) {
  Expect('"');
  std::string text;
  // The condition sees only unescaped characters: the one behind a backslash is fetched in the
  // body, so an escaped quote does not end the string.
  for (int ch; (ch = NextChar()) != '"';) {
    if (ch == EOF || ch == '\n' || ch == '\r') {
      LOG(FATAL) << "Error at" << line_info() << ", Expect '\"' but reach end of line ";
    }
    if (ch == '\\') {
      ch = NextChar();
      switch (ch) {
        case 'r':
          ch = '\r';
          break;
        case 'n':
          ch = '\n';
          break;
        case 't':
          ch = '\t';
          break;
        case '\\':
        case '"':
          break;
        default:
          LOG(FATAL) << "unknown string escape \\" << Shown(ch) << ", error at" << line_info();
      }
    }
    text += static_cast<char>(ch);
  }
  *value = std::move(text);
}

// Looks at the state of the stream only, so it belongs right behind the extraction of a number.
void JSONReader::CheckNumber() const {
  CHECK(!is_->fail()) << "Error at" << line_info() << ", Expect number";
}

// Takes up to 63 characters of the rest of the line out of the stream, so it is for messages after
// which reading stops. The larger count is used because a line end of \r\n raises both.
std::string JSONReader::line_info() const {
  char rest[64] = "";
  is_->getline(rest, sizeof(rest));
  return " Line " + std::to_string(std::max(line_count_r_, line_count_n_)) + ", around ^`" + rest +
         "`";
}

JSONWriter::JSONWriter(std::ostream* os) : os_(os) { os_->imbue(std::locale::classic()); }

void JSONWriter::BeginObject(bool multi_line) { BeginScope('{', multi_line); }
void JSONWriter::BeginArray(bool multi_line) { BeginScope('[', multi_line); }
void JSONWriter::EndObject() { EndScope('}'); }
void JSONWriter::EndArray() { EndScope(']'); }

void JSONWriter::BeginScope(char bracket, bool multi_line) {
  *os_ << bracket;
  scope_multi_line_.push_back(multi_line);
  scope_counter_.push_back(0);
}

void JSONWriter::EndScope(char bracket) {
  CHECK(!scope_counter_.empty()) << "No array or object is open";
  // Looked up before the scope is removed, while the line break follows afterwards, so that the
  // bracket is indented like the surrounding scope. An empty scope stays on one line.
  const bool on_own_line = scope_multi_line_.back() && scope_counter_.back() != 0;
  scope_multi_line_.pop_back();
  scope_counter_.pop_back();
  if (on_own_line) WriteSeperator();
  *os_ << bracket;
}

void JSONWriter::WriteSeperator() {
  // Without an open scope a break is written too: it puts the last bracket of a multi-line
  // document on its own line. Inside two scopes the indentation is 4 spaces.
  if (scope_multi_line_.empty() || scope_multi_line_.back()) {
    *os_ << '\n' << std::string(scope_multi_line_.size() * 2, ' ');
  }
}

void JSONWriter::WriteElementPrefix() {
  if (scope_counter_.back()++ != 0) *os_ << ", ";
  WriteSeperator();
}

void JSONWriter::WriteKey(const std::string& key) {
  WriteElementPrefix();
  WriteString(key);
  *os_ << ": ";
}

// Escapes just the five characters that ReadString turns back, so that a string survives writing
// and reading.
void JSONWriter::WriteString(const std::string& value) {
  std::string text = "\"";
  for (const char c : value) {
    switch (c) {
      case '\t':
        text += "\\t";
        break;
      case '\n':
        text += "\\n";
        break;
      case '\r':
        text += "\\r";
        break;
      case '"':
        text += "\\\"";
        break;
      case '\\':
        text += "\\\\";
        break;
      default:
        text += c;
    }
  }
  *os_ << text << '"';
}

void JSONObjectReadHelper::ReadAllFields(JSONReader* reader) {
  std::set<std::string> visited;
  std::string key;
  reader->BeginObject();
  while (reader->NextObjectItem(&key)) {
    const auto field = map_.find(key);
    if (field == map_.end()) {
      std::string candidates;
      for (const auto& [name, entry] : map_) candidates += '"' + name + "\"\n";
      LOG(FATAL) << "JSONReader: Unknown field " << key << ", candidates are: \n" << candidates;
    }
    // The function has to consume exactly the value, since the next step expects a comma or the
    // closing bracket.
    field->second.func(reader, field->second.value);
    visited.insert(key);
  }
  // Can be checked only after the closing bracket, as fields may come in any order. The function
  // of an absent optional field is not called.
  for (const auto& [name, entry] : map_) {
    CHECK(entry.optional || visited.count(name) != 0)
        << "JSONReader: Missing field \"" << name << "\"\n At " << reader->line_info();
  }
}

namespace json {

void Handler<any>::Write(JSONWriter* writer, const any& value) {
  const AnyJSONManager& manager = AnyJSONManager::Global();
  const auto type_name = manager.type_name_.find(value.type());
  CHECK(type_name != manager.type_name_.end())
      << "Type " << value.type().name() << " has not been registered via KESTRO_JSON_ENABLE_ANY";
  writer->BeginArray(false);
  writer->WriteArrayElement(type_name->second);
  // The value goes through the registered writer, so its comma is written here.
  writer->WriteElementPrefix();
  manager.type_map_.at(type_name->second).writer(writer, value);
  writer->EndArray();
}

void Handler<any>::Read(JSONReader* reader, any* value) {
  std::string type_name;
  reader->BeginArray();
  CHECK(reader->NextArrayItem()) << "invalid any json format";
  reader->ReadString(&type_name);
  const auto& types = AnyJSONManager::Global().type_map_;
  const auto type = types.find(type_name);
  CHECK(type != types.end()) << "Typename " << type_name
                             << " has not been registered via KESTRO_JSON_ENABLE_ANY";
  CHECK(reader->NextArrayItem()) << "invalid any json format";
  // Filled first and swapped in at the end, so that a failure leaves the caller's value as it was.
  any fresh;
  type->second.reader(reader, &fresh);
  // Also consumes the closing bracket and closes the scope, besides refusing a third item.
  CHECK(!reader->NextArrayItem()) << "invalid any json format";
  value->swap(fresh);
}

// Made at first use, so that it is there for registrations during static initialization, and never
// destroyed.
AnyJSONManager& AnyJSONManager::Global() {
  static auto* const inst = new AnyJSONManager;
  return *inst;
}

AnyJSONManager& AnyJSONManager::Enable(std::type_index tp, const std::string& type_name,
                                       const Entry& entry) {
  // Repeating a registration is harmless and keeps the first entry. Otherwise type and name must
  // both be new, which keeps the two maps one-to-one.
  if (type_name_.count(tp) != 0) {
    CHECK(type_name_.at(tp) == type_name)
        << "Type has already been registered as another typename " << type_name_.at(tp);
    return *this;
  }
  CHECK(type_map_.count(type_name) == 0)
      << "Type name " << type_name << " already registered in registry";
  type_name_[tp] = type_name;
  type_map_[type_name] = entry;
  return *this;
}

}  // namespace json
}  // namespace kestro
