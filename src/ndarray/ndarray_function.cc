// Functions on arrays. They check what they are given, make the output if it is none, and leave the
// computation to the engine.
#include <quorvel/ndarray.h>
#include <quorvel/resource.h>
#include <vexil/index.h>
#include <vexil/random.h>

#include <utility>

#include "ndarray/sum.h"

namespace quorvel {
namespace {

bool IsOnCPU(const NDArray& array) { return array.ctx().dev_mask() == vexil::cpu::kDevMask; }

// The first round checks operands[0] itself, so later rounds can compare contexts with it. CPU
// arrays match whatever their dev_id; others need the very same context.
void CheckOperands(const std::vector<NDArray>& operands) {
  for (const NDArray& operand : operands) {
    CHECK(!operand.is_none()) << "an operand is not initialized";
    CHECK((IsOnCPU(operands[0]) && IsOnCPU(operand)) || operands[0].ctx() == operand.ctx())
        << "operands context mismatch";
  }
}

/*!
 * \brief Makes an output like `lhs` but for the shape, or checks the one that was given.
 *
 * The last check of a function: one that refuses its operands leaves the output as it was.
 */
void PrepareOutput(const NDArray& lhs, const TShape& shape, NDArray* out) {
  // A new output takes the context and element type of `lhs`. One that was given is checked for
  // context and shape but not for type, which callers check before.
  if (out->is_none()) {
    *out = NDArray(shape, lhs.ctx(), true, lhs.dtype());
    return;
  }
  CHECK((IsOnCPU(lhs) && IsOnCPU(*out)) || out->ctx() == lhs.ctx()) << "target context mismatch";
  CHECK(out->shape() == shape) << "target shape mismatch";
}

// Checks of element types. An output that is none yet will have the right one.

void CheckSameType(const std::vector<NDArray>& operands, const NDArray& out) {
  // A given output sets the type: with float32 operands and an int32 output the check fails,
  // though the operands agree.
  const int dtype = out.is_none() ? operands[0].dtype() : out.dtype();
  for (const NDArray& operand : operands) {
    CHECK(operand.dtype() == dtype) << "Only support input/output with the same data type";
  }
}

/*! \brief Without a text of its own, the error is the one that a view of the array would give. */
void CheckFloat32(const std::vector<NDArray>& arrays, const char* text = nullptr) {
  for (const NDArray& array : arrays) {
    if (array.is_none()) continue;
    if (text != nullptr) CHECK(array.dtype() == vexil::default_type_flag) << text;
    // The view is dropped: the call is made for its type check, and the null pointer spares the
    // array an allocation.
    TBlob(nullptr, array.shape(), vexil::cpu::kDevMask, array.dtype()).Typed<vexil::cpu, float>();
  }
}

/*! \brief Whether two arrays have some elements in common, but not all. */
bool OverlapInPart(const NDArray& a, const NDArray& b) {
  // Ranges are half-open and count elements, so both arrays need the same element type. Rows 0 to
  // 1 and rows 1 to 2 of shape (4, 3) are [0, 6) and [3, 9), which overlap in part; [0, 3) and [3,
  // 6) do not meet, and equal ranges share everything.
  const size_t a_end = a.offset() + a.shape().Size(), b_end = b.offset() + b.shape().Size();
  return a.var() == b.var() && a.offset() < b_end && b.offset() < a_end &&
         (a.offset() != b.offset() || a_end != b_end);
}

/*! \brief Pushes kernel(blobs of the operands, blob of the output), which may write more. */
template <typename Kernel>
void Push(std::vector<NDArray> operands, const NDArray& out, const Kernel& kernel, int priority = 0,
          std::vector<engine::Var*> written = {}) {
  if (!IsOnCPU(out)) LOG(FATAL) << "GPU is not enabled";
  // `written` may already hold other variables that the kernel changes, such as that of the
  // generator in SampleOP.
  written.push_back(out.var());
  std::vector<engine::Var*> read;
  for (NDArray& operand : operands) {
    // A kernel may overwrite an operand element for element, and in no other way.
    if (OverlapInPart(operand, out)) operand = operand.Copy(out.ctx());
    // Taken after the possible exchange, so that the operation waits for the copy that was just
    // pushed.
    read.push_back(operand.var());
  }
  // The lambda owns the arrays, which keeps their chunks alive until the kernel has run.
  Engine::Get()->PushSync(
      [operands = std::move(operands), out, kernel](RunContext) {
        Blobs in;
        // Operands come before the output. When an array that nobody has written is both, as in `a
        // += 1`, data() clears it and the kernel reads zeros; with CheckAndAlloc first, a whole
        // array would hold arbitrary bytes.
        for (const NDArray& operand : operands) in.push_back(operand.data());
        // Leaves a whole output uncleared, so a kernel must write each of its elements.
        out.CheckAndAlloc();
        kernel(in, out.data());
      },
      out.ctx(), read, written, FnProperty::kNormal, priority);
}

/*! \brief Pushes OP::Map of the elements of two arrays. */
template <typename OP>
void BinaryOp(const NDArray& lhs, const NDArray& rhs, NDArray* out) {
  // `out` may point to `lhs`, as for `a += b`: equal ranges are no partial overlap, so Push makes
  // no copy and the result replaces the operand in place.
  CheckOperands({lhs, rhs});
  CHECK(lhs.shape() == rhs.shape()) << "operands shape mismatch";
  CHECK(lhs.shape().ndim() != 0) << "source operand have zero dimension shape";
  CheckSameType({lhs, rhs}, *out);
  PrepareOutput(lhs, lhs.shape(), out);
  Push({lhs, rhs}, *out, [](const Blobs& in, const TBlob& out) {
    // The switch passes a value of which just the type is used. One type serves the three blobs,
    // as CheckSameType made sure.
    vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
      using DType = decltype(type);
      vexil::Map<OP>(false, out.Size(), out.dptr<DType>(), in[0].dptr<DType>(),
                     in[1].dptr<DType>());
    });
  });
}

