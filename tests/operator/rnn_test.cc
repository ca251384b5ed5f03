/*
 * Checks what the RNN layer can tell without running: the shapes of its parameters, states and
 * outputs, and the blobs its gradient would read. Running it on the CPU is expected to fail.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(RNN, InfersItsParametersAndStates) {
  const std::string params = "state_size=20 num_layers=2 ";
  const quorvel::TShape data = {7, 16, 10}, one_way = {2, 16, 20}, both_ways = {4, 16, 20};
  // A plain one-way layer has 20*(10+20)+2*20 = 640 parameters, and the second 20*(20+20)+40 =
  // 840, together 1480. GRU takes three times that, 4440. Two-way LSTM feeds 40 values to its
  // second layer: (640+1240)*2*4 = 15040.
  EXPECT_EQ(InferShapes("RNN", params + "mode=lstm bidirectional=1 state_outputs=1", {data}),
            (Shapes{data, {15040}, both_ways, both_ways, {7, 16, 40}, both_ways, both_ways}));
  EXPECT_EQ(InferShapes("RNN", params + "mode=gru state_outputs=1", {data}),
            (Shapes{data, {4440}, one_way, {7, 16, 20}, one_way}));
  EXPECT_EQ(InferShapes("RNN", params + "mode=rnn_tanh", {data})[1], quorvel::TShape{1480});
  EXPECT_EQ(InferShapes("RNN", params + "mode=rnn_relu", {{7, 16, 0}}),
            (Shapes{{7, 16, 0}, {}, one_way, {7, 16, 20}}));
  EXPECT_ERROR(InferShapes("RNN", "state_size=40000 num_layers=1 mode=lstm", {data}),
               "too many elements");
  EXPECT_ERROR(MakeLayer("RNN", "state_size=2 num_layers=0 mode=gru"), "at least one layer");
}

TEST(RNN, DeclaresWhatItsGradientWouldRead) {
  using Names = std::vector<std::string>;
  EXPECT_EQ(MakeLayer("RNN", "state_size=2 num_layers=1 mode=lstm state_outputs=1")
                ->BackwardInputs(Names{"dy", "dhy", "dcy"}, Names{"x", "w", "h", "c"},
                                 Names{"y", "hy", "cy"}),
            (Names{"x", "w", "h", "y", "dy", "hy", "dhy", "c", "cy", "dcy"}));
}

TEST(RNN, DoesNotRun) {
  // The 14 parameters fit, 2*(3+2)+2*2, so that the row gets past the shapes and fails for the
  // device.
  CheckOperators<float>({{"RNN",
                          "state_size=2 num_layers=1 mode=rnn_relu",
                          {"(1,1,3)", "(14)", "(1,1,2)"},
                          Fails("RNN is only available for gpu at the moment.")}});
}
