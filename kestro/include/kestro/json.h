/*!
 * \file json.h
 * \brief Reads and writes JSON as a stream, driven by a caller that knows what it expects.
 */
#pragma once

#include <kestro/any.h>
#include <kestro/logging.h>
#include <kestro/unique_name.h>

#include <cstddef>
#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <type_traits>
#include <typeindex>
#include <unordered_map>
#include <utility>
#include <vector>

/*!
 * \brief Lets a kestro::any that holds a value of some type travel as `["name", value]`.
 *  The type comes last, as it may contain commas.
 */
#define KESTRO_JSON_ENABLE_ANY(name, ...)                                                      \
  [[maybe_unused]] static kestro::json::AnyJSONManager& KESTRO_UNIQUE_NAME(kestro_json_any_) = \
      kestro::json::AnyJSONManager::Global().EnableType<__VA_ARGS__>(name)

namespace kestro {

class JSONReader;
class JSONWriter;

namespace json {

/*!
 * \brief Reads and writes values of one type. Types of the library's own have member functions
 *  `void Save(JSONWriter*) const` and `void Load(JSONReader*)`, or specialise this.
 */
template <typename T>
struct Handler {
  static void Write(JSONWriter* writer, const T& value);
  static void Read(JSONReader* reader, T* value);
};

}  // namespace json

/*! \brief Reads JSON from a stream, which then reads numbers as in the C locale. */
class JSONReader {
 public:
  explicit JSONReader(std::istream* is);

  /*! \brief The next character that is not white space, or -1. */
  int NextNonSpace();
  void BeginObject();
  void BeginArray();
  /*! \brief Whether a further item follows, and its key; its value is to be read next. */
  bool NextObjectItem(std::string* key);
  /*! \brief Whether a further element follows, which is to be read next. */
  bool NextArrayItem();
  void ReadString(std::string* value);
  template <typename T>
  void ReadNumber(T* value) {
    *is_ >> *value;
    CheckNumber();
  }
  template <typename T>
  void Read(T* value) {
    json::Handler<T>::Read(this, value);
  }

  /*! \brief Where the reader is, for messages. Consumes the rest of the line. */
  std::string line_info() const;

 private:
  int NextChar();
  int PeekNextNonSpace();
  void Expect(char expected);
  void CheckNumber() const;

  std::istream* is_;
  uint64_t line_count_r_ = 0;
  uint64_t line_count_n_ = 0;
  /*! \brief For each open array or object, how many items it has had. */
  std::vector<uint64_t> scope_counter_;
};

/*! \brief Writes JSON to a stream, which then writes numbers as in the C locale. */
class JSONWriter {
 public:
  explicit JSONWriter(std::ostream* os);

  /*! \brief Opens an object or array, with every item on a line of its own or all on one. */
  void BeginObject(bool multi_line);
  void BeginArray(bool multi_line);
  void EndObject();
  void EndArray();
  void WriteString(const std::string& value);
  template <typename T>
  void WriteNumber(const T& value) {
    *os_ << value;
  }
  template <typename T>
  void WriteObjectKeyValue(const std::string& key, const T& value) {
    WriteKey(key);
    json::Handler<T>::Write(this, value);
  }
  template <typename T>
  void WriteArrayElement(const T& value) {
    WriteElementPrefix();
    json::Handler<T>::Write(this, value);
  }
  /*! \brief What goes before an element of an array that the caller then writes itself. */
  void WriteElementPrefix();
  template <typename T>
  void Write(const T& value) {
    const size_t nscope = scope_multi_line_.size();
    json::Handler<T>::Write(this, value);
    CHECK_EQ(nscope, scope_multi_line_.size())
        << "Uneven scope, did you call EndArray/EndObject after each BeginObject/Array?";
  }

 private:
  void WriteKey(const std::string& key);
  void WriteSeperator();
  void BeginScope(char bracket, bool multi_line);
  void EndScope(char bracket);

  std::ostream* os_;
  std::vector<uint64_t> scope_counter_;
  std::vector<bool> scope_multi_line_;
};

/*! \brief Reads an object into variables that were declared for its keys. */
class JSONObjectReadHelper {
 public:
  template <typename T>
  void DeclareField(const std::string& key, T* value) {
    DeclareFieldInternal(key, value, false);
  }
  template <typename T>
  void DeclareOptionalField(const std::string& key, T* value) {
    DeclareFieldInternal(key, value, true);
  }
  void ReadAllFields(JSONReader* reader);

