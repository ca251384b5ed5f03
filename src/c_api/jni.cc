// What the JVM binding calls to learn which operators there are. When a call fails, the Java
// objects stay as they are, and the binding asks QVGetLastError for the message. When a class or a
// member of one is missing, the JVM raises its own exception.

#include <jni.h>
#include <quorvel/c_api.h>
#include <zorbel/c_api.h>

#include <cstdint>

namespace {

/*! \brief Looks up Java classes and their members until the first failure. */
class Lookup {
 public:
  explicit Lookup(JNIEnv* env) : env_(env) {}

  jclass Class(const char* name) const { return ok() ? env_->FindClass(name) : nullptr; }
  jmethodID Method(jclass owner, const char* name, const char* signature) const {
    return ok() ? env_->GetMethodID(owner, name, signature) : nullptr;
  }
  /*! \brief The field in which objects of a holder class have their value. */
  jfieldID Value(const char* class_name, const char* signature) const {
    const jclass owner = Class(class_name);
    return ok() ? env_->GetFieldID(owner, "value", signature) : nullptr;
  }
  bool ok() const { return !env_->ExceptionCheck(); }

 private:
  JNIEnv* env_;
};

/*! \brief Appends to Scala ListBuffers. */
class Appender {
 public:
  Appender(JNIEnv* env, const Lookup& lookup)
      : env_(env),
        append_(lookup.Method(lookup.Class("scala/collection/mutable/ListBuffer"), "$plus$eq",
                              "(Ljava/lang/Object;)Lscala/collection/mutable/ListBuffer;")) {}

  void operator()(jobject list, jobject element) const {
    // Local references are few, and some lists are long.
    env_->DeleteLocalRef(env_->CallObjectMethod(list, append_, element));
    env_->DeleteLocalRef(element);
  }
  /*! \brief Appends a text, unless an earlier step has failed. */
  void operator()(jobject list, const char* text) const {
    if (!env_->ExceptionCheck()) (*this)(list, env_->NewStringUTF(text));
  }

 private:
  JNIEnv* env_;
  jmethodID append_;
};

}  // namespace

extern "C" {

JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_qvSymbolListAtomicSymbolCreators(
    JNIEnv* env, jobject, jobject creator_list) {
  uint32_t count;
  QVOperatorHandle* creators;
  const int status = QVSymbolListAtomicSymbolCreators(&count, &creators);
  if (status != 0) return status;
  const Lookup lookup(env);
  const jclass long_class = lookup.Class("java/lang/Long");
  const jmethodID make_long = lookup.Method(long_class, "<init>", "(J)V");
  const Appender append(env, lookup);
  for (uint32_t i = 0; i < count && lookup.ok(); ++i) {
    append(creator_list,
           env->NewObject(long_class, make_long, reinterpret_cast<jlong>(creators[i])));
  }
  return status;
}

JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_qvSymbolGetAtomicSymbolInfo(
    JNIEnv* env, jobject, jlong creator, jobject name_ref, jobject description_ref,
    jobject arg_count_ref, jobject arg_name_list, jobject arg_type_list,
    jobject arg_description_list, jobject key_var_num_args_ref) {
  const char *name, *description, *key_var_num_args;
  const char **arg_names, **arg_types, **arg_descriptions;
  uint32_t arg_count;
  const int status = QVSymbolGetAtomicSymbolInfo(reinterpret_cast<QVOperatorHandle>(creator), &name,
                                                 &description, &arg_count, &arg_names, &arg_types,
                                                 &arg_descriptions, &key_var_num_args, nullptr);
  if (status != 0) return status;
  const Lookup lookup(env);
  const jfieldID int_value = lookup.Value("ml/kestro/quorvel/init/Base$RefInt", "I");
  const jfieldID text_value =
      lookup.Value("ml/kestro/quorvel/init/Base$RefString", "Ljava/lang/String;");
  const Appender append(env, lookup);
  if (!lookup.ok()) return status;
  env->SetObjectField(name_ref, text_value, env->NewStringUTF(name));
  env->SetObjectField(description_ref, text_value, env->NewStringUTF(description));
  env->SetObjectField(key_var_num_args_ref, text_value, env->NewStringUTF(key_var_num_args));
  env->SetIntField(arg_count_ref, int_value, static_cast<jint>(arg_count));
  for (uint32_t i = 0; i < arg_count; ++i) {
    append(arg_name_list, arg_names[i]);
    append(arg_type_list, arg_types[i]);
    append(arg_description_list, arg_descriptions[i]);
  }
  return status;
}

JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_qvListAllOpNames(JNIEnv* env, jobject,
                                                                            jobject name_list) {
  uint32_t count;
  const char** names;
  const int status = QVListAllOpNames(&count, &names);
  if (status != 0) return status;
  const Lookup lookup(env);
  const Appender append(env, lookup);
  for (uint32_t i = 0; i < count; ++i) append(name_list, names[i]);
  return status;
}

JNIEXPORT jint JNICALL Java_ml_kestro_quorvel_init_LibInfo_zbGetOpHandle(JNIEnv* env, jobject,
                                                                         jstring op_name,
                                                                         jobject handle_ref) {
  QVOperatorHandle op;
  const char* name = op_name == nullptr ? nullptr : env->GetStringUTFChars(op_name, nullptr);
  const int status = ZBGetOpHandle(name, &op);
  if (name != nullptr) env->ReleaseStringUTFChars(op_name, name);
  if (status != 0) return status;
  const Lookup lookup(env);
  const jfieldID value = lookup.Value("ml/kestro/quorvel/init/Base$RefLong", "J");
  if (lookup.ok()) env->SetLongField(handle_ref, value, reinterpret_cast<jlong>(op));
  return status;
}

}  // extern "C"
