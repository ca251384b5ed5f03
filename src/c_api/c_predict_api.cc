/*
 * Runs networks forward for C callers and unpacks lists of saved arrays. Creating a predictor
 * parses the symbol and the parameter bytes, infers the shapes from those of the inputs, fills the
 * arrays and binds an executor to them. The caller then sets inputs, runs forward and copies
 * outputs, in that order and as often as needed; inputs are written to the bound arrays, so
 * nothing is bound again. An array list converts the same byte format to floats that can be read
 * in place. Both kinds of handle own their data until their free call.
 */
#include <kestro/memory_io.h>
#include <quorvel/c_predict_api.h>
#include <quorvel/executor.h>
#include <zorbel/pass_functions.h>

#include <algorithm>
#include <memory>
#include <unordered_map>

#include "c_api/c_api_common.h"
#include "operator/common/operator_common.h"

using namespace quorvel;
using zorbel::Symbol;

namespace {

/*! \brief What a predictor handle stands for. */
struct QVAPIPredictor {
  // Taken from the executor once, after binding; the output calls read shapes and values from
  // here.
  std::vector<NDArray> out_arrays;
  /*! \brief The arrays of the arguments, which the executor reads. */
  std::unordered_map<std::string, NDArray> arguments;
  // Declared last, so that it is destroyed before the arrays it was bound to.
  std::unique_ptr<Executor> executor;
};

/*! \brief What an array-list handle stands for. The values of array i begin at `offsets[i]`. */
struct QVAPINDList {
  // keys, shapes and offsets run in parallel, with one element for each array, so a single index
  // check covers all three.
  std::vector<std::string> keys;
  Shapes shapes;
  std::vector<size_t> offsets;
  std::vector<float> data;
};

void LoadArrays(const void* bytes, int size, std::vector<NDArray>* data,
                std::vector<std::string>* names) {
  // size is signed, so a negative length has to be refused before a stream is built on it.
  CHECK_GE(size, 0) << "the number of bytes is negative";
  if (size != 0) CHECK_NOTNULL(bytes);
  kestro::MemoryFixedSizeStream stream(const_cast<void*>(bytes), size);
  NDArray::Load(&stream, data, names);
}

/*! \brief Copies an array's elements out as floats, whatever their type is. */
void CopyFloats(const NDArray& array, float* data, size_t size) {
  if (array.dtype() == vexil::DataType<float>::kFlag) {
    array.SyncCopyToCPU(data, size);
  } else {
    NDArray floats(array.shape(), Context(), true);
    // The elements are converted on the way into a float array and read from there. size counts
    // elements, so it is the same in both branches.
    CopyFromTo(array, &floats);
    floats.SyncCopyToCPU(data, size);
  }
}

/*! \brief The symbol whose outputs are those of the named operators; its own if none is named. */
Symbol SelectOutputs(const Symbol& symbol, uint32_t count, const char* const* output_keys) {
  // output_keys is not read when count is 0, which lets QVPredCreate pass null.
  if (count == 0) return symbol;
  CHECK_NOTNULL(output_keys);
  const Symbol internals = symbol.GetInternals();
  const std::vector<std::string> all_out = internals.ListOutputNames();
  std::vector<Symbol> selected(count);
  for (uint32_t i = 0; i < count; ++i) {
    // The operator is found by the name of its output: "softmax" looks for "softmax_output". The
    // first match wins, and its position in the list is also its index in internals.
    const std::string name = std::string(CHECK_NOTNULL(output_keys[i])) + "_output";
    const auto found = std::find(all_out.begin(), all_out.end(), name);
    CHECK(found != all_out.end()) << "didn't find node name: " << name;
    selected[i] = internals[found - all_out.begin()];
  }
  return Symbol::CreateGroup(selected);
}

/*!
 * \brief Refuses to do without the value of an auxiliary state, which nothing can supply later, and
 *  warns of arguments without one unless they are inputs or look like labels.
 */
void CheckParameters(const Symbol& symbol, const std::unordered_map<std::string, NDArray>& params,
                     const std::unordered_map<std::string, TShape>& inputs) {
  for (const std::string& name : symbol.ListInputNames(Symbol::kMutatedInputs)) {
    CHECK(params.count("aux:" + name)) << "the parameters lack \"aux:" << name << '"';
  }
  const std::string label = "label";
  std::string missing;
  for (const std::string& name : symbol.ListInputNames(Symbol::kReadOnlyInputs)) {
    // Where the last five characters begin: 13 - 5 = 8 for "softmax_label", which leaves "label".
    // For names shorter than that, min makes it 0, so the subtraction cannot wrap around.
    const size_t stem = name.size() - std::min(name.size(), label.size());
    if (params.count("arg:" + name) || inputs.count(name) || name.substr(stem) == label) continue;
    missing += " \"arg:" + name + '"';
  }
  if (missing.empty()) return;
  LOG(WARNING) << "A predictor starts with zeros for what its parameters lack:" << missing;
}

/*! \brief Arrays of the given shapes, filled with their parameters or else with zeros. */
std::vector<NDArray> MakeArrays(const std::vector<std::string>& names, const Shapes& shapes,
                                Context ctx, const std::string& prefix,
                                const std::unordered_map<std::string, NDArray>& params) {
  std::vector<NDArray> arrays;
  for (size_t i = 0; i < names.size(); ++i) {
    // names and shapes must be equally long and the shapes known, since the array is made from its
    // shape right here.
    arrays.emplace_back(shapes[i], ctx);
    NDArray& to = arrays.back();
    const auto param = params.find(prefix + names[i]);
    if (param == params.end()) {
      to = 0;
      continue;
    }
    const auto& [name, from] = *param;
    CHECK(!from.is_none()) << "the parameter " << name << " has no values";
    // Compared before copying, so that a parameter which does not fit the network fails with its
    // name and both shapes.
    CHECK(from.shape() == to.shape()) << "operands shape mismatchfrom.shape = " << from.shape()
                                      << " to.shape=" << to.shape() << " for " << name;
    CopyFromTo(from, &to);
  }
  return arrays;
}

}  // namespace

