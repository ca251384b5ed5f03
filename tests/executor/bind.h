/*! \file bind.h
 *  \brief Builds symbols and binds them to arrays, for the tests of the executor. */
#pragma once

#include <quorvel/executor.h>
#include <zorbel/symbol.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace quorvel {

/*! \brief A node of an operator. Inputs that are left out become variables named after it. */
zorbel::Symbol Apply(const std::string& op, const std::vector<zorbel::Symbol>& inputs,
                     const std::string& name = "", const zorbel::Symbol::Dict& params = {});
zorbel::Symbol operator+(const zorbel::Symbol& lhs, const zorbel::Symbol& rhs);
zorbel::Symbol operator*(const zorbel::Symbol& lhs, const zorbel::Symbol& rhs);

/*! \brief An array that holds the values, or one value everywhere. */
NDArray MakeArray(const TShape& shape, const std::vector<double>& values,
                  int dtype = vexil::DataType<double>::kFlag, Context ctx = Context());
void Write(const NDArray& array, const std::vector<double>& values);
std::vector<double> Read(const NDArray& array);

/*! \brief What to bind besides a symbol and its inputs. */
struct BindOptions {
  OpReqType req = kWriteTo;
  Executor* shared_executor = nullptr;
  std::map<std::string, Context> group2ctx = {};
};

/*! \brief A symbol bound to arrays, which go by the names of its inputs. */
struct Bound {
  using Arrays = std::map<std::string, NDArray>;
  /*! \brief Inputs that are left out hold 0.5, and the gradients 1 before the first run. */
  Bound(const zorbel::Symbol& symbol, Arrays inputs, const BindOptions& options = {});

  /*! \brief Runs forward and backward; the gradients of all outputs are 1. */
  void Train() const;

  Arrays inputs, gradients;
  std::unique_ptr<Executor> executor;
};

}  // namespace quorvel
