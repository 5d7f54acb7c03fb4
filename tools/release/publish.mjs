// publish.mjs KEYS SITE PROGRAM VERSION [JSON]: signs a program and adds it to the folder that is the release service.
import { execFileSync } from 'node:child_process'
import { createHash, sign } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname } from 'node:path'

import { asProgram, keyId, readKeys } from './keys.mjs'

const number = '(0|[1-9]\\d*)'
const identifier = `(${number}|\\d*[A-Za-z-][\\dA-Za-z-]*)`
const versionForm = new RegExp(
  `^${number}(\\.${number}){2}(-${identifier}(\\.${identifier})*)?(\\+[\\dA-Za-z-]+(\\.[\\dA-Za-z-]+)*)?$`,
)
const isVersion = value => typeof value === 'string' && versionForm.test(value)
const isBoolean = value => typeof value === 'boolean'
const isText = value => typeof value === 'string' && value !== ''

/** What a publisher may say of a release. A slip here would be signed, and reach everybody. */
const members = {
  id: isText,
  channel: isText,
  rolloutPercent: value => Number.isInteger(value) && value >= 0 && value <= 100,
  mandatory: isBoolean,
  mandatoryBy: value => value === null || Number.isSafeInteger(value),
  rollbackAllowed: isBoolean,
  minimumVersion: value => value === null || isVersion(value),
}

/** Earlier releases stay, since a rollback needs them. One of the same version is replaced. */
export function publish(keysFolder, site, program, version, given = {}) {
  const keys = readKeys(keysFolder)
  if (!isVersion(version)) throw Error(`"${version}" is no version, such as 1.4.2 or 1.5.0-beta.1`)
  for (const [name, value] of Object.entries(given))
    if (!members[name]?.(value)) throw Error(`a release can't have ${name}: ${JSON.stringify(value)}`)

  const name = `velith-${version}-linux-x64`
  const content = readFileSync(program)
  const sha256 = createHash('sha256').update(content).digest('hex')
  const signed = {
    manifestVersion: 1,
    release: {
      id: version,
      version,
      channel: /^[^+]*-/.test(version) ? 'beta' : 'stable',
      rolloutPercent: 100,
      mandatory: false,
      mandatoryBy: null,
      rollbackAllowed: true,
      minimumVersion: null,
      ...given,
    },
    artifacts: [{ id: name, platform: 'linux', arch: 'x64', packageType: 'program', sha256 }],
  }
  // The page checks the signature of what `JSON.stringify` makes of the fetched manifest, so it is signed in that form.
  const signature = sign(null, Buffer.from(JSON.stringify(signed)), keys.manifestKey).toString('base64')
  const url = `../../files/${encodeURIComponent(name)}`
  const announcement = { version, url, signature: signFile(keys, program, name, version) }

  // The manifest comes last: a site that is being served never offers what it can't deliver.
  replace(`${site}/files/${name}`, content)
  add(`${site}/api/releases/check`, 'releases', announcement, entry => entry.version)
  add(
    `${site}/api/releases/manifests`,
    'manifests',
    { ...signed, signature, keyId },
    entry => entry.release.version,
  )
}

function signFile({ folder }, program, name, version) {
  const scratch = mkdtempSync(`${tmpdir()}/velith-release-`)
  const minisign = (...args) =>
    execFileSync('minisign', [...args, '-m', program, '-x', `${scratch}/signature`], { stdio: 'inherit' })
  try {
    const comment = `timestamp:${Math.floor(Date.now() / 1000)}\tfile:${name}\tversion:${version}`
    minisign('-S', '-s', `${folder}/updater.key`, '-t', comment)
    minisign('-V', '-q', '-p', `${folder}/updater.pub`) // fails unless the two key files belong together
    return readFileSync(`${scratch}/signature`, 'base64')
  } finally {
    rmSync(scratch, { recursive: true })
  }
}

function add(path, list, entry, versionOf) {
  const earlier = existsSync(path) ? JSON.parse(readFileSync(path, 'utf8'))[list] : []
  const others = earlier.filter(other => versionOf(other) !== versionOf(entry))
  replace(path, JSON.stringify({ [list]: [entry, ...others] }))
}

function replace(path, content) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(`${path}.part`, content)
  renameSync(`${path}.part`, path)
}

asProgram(import.meta.url, (keys, site, program, version, json = '{}') => {
  publish(keys, site, program, version, JSON.parse(json))
  console.log(`velith ${version} is in ${site}`)
})
