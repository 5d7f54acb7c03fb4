// node embed.mjs FOLDER SOURCE: packs the files of the built front end and writes the C++ source that puts them
// into the program, with the digests of its scripts for the security policy.
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { brotliCompressSync, constants } from 'node:zlib'

const [folder, source] = process.argv.slice(2)
const packed = `${source}.packed`
const byBytes = (a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b))

const paths = readdirSync(folder, { recursive: true })
  .filter(path => statSync(join(folder, path)).isFile())
  .sort(byBytes)
const contents = paths.map(path => readFileSync(join(folder, path)))

const digests = contents
  .filter((_, i) => paths[i].endsWith('.js'))
  .map(content => `'sha256-${createHash('sha256').update(content).digest('base64')}'`)
  .sort(byBytes)

rmSync(packed, { recursive: true, force: true })
mkdirSync(packed)
const options = { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } }
const sizes = contents.map((content, i) => {
  const stream = brotliCompressSync(content, options)
  writeFileSync(join(packed, String(i)), stream)
  return stream.length
})

const lines = (list, write) => list.map(write).join('\n')
writeFileSync(
  source,
  `#include "shell/assets.h"

namespace velith::shell {

${lines(paths, (_, i) => `extern "C" const char velith_asset_${i}[];\nasm(".pushsection .rodata\\nvelith_asset_${i}: .incbin \\"${join(packed, String(i))}\\"\\n.popsection");`)}

static const EmbeddedAsset rows[] = {
${lines(paths, (path, i) => `    {${JSON.stringify(`/${path}`)}, {velith_asset_${i}, ${sizes[i]}}},`)}
};

static constexpr std::string_view digests[] = {
${lines(digests, digest => `    "${digest}",`)}
};

const AssetTable embedded_assets(rows, digests);

} // namespace velith::shell
`,
)