/*! \brief Pushes OP::Map of the elements of an array and some numbers. */
template <typename OP, typename... Scalars>
void ScalarOp(const NDArray& lhs, NDArray* out, Scalars... scalars) {
  CheckOperands({lhs});
  CheckSameType({lhs}, *out);
  // Stricter than PrepareOutput, which lets two different CPU contexts pass.
  CHECK(out->is_none() || out->ctx() == lhs.ctx()) << "target context mismatch";
  PrepareOutput(lhs, lhs.shape(), out);
  Push({lhs}, *out, [scalars...](const Blobs& in, const TBlob& out) {
    vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
      using DType = decltype(type);
      // The numbers are converted before the operation, so adding 2.5 to an int32 array adds a
      // whole number.
      vexil::Map<OP>(false, out.Size(), out.dptr<DType>(), in[0].dptr<DType>(),
                     vexil::Cast<DType>(scalars)...);
    });
  });
}

struct Clip {
  template <typename T>
  static T Map(T x, T lower, T upper) {
    // With bounds 0 and 3, -1 gives 0 and 5 gives 3. The upper bound is applied last and wins if
    // the bounds cross: with 4 and 2, an x of 1 is raised to 4 and then cut to 2. A NaN fails both
    // comparisons and stays.
    const T raised = x < lower ? lower : x;
    return raised > upper ? upper : raised;
  }
};

/*! \brief Pushes sample(generator, tensor) for an array of float32 or float64. */
template <typename Sample>
void SampleOP(NDArray* out, const Sample& sample) {
  // Shape, type and context come from the output, so it cannot be made here.
  CHECK(!out->is_none());
  CHECK(out->dtype() == vexil::kFloat32 || out->dtype() == vexil::kFloat64)
      << "Random only support float32 and float64";
  const Resource random = ResourceManager::Get()->Request(out->ctx(), ResourceRequest::kRandom);
  const auto kernel = [random, sample](const Blobs&, const TBlob& out) {
    if (out.type_flag_ == vexil::kFloat32) {
      sample(random.get_random(), out.FlatTo2D<vexil::cpu, float>());
    } else {
      // The check above leaves float64 as the one other type.
      sample(random.get_random(), out.FlatTo2D<vexil::cpu, double>());
    }
  };
  // Sampling changes the generator, so its variable is written: operations that share it run one
  // after another.
  Push({}, *out, kernel, 0, {random.var});
}

void SetValueOp(const float& value, NDArray* out) {
  // A lone number gives no shape to make an output from.
  CHECK(!out->is_none()) << "Set value target must not be empty";
  // `value` is a reference and the operation may run after this call has returned, so the lambda
  // takes a copy.
  Push({}, *out, [value](const Blobs&, const TBlob& out) {
    vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
      using DType = decltype(type);
      vexil::Map<vexil::op::identity>(false, out.Size(), out.dptr<DType>(),
                                      vexil::Cast<DType>(value));
    });
  });
}