int QVPredCreate(const char* symbol_json, const void* param_bytes, int param_size, int device_type,
                 int device_id, uint32_t input_count, const char* const* input_keys,
                 const uint32_t* input_shape_offsets, const uint32_t* input_shape_dims,
                 QVPredictorHandle* out_predictor) {
  return QVPredCreatePartialOut(symbol_json, param_bytes, param_size, device_type, device_id,
                                input_count, input_keys, input_shape_offsets, input_shape_dims, 0,
                                nullptr, out_predictor);
}

int QVPredCreatePartialOut(const char* symbol_json, const void* param_bytes, int param_size,
                           int device_type, int device_id, uint32_t input_count,
                           const char* const* input_keys, const uint32_t* input_shape_offsets,
                           const uint32_t* input_shape_dims, uint32_t output_count,
                           const char* const* output_keys, QVPredictorHandle* out_predictor) {
  return Guard([&] {
    CHECK_NOTNULL(out_predictor);
    // From here on the symbol has just the chosen outputs, so the checks and the inference below
    // concern only the variables that those need.
    const Symbol symbol =
        SelectOutputs(LoadSymbol(CHECK_NOTNULL(symbol_json)), output_count, output_keys);

    std::vector<NDArray> data;
    std::vector<std::string> names;
    LoadArrays(param_bytes, param_size, &data, &names);
    // Arrays can be saved without names, but a predictor finds its parameters by name alone.
    CHECK_EQ(names.size(), data.size()) << "Invalid param file format: its arrays have no names";
    std::unordered_map<std::string, NDArray> params;
    for (size_t i = 0; i < names.size(); ++i) {
      // second is true for a new name. False means that an earlier array of this name has just
      // been replaced, which is worth the warning.
      if (params.insert_or_assign(names[i], data[i]).second) continue;
      LOG(WARNING) << "Of several parameters \"" << names[i] << "\", a predictor takes the last";
    }

    std::unordered_map<std::string, TShape> known_shapes;
    if (input_count != 0) {
      CHECK_NOTNULL(input_keys);
      CHECK_NOTNULL(input_shape_offsets);
    }
    for (uint32_t i = 0; i < input_count; ++i) {
      known_shapes[CHECK_NOTNULL(input_keys[i])] =
          ShapeAt(i, input_shape_offsets, input_shape_dims);
    }
    // Must run before input_shapes is filled: known_shapes[name] there inserts an empty shape for
    // each input that the caller left out, after which all of them would pass for given inputs and
    // the warning could not appear.
    CheckParameters(symbol, params, known_shapes);
    const std::vector<std::string> inputs = symbol.ListInputNames(Symbol::kAllInputs);
    Shapes input_shapes;
    // One shape for each input, in the order of the symbol's inputs; an empty one is left to the
    // inference.
    for (const std::string& name : inputs) input_shapes.push_back(known_shapes[name]);
    const zorbel::Graph graph =
        zorbel::pass::InferShape(Symbol2Graph(symbol), std::move(input_shapes), "__shape__");
    Shapes arg_shapes, out_shapes, aux_shapes;
    SplitByRole(graph, graph.GetAttr<Shapes>("shape"), &arg_shapes, &out_shapes, &aux_shapes);
    const std::vector<std::string> arg_names = symbol.ListInputNames(Symbol::kReadOnlyInputs);
    std::string unknown;
    // Stops at the first argument without a shape, which is enough for the message.
    for (size_t i = 0; i < arg_names.size() && unknown.empty(); ++i) {
      if (op::shape_is_none(arg_shapes[i])) unknown = " of \"" + arg_names[i] + '"';
    }
    // Programs give the shape of a label to networks that have none, so this alone is no mistake.
    for (uint32_t i = 0; i < input_count; ++i) {
      // Given keys that match no input are added to the message, since a misspelt key is a likely
      // reason for a missing shape.
      if (std::count(inputs.begin(), inputs.end(), input_keys[i])) continue;
      unknown += std::string(", and there is no input \"") + input_keys[i] + '"';
    }
    CHECK_EQ(graph.GetAttr<size_t>("shape_num_unknown_nodes"), 0U)
        << "The shape information of is not enough to get the shapes" << unknown;

    const Context ctx = MakeContext(device_type, device_id);
    std::vector<NDArray> args = MakeArrays(arg_names, arg_shapes, ctx, "arg:", params);
    const std::vector<NDArray> states =
        MakeArrays(symbol.ListInputNames(Symbol::kMutatedInputs), aux_shapes, ctx, "aux:", params);
    auto predictor = std::make_unique<QVAPIPredictor>();
    for (size_t i = 0; i < args.size(); ++i) {
      // Variables of one name are one input, as when networks that each have their "data" are
      // joined.
      NDArray& argument = predictor->arguments[arg_names[i]];
      // The first array of a name becomes the shared one, and later variables with the same shape
      // are bound to it. Two variables "data" of shape (1, 3) thus read one array, and a single
      // QVPredSetInput feeds both. An array of another shape replaces the entry instead.
      if (argument.shape() != args[i].shape()) argument = args[i];
      args[i] = argument;
    }
    // The gradient arrays are empty and each request is kNullOp, because a predictor only runs
    // forward.
    predictor->executor.reset(Executor::Bind(symbol, ctx, {}, args,
                                             std::vector<NDArray>(args.size()),
                                             Requests(args.size(), kNullOp), states));
    predictor->out_arrays = predictor->executor->outputs();
    // The caller cannot wait for these, and a process that is forked later needs them.
    for (const std::vector<NDArray>& arrays : {args, states}) {
      for (const NDArray& array : arrays) array.WaitToRead();
    }
    *out_predictor = predictor.release();
  });
}

