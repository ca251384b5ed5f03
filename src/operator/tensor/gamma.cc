// The gamma function and its logarithm.
#include <cmath>
#include <limits>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

/*!
 * \brief The derivative of log(gamma(x)).
 *
 * Small arguments are moved up to where the asymptotic series converges, with psi(x + 1) = psi(x) +
 * 1 / x, and negative ones reflected, with psi(1 - x) = psi(x) + pi / tan(pi * x).
 * The poles give infinity, in double precision the largest number.
 */
template <typename Real>
Real Digamma(Real x) {
  constexpr bool kDouble = std::is_same_v<Real, double>;
  constexpr Real kPi = M_PI;
  constexpr Real kEuler = 0.57721566490153286;
  Real reflected = 0;
  if (x <= 0) {
    Real whole = std::floor(x);
    if (whole == x) return kDouble ? std::numeric_limits<Real>::max() : HUGE_VALF;
    Real rest = x - whole;
    if (rest != Real(0.5)) {
      if (rest > Real(0.5)) rest = x - (whole + 1);
      reflected = kPi / std::tan(kPi * rest);
    }
    x = 1 - x;
  }
  if (x <= 10 && std::floor(x) == x) {
    Real harmonic = 0;
    for (int i = 1; i < static_cast<int>(x); ++i) harmonic += 1.0 / i;
    return harmonic - kEuler - reflected;
  }
  Real moved = 0;
  for (; x < 10; x += 1) moved += 1.0 / x;
  // The Bernoulli numbers B(2k) / 2k, of which single precision needs the last four.
  constexpr Real kSeries[] = {1. / 12,  -691. / 32760, 1. / 132, -1. / 240,
                              1. / 252, -1. / 120,     1. / 12};
  const Real z = 1 / (x * x);
  Real series = 0;
  for (int k = kDouble ? 0 : 3; k < 7; ++k) series = series * z + kSeries[k];
  series *= z;
  return static_cast<Real>(double{std::log(x)} - 0.5 / x - series - moved) - reflected;
}

struct gamma {
  template <typename T>
  static auto Map(T x) {
    if constexpr (std::is_integral_v<T>) {
      return std::round(std::tgamma(double(x)));  // a whole number, which tgamma may just miss
    } else {
      return std::tgamma(vexil::Real<T>(x));
    }
  }
};
struct gamma_grad {
  template <typename T>
  static auto Map(T x) {
    const vexil::Real<T> value = x;
    return Digamma(value) * std::tgamma(value);
  }
};

// Unlike std::lgamma, these do not write the sign of gamma(x) to a variable that threads share.
inline float LogGamma(float x) {
  int sign;
  return lgammaf_r(x, &sign);
}
inline double LogGamma(double x) {
  int sign;
  return lgamma_r(x, &sign);
}
UNARY_FUNCTOR(gammaln, LogGamma(vexil::Real<T>(x)));
struct gammaln_grad {
  template <typename T>
  static T Map(T x) {
    // Zero and the negative integers are poles.
    if (std::is_integral_v<T> && x <= T(0)) return std::numeric_limits<T>::max();
    return vexil::Cast<T>(Digamma(vexil::Real<T>(x)));
  }
};

REGISTER_UNARY_USE_IN("gamma", gamma, gamma_grad)
    .describe("The gamma function (extension of the factorial function), element-wise" FROM_HERE);

REGISTER_UNARY_USE_IN("gammaln", gammaln, gammaln_grad)
    .describe("Log of the absolute value of the gamma function, element-wise" FROM_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
