/*
 * Runs ShaderTranslator with a subclass that writes down each hook call, and compares the
 * resulting string with the expected order and arguments. Further tests check which errors make a
 * translation invalid, and that a reused translator carries nothing over. Shaders must be analyzed
 * before they are translated, since the translator refuses others.
 */
#include "graphics/pipeline/shader/translator.h"

#include "ucode/assembled.h"

namespace qel::graphics {
namespace {

// Its translation is the list of the hooks that ran. A return is an error, a call a fatal one.
class HookRecorder : public ShaderTranslator {
 public:
  // Clearing first lets one recorder serve several shaders. The result of the translation is
  // dropped, so a refused shader shows up as an empty string.
  std::string Record(Shader& shader) {
    hooks_.clear();
    TranslateAnalyzedShader(*shader.GetOrCreateTranslation(0));
    return hooks_;
  }

 protected:
  void StartTranslation() override { Add("start({})", register_count()); }
  // The error raised here comes after validity is settled: the tests expect it neither in the
  // error count nor in the result.
  std::vector<u8> CompleteTranslation() override {
    EmitTranslationError("too late to count");
    return {1};
  }
  void ProcessLabel(u32 cf_index) override { Add("L{}", cf_index); }
  void ProcessExecInstructionBegin(const ParsedExecInstruction&) override { Add("<"); }
  void ProcessExecInstructionEnd(const ParsedExecInstruction&) override { Add(">"); }
  void ProcessReturnInstruction(const ParsedReturnInstruction&) override {
    EmitTranslationError("return", false);
  }
  void ProcessCallInstruction(const ParsedCallInstruction&) override {
    EmitTranslationError("call", true);
  }
  void ProcessJumpInstruction(const ParsedJumpInstruction& jump) override {
    Add("jump({})", jump.target_address);
  }
  void ProcessAllocInstruction(const ParsedAllocInstruction&, u8 exports) override {
    Add("alloc({})", exports);
  }
  void ProcessVertexFetchInstruction(const ParsedVertexFetchInstruction& fetch) override {
    Add("vfetch({})", fetch.attributes.stride);
  }
  void ProcessTextureFetchInstruction(const ParsedTextureFetchInstruction&) override {
    Add("tfetch");
  }
  void ProcessAluInstruction(const ParsedAluInstruction&, u8 exports) override {
    Add("alu({})", exports);
  }

 private:
  template <typename... Args>
  void Add(fmt::format_string<Args...> format, Args&&... args) {
    hooks_ += fmt::format(format, std::forward<Args>(args)...) + " ";
  }

  std::string hooks_;
};

// r[0+aL] can reach any register, hence start(64). The masks show what was pending before each
// instruction: nothing, then eM2 (4), then eM2 and eM0 (5). The alloc sees 5 and clears it, so the
// jump brings nothing back to the top.
TEST_CASE("the hooks run in program order and know the pending exports") {
  const auto shader = test::Analyzed(R"(
      label top
      exec
        frc eM2, r[0+aL]
        frcs eM0, r0.x
        nop
      alloc position
      exec
        tfetch1D r0, r0.x, tf0
        nop
      jmp top)");
  CHECK(HookRecorder().Record(*shader) ==
        "start(64) L0 < alu(0) alu(4) alu(5) > alloc(5) < tfetch alu(0) > jump(0) ");
}

// The first mini fetch has no full fetch before it and gets stride 0. If the stride of 3 outlived
// the first pass, the second would begin with vfetch(3).
TEST_CASE("a mini fetch never sees the full fetch of an earlier translation") {
  const auto shader = test::Analyzed(
      "exece\n vfetch_mini r1\n vfetch_full r1, r0.x, vf0, Stride=3\n vfetch_mini r1");
  HookRecorder recorder;
  for (int pass = 0; pass < 2; ++pass) {
    CHECK(recorder.Record(*shader) == "start(2) < vfetch(0) vfetch(3) vfetch(3) > ");
  }
}

TEST_CASE("only a fatal error before the completion makes a translation invalid") {
  std::vector<u32> truncated = test::Assembled("exece\n nop\n nop");
  // Each instruction takes three words, so the second nop is now incomplete.
  truncated.pop_back();
  std::vector<u32> slot_96 = test::Assembled("exece\n vfetch_full r0, r0.x, vf0");
  // Word 3 is the first after the control flow pair. vf0 is slot 95, stored as 31 * 3 + 2; setting
  // both low selector bits makes it 31 * 3 + 3 = 96, one past the last slot.
  slot_96[3] |= 3 << 25;
  const struct {
    std::vector<u32> microcode;
    std::size_t error_count;
    bool is_valid;
  } cases[] = {
      {{}, 0, true},
      {test::Assembled("ret"), 1, true},
      {test::Assembled("ret\n call L9"), 2, false},
      {truncated, 1, false},
      {slot_96, 1, false},
  };
  HookRecorder recorder;
  for (const auto& [microcode, error_count, is_valid] : cases) {
    const auto shader = test::Analyzed(microcode);
    INFO(shader->disassembly_text());
    Shader::Translation& translation = *shader->GetOrCreateTranslation(0);
    CHECK(recorder.TranslateAnalyzedShader(translation) == is_valid);
    CHECK(translation.errors().size() == error_count);
    CHECK(translation.is_translated());
    // The completion hook runs even after a fatal error, so an invalid translation still has its
    // binary.
    CHECK(translation.translated_binary() == std::vector<u8>{1});
  }
}

TEST_CASE("a shader that was not analyzed is refused") {
  Shader shader(xenos::ShaderType::kVertex, 0, nullptr, 0, false);
  CHECK(HookRecorder().Record(shader).empty());
  CHECK(!shader.GetOrCreateTranslation(0)->is_translated());
}

}  // namespace
}  // namespace qel::graphics
