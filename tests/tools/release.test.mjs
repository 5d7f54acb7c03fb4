import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { after, test } from 'node:test'

import { publish } from '../../tools/release/publish.mjs'

const keys = mkdtempSync(`${tmpdir()}/keys-`)
const run = line => execFileSync('sh', ['-c', line], { cwd: keys, encoding: 'utf8' })
run('minisign -G -W -s updater.key -p updater.pub && openssl genpkey -algorithm ed25519 -out manifest.pem')
after(() => rmSync(keys, { recursive: true }))

test('a site keeps its earlier releases, one for each version, signed as that version', () => {
  const site = `${keys}/site`
  const read = name => JSON.parse(readFileSync(`${site}/api/releases/${name}`, 'utf8'))
  publish(keys, site, '/bin/true', '1.4.2+a-b')
  publish(keys, site, '/bin/true', '1.5.0-beta.1')
  publish(keys, site, '/bin/false', '1.5.0-beta.1', { mandatory: true })
  assert.deepEqual(
    read('manifests').manifests.map(({ release }) => [release.version, release.channel, release.mandatory]),
    [
      ['1.5.0-beta.1', 'beta', true],
      ['1.4.2+a-b', 'stable', false],
    ],
  )
  for (const { version, url, signature } of read('check').releases) {
    writeFileSync(`${keys}/signature`, signature, 'base64')
    const file = `site/api/releases/${decodeURIComponent(url)}`
    assert.ok(run(`minisign -V -Q -p updater.pub -x signature -m ${file}`).endsWith(`\tversion:${version}\n`))
  }
})

test('a slip of the publisher writes nothing', () => {
  const site = `${keys}/refused`
  for (const [folder, version, members, refusal] of [
    [import.meta.dirname, '1.4.2', {}, /inside the checkout/],
    [keys, 'v1.4.2', {}, /is no version/],
    [keys, '1.4.2', { mandatroy: true }, /can't have mandatroy/],
    [keys, '1.4.2', { mandatoryBy: 'tomorrow' }, /can't have mandatoryBy/],
  ])
    assert.throws(() => publish(folder, site, '/bin/true', version, members), refusal)
  assert.ok(!existsSync(site))
})
