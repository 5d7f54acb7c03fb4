#include "shell/assets.h"

#include <algorithm>
#include <brotli/decode.h>
#include <memory>

namespace velith::shell {

static std::optional<std::string> decompress(std::string_view stream) {
    std::unique_ptr<BrotliDecoderState, decltype(&BrotliDecoderDestroyInstance)> decoder(
        BrotliDecoderCreateInstance(nullptr, nullptr, nullptr), &BrotliDecoderDestroyInstance);
    std::string plain;
    auto* input = reinterpret_cast<const std::uint8_t*>(stream.data());
    std::size_t left = stream.size();
    std::size_t done = 0;
    auto result = BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT;
    while (result == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT) {
        plain.resize(std::max({plain.size() * 2, stream.size() * 4, std::size_t{4096}}));
        auto* output = reinterpret_cast<std::uint8_t*>(plain.data()) + done;
        std::size_t room = plain.size() - done;
        result = BrotliDecoderDecompressStream(decoder.get(), &left, &input, &room, &output, nullptr);
        done = plain.size() - room;
    }
    if (result != BROTLI_DECODER_RESULT_SUCCESS || left)
        return std::nullopt;
    plain.resize(done);
    return plain;
}

std::optional<std::string> AssetTable::find(std::string_view path) const {
    auto row = std::ranges::lower_bound(rows_, path, {}, &EmbeddedAsset::path);
    if (row == rows_.end() || row->path != path)
        return std::nullopt;
    return decompress(row->content);
}

} // namespace velith::shell
