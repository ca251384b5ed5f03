/*
 * Checks three layers that work along the first axis of (steps, sequences, ...) data, with an
 * optional second input that gives the length of each sequence. Lengths are floating-point numbers
 * cut to whole ones. The layers differ in how they treat lengths out of range: SequenceMask
 * accepts them, while the other two fail.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

namespace {

// Three steps of two sequences.
const Values kData = "(3,2,2) 1 2 3 4 5 6 7 8 9 10 11 12";
const std::string kLengths = "use_sequence_length=1";
const char* const kLayers[] = {"SequenceMask", "SequenceLast", "SequenceReverse"};

TEST(SequenceMask, ReplacesTheStepsBehindTheEnd) {
  // A length of 2.5 keeps two steps of the second sequence. Lengths beyond 3 keep the whole
  // sequence, as does -1, while nan, -0.5, -inf and -4294967296 keep nothing.
  CheckOperators({
      {"SequenceMask", "value=7", {kData}, {kData}},
      {"SequenceMask",
       kLengths + " value=-1",
       {kData, "1 2.5"},
       {"(3,2,2) 1 2 3 4 -1 -1 7 8 -1 -1 -1 -1"},
       GradientOf({0})},
      {"SequenceMask", kLengths, {kData, "inf -1"}, {kData}, GradientOf({0})},
      {"SequenceMask", kLengths, {kData, "4294967296 4"}, {kData}, GradientOf({0})},
      {"SequenceMask", kLengths, {kData, "nan -0.5"}, {"(3,2,2) 0"}, GradientOf({0})},
      {"SequenceMask", kLengths, {kData, "-inf -4294967296"}, {"(3,2,2) 0"}, GradientOf({0})},
  });
}

TEST(SequenceLast, TakesTheLastStep) {
  CheckOperators({
      {"SequenceLast", "", {kData}, {"(2,2) 9 10 11 12"}},
      {"SequenceLast", kLengths, {kData, "3.5 1"}, {"(2,2) 9 10 3 4"}, GradientOf({0})},
      {"SequenceLast", "", {"(2,1,2,1) 1 2 3 4"}, {"(1,2,1) 3 4"}},
      {"SequenceLast", "", {"(0,2,2)"}, Fails("sequences without time steps")},
  });
  // 0.9 is cut to 0, which has no last step and fails like 0 itself.
  for (const char* lengths : {"1 0", "1 0.9", "1 4", "1 -1", "1 nan", "1 inf"}) {
    CheckOperators({{"SequenceLast", kLengths, {kData, lengths}, Fails("not between 1 and 3")}});
  }
}

TEST(SequenceLast, AddsTheStepThatALengthSelectsToZero) {
  using namespace quorvel;
  const auto x = zorbel::Symbol::CreateVariable("x"), n = zorbel::Symbol::CreateVariable("n");
  const auto selected = Apply("SequenceLast", {x, n}, "selected", {{"use_sequence_length", "1"}});
  const Bound bound(zorbel::Symbol::CreateGroup({Apply("SequenceLast", {x}, "last"), selected}),
                    {{"x", MakeArray({1, 1, 1}, {-0.0})}, {"n", MakeArray({1}, {1})}});
  bound.executor->Forward(false);
  // A plain copy keeps the sign of -0.0, whereas 0.0 + -0.0 is +0.0. The sign bit thus tells the
  // two ways apart.
  EXPECT_TRUE(std::signbit(Read(bound.executor->outputs()[0])[0]));
  EXPECT_FALSE(std::signbit(Read(bound.executor->outputs()[1])[0]));
}

TEST(SequenceReverse, ReversesTheStepsUpToTheEnd) {
  // With lengths 2 and 3, the first sequence swaps its first two steps and keeps 9 10 in place,
  // while the second is reversed whole. Lengths of 0 and 1 change nothing.
  CheckOperators({
      {"SequenceReverse", "", {kData}, {"(3,2,2) 9 10 11 12 5 6 7 8 1 2 3 4"}},
      {"SequenceReverse",
       kLengths,
       {kData, "2 3.5"},
       {"(3,2,2) 5 6 11 12 1 2 7 8 9 10 3 4"},
       GradientOf({0})},
      {"SequenceReverse", kLengths, {kData, "0 1"}, {kData}, GradientOf({0})},
      {"SequenceReverse", "", {"(9,7,5,20)"}, {}},
  });
  for (const char* lengths : {"1 4", "1 -1", "1 nan", "1 inf"}) {
    CheckOperators({{"SequenceReverse", kLengths, {kData, lengths}, Fails("not between 0 and 3")}});
  }
}

TEST(SequenceLayers, NeedOneLengthForEachSequence) {
  for (const char* layer : kLayers) {
    CheckOperators<float>({
        {layer, "", {"(3,2)"}, Fails("The data array must be of rank 3 or greater.")},
        {layer, kLengths, {kData, "1 1 1"}, Fails("Provided=(3,), inferred shape=(2,)")},
        {layer, kLengths, {"(10,0,3)", "(7) 1"}, Fails("one length for each sequence")},
    });
  }
}

TEST(SequenceLayers, GiveTheLengthsAGradientOfZero) {
  for (const char* layer : kLayers) {
    // A small change to 1.5 or 2.5 selects the same steps, so the gradient of the lengths is truly
    // zero there. At a whole number it would not be defined.
    CheckOperators({{layer, kLengths, {kData, "1.5 2.5"}, {}},
                    {layer, kLengths, {kData, "1.5 2.5"}, {}, GradientOf({1})}});
  }
}

}  // namespace
