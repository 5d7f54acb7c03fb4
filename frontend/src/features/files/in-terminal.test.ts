import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

import { quoted } from './in-terminal'

const name = 'it\'s \\\'a\\\\ $(id) `id` "b" !! *~ -x\\'

test.each(['bash', 'dash'])('%s reads a quoted name as one word', shell =>
  expect(String(execFileSync(shell, ['-c', `printf %s ${quoted(name)}`]))).toBe(name),
)
