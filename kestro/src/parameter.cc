/*
 * Turns the text of a parameter into a typed field of the object at `head` and back, and describes
 * the fields for messages and docs. The manager finds the entry for a key, which writes the field
 * and then checks it; the mark left in `selected` later tells SetDefaults which fields to leave
 * alone. Numbers are read and written by the rules of the classic locale, so a text means the same
 * whatever the user's settings are. Text that does not fit its field ends in a ParamError.
 */
#include <kestro/parameter.h>
#include <kestro/text.h>
#include <kestro/thread_local.h>

#include <cctype>
#include <locale>
#include <sstream>
#include <stdexcept>

namespace kestro {
namespace parameter {
namespace {

/*! \brief Whatever `print` writes to a stream, which does not depend on the locale. */
template <typename Print>
std::string ToText(const Print& print) {
  std::ostringstream os;
  // Another global locale could group digits or write a comma for the point, and the text could
  // then not be read back.
  os.imbue(std::locale::classic());
  print(os);
  return os.str();
}

/*!
 * \brief A stream that reads a text whatever the locale is. Each thread keeps one: making a stream
 *  takes longer than reading a parameter, and every imperative operation reads some.
 */
std::istringstream& StreamOver(const std::string& text) {
  struct ClassicStream : std::istringstream {
    ClassicStream() { imbue(std::locale::classic()); }
  };
  // All calls on a thread share this stream, so a second call replaces the text under a reference
  // that is still in use.
  std::istringstream& is = *ThreadLocalStore<ClassicStream>::Get();
  // A read that met the end of the last text leaves its state bits set, and every later read would
  // fail at once.
  is.clear();
  is.str(text);
  return is;
}

bool OnlySpaceIsLeft(std::istream& is) {
  for (int c; (c = is.get()) != EOF;) {
    if (!std::isspace(c)) return false;
  }
  return true;
}

}  // namespace

// At least one character must stand between the underscores: "__a__" is hidden, "____" is not.
bool IsHidden(const std::string& key) {
  return key.size() > 4 && key.compare(0, 2, "__") == 0 &&
         key.compare(key.size() - 2, 2, "__") == 0;
}

void FieldAccessEntry::Set(void* head, const std::string& value) const {
  std::istringstream& is = StreamOver(value);
  Read(is, head);
  // The order matters: OnlySpaceIsLeft reads up to the end, which sets failbit even for good text.
  // For an integer, "12 " passes and "12x" does not.
  if (is.fail() || !OnlySpaceIsLeft(is)) ThrowInvalidFormat(value);
}

std::string FieldAccessEntry::GetStringValue(const void* head) const {
  return ToText([&](std::ostream& os) { Print(os, head); });
}

std::string FieldAccessEntry::DefaultValueString() const {
  return ToText([&](std::ostream& os) { PrintDefaultValueString(os); });
}

ParamFieldInfo FieldAccessEntry::GetFieldInfo() const {
  return {key_, type_,
          type_ + (has_default_ ? ", optional, default=" + DefaultValueString() : ", required"),
          description_};
}

void FieldAccessEntry::ThrowInvalidFormat(const std::string& value) const {
  throw ParamError("Invalid Parameter format for " + key_ + " expect " + type_ + " but value='" +
                   value + "'");
}

void FieldAccessEntry::ThrowMissing() const {
  throw ParamError("Required parameter " + key_ + " of " + type_ + " is not presented");
}

template <typename T>
void FieldEntryNumeric<T>::Check(const void* head) const {
  const T value = this->Get(head);
  // Both bounds are inclusive, and one that was not set is passed over: with begin 0 and end 10,
  // the values 0 and 10 pass and 11 throws.
  if (!(has_begin_ && value < begin_) && !(has_end_ && value > end_)) return;
  throw ParamError(ToText([&](std::ostream& os) {
    os << "value " << value << " for Parameter " << this->key_;
    if (has_end_) {
      os << " exceed bound [" << begin_ << ',' << end_ << ']';
    } else {
      os << " should be greater equal to " << begin_;
    }
  }));
}

template <typename T, typename Base>
FieldEntry<T>& FieldEntryNamed<T, Base>::add_enum(const std::string& key, int value) {
  if constexpr (!std::is_same_v<T, int>) {
    CHECK_NE(key, "None") << "None is reserved for empty optional<int>";
  }
  // Names and numbers must both be unique, since PrintValue goes back from number to name. Nothing
  // is stored before both maps were asked, so they stay in step.
  if (enum_map_.count(key) != 0 || enum_back_map_.count(value) != 0) {
    throw ParamError(ToText([&](std::ostream& os) {
      os << "Enum (" << key << ": " << value << " exisit!)\nEnums: ";
      for (const auto& [name, number] : enum_map_) os << '(' << name << ": " << number << "), ";
    }));
  }
  enum_map_[key] = value;
  enum_back_map_[value] = key;
  return this->self();
}

template <typename T, typename Base>
void FieldEntryNamed<T, Base>::Set(void* head, const std::string& value) const {
  // Once names are declared, only a name is accepted: with "a" declared as 1, the text "1" is
  // rejected. "None" has no number in the map, so the base entry handles it.
  if (enum_map_.empty() || (!std::is_same_v<T, int> && value == "None")) {
    return Base::Set(head, value);
  }
  const auto it = enum_map_.find(value);
  if (it == enum_map_.end()) {
    throw ParamError(ToText([&](std::ostream& os) {
      os << "Invalid Input: '" << value << "', valid values are: ";
      PrintEnums(os);
    }));
  }
  this->Get(head) = it->second;
}

template <typename T, typename Base>
ParamFieldInfo FieldEntryNamed<T, Base>::GetFieldInfo() const {
  ParamFieldInfo info = Base::GetFieldInfo();
  // Without names the description made by the base entry stands.
  if (!enum_map_.empty()) {
    info.type_info_str = ToText([&](std::ostream& os) {
      PrintEnums(os);
      if (this->has_default_) {
        os << ",optional, default=";
        PrintDefaultValueString(os);
      } else {
        os << ", required";
      }
    });
  }
  return info;
}

template <typename T, typename Base>
void FieldEntryNamed<T, Base>::PrintEnums(std::ostream& os) const {
  os << '{';
  const char* separator = "";
  if constexpr (!std::is_same_v<T, int>) {
    os << "None";
    separator = ", ";
  }
  for (const auto& [name, value] : enum_map_) {
    os << separator << '\'' << name << '\'';
    separator = ", ";
  }
  os << '}';
}

template <typename T, typename Base>
void FieldEntryNamed<T, Base>::PrintValue(std::ostream& os, const T& value) const {
  // An int always fills this optional, so `number` is empty only for an optional<int> that holds
  // nothing.
  const optional<int> number = value;
  if (enum_map_.empty() || !number) {
    os << value;
    return;
  }
  CHECK(enum_back_map_.count(*number) != 0) << "Value not found in enum declared";
  os << enum_back_map_.at(*number);
}

template <typename T, typename Base>
void FieldEntryNamed<T, Base>::PrintDefaultValueString(std::ostream& os) const {
  os << '\'';
  PrintValue(os, this->default_value_);
  os << '\'';
}

void FieldEntry<float>::Set(void* head, const std::string& value) const {
  // The parser throws invalid_argument or out_of_range; logic_error is the base of both.
  try {
    Get(head) = ParseFloat(value);
  } catch (const std::logic_error&) {
    ThrowInvalidFormat(value);
  }
}

void FieldEntry<double>::Set(void* head, const std::string& value) const {
  try {
    Get(head) = ParseDouble(value);
  } catch (const std::logic_error&) {
    ThrowInvalidFormat(value);
  }
}

void FieldEntry<bool>::Set(void* head, const std::string& value) const {
  std::string lower = value;
  for (char& c : lower) {
    // Only ASCII letters change, whatever the locale: "TRUE" becomes "true". The error below still
    // quotes the text as it was given.
    if ('A' <= c && c <= 'Z') c += 'a' - 'A';
  }
  if (lower != "true" && lower != "1" && lower != "false" && lower != "0") {
    ThrowInvalidFormat(value);
  }
  Get(head) = lower == "true" || lower == "1";
}

void FieldEntry<bool>::PrintValue(std::ostream& os, const bool& value) const {
  // Set ignores case, so it reads this text back to the same value.
  os << (value ? "True" : "False");
}

// Takes the whole text, spaces included, where `>>` would stop at the first space.
void FieldEntry<std::string>::Set(void* head, const std::string& value) const { Get(head) = value; }

void FieldEntry<std::string>::PrintDefaultValueString(std::ostream& os) const {
  os << '\'' << default_value_ << '\'';
}

// The member templates are defined in this source file, so a type used elsewhere must be listed
// here or it will not link.
template class FieldEntryNumeric<int>;
template class FieldEntryNumeric<uint32_t>;
template class FieldEntryNumeric<uint64_t>;
template class FieldEntryNumeric<float>;
template class FieldEntryNumeric<double>;
template class FieldEntryNamed<int, FieldEntryNumeric<int>>;
template class FieldEntryNamed<optional<int>, FieldEntryBase<optional<int>>>;

void ParamManager::AddEntry(const std::string& key, std::unique_ptr<FieldAccessEntry> entry) {
  // The map only points to the entry, which `entries_` owns from the last line on. A key that is
  // taken keeps its old entry.
  if (!entry_map_.emplace(key, entry.get()).second) {
    LOG(FATAL) << "key " << key << " has already been registered in " << name_;
  }
  // Must come before push_back, so that the first entry gets 0 and the index matches its place in
  // `entries_`.
  entry->index_ = entries_.size();
  entries_.push_back(std::move(entry));
}

// Needs `selected` to have a place for each registered entry. Where `unknown` is given, it
// collects keys that are not found and `option` plays no part.
void ParamManager::Set(void* head, const std::string& key, const std::string& value,
                       KeyValues* unknown, ParamInitOption option,
                       std::vector<bool>* selected) const {
  const auto it = entry_map_.find(key);
  if (it != entry_map_.end()) {
    it->second->Set(head, value);
    // Check reads the field back from `head`, so it must follow Set; a value out of bounds is
    // already stored when it throws.
    it->second->Check(head);
    (*selected)[it->second->index_] = true;
  } else if (unknown != nullptr) {
    unknown->emplace_back(key, value);
  } else if (option == kRejectUnknown || (option == kIgnoreHidden && !IsHidden(key))) {
    throw ParamError(ToText([&](std::ostream& os) {
      os << "Cannot find argument '" << key << "', Possible Arguments:\n----------------\n";
      PrintDocString(os);
    }));
  }
}

void ParamManager::SetDefaults(void* head, const std::vector<bool>& selected) const {
  for (const auto& [key, entry] : entry_map_) {
    // An entry that was set keeps its value; the index is the one given by AddEntry.
    if (!selected[entry->index_]) entry->SetDefault(head);
  }
}

std::map<std::string, std::string> ParamManager::GetDict(const void* head) const {
  std::map<std::string, std::string> dict;
  for (const auto& [key, entry] : entry_map_) dict[key] = entry->GetStringValue(head);
  return dict;
}

std::vector<ParamFieldInfo> ParamManager::GetFieldInfo() const {
  std::vector<ParamFieldInfo> fields;
  // Fields come in the order of registration, and so do the lines of PrintDocString.
  for (const auto& entry : entries_) fields.push_back(entry->GetFieldInfo());
  return fields;
}

void ParamManager::PrintDocString(std::ostream& os) const {
  for (const ParamFieldInfo& field : GetFieldInfo()) {
    os << field.name << " : " << field.type_info_str << '\n';
    if (!field.description.empty()) os << "    " << field.description << '\n';
  }
}

}  // namespace parameter
}  // namespace kestro
