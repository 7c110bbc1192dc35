/*
 * Emits the DXBC of a pixel shader that moves the contents of one EDRAM surface into another. The
 * output modes share one path: the pixel and sample become a place within a tile, that place is
 * found in the source, and the value loaded there goes through the guest word unless the formats
 * match. FindDestinationSample fills the registers position_ and tile_, so its code has to come
 * before that of a load. Pitches and base offsets are read from root constants at run time.
 */
#include "graphics/d3d12/render_target/transfer_shader.h"

#include "graphics/d3d12/render_target/formats.h"
#include "graphics/d3d12/render_target/sample_emitter.h"

namespace qel::graphics::d3d12 {
namespace {

using dxbc::Dest;
using dxbc::Src;
using dxbc::TempComponent;
using xenos::MsaaSamples;

class TransferShaderGenerator {
 public:
  TransferShaderGenerator(TransferPipelineKey key, const RenderTargetOptions& options)
      : key_(key),
        options_(options),
        mode_(key.mode_info()),
        bindings_(mode_.bindings(options.use_native_stencil_output)),
        source_{.msaa = key.source_msaa_samples,
                .is_depth = mode_.source_is_depth,
                .resource_format = key.source_resource_format},
        dest_{.msaa = key.dest_msaa_samples,
              .is_depth = mode_.output != TransferOutput::kColor,
              .resource_format = key.dest_resource_format} {}

  void Generate(std::vector<u32>& container) {
    // The loads use the operands that the declarations leave in resources_, and each output mode
    // reads the position, so both are ready before the branch.
    DeclareResources();
    DeclareInputs();
    FindDestinationSample();
    switch (mode_.output) {
      case TransferOutput::kColor:
        WriteColor();
        break;
      case TransferOutput::kDepth:
        WriteDepth();
        break;
      case TransferOutput::kStencilBit:
        TestStencilBit();
        break;
    }
    builder_.Finish(container);
  }

 private:
  Src& resource(TransferBinding binding) { return resources_[static_cast<u32>(binding)]; }

  // Sample counts, bases and pitches may still differ: they change where a sample lies, not how
  // its value is encoded.
  bool has_same_format() const {
    return source_.is_depth == dest_.is_depth && source_.resource_format == dest_.resource_format;
  }

  // The color components to load. The stencil is within the first component of a word.
  u32 source_components() const {
    // Four components give the mask 0b1111. For a stencil bit at 64 bpp, each of the two words
    // contributes its first component: 1 | 1 << 2 = 0b0101 with four components, 0b0011 with two.
    const u32 count = xenos::GetColorRenderTargetFormatComponentCount(source_.color_format());
    if (mode_.output != TransferOutput::kStencilBit) return (1u << count) - 1;
    return source_.is_64bpp() ? 1 | 1u << count / 2 : 1;
  }

  void DeclareResources() {
    using enum TransferBinding;
    const auto constant = [&](TransferBinding binding, std::string_view name) {
      if (!bindings_.Has(binding)) return;
      resource(binding) = builder_.DeclareRootConstant(name, GetShaderRegister(binding));
    };
    const auto target = [&](TransferBinding binding, std::string_view name, MsaaSamples msaa,
                            bool is_integer, u32 components) {
      if (!bindings_.Has(binding)) return;
      resource(binding) =
          samples_.DeclareTarget(name, GetShaderRegister(binding), msaa, is_integer, components);
    };

    constant(kStencilMask, "pl_transfer_stencil_mask");
    constant(kAddress, "pl_transfer_address");
    constant(kHostDepthAddress, "pl_transfer_host_depth_address");
    // The count has to reach the highest component loaded, so the mask 0b0101 declares three.
    target(kColor, "pl_transfer_color", source_.msaa,
           IsBitExactFormatInteger(source_.color_format()), std::bit_width(source_components()));
    target(kDepth, "pl_transfer_depth", source_.msaa, false, 1);
    // Direct3D shows the stencil plane in the green component, hence two components here and the
    // mask 0b0010 in LoadSource.
    target(kStencil, "pl_transfer_stencil", source_.msaa, true, 2);
    if (key_.host_depth_source_is_copy) {
      // The copy is a buffer of depth bits. Registers have no type, so a value loaded as an
      // integer serves as a float unconverted.
      resource(kHostDepth) = builder_.DeclareTexture(
          "pl_transfer_host_depth", GetShaderRegister(kHostDepth), dxbc::ResourceDimension::kBuffer,
          dxbc::ResourceReturnType::kUInt, 1);
    } else {
      target(kHostDepth, "pl_transfer_host_depth", key_.host_depth_source_msaa_samples, false, 1);
    }
  }

