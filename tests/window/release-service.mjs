// A publisher with fresh keys, its folder behind a plain web server, and an installed velith 1.4.1 that trusts it.
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, copyFileSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:https'
import { dirname } from 'node:path'

import { readKeys } from '../../tools/release/keys.mjs'
import { publish } from '../../tools/release/publish.mjs'
import { data } from './device.mjs'
import { openProgram, program, until } from './driver.mjs'
import { connect, openSettings, press, storeHost } from './person.mjs'
import { startServer } from './server.mjs'

/** Nothing while the file is missing or half written. */
export function readJson(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return undefined
  }
}

export const marker = () => readJson(`${data}/updates/run.marker`)
export const record = () => readJson(`${data}/update-state.local.json`)?.updateState

/**
 * The versions are copies of the program that tests drive. Where sanitizers make that 200 MB, they are small files
 * which it takes for its own.
 */
export async function startReleaseService() {
  const folder = mkdtempSync(`${process.env.HOME}/releases-`)
  const run = line => execFileSync('sh', ['-c', line], { cwd: folder, stdio: 'pipe' })
  run('minisign -G -W -s updater.key -p updater.pub && openssl genpkey -algorithm ed25519 -out manifest.pem')
  run(
    'openssl req -x509 -newkey ed25519 -nodes -keyout tls.key -out tls.pem -subj /CN=releases -addext subjectAltName=IP:127.0.0.1',
  )
  const site = `${folder}/site`
  const requests = []
  const server = createServer(
    { key: readFileSync(`${folder}/tls.key`), cert: readFileSync(`${folder}/tls.pem`) },
    (request, response) => {
      requests.push(request.url)
      readFile(site + decodeURIComponent(request.url.split('?')[0])).then(
        content => response.end(content),
        () => response.writeHead(404).end(),
      )
    },
  ).listen(0, '127.0.0.1')
  await once(server, 'listening')

  const fileOf = version => `${folder}/velith-${version}`
  const isReal = !/^VELITH_SANITIZE:\w+=\w/m.test(readFileSync(`${dirname(program)}/CMakeCache.txt`, 'utf8'))
  if (isReal) execFileSync('strip', ['-o', fileOf('1.4.1'), program])
  else writeFileSync(fileOf('1.4.1'), 'ELF'.repeat(100_000))
  copyFileSync(fileOf('1.4.1'), fileOf('1.4.2'))
  for (const version of ['1.4.1', '1.4.2']) appendFileSync(fileOf(version), `\nvelith-version=${version}\n`)
  const installed = `${folder}/bin/velith`
  mkdirSync(`${folder}/bin`)
  copyFileSync(fileOf('1.4.1'), installed)

  const origin = `https://127.0.0.1:${server.address().port}`
  const { updaterSetting, manifestSetting } = readKeys(folder)
  const args = [
    `--release-service=${origin}`,
    `--release-ca=${folder}/tls.pem`,
    `--updater-key=${updaterSetting}`,
    `--manifest-keys=${manifestSetting}`,
    ...(isReal ? [] : [`--program-file=${installed}`]),
  ]
  const binary = isReal ? installed : program
  return {
    folder,
    site,
    requests,
    origin,
    binary,
    args,
    publish: (version, members) => publish(folder, site, fileOf(version), version, members),
    /** It is the server of accounts as well, as far as the first questions go. */
    demandNewerClients() {
      writeFileSync(`${site}/api/health`, '{}')
      const contract = { apiContractVersion: 102, minSupportedClientContractVersion: 102 }
      writeFileSync(`${site}/api/version`, JSON.stringify(contract))
    },
    isInstalled: version => readFileSync(installed).equals(readFileSync(fileOf(version))),
    openWindow: () => openProgram(binary, ...args),
    /** Its page has started. The driver has lost the window by then. */
    runs: version => until(() => marker()?.version === version && record()?.currentVersion === version),
    stop: () => server.close().closeAllConnections(),
  }
}

/** An installation that is up to date, with a terminal of the host "web". */
export async function openWithTerminal(t) {
  const [service, server] = await Promise.all([startReleaseService(), startServer()])
  t.after(() => (service.stop(), server.stop()))
  service.publish('1.4.1')
  const window = await service.openWindow()
  t.after(() => window.kill())
  await window.openVault()
  await until(() => record()?.lastAutomaticCheckDay)
  const hostId = await storeHost(window, server, 'web')
  await window.reload()
  await connect(window, 'web')
  return { service, server, window, hostId }
}

/** Publishes one and lets the program find it, which then waits for what is named. */
export async function bringMandatoryUpdate({ service, window }, awaited) {
  service.publish('1.4.2', { mandatory: true })
  await openSettings(window, 'Version')
  await window.click('button', 'Check for updates')
  await window.sees(`velith restarts as 1.4.2 once your ${awaited}.`)
  press('Escape')
}
