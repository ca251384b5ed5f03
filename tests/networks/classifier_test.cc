// From JPEG files to a predictor: a residual network learns on two devices to tell four figures
// apart, is saved, and is run through the prediction interface.

#include <quorvel/c_predict_api.h>

#include <opencv2/imgproc.hpp>

#include "io/image_testing.h"
#include "networks/trainer.h"

namespace {

// The test repeats these numbers as text in "data_shape" and "batch_size", which have to change
// with them.
constexpr uint32_t kBatch = 16, kSide = 16;  // what each device gets
constexpr int kSteps = 200;
// A label is a place in this list. Its length has to equal "num_hidden" of the last layer, which
// is written there as text.
constexpr cv::MarkerTypes kFigures[] = {cv::MARKER_CROSS, cv::MARKER_DIAMOND, cv::MARKER_SQUARE,
                                        cv::MARKER_TRIANGLE_UP};

Symbol Normalized(const std::string& name, const Symbol& x) {
  return Symbol::Make("BatchNorm", (name + "_norm").c_str(), {x}, {{"fix_gamma", "False"}});
}

// The sum needs both operands in one shape, so the convolutions keep the 16 channels that the stem
// puts out. The last Relu comes after the sum, so that `change` can also lower x.
Symbol ResidualBlock(const std::string& name, const Symbol& x) {
  const Symbol inner = Relu(Normalized(name + "a", Convolve(name + "a", x, 16)));
  const Symbol change = Normalized(name + "b", Convolve(name + "b", inner, 16));
  return Relu(Apply("elemwise_add", {x, change}));
}

Symbol ResidualNetwork() {
  Symbol x = Relu(Normalized("stem", Convolve("stem", Symbol::Variable("image"), 16, "(2,2)")));
  x = ResidualBlock("block", x);
  // Averages each channel over the whole image, which leaves 16 numbers per image for the last
  // layer.
  x = Apply("Pooling", {x}, {{"pool_type", "avg"}, {"global_pool", "True"}, {"kernel", "(1,1)"}});
  x = Symbol::Make("FullyConnected", "scores", {Apply("Flatten", {x})}, {{"num_hidden", "4"}});
  // The variables "image" and "label" are the names under which Feed finds the inputs and the test
  // gives their shapes.
  return Apply("SoftmaxOutput", {x, Symbol::Variable("label")}, {{"normalization", "batch"}});
}

Owner OpenIterator(const std::string& kind, const Params& params) {
  uint32_t count = 0;
  QVDataIterCreator* creators = nullptr;
  EXPECT_OK(QVListDataIters(&count, &creators));
  QVDataIterHandle iter = nullptr;
  for (uint32_t i = 0; i < count; ++i) {
    const char *name, *description, **args, **types, **texts;
    uint32_t num_args;
    EXPECT_OK(
        QVDataIterGetIterInfo(creators[i], &name, &description, &num_args, &args, &types, &texts));
    // `kind` is a string, so this compares the characters and not the pointers.
    if (name != kind) continue;
    EXPECT_OK(
        QVDataIterCreateIter(creators[i], params.size(), params.keys(), params.vals(), &iter));
  }
  return Owner(iter, {QVDataIterFree});
}

/*! \brief Queues copies of the next batch into the inputs. After the last batch comes the first. */
void Feed(const Owner& iter, const Network& net) {
  int found = 0;
  EXPECT_OK(QVDataIterNext(iter.get(), &found));
  // An iterator at its end has no batch to give, so it is rewound and asked again. Training relies
  // on this to go through its records many times.
  if (!found) {
    EXPECT_OK(QVDataIterBeforeFirst(iter.get()));
    EXPECT_OK(QVDataIterNext(iter.get(), &found));
  }
  QVNDArrayHandle images = nullptr, labels = nullptr;
  EXPECT_OK(QVDataIterGetData(iter.get(), &images));
  EXPECT_OK(QVDataIterGetLabel(iter.get(), &labels));
  QVFunctionHandle copy = nullptr;
  EXPECT_OK(QVGetFunction("_copyto", &copy));
  for (const auto& [name, from] : {std::pair("image", images), std::pair("label", labels)}) {
    const QVNDArrayHandle to = net.inputs.at(name);
    EXPECT_OK(QVFuncInvoke(copy, &from, nullptr, &to));
    // The caller owns these handles. They can go while the copy is still queued.
    EXPECT_OK(QVNDArrayFree(from));
  }
}

/*! \brief Keeps the weights of two networks in a store, which updates them with their summed
 *  gradients. The key of a weight is its place in `names_`. */
class SharedWeights {
 public:
  // Call this after the first network has its weights: they go into the store, and the first Pull
  // brings them to both networks, so the second needs no initialization. The networks are held by
  // reference and the store keeps `this`, so the networks have to outlive this object, and it must
  // stay where it is.
  SharedWeights(const Network& first, const Network& second) : first_(first), second_(second) {
    QVKVStoreHandle store = nullptr;
    EXPECT_OK(QVKVStoreCreate("local", &store));
    store_.reset(store);
    EXPECT_OK(QVKVStoreSetUpdater(store, Update, this));
    for (const auto& [name, weight] : first.weights) {
      const int key = names_.size();
      const QVNDArrayHandle value = weight;
      // Has to come before Pull, which finds the weight by its name at names_[key].
      names_.push_back(name);
      EXPECT_OK(QVKVStoreInit(store, 1, &key, &value));
      Pull(key);
    }
  }

