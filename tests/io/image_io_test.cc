/*
 * Tests the operators that decode, resize and pad images. Files are encoded from noise in memory,
 * sometimes cut or altered, and Decode runs them through the operator. Errors appear at two
 * points: the call itself can refuse its inputs, while bad pixel data surfaces only when the
 * output is waited for. Small resize and margin cases are tables for CheckOperators.
 */
#include <opencv2/imgproc.hpp>

#include "c_api/c_api_testing.h"
#include "io/image_testing.h"
#include "operator/check_operators.h"

namespace {

using Bytes = std::vector<uint8_t>;

Array Decode(const std::string& file, const Params& params = {}) {
  const Array buffer({uint32_t(file.size())}, Bytes(file.begin(), file.end()));
  return std::move(Invoke("_cvimdecode", {buffer}, params).at(0));
}

/*! \brief The same photograph, with a tag that asks for a quarter turn. */
std::string Tagged(std::string jpeg) {
  // The literal is split behind \x22 because the E of Exif would otherwise count as a further hex
  // digit. It contains zero bytes, so its length must come from sizeof, less the closing zero.
  const char tag[] =
      "\xFF\xE1\0\x22"
      "Exif\0\0MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0";
  return jpeg.insert(20, tag, sizeof(tag) - 1);
}

}  // namespace

TEST(CvImdecode, GivesRowsOfPixels) {
  const cv::Mat image = Noise(5, 7);
  const std::string jpeg = Encode(".jpg", image);
  const cv::Mat lossy = cv::imdecode(Bytes(jpeg.begin(), jpeg.end()), cv::IMREAD_COLOR);
  // The tagged file must give the same 5 by 7 pixels as the plain one, so the turn it asks for is
  // not carried out.
  const std::pair<std::string, cv::Mat> cases[] = {{Encode(".png", image), image},
                                                   {Encode(".bmp", image), image},
                                                   {jpeg, lossy},
                                                   {Tagged(jpeg), lossy}};
  for (const auto& [file, bgr] : cases) {
    cv::Mat rgb;
    cv::cvtColor(bgr, rgb, cv::COLOR_BGR2RGB);
    const Array decoded = Decode(file);
    EXPECT_EQ(decoded.shape(), Shape({5, 7, 3}));
    EXPECT_EQ(decoded.values<uint8_t>(), Bytes(rgb.datastart, rgb.dataend));
    EXPECT_EQ(Decode(file, {{"to_rgb", "0"}}).values<uint8_t>(), Bytes(bgr.datastart, bgr.dataend));
    const Array grey = Decode(file, {{"flag", "0"}});
    EXPECT_EQ(grey.shape(), Shape({5, 7, 1}));
    EXPECT_OK(QVNDArrayWaitToRead(grey));
  }
}

TEST(CvImdecode, GivesNoPixelsThatTheFileLacks) {
  const std::string png = Encode(".png", Noise(40, 40)), jpeg = Encode(".jpg", Noise(40, 40));
  // Bytes 20 to 23 of a PNG file hold the height, which becomes 0. Dropping 9 bytes cuts into the
  // 12-byte end chunk, so that file is refused although its pixel data is whole.
  const std::string no_rows = std::string(png).replace(20, 4, 4, '\0');
  for (const std::string& bad : {png.substr(0, 30), png.substr(0, png.size() - 9), no_rows}) {
    EXPECT_FAILS(QVNDArrayWaitToRead(Decode(bad)), "Failed to decode image");
  }
  EXPECT_FAILS(QVNDArrayWaitToRead(Decode(png, {{"flag", "2"}})), "(40,40,1) vs. (40,40,3)");
  // Without a whole header there is no image to speak of.
  const size_t frame = jpeg.find("\xFF\xC0");
  // Two of the cuts fall one byte short of the size: a PNG height ends with byte 23, counted from
  // 0, and a JPEG width with the ninth byte from the frame marker on. The result is an empty
  // shape.
  for (const std::string& file :
       {std::string("text"), png.substr(0, 23), jpeg.substr(0, 4), jpeg.substr(0, frame + 8)}) {
    EXPECT_EQ(Decode(file).shape(), Shape());
  }
  EXPECT_FAILS(InvokeInto("_cvimdecode", {Array({1}, {1})}, Array()), "needs to be uint8 buffer");
}

