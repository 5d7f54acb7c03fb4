import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'

import { saidBelow, soughtIn } from './failure-texts.mjs'

const root = join(import.meta.dirname, '../..')
const said = saidBelow(join(root, 'src'))
const unsaidIn = source => soughtIn(source).filter(text => !said.some(whole => whole.includes(text)))

test('the back end says each text by which the page knows a failure', () =>
  assert.deepEqual(unsaidIn(readFileSync(join(root, 'frontend/src/bridge/failure-texts.ts'), 'utf8')), []))

test('a text that the back end has reworded, or says only in its log, is named', () =>
  assert.deepEqual(
    unsaidIn(`text.endsWith('No such files') || /^(Job not found|Closing SFTP session): /.test(text)`),
    ['No such files', 'Closing SFTP session'],
  ))