  void DeclareInputs() {
    dxbc::Signature& inputs = builder_.contents().inputs;
    inputs.push_back({.semantic_name = "SV_Position",
                      .system_value = dxbc::Name::kPosition,
                      .read_mask = 0b0011});
    builder_.declarations().OpDclInputPSSIV(dxbc::InterpolationMode::kLinearNoPerspective,
                                            Dest::V(0, 0b0011), dxbc::Name::kPosition);
    // Reading the sample index makes the shader run for each sample. At 1X v1 is not declared, so
    // FindDestinationSample must not read it.
    if (dest_.msaa == MsaaSamples::k1X) return;
    inputs.push_back({.semantic_name = "SV_SampleIndex",
                      .system_value = dxbc::Name::kSampleIndex,
                      .component_type = dxbc::ComponentType::kUInt,
                      .register_index = 1,
                      .mask = 0b0001,
                      .read_mask = 0b0001});
    builder_.declarations().OpDclInputPSSGV(Dest::V(1, 0b0001), dxbc::Name::kSampleIndex);
  }

  // Adds the output to the signature and to the declarations, which have to agree, then moves the
  // value into it. The move keeps the bits; is_integer affects only the signature.
  void WriteOutput(const char* semantic, const Dest& output, bool is_integer, const Src& value) {
    builder_.contents().outputs.push_back(
        {.semantic_name = semantic,
         .component_type = is_integer ? dxbc::ComponentType::kUInt : dxbc::ComponentType::kFloat,
         .register_index = output.type == dxbc::OperandType::kOutput ? 0 : dxbc::kNoRegister,
         .mask = output.write_mask});
    builder_.declarations().OpDclOutput(output);
    a_.OpMov(output, value);
  }

  // Fills `position_` and `tile_`.
  void FindDestinationSample() {
    const Dest position_xy = Dest::R(position_, 0b0011);
    const TempComponent column{position_, 0}, row{position_, 1}, temp{position_, 2};
    const Src sample = Src::V(1, Src::kXXXX);

    a_.OpFToU(position_xy, Src::V(0));
    if (dest_.msaa != MsaaSamples::k1X) {
      if (dest_.msaa == MsaaSamples::k2X && options_.use_native_2x_msaa) {
        // In Direct3D's standard 2X pattern sample 0 is the lower one, so index 0 becomes row 1
        // and index 1 becomes row 0.
        a_.OpXOr(temp, sample, Src::LU(1));
      } else {
        // Indices 0 and 1 are in the upper row, 2 and 3 in the lower. 2X without native support
        // goes this way too.
        a_.OpUShR(temp, sample, Src::LU(1));
      }
      // Inserting 31 bits at bit 1 gives row * 2 + temp. At 4X, sample 2 of pixel (5, 3) gets row
      // 3 * 2 + 1 = 7 and, in the same way, column 5 * 2 + 0 = 10.
      a_.OpBFI(row, Src::LU(31), Src::LU(1), row, temp);
    }
    if (dest_.msaa == MsaaSamples::k4X) a_.OpBFI(column, Src::LU(31), Src::LU(1), column, sample);
    if (dest_.is_64bpp()) a_.OpIShL(column, column, Src::LU(1));

    // The quotient is the tile's column and row; the remainder replaces position_ with the place
    // inside that tile.
    a_.OpUDiv(Dest::R(tile_.reg, 0b0011), position_xy, Src::R(position_),
              Src::LU(samples_.tile_width(), samples_.tile_height(), 1, 1));
    // Bits 0 to 9 are the destination's pitch in tiles. With a pitch of 10, column 3 of tile row 2
    // is tile 2 * 10 + 3 = 23.
    a_.OpUBFE(temp, Src::LU(10), Src::LU(0), resource(TransferBinding::kAddress));
    a_.OpUMAD(tile_, TempComponent{tile_.reg, 1}, temp, tile_);
  }