TEST(CvImdecode, ShowsWhatPhotographsWithoutTheirEndHave) {
  const std::string jpeg = Encode(".jpg", Noise(40, 40)), small = Encode(".jpg", Noise(1, 1));
  const Bytes pixels = Decode(jpeg).values<uint8_t>();
  const size_t length = small.size() + 2;
  // A whole small JPEG inside a segment, with an end marker of its own that must not be taken for
  // the photograph's. The segment length counts its own two bytes, high byte first.
  const std::string thumbnail =
      std::string{'\xFF', '\xED', char(length >> 8), char(length)} + small;
  Bytes progressive;
  cv::imencode(".jpg", Noise(40, 40), progressive, {cv::IMWRITE_JPEG_PROGRESSIVE, 1});
  const auto behind_header = [&](const std::string& more) {
    return std::string(jpeg).insert(20, more);
  };
  for (const std::string& file :
       {std::string(progressive.begin(), progressive.end()), jpeg + "trailer",
        behind_header(thumbnail), behind_header("\xFF\xFF"), behind_header("stray")}) {
    EXPECT_EQ(Decode(file).values<uint8_t>(), pixels);
    // The last end marker is the photograph's own. Cutting there keeps all pixels, while 50 bytes
    // less changes the picture but not its first 15 rows, which are 15 * 40 * 3 = 1800 bytes.
    const size_t end = file.rfind("\xFF\xD9");
    EXPECT_EQ(Decode(file.substr(0, end)).values<uint8_t>(), pixels);
    const Bytes cut = Decode(file.substr(0, end - 50)).values<uint8_t>();
    EXPECT_NE(cut, pixels);
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.begin() + 15 * 40 * 3, cut.begin()));
  }
}

TEST(ImageOperators, ResizeAndPad) {
  const std::string margins = "top=1 bot=0 left=0 right=1 ";
  // Pixel centres decide the weights: four columns made from 0 8 sample at -0.25, 0.25, 0.75 and
  // 1.25, clamped at the edges, which gives 0 2 6 8.
  CheckOperators<double, float, uint8_t>({
      {"_cvimresize", "w=4 h=1", {"(1,2,1) 0 8"}, {"(1,4,1) 0 2 6 8"}, NoGradient()},
      {"_cvimresize", "w=1 h=1", {"(2,2,2) 1 10 3 20 5 30 7 40"}, {"(1,1,2) 4 25"}, NoGradient()},
  });
  CheckOperators<double, float, int32_t, uint8_t>({
      {"_cvimresize", "w=1 h=2 interp=0", {"(1,1,2) 1 2"}, {"(2,1,2) 1 2 1 2"}, NoGradient()},
      {"_cvcopyMakeBorder",
       margins + "value=9",
       {"(1,1,2) 1 2"},
       {"(2,2,2) 9 0 9 0 1 2 9 0"},
       NoGradient()},
      {"_cvcopyMakeBorder",
       margins + "type=1",
       {"(1,2,1) 1 2"},
       {"(2,3,1) 1 2 2 1 2 2"},
       NoGradient()},
  });
  // Margins are checked one by one, as 2 and -1 still add up to 1. The huge pair with 3 columns
  // makes 2^32 + 1, which would wrap to 1 in 32 bits.
  CheckOperators<float>({
      {"_cvimresize", "w=1 h=1", {"float16 (1,1,1)"}, Fails("imresize doesn't support fp16")},
      {"_cvimresize", "w=1 h=1", {"(1,1,513)"}, Fails("at most 512 channels")},
      {"_cvimresize", "w=1 h=1 interp=7", {"(2,2,1)"}, Fails("unknown interpolation method 7")},
      {"_cvimresize", "w=1 h=1 interp=6", {"(1,32768,1)"}, Fails("edges of up to 32767")},
      {"_cvimresize", "w=1 h=65536 interp=6", {"(1,1,1)"}, Fails("edges of up to 32767")},
      {"_cvcopyMakeBorder", margins + "type=5", {"(1,1,1)"}, Fails("unknown filling type 5")},
      {"_cvcopyMakeBorder", "top=2 bot=-1 left=0 right=0", {"(2,2,1)"}, Fails("not be negative")},
      {"_cvcopyMakeBorder",
       "top=0 bot=0 left=2147483647 right=2147483647",
       {"(1,3,1)"},
       Fails("too large with its margins")},
  });
}

TEST(ImageOperators, RefuseWhatIsNoImageOrTooMuchForOpenCV) {
  const Params size = {{"w", "3"}, {"h", "3"}};
  EXPECT_EQ(InvokeInto("_cvimresize", {Array({2, 2}, {1, 2, 3, 4})}, Array(), size), -1);
  EXPECT_EQ(InvokeInto("_cvimresize", {Array({2, 2, 0}, {})}, Array(), size), -1);
  const Array integers({1, 1, 1}, std::vector<int32_t>{1});
  EXPECT_FAILS(QVNDArrayWaitToRead(Invoke("_cvimresize", {integers}, size).at(0)), "resize");
}