  // Expects fresh gradients in both networks. Each key is pushed once, with both gradients under
  // it, so that the store sums them and updates the weight a single time. The pull then gives both
  // networks the same new weight.
  void Step() {
    for (int key = 0; key < static_cast<int>(names_.size()); ++key) {
      const int keys[] = {key, key};
      const QVNDArrayHandle gradients[] = {first_.gradients.at(names_[key]),
                                           second_.gradients.at(names_[key])};
      EXPECT_OK(QVKVStorePush(store_.get(), 2, keys, gradients, 0));
      Pull(key);
    }
  }

  /*! \brief What the updater has last received for each weight. */
  Network::Arrays sums;

 private:
  void Pull(int key) {
    const int keys[] = {key, key};
    const QVNDArrayHandle weights[] = {first_.weights.at(names_[key]),
                                       second_.weights.at(names_[key])};
    EXPECT_OK(QVKVStorePull(store_.get(), 2, keys, weights, 0));
  }

  // The store calls this with the summed gradient and its own copy of the weight. It is static
  // because the C interface takes a plain function; `data` is the object given to the constructor.
  static void Update(int key, QVNDArrayHandle received, QVNDArrayHandle stored, void* data) {
    SharedWeights& self = *static_cast<SharedWeights*>(data);
    const std::string& name = self.names_[key];
    // emplace leaves an entry that exists alone, so the sum of the step before has to go first.
    self.sums.erase(name);
    self.adam_.Update(name, Array(stored), self.sums.emplace(name, received).first->second);
  }

  const Network &first_, &second_;
  std::vector<std::string> names_;
  Adam adam_{0.02, kSteps};
  // Declared last and so destroyed first, while the names, the sums and Adam that the updater uses
  // still exist.
  Owner store_{nullptr, {QVKVStoreFree}};
};

// Writes weights and states under the prefixes "arg:" and "aux:", which keep the two groups apart
// in one file. Inputs and gradients are left out.
void SaveParameters(const Network& net, const std::string& path) {
  std::vector<std::string> names;
  std::vector<QVNDArrayHandle> arrays;
  const auto add = [&](const char* prefix, const Network::Arrays& group) {
    for (const auto& [name, array] : group) {
      names.push_back(prefix + name);
      arrays.push_back(array);
    }
  };
  add("arg:", net.weights);
  add("aux:", net.states);
  std::vector<const char*> keys;
  // The pointers are taken only once `names` is complete, since a vector that grows moves its
  // strings.
  for (const std::string& name : names) keys.push_back(name.c_str());
  EXPECT_OK(QVNDArraySave(path.c_str(), arrays.size(), arrays.data(), keys.data()));
}

/*! \brief What a program that has only the two files makes of images, taking one at a time. */
Floats PredictFromFiles(const std::string& json, const std::string& parameters,
                        const Floats& images) {
  const char* keys[] = {"image"};
  // The dimensions of input i lie from offsets[i] up to offsets[i + 1]. The one input has all
  // four, with a batch of 1, which makes 768 floats per image.
  const uint32_t offsets[] = {0, 4}, dims[] = {1, 3, kSide, kSide}, size = 3 * kSide * kSide;
  QVPredictorHandle predictor = nullptr;
  EXPECT_OK(QVPredCreate(json.c_str(), parameters.data(), parameters.size(), QV_CPU, 0, 1, keys,
                         offsets, dims, &predictor));
  const size_t count = images.size() / size, classes = std::size(kFigures);
  Floats scores(count * classes);
  for (size_t i = 0; i < count; ++i) {
    EXPECT_OK(QVPredSetInput(predictor, "image", &images[i * size], size));
    EXPECT_OK(QVPredForward(predictor));
    EXPECT_OK(QVPredGetOutput(predictor, 0, &scores[i * classes], classes));
  }
  EXPECT_OK(QVPredFree(predictor));
  return scores;
}

class Classifier : public Networks {
 protected:
  /*! \brief Writes records of bright figures on dark ground, a little larger than the input. */
  std::string WriteRecords(const std::string& name, int count) {
    // The ground gets at most 100 and the figure at least 150 in each channel, so they differ by
    // 50 or more before compression.
    const auto color = [&](int least, int most) {
      return cv::Scalar{1.0 * Draw(least, most), 1.0 * Draw(least, most), 1.0 * Draw(least, most)};
    };
    const std::string path = dir_ / name;
    QVRecordIOHandle writer = nullptr;
    EXPECT_OK(QVRecordIOWriterCreate(path.c_str(), &writer));
    for (int id = 0; id < count; ++id) {
      const int label = Draw(0, std::size(kFigures) - 1);
      // Four pixels more than the network takes leave the random crop room to move. With a center
      // from 9 to 11 and arms of at most 5 pixels, the figure spans 4 to 16 at most and stays
      // inside the 20 pixels.
      cv::Mat image(kSide + 4, kSide + 4, CV_8UC3, color(0, 100));
      const cv::Point center{Draw(9, 11), Draw(9, 11)};
      const int size = Draw(8, 11);
      cv::drawMarker(image, center, color(150, 255), kFigures[label], size);
      const std::string record = ImageRecord(id, Encode(".jpg", image), {1.0f * label});
      EXPECT_OK(QVRecordIOWriterWriteRecord(writer, record.data(), record.size()));
    }
    // The writer is closed before the path is returned, because the caller opens the file for
    // reading next.
    EXPECT_OK(QVRecordIOWriterFree(writer));
    return path;
  }

