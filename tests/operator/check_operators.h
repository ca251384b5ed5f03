/*!
 * \file check_operators.h
 * \brief Tables of operator cases, one line for each.
 *
 *     TEST(Softmax, NormalisesAlongAnAxis) {
 *       CheckOperators({
 *           {"softmax", "", {"0 0"}, {"0.5 0.5"}},
 *           {"softmax", "axis=0", {"(2,2) 1 5 1 5"}, {"(2,2) 0.5"}},
 *           {"softmax", "axis=1", {"(3,4,5)"}, {}},
 *           {"softmax", "axis=1", {"0 0"}, Fails("axis 1 exceeds input dimension of 1")},
 *       });
 *     }
 *
 * A case names the operator, its parameters, its inputs and the outputs that must come back. It is
 * run in every element type of its table, on arrays and by an executor, which also has it add its
 * output to another array. The gradients of all inputs are compared with central differences of the
 * outputs, unless a fifth column says otherwise; they must be stored or added, as requested.
 */
#pragma once

#include <vexil/base.h>

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

/*!
 * \brief An array as tests write it: its element type, shape and elements, of which most can be
 *        left out.
 *
 * "1 2 3" has one dimension. "(2,3) 0" repeats an element. "(2,3)" holds different fractions
 * of both signs between 0.5 and 2.5. "int32 0 1" has a type of its own, others have the one that
 * the test runs in.
 */
struct Values {
  Values(const char* text);  // NOLINT(runtime/explicit)
  Values(std::vector<uint32_t> shape, std::vector<double> data, int dtype = -1)
      : shape(shape), data(data), dtype(dtype) {}

  std::vector<uint32_t> shape;
  std::vector<double> data;
  int dtype = -1;
};

/*! \brief Stands for the outputs of a case that must fail, with a message that has this text. */
struct Fails {
  explicit Fails(std::string text) : text(text) {}
  std::string text;
};

/*!
 * \brief The visible outputs. What the operator makes of inputs that it updates may follow.
 *
 * If there is nothing to compare with, the element types are still compared with each other.
 */
struct Expected {
  Expected(std::initializer_list<Values> values) : values(values) {}
  Expected(Fails fails) : error(fails.text) {}  // NOLINT(runtime/explicit)

  std::vector<Values> values;
  std::optional<std::string> error;
};

/*! \brief The inputs that have a gradient, or else all, and the gradients if they are known. */
struct Gradients {
  std::optional<std::vector<size_t>> inputs;
  std::vector<Values> values;
};
/*! \brief Only the inputs at these positions have a gradient. */
inline Gradients GradientOf(std::vector<size_t> inputs) { return {inputs, {}}; }
inline Gradients NoGradient() { return GradientOf({}); }
/*!
 * \brief The gradients of the first inputs, if those of the outputs are 1 everywhere. For operators
 *        whose gradients are no derivatives, or at points where there is none.
 */
Gradients GradientIs(std::vector<Values> values);

struct OperatorCase {
  std::string op;
  std::string params;  // "kernel=(2,2) pool_type=max"
  std::vector<Values> inputs;
  Expected expected;
  Gradients gradients = {};
};

/*! \brief Checks the cases in element types given by their flags, the most exact one first. */
void CheckOperatorsIn(const std::vector<int>& dtypes, const std::vector<OperatorCase>& cases);

/*!
 * \brief Checks the cases in some element types, like CheckOperators<int32_t, uint8_t>({...}), or
 *        else in those of floating point.
 *
 * float64 must agree to nine digits, so that a detour through float32 shows.
 */
template <typename... Types>
void CheckOperators(const std::vector<OperatorCase>& cases) {
  if constexpr (sizeof...(Types) > 0) {
    CheckOperatorsIn({vexil::DataType<Types>::kFlag...}, cases);
  } else {
    CheckOperators<double, float, vexil::half_t>(cases);
  }
}
inline void CheckOperatorsInAllTypes(const std::vector<OperatorCase>& cases) {
  CheckOperators<double, float, vexil::half_t, int32_t, uint8_t>(cases);
}
