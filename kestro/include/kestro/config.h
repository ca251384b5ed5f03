/*!
 * \file config.h
 * \brief Configuration texts: assignments such as `rate = 0.1 name = "a b" # comment`.
 */
#pragma once

#include <cstddef>
#include <istream>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace kestro {

/*! \brief A text in double quotes, with a backslash before those that it holds. */
std::string MakeProtoStringValue(const std::string& text);

/*!
 * \brief Values by key.
 *
 * Iterating gives pairs of key and value in the order in which they were inserted.
 */
class Config {
 public:
  class ConfigIterator;

  /*! \brief Keeps the last value of each key, or every one if `allow_multi_value`. */
  explicit Config(bool allow_multi_value = false) : allow_multi_value_(allow_multi_value) {}
  explicit Config(std::istream& is, bool allow_multi_value = false)
      : allow_multi_value_(allow_multi_value) {
    LoadFromStream(is);
  }

  void Clear();
  /*! \brief Adds the assignments of a text. Faults are logged; an unclosed quote ends the text. */
  void LoadFromStream(std::istream& is);
  void Insert(const std::string& key, const std::string& value, bool is_genuine_string = false);
  /*! \brief The last value of a key, which must be there. */
  const std::string& GetParam(const std::string& key) const;
  /*! \brief Whether the last value of a key was written in quotes. */
  bool IsGenuineString(const std::string& key) const;
  /*! \brief A line "key : value" for each entry, values in quotes where they were read so. */
  std::string ToProtoString() const;

  ConfigIterator begin() const;
  ConfigIterator end() const;

 private:
  struct ConfigValue {
    std::vector<std::string> values;
    /*! \brief The place of each value in the log. */
    std::vector<size_t> positions;
    bool genuine_string = false;
  };
  const ConfigValue& Find(const std::string& key) const;

  bool allow_multi_value_;
  std::map<std::string, ConfigValue> config_map_;
  /*! \brief The key and the number of the value of every Insert, also of values since replaced. */
  std::vector<std::pair<std::string, size_t>> insertion_log_;
};

class Config::ConfigIterator {
 public:
  ConfigIterator(size_t position, const Config* owner);
  ConfigIterator& operator++();
  ConfigIterator operator++(int);
  bool operator==(const ConfigIterator& other) const {
    return position_ == other.position_ && owner_ == other.owner_;
  }
  bool operator!=(const ConfigIterator& other) const { return !(*this == other); }
  std::pair<std::string, std::string> operator*() const;

 private:
  void SkipReplaced();

  size_t position_;
  const Config* owner_;
};

}  // namespace kestro