  // Finds the destination's sample, or its word `word` at 64 bpp, in another surface.
  SampleEmitter::Location Locate(EdramSurfaceKey surface, const Src& address, u32 word = 0) {
    const u32 position = builder_.NewTemp();
    const TempComponent tile{position, 2}, pitch{position, 3};
    a_.OpIAdd(Dest::R(position, 0b0011), Src::R(position_), Src::LU(word, 0, 0, 0));
    // Depth and color surfaces order the halves of a tile differently. The swap works on 32-bit
    // columns, so it precedes the conversion to the surface's own samples.
    if (surface.is_depth != dest_.is_depth) samples_.SwapTileHalves({position, 0});
    // Bits 20 to 31 are the signed distance in tiles from this surface's base to the
    // destination's: 0xFFF is -1 and turns tile 23 into 22. Bits 10 to 19 are this surface's
    // pitch.
    a_.OpIBFE(tile, Src::LU(12), Src::LU(20), address);
    a_.OpIAdd(tile, tile, tile_);
    a_.OpUBFE(pitch, Src::LU(10), Src::LU(10), address);
    return samples_.Locate(Src::R(position), tile, pitch, surface.msaa, surface.is_64bpp());
  }

  // Returns the register with the source's host color, or with its depth in x and stencil in y.
  u32 LoadSource(u32 word = 0) {
    using enum TransferBinding;
    const SampleEmitter::Location location = Locate(source_, resource(kAddress), word);
    const u32 value = builder_.NewTemp();
    // A component that no bound view fills has to read as zero, such as the stencil in a mode
    // without a stencil view.
    a_.OpMov(Dest::R(value), Src::LU(0));
    const auto load = [&](TransferBinding binding, u32 components) {
      if (bindings_.Has(binding))
        samples_.Load(Dest::R(value, components), resource(binding), location);
    };
    load(kColor, source_components());
    load(kDepth, 0b0001);
    load(kStencil, 0b0010);
    return value;
  }

  // Returns the register with the guest word of the destination's sample in x, and at 64 bpp with
  // the second word in y.
  u32 LoadGuestWords() {
    const auto load = [&](u32 word) {
      const u32 value = LoadSource(word);
      if (source_.is_depth) {
        samples_.PackDepthStencil(value, source_.depth_format());
      } else {
        samples_.PackColor(value, source_.color_format(), source_components());
      }
      return value;
    };

    const u32 words = load(0);
    const TempComponent first{words, 0}, second{words, 1}, is_odd_column{words, 2};
    if (dest_.is_64bpp() && !source_.is_64bpp()) {
      a_.OpMov(second, TempComponent{load(1), 0});
    } else if (source_.is_64bpp() && !dest_.is_64bpp()) {
      // Two 32 bpp columns share one 64 bpp sample: column 6 takes its first word and column 7 its
      // second. Once the words are packed, z is free for the test.
      a_.OpAnd(is_odd_column, TempComponent{position_, 0}, Src::LU(1));
      a_.OpMovC(first, is_odd_column, second, first);
    }
    return words;
  }

  TempComponent LoadHostDepth() {
    const TempComponent depth{builder_.NewTemp(), 0};
    const Src texture = resource(TransferBinding::kHostDepth);
    if (key_.host_depth_source_is_copy) {
      // The copy is stored tile by tile from the destination's base, and by rows within a tile:
      // (tile * height + row) * width + column.
      a_.OpUMAD(depth, tile_, Src::LU(samples_.tile_height()), TempComponent{position_, 1});
      a_.OpUMAD(depth, depth, Src::LU(samples_.tile_width()), TempComponent{position_, 0});
      a_.OpLd(depth, depth, texture);
    } else {
      const EdramSurfaceKey surface{.msaa = key_.host_depth_source_msaa_samples, .is_depth = true};
      samples_.Load(depth, texture, Locate(surface, resource(TransferBinding::kHostDepthAddress)));
    }
    return depth;
  }