int QVPredSetInput(QVPredictorHandle predictor, const char* key, const float* data, uint32_t size) {
  return Guard([&] {
    // The map holds all arguments and not just the declared inputs, so weights can be set as well.
    // Auxiliary states are not in it and cannot be.
    const auto& arguments = Deref<QVAPIPredictor>(predictor, "predictor").arguments;
    const auto argument = arguments.find(CHECK_NOTNULL(key));
    CHECK(argument != arguments.end()) << "cannot find input key " << key;
    if (size != 0) CHECK_NOTNULL(data);
    argument->second.SyncCopyFromCPU(data, size);
  });
}

int QVPredForward(QVPredictorHandle predictor) {
  return Guard([&] { Deref<QVAPIPredictor>(predictor, "predictor").executor->Forward(false); });
}

int QVPredPartialForward(QVPredictorHandle predictor, int step, int* steps_left) {
  return Guard([&] {
    // The executor writes through this pointer itself, so it is checked before any step runs.
    CHECK_NOTNULL(steps_left);
    Deref<QVAPIPredictor>(predictor, "predictor").executor->PartialForward(false, step, steps_left);
  });
}

int QVPredGetOutputShape(QVPredictorHandle predictor, uint32_t out_index,
                         const uint32_t** shape_data, uint32_t* shape_ndim) {
  return Guard([&] {
    const auto& p = Deref<QVAPIPredictor>(predictor, "predictor");
    CHECK_NOTNULL(shape_data);
    CHECK_NOTNULL(shape_ndim);
    CHECK_LT(out_index, p.out_arrays.size()) << "Index exceed number of outputs";
    // The caller gets a pointer into the predictor's own output array, which must not be used
    // after QVPredFree.
    const TShape& shape = p.out_arrays[out_index].shape();
    *shape_data = shape.begin();
    *shape_ndim = shape.ndim();
  });
}

