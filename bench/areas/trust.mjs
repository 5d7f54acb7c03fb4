import { compare } from '../compare.mjs'

for (const [ours, bare, name, most] of [
  ['label', 'signature', "a label's proof, not one signature", 40],
  ['chain', 'links', '1,000 links, not their bare checks', 3],
  ['rotation', 'rewraps', 'rotating 10,000 records, not bare re-wraps', 3],
])
  compare(['bench/bench_trust', ours], ['bench/bench_trust', bare], [[name, 'µs', most]], 7)
