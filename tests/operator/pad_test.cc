/*
 * Checks the Pad layer with constant and edge filling on images and volumes, the inputs it
 * refuses, and its shape inference when sizes are unknown at first. The first two tests are tables
 * for CheckOperators, while the last builds a graph of its own.
 */
#include <zorbel/pass_functions.h>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

namespace quorvel {
namespace {

TEST(Pad, SurroundsImagesAndVolumes) {
  const Values image = "(1,1,2,2) 1 2 3 4", volume = "(1,2,2,1,1) 1 2 3 4";
  // pad_width holds a width before and a width after for each axis in turn. In the first row the
  // height grows by 1+0 to 3 and the width by 1+1 to 4. The second row has a ninth number, which
  // has no effect on the 4d result.
  CheckOperators<float>({
      {"Pad",
       "mode=constant pad_width=(0,0,0,0,1,0,1,1)",
       {image},
       {"(1,1,3,4) 0 0 0 0 0 1 2 0 0 3 4 0"}},
      {"pad",
       "mode=edge pad_width=(0,0,0,0,0,2,1,0,9)",
       {image},
       {"(1,1,4,3) 1 1 2 3 3 4 3 3 4 3 3 4"}},
      {"Pad", "mode=edge pad_width=(0,0,0,0,1,1,1,1)", {"(1,1,1,1) 5"}, {"(1,1,3,3) 5"}},
      {"Pad",
       "mode=constant constant_value=-1 pad_width=(0,0,0,0,1,0,0,0,0,1)",
       {volume},
       {"(1,2,3,1,2) -1 -1 1 -1 2 -1 -1 -1 3 -1 4 -1"}},
      {"Pad",
       "mode=edge pad_width=(0,0,0,0,0,1,1,0,0,0)",
       {volume},
       {"(1,2,3,2,1) 1 1 2 2 2 2 3 3 4 4 4 4"}},
      {"Pad", "mode=edge pad_width=(0,0,0,0,1,2,2,1,3,2)", {"(2,3,3,5,40)"}, {}},
  });
}

TEST(Pad, RefusesWhatItCannotPad) {
  CheckOperators<float>({
      {"Pad", "mode=edge pad_width=(0,0,0,0,1,1)", {"(1,1,2)"}, Fails("Only 4d or 5d input")},
      {"Pad", "mode=edge pad_width=(0,0,0,1,0,0,0,0)", {"(1,1,2,2)"}, Fails("Only 4d or 5d input")},
      {"Pad",
       "mode=edge pad_width=(0,0,0,0,1,1)",
       {"(1,1,2,2)"},
       Fails("two widths for each axis")},
      {"Pad", "mode=edge pad_width=(0,0,0,0,0,0,0,2147483648)", {"(1,1,2,2)"}, Fails("2^31")},
      {"Pad",
       "mode=edge pad_width=(0,0,0,0,0,0,0,0)",
       {"float64 (1,1,2,2)"},
       Fails("Unsupported data type 1")},
  });
}

TEST(Pad, WaitsForUnknownSizes) {
  const auto x = zorbel::Symbol::CreateVariable("x");
  zorbel::Graph graph;
  const auto padded =
      Apply("Pad", {x}, "pad", {{"mode", "edge"}, {"pad_width", "(0,0,0,0,1,1,1,1)"}});
  graph.outputs =
      zorbel::Symbol::CreateGroup({padded, x + zorbel::Symbol::CreateVariable("y")}).outputs;
  // The zeros stand for unknown sizes. The sum with y tells x that it is (2,3,4,4), and this has
  // to reach Pad as well, where 4+1+1 gives 6.
  graph = zorbel::pass::InferShape(std::move(graph), {{2, 3, 0, 0}, {2, 3, 4, 4}});
  const zorbel::IndexedGraph& idx = graph.indexed_graph();
  const uint32_t entry = idx.entry_id(idx.output_entries()[0]);
  EXPECT_EQ(graph.GetAttr<Shapes>("shape")[entry], (TShape{2, 3, 6, 6}));
}

}  // namespace
}  // namespace quorvel