 private:
  struct Entry {
    void (*func)(JSONReader* reader, void* value);
    void* value;
    bool optional;
  };

  template <typename T>
  static void ReaderFunction(JSONReader* reader, void* value) {
    json::Handler<T>::Read(reader, static_cast<T*>(value));
  }
  template <typename T>
  void DeclareFieldInternal(const std::string& key, T* value, bool optional) {
    CHECK_EQ(map_.count(key), 0U) << "Adding duplicate field " << key;
    map_[key] = {&ReaderFunction<T>, value, optional};
  }

  std::map<std::string, Entry> map_;
};

namespace json {

template <typename T>
void Handler<T>::Write(JSONWriter* writer, const T& value) {
  if constexpr (std::is_arithmetic_v<T>) {
    writer->WriteNumber(value);
  } else {
    value.Save(writer);
  }
}

template <typename T>
void Handler<T>::Read(JSONReader* reader, T* value) {
  if constexpr (std::is_arithmetic_v<T>) {
    reader->ReadNumber(value);
  } else {
    value->Load(reader);
  }
}

template <>
struct Handler<std::string> {
  static void Write(JSONWriter* writer, const std::string& value) { writer->WriteString(value); }
  static void Read(JSONReader* reader, std::string* value) { reader->ReadString(value); }
};

template <typename T>
struct Handler<std::vector<T>> {
  static void Write(JSONWriter* writer, const std::vector<T>& values) {
    writer->BeginArray(values.size() > 10);
    for (const T& value : values) writer->WriteArrayElement(value);
    writer->EndArray();
  }
  static void Read(JSONReader* reader, std::vector<T>* values) {
    values->clear();
    reader->BeginArray();
    while (reader->NextArrayItem()) {
      T value{};
      Handler<T>::Read(reader, &value);
      values->push_back(std::move(value));
    }
  }
};

template <typename Map>
struct MapHandler {
  static void Write(JSONWriter* writer, const Map& map) {
    writer->BeginObject(map.size() > 1);
    for (const auto& [key, value] : map) writer->WriteObjectKeyValue(key, value);
    writer->EndObject();
  }
  static void Read(JSONReader* reader, Map* map) {
    map->clear();
    reader->BeginObject();
    std::string key;
    while (reader->NextObjectItem(&key)) {
      typename Map::mapped_type value{};
      Handler<typename Map::mapped_type>::Read(reader, &value);
      (*map)[key] = std::move(value);
    }
  }
};

template <typename T>
struct Handler<std::map<std::string, T>> : MapHandler<std::map<std::string, T>> {};
template <typename T>
struct Handler<std::unordered_map<std::string, T>>
    : MapHandler<std::unordered_map<std::string, T>> {};

template <typename T>
struct Handler<std::shared_ptr<T>> {
  static void Write(JSONWriter* writer, const std::shared_ptr<T>& value) {
    Handler<T>::Write(writer, *value);
  }
  static void Read(JSONReader* reader, std::shared_ptr<T>* value) {
    auto fresh = std::make_shared<T>();
    Handler<T>::Read(reader, fresh.get());
    *value = std::move(fresh);
  }
};

/*! \brief The form `["type name", value]`; the type must have been enabled under that name. */
template <>
struct Handler<any> {
  static void Write(JSONWriter* writer, const any& value);
  static void Read(JSONReader* reader, any* value);
};

/*! \brief The types that an `any` may hold in JSON. Filled while the library loads. */
class AnyJSONManager {
 public:
  static AnyJSONManager& Global();

  template <typename T>
  AnyJSONManager& EnableType(const std::string& type_name) {
    return Enable(typeid(T), type_name, {&ReadAny<T>, &WriteAny<T>});
  }

 private:
  struct Entry {
    void (*reader)(JSONReader* reader, any* value);
    void (*writer)(JSONWriter* writer, const any& value);
  };

  template <typename T>
  static void ReadAny(JSONReader* reader, any* value) {
    T fresh{};
    Handler<T>::Read(reader, &fresh);
    *value = std::move(fresh);
  }
  template <typename T>
  static void WriteAny(JSONWriter* writer, const any& value) {
    writer->Write(get<T>(value));
  }
  AnyJSONManager& Enable(std::type_index type, const std::string& type_name, const Entry& entry);

  std::unordered_map<std::type_index, std::string> type_name_;
  std::unordered_map<std::string, Entry> type_map_;

  friend struct Handler<any>;
};

}  // namespace json
}  // namespace kestro