// Rows of a float32 matrix with one index each. Indices are floats of which only the whole part
// counts.

template <int N>
vexil::Tensor<vexil::cpu, N> Floats(const TBlob& blob) {
  // A view: assigning an expression to it writes to the memory of the blob.
  return blob.get<vexil::cpu, N, float>();
}

// From the rows (1, 2) and (3, 4) the indices (1, 0) choose (2, 3).
void MatChooseRowElem(const NDArray& lhs, const NDArray& rhs, NDArray* out) {
  CheckOperands({lhs, rhs});
  CHECK(lhs.shape().ndim() == 2 && rhs.shape().ndim() == 1)
      << "choose_row_element only support 2D Matrix and 1D index";
  CHECK_EQ(lhs.shape()[0], rhs.shape()[0]) << "choose_row_element index and matrix shape mismatch";
  // Without columns an index has nothing to point to; without rows there is no index either, and
  // the output is empty.
  CHECK(lhs.shape()[1] != 0 || lhs.shape()[0] == 0) << "there is no element to choose from";
  CheckFloat32({*out, rhs, lhs}, "mat_choose_row_element only support float32 as input/output");
  PrepareOutput(lhs, rhs.shape(), out);
  Push({lhs, rhs}, *out, [](const Blobs& in, const TBlob& out) {
    Floats<1>(out) = vexil::expr::mat_choose_row_element(Floats<2>(in[0]), Floats<1>(in[1]));
  });
}

// Gives `lhs` with one element replaced in each row: rows (1, 2) and (3, 4), values (9, 8) and
// indices (1, 0) give (1, 9) and (8, 4). `lhs` itself stays as it is unless it shares the output's
// memory.
void MatFillRowElem(const NDArray& lhs, const NDArray& mhs, const NDArray& rhs, NDArray* out) {
  CheckOperands({lhs, mhs, rhs});
  CHECK(lhs.shape().ndim() == 2 && mhs.shape().ndim() == 1 && rhs.shape().ndim() == 1)
      << "fill_row_element only support 2D Matrix, 1D value and 1D index";
  CHECK(lhs.shape()[0] == mhs.shape()[0] && mhs.shape()[0] == rhs.shape()[0])
      << "fill_row_element index vector, value vector and matrix shape mismatch";
  CheckFloat32({rhs, mhs, lhs, *out});
  PrepareOutput(lhs, lhs.shape(), out);
  Push({lhs, mhs, rhs}, *out, [](const Blobs& in, const TBlob& out) {
    Floats<2>(out) =
        vexil::expr::mat_fill_row_element(Floats<2>(in[0]), Floats<1>(in[1]), Floats<1>(in[2]));
  });
}

/*! \brief Rows of the shape of `proptype`, 0 but for a 1 at the index. */
void OneHotEncode(const NDArray& index, const NDArray& proptype, NDArray* out) {
  // Indices (2, 0) and a `proptype` of shape (2, 3) give the rows (0, 0, 1) and (1, 0, 0).
  CheckOperands({index, proptype});
  CHECK(index.shape().ndim() == 1 && proptype.shape().ndim() == 2)
      << "OneHotEncode only support 1d index.";
  CHECK_EQ(index.shape()[0], proptype.shape()[0]) << "OneHotEncode shape inconsistent";
  CheckFloat32({*out, proptype, index}, "one_hot_encode only support float32 as input/output");
  PrepareOutput(index, proptype.shape(), out);
  LOG(INFO) << "The operator onehot_encode is deprecated; use one_hot instead.";
  // `proptype` lends its shape only, and may be the output.
  Push({index}, *out, [](const Blobs& in, const TBlob& out) {
    Floats<2>(out) = vexil::expr::one_hot_encode(Floats<1>(in[0]), out.shape_[1]);
  });
}

