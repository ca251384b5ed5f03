/*
 * Checks UpSampling with repeated elements and with bilinear kernels. In nearest mode each input
 * is enlarged by its own whole factor to the size that scale gives the first, and the results are
 * joined along the channels or summed. In bilinear mode the second input holds the kernels.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(UpSampling, RepeatsTheNearestElement) {
  const Values x = "(1,1,1,2) 1 2";
  const std::string nearest = "sample_type=nearest ";
  // In the third row the output is 2 by 2, so the second input, with a single element per channel,
  // is enlarged by 2 although scale is 1. In the sum, x becomes 1 1 2 2, and adding 1 2 3 4 gives
  // 2 3 5 6.
  CheckOperators({
      {"UpSampling",
       nearest + "scale=2",
       {"(1,1,2,2) 1 2 3 4"},
       {"(1,1,4,4) 1 1 2 2 1 1 2 2 3 3 4 4 3 3 4 4"}},
      {"UpSampling", nearest + "scale=3", {x}, {"(1,1,3,6) 1 1 1 2 2 2 1 1 1 2 2 2 1 1 1 2 2 2"}},
      {"UpSampling",
       nearest + "scale=1",
       {"(2,1,2,2) 1 2 3 4 5 6 7 8", "(2,1,1,1) 0 9"},
       {"(2,2,2,2) 1 2 3 4 0 0 0 0 5 6 7 8 9 9 9 9"}},
      {"UpSampling",
       nearest + "scale=2 multi_input_mode=sum",
       {x, "(1,1,2,4) 1 2 3 4 5 6 7 8"},
       {"(1,1,2,4) 2 3 5 6 6 7 9 10"}},
  });
  // Rows that are computed in several pieces.
  CheckOperators<double>({{"UpSampling", nearest + "scale=3", {"(2,1,2,202)", "(2,2,3,303)"}, {}}});
  // The output of (4,4) is 8 by 8. A height of 3 does not divide it, and (4,2) would need 2 for
  // the height but 4 for the width.
  CheckOperators<float>({
      {"UpSampling",
       nearest + "scale=2",
       {"(1,1,4,4)", "(1,1,3,4)"},
       Fails("input height of 3does not divide output height of 8")},
      {"UpSampling", nearest + "scale=2", {"(1,1,4,4)", "(1,1,4,2)"}, Fails("no factor enlarges")},
      {"UpSampling", nearest + "scale=2", {x, "(2,1,1,2)"}, Fails("no factor enlarges")},
      {"UpSampling",
       nearest + "scale=2 num_args=2147483647",
       {x},
       Fails("cannot have so many inputs")},
      {"UpSampling",
       nearest + "scale=2 multi_input_mode=sum",
       {x, "(1,2,1,2)"},
       Fails("Number of channels must be the same")},
  });
}

TEST(UpSampling, WaitsForUnknownSizes) {
  const std::string params = "sample_type=nearest scale=2 num_args=2";
  // Element 2 is the shape of the output, after those of two inputs. An unknown height leaves the
  // whole output unknown, while an unknown number of channels leaves only the channels at 0.
  EXPECT_EQ(InferShapes("UpSampling", params, {{1, 1, 4, 4}, {1, 1, 0, 4}})[2], quorvel::TShape());
  EXPECT_EQ(InferShapes("UpSampling", params, {{1, 1, 4, 4}, {1, 0, 4, 4}})[2],
            (quorvel::TShape{1, 0, 8, 8}));
}

TEST(UpSampling, InterpolatesEachChannelWithItsOwnKernel) {
  const std::string bilinear = "sample_type=bilinear ";
  const std::vector<Values> inputs = {"(1,1,1,2) 1 10",
                                      "(1,1,4,4) 0 0 0 0 1 3 3 1 2 6 6 2 0 0 0 0"};
  // The kernel moves by 2, and a border of 1 is cut off. Its row 1 3 3 1 spreads 1 10 into 1 3 13
  // 31 30 10, of which 3 13 31 30 remains. The kernel is 4 wide for scale 2 and 5 wide for scale
  // 3.
  CheckOperators<double, float>({
      {"UpSampling",
       bilinear + "scale=2 num_filter=1",
       inputs,
       {"(1,1,2,4) 3 13 31 30 6 26 62 60"}},
      {"UpSampling", bilinear + "scale=3 num_filter=2", {"(2,2,3,4)", "(2,1,5,5)"}, {}},
      {"UpSampling", bilinear + "scale=2", inputs,
       Fails("num_filter is 0, but the data has 1 channels")},
      {"UpSampling", bilinear + "scale=2 num_filter=1 workspace=0", inputs,
       Fails("Minimum workspace size")},
  });
  CheckOperators<vexil::half_t>(
      {{"UpSampling", bilinear + "scale=2 num_filter=1", inputs, Fails("Not implmented!")}});

  const zorbel::Symbol up = quorvel::Apply(
      "UpSampling", {}, "up", {{"sample_type", "bilinear"}, {"scale", "2"}, {"num_args", "2"}});
  // Input 1 is the kernel variable that Apply made itself, and it must carry its own initializer.
  EXPECT_EQ(up.outputs[0].node->inputs[1].node->attrs.dict["__init__"], R"(["bilinear", {}])");
}
