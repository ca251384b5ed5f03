// An LSTM, unrolled for two lengths over the same weights and memory, learns to name the digit that
// stands two places behind a mark: 7 for "3 1 * 4 7 2".

#include "networks/trainer.h"

namespace {

constexpr uint32_t kBatch = 32, kHidden = 24;
constexpr int kMark = 10, kSteps = 400;

/*! \brief The cell. Its weights are variables of their own, so that all steps can share them. */
class Cell {
 public:
  /*! \brief Takes in one word of each text, and gives the new hidden state. */
  const Symbol& Step(const Symbol& word) {
    const Symbol both = Apply("Concat", {word, hidden_}, {{"num_args", "2"}, {"dim", "1"}});
    const Symbol sums = Apply("FullyConnected", {both, weight_, bias_},
                              {{"num_hidden", std::to_string(4 * kHidden).c_str()}});
    const Symbol gates = Apply("SliceChannel", {sums}, {{"num_outputs", "4"}});
    const Symbol input = Squash("sigmoid", Output(gates, 0)),
                 news = Squash("tanh", Output(gates, 1)),
                 keep = Squash("sigmoid", Output(gates, 2)),
                 show = Squash("sigmoid", Output(gates, 3));
    memory_ = Apply("elemwise_add", {Apply("_mul", {keep, memory_}), Apply("_mul", {input, news})});
    hidden_ = Apply("_mul", {show, Squash("tanh", memory_)});
    return hidden_;
  }

 private:
  static Symbol Squash(const char* function, const Symbol& x) {
    return Apply("Activation", {x}, {{"act_type", function}});
  }

  const Symbol weight_ = Symbol::Variable("cell_weight"), bias_ = Symbol::Variable("cell_bias");
  Symbol hidden_ = Symbol::Variable("first_hidden"), memory_ = Symbol::Variable("first_memory");
};

/*! \brief Reads texts of up to `places` words, and answers from the sum of its hidden states. */
Symbol Unroll(uint32_t places) {
  const std::string count = std::to_string(places);
  const Symbol vectors = Symbol::Make("Embedding", "words", {Symbol::Variable("text")},
                                      {{"input_dim", "11"}, {"output_dim", "12"}});
  const Symbol words =
      Apply("SliceChannel", {vectors}, {{"num_outputs", count.c_str()}, {"squeeze_axis", "True"}});
  Cell cell;
  std::vector<Symbol> states;
  for (uint32_t i = 0; i < places; ++i) {
    states.push_back(Apply("expand_dims", {cell.Step(Output(words, i))}, {{"axis", "0"}}));
  }
  Symbol x = Apply("Concat", {states.begin(), states.end()},  // (place, text, hidden)
                   {{"num_args", count.c_str()}, {"dim", "0"}});
  x = Apply("SequenceMask", {x, Symbol::Variable("length")}, {{"use_sequence_length", "True"}});
  x = Apply("sum", {x}, {{"axis", "0"}});
  x = Symbol::Make("FullyConnected", "scores", {x}, {{"num_hidden", "10"}});
  return Apply("SoftmaxOutput", {x, Symbol::Variable("answer")}, {{"normalization", "batch"}});
}

/*! \brief The network for texts of one greatest length. */
struct Bucket : Network {
  Bucket(uint32_t places, int least_answer, const Bucket* host = nullptr)
      : Network(Unroll(places),
                {{"text", {kBatch, places}},
                 {"length", {kBatch}},
                 {"answer", {kBatch}},
                 {"first_hidden", {kBatch, kHidden}},
                 {"first_memory", {kBatch, kHidden}}},
                0, host),
        places(places),
        least_answer(least_answer) {}

  const int places;
  /*! \brief Each bucket has five answers of its own, so neither can learn for the other. */
  const int least_answer;
};

class Lstm : public Networks {
 protected:
  /*! \brief Fills the inputs with new texts. Behind the end of each stand random digits. */
  void Feed(const Bucket& bucket) {
    Floats texts(kBatch * bucket.places), lengths(kBatch), answers(kBatch);
    for (float& word : texts) word = Draw(0, 9);
    for (uint32_t i = 0; i < kBatch; ++i) {
      lengths[i] = Draw(bucket.places - 2, bucket.places);
      float* mark = &texts[i * bucket.places + Draw(0, lengths[i] - 3)];
      mark[0] = kMark;
      mark[2] = answers[i] = bucket.least_answer + Draw(0, 4);
    }
    Fill(bucket.inputs.at("text"), texts);
    Fill(bucket.inputs.at("length"), lengths);
    Fill(bucket.inputs.at("answer"), answers);
  }

  /*! \brief Puts marks behind the ends of the present texts. */
  static void SpoilPadding(const Bucket& bucket) {
    Floats texts = bucket.inputs.at("text").values();
    const Floats lengths = bucket.inputs.at("length").values();
    for (size_t i = 0; i < texts.size(); ++i) {
      if (i % bucket.places >= lengths[i / bucket.places]) texts[i] = kMark;
    }
    Fill(bucket.inputs.at("text"), texts);
  }
};

}  // namespace

TEST_F(Lstm, LearnsTextsOfTwoLengthsOverSharedMemory) {
  const Bucket longer(9, 0), shorter(6, 5, &longer);  // The one that needs more memory lends it.
  longer.Initialize(random_);
  Adam adam(0.03, kSteps);
  for (int step = 0; step < kSteps && !HasFailure(); ++step) {
    const Bucket& bucket = step % 2 ? longer : shorter;
    Feed(bucket);
    bucket.FindGradients();
    adam.Update(longer.weights, bucket.gradients);
  }

  for (const Bucket* bucket : {&longer, &shorter}) {
    SCOPED_TRACE(std::to_string(bucket->places) + " places");
    constexpr int kBatches = 8;
    double accuracy = 0;
    for (int i = 0; i < kBatches; ++i) {
      Feed(*bucket);
      const Floats scores = bucket->Predict();
      accuracy += Accuracy(scores, bucket->inputs.at("answer").values()) / kBatches;
      SpoilPadding(*bucket);
      ASSERT_EQ(bucket->Predict(), scores);
    }
    EXPECT_GT(accuracy, 0.9);
  }
}
