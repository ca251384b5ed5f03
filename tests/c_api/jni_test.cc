#include <jni.h>

#include <cstdarg>
#include <cstring>
#include <deque>
#include <type_traits>

#include "c_api/c_api_testing.h"

extern "C" {
JNIEXPORT jint JNICALL
Java_ml_kestro_quorvel_init_LibInfo_qvSymbolListAtomicSymbolCreators(JNIEnv*, jobject, jobject);
JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_qvSymbolGetAtomicSymbolInfo(
    JNIEnv*, jobject, jlong, jobject, jobject, jobject, jobject, jobject, jobject, jobject);
JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_qvListAllOpNames(JNIEnv*, jobject,
                                                                            jobject);
JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_zbGetOpHandle(JNIEnv*, jobject, jstring,
                                                                         jobject);
}

namespace {

/*! \brief A Java object of any of the classes that the functions use. */
struct Object {
  std::string text;
  jlong number = -1;
  std::vector<Object*> list;

  operator jobject() { return reinterpret_cast<jobject>(this); }
};

Object* Get(jobject object) { return reinterpret_cast<Object*>(object); }

/*!
 * \brief A JVM with only what the functions call. Classes, methods and fields are identified by the
 *  text of their name.
 */
class FakeJvm {
 public:
  FakeJvm() {
    functions_.FindClass = [](JNIEnv*, const char* name) {
      return reinterpret_cast<jclass>(const_cast<char*>(name));
    };
    functions_.GetMethodID = [](JNIEnv*, jclass owner, const char* name, const char* signature) {
      const std::string method =
          reinterpret_cast<const char*>(owner) + std::string(".") + name + signature;
      EXPECT_THAT(method, ::testing::AnyOf("java/lang/Long.<init>(J)V",
                                           "scala/collection/mutable/ListBuffer.$plus$eq(Ljava/"
                                           "lang/Object;)Lscala/collection/mutable/ListBuffer;"));
      return reinterpret_cast<jmethodID>(const_cast<char*>(name));
    };
    functions_.GetFieldID = [](JNIEnv*, jclass owner, const char* name, const char* signature) {
      const std::string field =
          reinterpret_cast<const char*>(owner) + std::string(".") + name + signature;
      EXPECT_THAT(
          field, ::testing::AnyOf("ml/kestro/quorvel/init/Base$RefInt.valueI",
                                  "ml/kestro/quorvel/init/Base$RefLong.valueJ",
                                  "ml/kestro/quorvel/init/Base$RefString.valueLjava/lang/String;"));
      return reinterpret_cast<jfieldID>(const_cast<char*>(name));
    };
    functions_.NewObjectV = [](JNIEnv*, jclass, jmethodID, va_list args) -> jobject {
      return *New("", va_arg(args, jlong));
    };
    functions_.CallObjectMethodV = [](JNIEnv*, jobject list, jmethodID, va_list args) {
      Get(list)->list.push_back(Get(va_arg(args, jobject)));
      return list;
    };
    functions_.NewStringUTF = [](JNIEnv*, const char* text) {
      return reinterpret_cast<jstring>(New(text, 0));
    };
    functions_.GetStringUTFChars = [](JNIEnv*, jstring text, jboolean*) {
      return Get(text)->text.c_str();
    };
    functions_.ReleaseStringUTFChars = [](JNIEnv*, jstring, const char*) {};
    functions_.SetObjectField = [](JNIEnv*, jobject object, jfieldID, jobject value) {
      Get(object)->text = Get(value)->text;
    };
    functions_.SetIntField = [](JNIEnv*, jobject object, jfieldID, jint value) {
      Get(object)->number = value;
    };
    functions_.SetLongField = [](JNIEnv*, jobject object, jfieldID, jlong value) {
      Get(object)->number = value;
    };
    functions_.DeleteLocalRef = [](JNIEnv*, jobject) {};
    functions_.ExceptionCheck = [](JNIEnv*) -> jboolean { return false; };
    env_.functions = &functions_;
  }

  JNIEnv* env() { return &env_; }

 private:
  static Object* New(const std::string& text, jlong number) {
    static std::deque<Object> heap;
    heap.push_back({text, number, {}});
    return &heap.back();
  }

  std::remove_const_t<std::remove_pointer_t<decltype(JNIEnv::functions)>> functions_ = {};
  JNIEnv env_ = {};
};

}  // namespace

TEST(Jni, DescribesTheOperators) {
  FakeJvm jvm;
  Object names, creators, handle, add{"elemwise_add", 0, {}};
  EXPECT_OK(Java_ml_kestro_quorvel_init_LibInfo_qvListAllOpNames(jvm.env(), nullptr, names));
  EXPECT_OK(Java_ml_kestro_quorvel_init_LibInfo_qvSymbolListAtomicSymbolCreators(jvm.env(), nullptr,
                                                                                 creators));
  EXPECT_OK(Java_ml_kestro_quorvel_init_LibInfo_zbGetOpHandle(
      jvm.env(), nullptr, static_cast<jstring>(static_cast<jobject>(add)), handle));
  EXPECT_GE(names.list.size(), creators.list.size());
  EXPECT_TRUE(std::any_of(creators.list.begin(), creators.list.end(),
                          [&](Object* creator) { return creator->number == handle.number; }));

  Object name, description, key, count, arg_names, arg_types, arg_descriptions;
  EXPECT_OK(Java_ml_kestro_quorvel_init_LibInfo_qvSymbolGetAtomicSymbolInfo(
      jvm.env(), nullptr, handle.number, name, description, count, arg_names, arg_types,
      arg_descriptions, key));
  EXPECT_EQ(name.text, "elemwise_add");
  EXPECT_EQ(count.number, 2);
  ASSERT_EQ(arg_names.list.size(), 2);
  EXPECT_EQ(arg_names.list[1]->text, "rhs");
  EXPECT_EQ(arg_types.list.size(), 2);
  EXPECT_EQ(arg_descriptions.list.size(), 2);
}

TEST(Jni, LeavesTheObjectsAloneWhenTheCallFails) {
  FakeJvm jvm;
  Object handle, absent{"absent", 0, {}};
  EXPECT_FAILS(Java_ml_kestro_quorvel_init_LibInfo_zbGetOpHandle(
                   jvm.env(), nullptr, static_cast<jstring>(static_cast<jobject>(absent)), handle),
               "absent");
  EXPECT_EQ(handle.number, -1);
  EXPECT_EQ(Java_ml_kestro_quorvel_init_LibInfo_qvSymbolGetAtomicSymbolInfo(
                jvm.env(), nullptr, 0, handle, handle, handle, handle, handle, handle, handle),
            -1);
  EXPECT_EQ(handle.number, -1);
}
