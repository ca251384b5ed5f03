/*! \file copy.h
 *  \brief Copies between arrays that both have steps of their own, without buffers in between. */
#pragma once

#include <vexil/strided.h>

namespace vexil {

/*! \brief The positions of a copy in its target and in its source, along the same dimensions. */
class Route {
 public:
  /*! \brief Adds a dimension around those that are there. */
  void Add(size_t size, ptrdiff_t to_step, ptrdiff_t from_step) {
    if (size == 1 || (to_.GoesOnWith(to_step) && from_.GoesOnWith(from_step))) {
      to_.Add(size, to_step);
      from_.Add(size, from_step);
    } else {
      to_.AddUnmerged(size, to_step);
      from_.AddUnmerged(size, from_step);
    }
  }

  /*! \brief Saves each element of the source to its place in the target. */
  template <typename Saver, typename T>
  void Copy(T* to, const T* from) const {
    loop::InParallel(to_.count, [&](size_t begin, size_t end) {
      Walk<T> target(to, to_, begin), source(from, from_, begin);
      while (begin < end) {
        const Series<T> series = source.Next(end - begin);
        Save<Saver>(target.Next(end - begin), series);
        begin += series.runs * series.length;
      }
    });
  }

 private:
  template <ptrdiff_t value>
  using Fixed = std::integral_constant<ptrdiff_t, value>;

  template <typename Saver, typename T>
  static void Save(const Series<T> to, const Series<T> from) {
    // What the compiler knows of a run, it turns into vector instructions or unrolls.
    const auto save = [&](auto length, auto to_step, auto from_step) {
      const ptrdiff_t n = length;
      for (size_t k = 0; k < from.runs; ++k) {
        T* const out = const_cast<T*>(to.Run(k));
        const T* const in = from.Run(k);
        VEXIL_INDEPENDENT
        for (ptrdiff_t i = 0; i < n; ++i) Saver::Apply(out[i * to_step], in[i * from_step]);
      }
    };
    if (from.length == 2) return save(Fixed<2>(), to.step, from.step);
    if (from.length == 3) return save(Fixed<3>(), to.step, from.step);
    if (from.length == 4) return save(Fixed<4>(), to.step, from.step);
    if (to.step == 1 && from.step == 1) {
      if constexpr (std::is_same_v<Saver, sv::saveto>) {
        for (size_t k = 0; k < from.runs; ++k) {
          std::memmove(const_cast<T*>(to.Run(k)), from.Run(k), from.length * sizeof(T));
        }
      } else {
        save(from.length, Fixed<1>(), Fixed<1>());
      }
    } else if (to.step == 1 && from.step == 0) {
      save(from.length, Fixed<1>(), Fixed<0>());
    } else if (to.step == 1 && from.step == -1) {
      save(from.length, Fixed<1>(), Fixed<-1>());
    } else {
      save(from.length, to.step, from.step);
    }
  }

  Positions to_, from_;
};

}  // namespace vexil