  // Belongs to the fixture, so the files outlast the iterators and networks in the body of the
  // test.
  const TempDir dir_;
};

}  // namespace

TEST_F(Classifier, LearnsFromJpegRecordsOnTwoDevicesAndPredictsOnceSaved) {
  // 512 records make 32 batches. A step takes two, one for each device, so 200 steps go through
  // the records twelve and a half times.
  const Owner lessons = OpenIterator("ImageRecordIter",
                                     {{"path_imgrec", WriteRecords("lessons", 32 * kBatch).c_str()},
                                      {"data_shape", "(3,16,16)"},
                                      {"batch_size", "16"},
                                      {"scale", "0.004"},
                                      {"verbose", "False"},
                                      {"shuffle", "True"},
                                      {"rand_crop", "True"},
                                      {"rand_mirror", "True"},
                                      {"max_rotate_angle", "5"},
                                      {"fill_value", "0"},
                                      {"random_h", "30"}});
  const Symbol symbol = ResidualNetwork();
  const Network::Shapes shapes = {{"image", {kBatch, 3, kSide, kSide}}, {"label", {kBatch}}};
  const Network first(symbol, shapes, 0), second(symbol, shapes, 1);
  first.Initialize(random_);
  SharedWeights shared(first, second);
  for (int step = 0; step < kSteps && !HasFailure(); ++step) {
    // Both networks draw from one iterator and so see different batches. Their gradients have to
    // be found before Step pushes them.
    for (const Network* net : {&first, &second}) {
      Feed(lessons, *net);
      net->FindGradients();
    }
    shared.Step();
  }

  // One device would have learned it alone, so see that both took part.
  for (const auto& [name, weight] : first.weights) {
    // No gradients were found after the last step, so these are still the ones that the updater
    // received as a sum. The comparisons are exact.
    const auto sum = Invoke("elemwise_add", {first.gradients.at(name), second.gradients.at(name)});
    EXPECT_EQ(shared.sums.at(name).values(), sum.at(0).values()) << name;
    EXPECT_EQ(second.weights.at(name).values(), weight.values()) << name;
  }

  const Owner exam =
      OpenIterator("ImageRecordIter", {{"path_imgrec", WriteRecords("exam", 128).c_str()},
                                       {"data_shape", "(3,16,16)"},
                                       {"batch_size", "128"},
                                       {"scale", "0.004"},
                                       {"verbose", "False"}});
  // One batch holds the whole exam. `first` is passed so that the trained parameters are the ones
  // judged.
  const Network judge(symbol, {{"image", {128, 3, kSide, kSide}}, {"label", {128}}}, 0, &first);
  Feed(exam, judge);
  const Floats scores = judge.Predict();
  // Guessing among four figures would get about a quarter right.
  EXPECT_GT(Accuracy(scores, judge.inputs.at("label").values()), 0.9);

  EXPECT_OK(QVSymbolSaveToFile(symbol, (dir_ / "network").c_str()));
  SaveParameters(first, dir_ / "parameters");
  // The files are asked about one image at a time, the judge about 128 at once. The scores agree
  // only if normalization uses the saved states and not the batch at hand, so this also shows that
  // the "aux:" arrays came through.
  EXPECT_THAT(PredictFromFiles(ReadFile(dir_ / "network"), ReadFile(dir_ / "parameters"),
                               judge.inputs.at("image").values()),
              ::testing::Pointwise(::testing::FloatNear(1e-4), scores));
}