void Broadcast(const NDArray& src, int dim, int size, NDArray* out) {
  CheckOperands({src});
  // Must come before `dim` is used as an index. The cast keeps the comparison signed.
  CHECK(0 <= dim && dim < static_cast<int>(src.shape().ndim()))
      << "Broadcast dimension out of bound.";
  CHECK(src.shape()[dim] == 1) << "Cannot broadcast a dimension that is not 1.";
  CHECK_GE(size, 0) << "Cannot broadcast to a negative size.";
  TShape new_shape = src.shape();
  // Shape (2, 1) with dim 1 and size 3 becomes (2, 3); size 0 gives an empty array.
  new_shape[dim] = size;
  if (!out->is_none()) {
    CHECK(out->ctx() == src.ctx()) << "target context mismatch";
    CHECK(out->shape() == new_shape)
        << "invalid target shape: " << out->shape() << " should be: " << new_shape;
    // One source element is read for several outputs, so writing in place could change it before
    // its last use. Variables are compared, so even parts of one chunk that do not overlap are
    // refused.
    CHECK(out->var() != src.var()) << "Cannot broadcast an array into its own memory.";
  }
  CheckFloat32({*out, src});
  PrepareOutput(src, new_shape, out);
  Push({src}, *out, [](const Blobs& in, const TBlob& out) {
    vexil::Map<vexil::op::identity>(
        false, out.Size(), out.dptr<float>(),
        vexil::Broadcast(static_cast<const float*>(in[0].dptr<float>()), in[0].shape_, out.shape_));
  });
}

}  // namespace

// Needs an output that exists: its shape and device are compared with those of the sources, and
// PrepareOutput is not called.
void ElementwiseSum(const std::vector<NDArray>& source, NDArray* out, int priority) {
  CHECK(!source.empty()) << "there is nothing to sum";
  for (const NDArray& array : source) {
    CHECK_EQ(array.shape(), out->shape()) << "operands shape mismatch";
    CHECK(array.ctx().dev_mask() == out->ctx().dev_mask()) << "operands context mismatch";
  }
  CheckSameType(source, *out);
  Push(
      source, *out, [](const Blobs& in, const TBlob& out) { SumBlobs(in, false, out); }, priority);
}

void ClipOp(const NDArray& src, float a_min, float a_max, NDArray* out) {
  ScalarOp<Clip>(src, out, a_min, a_max);
}

void SampleUniform(float low, float high, NDArray* out) {
  // `auto` lets one lambda serve float and double tensors. `samples` is a view, so filling the
  // lambda's own copy of it fills the array.
  SampleOP(out, [=](vexil::Random* random, auto samples) {
    random->SampleUniform(&samples, low, high);
  });
}

void SampleGaussian(float mu, float sigma, NDArray* out) {
  SampleOP(out, [=](vexil::Random* random, auto samples) {
    random->SampleGaussian(&samples, mu, sigma);
  });
}

// Pushes the fill and returns; a later read waits on the variable.
NDArray& NDArray::operator=(float value) {
  SetValueOp(value, this);
  return *this;
}

// Defines four operators per symbol: the right side is an array or a number, and the result is a
// new array or replaces the left one. The first kind passes an empty result, which PrepareOutput
// makes; the second passes `this` as both operand and output. `symbol##=` joins + and = into the
// one token +=.
#define DEFINE_ARITHMETIC(symbol, OP)                               \
  NDArray operator symbol(const NDArray& lhs, const NDArray& rhs) { \
    NDArray result;                                                 \
    BinaryOp<OP>(lhs, rhs, &result);                                \
    return result;                                                  \
  }                                                                 \
  NDArray operator symbol(const NDArray& lhs, float rhs) {          \
    NDArray result;                                                 \
    ScalarOp<OP>(lhs, &result, rhs);                                \
    return result;                                                  \
  }                                                                 \
  NDArray& NDArray::operator symbol##=(const NDArray& other) {      \
    BinaryOp<OP>(*this, other, this);                               \
    return *this;                                                   \
  }                                                                 \
  NDArray& NDArray::operator symbol##=(float value) {               \
    ScalarOp<OP>(*this, this, value);                               \
    return *this;                                                   \
  }
DEFINE_ARITHMETIC(+, vexil::op::plus)
DEFINE_ARITHMETIC(-, vexil::op::minus)
DEFINE_ARITHMETIC(*, vexil::op::mul)
DEFINE_ARITHMETIC(/, vexil::op::div)
#undef DEFINE_ARITHMETIC

// The registry

