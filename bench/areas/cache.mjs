import { spawnSync } from 'node:child_process'

import { folder } from '../compare.mjs'

const { status } = spawnSync(`${folder}/bench/bench_cache`, { stdio: 'inherit' })
if (status !== 0) throw Error('bench_cache failed')