int QVPredGetOutput(QVPredictorHandle predictor, uint32_t index, float* data, uint32_t size) {
  return Guard([&] {
    const auto& p = Deref<QVAPIPredictor>(predictor, "predictor");
    CHECK_LT(index, p.out_arrays.size()) << "Output index out of range";
    if (size != 0) CHECK_NOTNULL(data);
    // Outputs of another type arrive as floats, so data needs room for size floats whatever the
    // network computes.
    CopyFloats(p.out_arrays[index], data, size);
  });
}

int QVPredFree(QVPredictorHandle predictor) {
  delete static_cast<QVAPIPredictor*>(predictor);
  return 0;
}

int QVNDListCreate(const char* list_bytes, int list_size, QVNDListHandle* out_list,
                   uint32_t* out_length) {
  return Guard([&] {
    CHECK_NOTNULL(out_list);
    CHECK_NOTNULL(out_length);
    // Owned here until the end, so an error on the way frees the list and leaves out_list
    // unwritten.
    auto list = std::make_unique<QVAPINDList>();
    std::vector<NDArray> arrays;
    LoadArrays(list_bytes, list_size, &arrays, &list->keys);
    // Arrays saved without names leave keys empty. Filling it up with empty texts lets QVNDListGet
    // index it just like shapes.
    list->keys.resize(arrays.size());
    for (const NDArray& array : arrays) {
      const size_t begin = list->data.size();
      list->shapes.push_back(array.shape());
      // Offsets are kept and not pointers, because data may move while it grows. Arrays with 6
      // elements, no memory and 4 elements get the offsets 0, 6 and 6, and data ends with 10
      // floats.
      list->offsets.push_back(begin);
      if (array.is_none()) continue;
      const size_t size = array.shape().Size();
      list->data.resize(begin + size);
      CopyFloats(array, list->data.data() + begin, size);
    }
    *out_length = static_cast<uint32_t>(arrays.size());
    *out_list = list.release();
  });
}

int QVNDListGet(QVNDListHandle list, uint32_t index, const char** out_key, const float** out_data,
                const uint32_t** out_shape, uint32_t* out_ndim) {
  return Guard([&] {
    // The results point into the list and last until QVNDListFree. out_data is null only if the
    // whole list has no values; otherwise an array without memory still gets a pointer, at its
    // offset, with no values of its own behind it.
    const auto& p = Deref<QVAPINDList>(list, "list");
    CHECK_NOTNULL(out_key);
    CHECK_NOTNULL(out_data);
    CHECK_NOTNULL(out_shape);
    CHECK_NOTNULL(out_ndim);
    CHECK_LT(index, p.shapes.size()) << "Index out of range";
    *out_key = p.keys[index].c_str();
    *out_data = p.data.empty() ? nullptr : p.data.data() + p.offsets[index];
    *out_shape = p.shapes[index].begin();
    *out_ndim = p.shapes[index].ndim();
  });
}

int QVNDListFree(QVNDListHandle list) {
  delete static_cast<QVAPINDList*>(list);
  return 0;
}