NDArrayFunctionReg& NDArrayFunctionReg::set_function(void (*function)(const float&, NDArray*)) {
  // The counts are arrays, scalars and outputs. kAcceptEmptyOutput is not set here, which suits
  // SetValueOp, as it refuses an output that is none.
  set_counts(0, 1, 1);
  add_argument("src", "real_t", "Source input to the function.");
  return set_function([function](NDArray**, float* scalars, NDArray** outputs, int, char**,
                                 char**) { function(scalars[0], outputs[0]); });
}

NDArrayFunctionReg& NDArrayFunctionReg::set_function(void (*function)(const NDArray&, NDArray*)) {
  set_counts(1, 0, 1).set_call_flags(kArraysBeforeScalars | kAcceptEmptyOutput);
  add_argument("src", "NDArray", "Source input to the function.");
  return set_function([function](NDArray** in, float*, NDArray** outputs, int, char**, char**) {
    function(*in[0], outputs[0]);
  });
}

NDArrayFunctionReg& NDArrayFunctionReg::set_function(void (*function)(const NDArray&,
                                                                      const NDArray&, NDArray*)) {
  // An empty output is accepted, as the functions registered below with two arrays make it in
  // PrepareOutput.
  set_counts(2, 0, 1).set_call_flags(kArraysBeforeScalars | kAcceptEmptyOutput);
  add_argument("lhs", "NDArray", "Left operand to the function.");
  add_argument("rhs", "NDArray", "Right operand to the function.");
  return set_function([function](NDArray** in, float*, NDArray** outputs, int, char**, char**) {
    function(*in[0], *in[1], outputs[0]);
  });
}

NDArrayFunctionReg& NDArrayFunctionReg::set_function(void (*function)(const NDArray&,
                                                                      const NDArray&,
                                                                      const NDArray&, NDArray*)) {
  set_counts(3, 0, 1).set_call_flags(kArraysBeforeScalars | kAcceptEmptyOutput);
  add_argument("lhs", "NDArray", "Left operand to the function.");
  add_argument("mhs", "NDArray", "Middle operand to the function.");
  add_argument("rhs", "NDArray", "Right operand to the function.");
  // Arrays come in the order of the add_argument calls; for fill_element_0index they are the
  // matrix, the values and the indices.
  return set_function([function](NDArray** in, float*, NDArray** outputs, int, char**, char**) {
    function(*in[0], *in[1], *in[2], outputs[0]);
  });
}

namespace {

KESTRO_REGISTER(NDArrayFunctionReg, "_set_value").set_function(SetValueOp);

KESTRO_REGISTER(NDArrayFunctionReg, "_onehot_encode").set_function(OneHotEncode);

KESTRO_REGISTER(NDArrayFunctionReg, "choose_element_0index")
    .set_function(MatChooseRowElem)
    .describe(
        "Choose one element from each line(row for python, column for R/Julia) in lhs according to "
        "index indicated by rhs. This function assume rhs uses 0-based index.");

KESTRO_REGISTER(NDArrayFunctionReg, "fill_element_0index")
    .set_function(MatFillRowElem)
    .describe(
        "Fill one element of each line(row for python, column for R/Julia) in lhs according to "
        "index indicated by rhs and values indicated by mhs. This function assume rhs uses 0-based "
        "index.");

// The lambda fits the form with one array, which CopyFromTo itself does not because of its
// priority parameter. The flags are then set again without kAcceptEmptyOutput, since CopyFromTo
// refuses a target that is none.
KESTRO_REGISTER(NDArrayFunctionReg, "_copyto")
    .set_function([](const NDArray& from, NDArray* to) { CopyFromTo(from, to); })
    .set_call_flags(kArraysBeforeScalars);

// Uses the general form, as no typed one here takes an array and numbers together; counts, flags
// and arguments are therefore given by hand.
KESTRO_REGISTER(NDArrayFunctionReg, "_broadcast")
    .describe("Broadcast array in the given axis to the given size")
    .set_function([](NDArray** in, float* scalars, NDArray** outputs, int, char**, char**) {
      // Scalars arrive as floats: the first is the axis, the second the size.
      Broadcast(*in[0], vexil::Cast<int>(scalars[0]), vexil::Cast<int>(scalars[1]), outputs[0]);
    })
    .set_counts(1, 2, 1)
    .set_call_flags(kArraysBeforeScalars | kAcceptEmptyOutput)
    .add_argument("src", "NDArray", "source ndarray")
    .add_argument("axis", "int", "axis to broadcast")
    .add_argument("size", "int", "size of broadcast");

}  // namespace
}  // namespace quorvel