  void WriteColor() {
    const xenos::ColorRenderTargetFormat format = dest_.color_format();
    // Within one format the host value moves as it is, with any precision beyond the guest's.
    const u32 color =
        has_same_format() ? LoadSource() : samples_.UnpackColor(LoadGuestWords(), format);
    WriteOutput("SV_Target", Dest::O(0), IsBitExactFormatInteger(format), Src::R(color));
  }

  void WriteDepth() {
    const u32 value = has_same_format() ? LoadSource() : LoadGuestWords();
    const TempComponent depth{value, 0}, stencil{value, 1}, field{value, 2};
    if (!has_same_format()) {
      // The depth is in the upper 24 bits and the stencil in the lowest 8: 0xABCDEF12 splits into
      // 0xABCDEF and 0x12. Both are extracted before DecodeDepth writes over the word in x.
      a_.OpUShR(field, TempComponent{value, 0}, Src::LU(8));
      a_.OpAnd(stencil, TempComponent{value, 0}, Src::LU(0xFF));
      samples_.DecodeDepth(depth, field, dest_.depth_format());
      if (mode_.has_host_depth) {
        // The host depth is stale if another surface has overwritten the sample since.
        const TempComponent host_depth = LoadHostDepth();
        const TempComponent is_current{host_depth.reg, 1};
        // If the host depth encodes to the same 24 bits as the guest word, it replaces the decoded
        // depth and brings back the precision that the guest format lacks.
        samples_.EncodeDepth(is_current, host_depth, dest_.depth_format());
        a_.OpIEq(is_current, is_current, field);
        a_.OpMovC(depth, is_current, host_depth, depth);
      }
    }

    WriteOutput("SV_Depth", Dest::ODepth(), false, depth);
    if (options_.use_native_stencil_output) {
      builder_.contents().feature_flags = dxbc::kFeatureStencilRef;
      WriteOutput("SV_StencilRef", Dest::OStencilRef(), true, stencil);
    }
  }

  void TestStencilBit() {
    const TempComponent stencil =
        source_.is_depth ? TempComponent{LoadSource(), 1} : TempComponent{LoadGuestWords(), 0};
    // With stencil 0x05, mask 0x04 leaves 4 and the sample survives, while mask 0x02 leaves 0 and
    // it is discarded. The shader has no output, so the stencil write itself is up to the pipeline
    // state.
    a_.OpAnd(stencil, stencil, resource(TransferBinding::kStencilMask));
    a_.OpDiscard(false, stencil);
  }

  const TransferPipelineKey key_;
  const RenderTargetOptions& options_;
  const TransferModeInfo mode_;
  const TransferBindings bindings_;
  // Without base and pitch, which are in the address constant.
  const EdramSurfaceKey source_;
  const EdramSurfaceKey dest_;

  // Member order matters from here on: a_ and samples_ refer to builder_, and the temporaries at
  // the end are allocated from it.
  ShaderBuilder builder_{dxbc::ProgramType::kPixel};
  dxbc::Assembler& a_ = builder_.code();
  SampleEmitter samples_{builder_, options_};
  std::array<Src, static_cast<u32>(TransferBinding::kCount)> resources_;

  // The destination sample: its 32-bit column and its row within the tile in x and y, and the tile,
  // counted from the destination's base.
  const u32 position_ = builder_.NewTemp();
  const TempComponent tile_{builder_.NewTemp(), 0};
};

}  // namespace

void GenerateTransferShader(TransferPipelineKey key, const RenderTargetOptions& options,
                            std::vector<u32>& container) {
  TransferShaderGenerator(key, options).Generate(container);
}

}  // namespace qel::graphics::d3d12
