/*
 * Reads "key = value" text into a map of keys, beside a log that keeps the order of insertion.
 * Insert links the two both ways: a log entry names a key and the number of its value, and the map
 * entry keeps the log position of each value. Iteration and ToProtoString walk the log and pass
 * over entries whose link back is gone, so a replaced value needs no removal from the log.
 */
#include <kestro/config.h>
#include <kestro/logging.h>

#include <sstream>
#include <stdexcept>

namespace kestro {
namespace {

struct TokenizeError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct Token {
  std::string text;
  bool quoted = false;
};

/*! \brief Reads the rest of a quoted section, in which only quotes can be escaped. */
void ReadQuoted(std::istream& is, std::string* text) {
  for (int c; (c = is.get()) != '"';) {
    if (c == EOF || c == '\n' || c == '\r') throw TokenizeError("quotation mark is not closed");
    if (c == '\\' && (c = is.get()) != '"') throw TokenizeError("error parsing escape characters");
    text->push_back(static_cast<char>(c));
  }
}

/*! \brief Reads "=", or a word up to a space, an "=", a comment or the end of a quoted section. */
Token ReadToken(std::istream& is) {
  Token token;
  // The character that ends a word is only peeked at and stays for the next call: a=1 gives "a",
  // "=" and "1".
  for (int c; (c = is.peek()) != EOF;) {
    if (c == ' ' || c == '\t' || c == '\n' || c == '\r') {
      if (!token.text.empty()) break;
      is.get();
    } else if (c == '=') {
      if (token.text.empty()) token.text.push_back(static_cast<char>(is.get()));
      break;
    } else if (c == '#') {
      while (c != '\n' && c != '\r' && c != '\0' && c != EOF) {
        is.get();
        c = is.peek();
      }
    } else if (c == '"') {
      is.get();
      // The section joins a word already begun: ab"c d" is one token, abc d.
      ReadQuoted(is, &token.text);
      token.quoted = true;
      break;
    } else {
      token.text.push_back(static_cast<char>(is.get()));
    }
  }
  return token;
}

}  // namespace

std::string MakeProtoStringValue(const std::string& text) {
  std::string quoted = "\"";
  for (char c : text) {
    if (c == '"') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

void Config::Clear() {
  config_map_.clear();
  insertion_log_.clear();
}

void Config::LoadFromStream(std::istream& is) {
  try {
    for (;;) {
      const Token key = ReadToken(is);
      if (key.text.empty()) return;
      const Token separator = ReadToken(is);
      const Token value = ReadToken(is);
      if (separator.text != "=") {
        LOG(ERROR) << "Parsing error: expect format \"k = v\"; but got \"" << key.text
                   << separator.text << value.text << '"';
      }
      Insert(key.text, value.text, value.quoted);
    }
  } catch (const TokenizeError& e) {
    // The pairs inserted before the error stay.
    LOG(ERROR) << "Tokenize error: " << e.what();
  }
}

void Config::Insert(const std::string& key, const std::string& value, bool is_genuine_string) {
  ConfigValue& entry = config_map_[key];
  // Without multiple values the entry starts afresh. After k = 1 and k = 2 the log holds (k, 0)
  // twice, but positions is {1}, so the log entry at position 0 no longer matches and iteration
  // gives only k = 2.
  if (!allow_multi_value_) entry = ConfigValue();
  // Both sizes are read before their lists grow, which makes them the indices of the new log entry
  // and value.
  entry.positions.push_back(insertion_log_.size());
  insertion_log_.emplace_back(key, entry.values.size());
  entry.values.push_back(value);
  entry.genuine_string = is_genuine_string;
}

const Config::ConfigValue& Config::Find(const std::string& key) const {
  const auto it = config_map_.find(key);
  CHECK(it != config_map_.end()) << "key \"" << key << "\" not found in configure";
  return it->second;
}

const std::string& Config::GetParam(const std::string& key) const {
  // Insert never leaves an entry without a value, so there is a last one.
  return Find(key).values.back();
}

bool Config::IsGenuineString(const std::string& key) const { return Find(key).genuine_string; }

std::string Config::ToProtoString() const {
  std::ostringstream os;
  for (const auto& [key, value] : *this) {
    os << key << " : " << (IsGenuineString(key) ? MakeProtoStringValue(value) : value) << '\n';
  }
  return os.str();
}

Config::ConfigIterator Config::begin() const { return ConfigIterator(0, this); }
Config::ConfigIterator Config::end() const { return ConfigIterator(insertion_log_.size(), this); }

Config::ConfigIterator::ConfigIterator(size_t position, const Config* owner)
    : position_(position), owner_(owner) {
  SkipReplaced();
}

void Config::ConfigIterator::SkipReplaced() {
  for (; position_ < owner_->insertion_log_.size(); ++position_) {
    const auto& [key, number] = owner_->insertion_log_[position_];
    if (owner_->Find(key).positions[number] == position_) return;
  }
}

Config::ConfigIterator& Config::ConfigIterator::operator++() {
  // An iterator at the end stays there.
  if (position_ < owner_->insertion_log_.size()) ++position_;
  SkipReplaced();
  return *this;
}

Config::ConfigIterator Config::ConfigIterator::operator++(int) {
  const ConfigIterator before = *this;
  ++*this;
  return before;
}

std::pair<std::string, std::string> Config::ConfigIterator::operator*() const {
  const auto& [key, number] = owner_->insertion_log_[position_];
  // The strings are copies, which later changes to the config do not touch.
  return {key, owner_->Find(key).values[number]};
}

}  // namespace kestro
