// run.mjs BUILD-FOLDER [AREA…]: runs the benchmarks of the areas that are named, or of all.
import { readdirSync } from 'node:fs'

const all = readdirSync(new URL('areas', import.meta.url)).map(file => file.replace('.mjs', ''))
const named = process.argv.slice(3)
for (const area of named.length ? named : all) {
  console.log(`\n${area}`)
  await import(`./areas/${area}.mjs`)
}
