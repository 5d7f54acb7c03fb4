// An SSH server on this computer, for the user "anna" with the password "secret".
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { appendFileSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'

import { run } from './device.mjs'

export async function startServer(config = '') {
  const server = spawn(process.env.SSH_SERVER, [config], { stdio: ['pipe', 'pipe', 'inherit'] })
  const [line] = await once(server.stdout, 'data')
  const [port, keyFile] = String(line).trim().split(' ')
  const folder = dirname(keyFile)
  const inside = (...command) =>
    run('nsenter', ['--mount', '--root', '--target', String(descendantsOf(server.pid)[0]), ...command])
  return {
    port: Number(port),
    fingerprint: run('ssh-keygen', ['-lf', `${folder}/host_key.pub`]).split(' ')[1],
    goodbyes: () => readFileSync(`${folder}/log`, 'utf8').split('Received disconnect').length - 1,
    userKey: readFileSync(keyFile, 'utf8'),
    /** Adds a line to its authorized keys. */
    authorize: line => appendFileSync(`${keyFile}.pub`, `${line}\n`),
    log: () => readFileSync(`${folder}/log`, 'utf8'),
    /** Sends a signal to the server with all that it has started. */
    signal: name => descendantsOf(server.pid).forEach(pid => signal(pid, name)),
    /** Kills the processes that serve its connections; it goes on listening. */
    killConnections: () =>
      descendantsOf(server.pid)
        .filter(servesConnection)
        .forEach(pid => signal(pid, 'SIGKILL')),
    /** The ids of the file servers that sudo has started. */
    rootServers: () =>
      descendantsOf(server.pid).filter(pid => commandOf(pid).startsWith('/usr/lib/openssh/')),
    /** Whether somebody who is connected runs that program. */
    runs: program => descendantsOf(server.pid).some(pid => commandOf(pid).startsWith(`${program}\0`)),
    changePassword(password) {
      const hash = run('openssl', ['passwd', '-6', password]).trim()
      inside('sed', '-i', `s|^anna:[^:]*|anna:${hash}|`, '/etc/shadow')
    },
    /** The user has to set another password at the next sign-in. */
    expirePassword() {
      const rules = String.raw`auth required pam_unix.so\naccount required pam_unix.so\npassword required pam_unix.so\n`
      inside('sh', '-c', `rm -f /etc/.pwd.lock /etc/shadow-; printf '${rules}' >/etc/pam.d/passwd`)
      inside('sed', '-Ei', 's/^(anna:[^:]*):[0-9]*/\\1:0/', '/etc/shadow')
    },
    /** The user's shell from the next sign-in on. Some programs are another shell by another name. */
    changeShell(name, program = `/usr/bin/${name}`) {
      inside('ln', '-sfn', program, `/etc/${name}`)
      inside('sed', '-i', `s|^\\(anna:.*:\\).*|\\1/etc/${name}|`, '/etc/passwd')
    },
    /** Makes it a host that lacks these programs. */
    hide(...names) {
      for (const name of names) inside('mount', '--bind', '/dev/null', `/usr/bin/${name}`)
    },
    /** Moves a folder with its files to a disk of 64 KB, which only the server sees. */
    moveToSmallDisk(folder) {
      const move =
        'cp -a "$0" "$0.old" && mount -t tmpfs -o size=64k tmpfs "$0" && cp -a "$0.old/." "$0" && rm -r "$0.old"'
      inside('sh', '-c', move, folder)
    },
    stop: () => server.stdin.end(),
  }
}

function descendantsOf(pid) {
  try {
    const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean)
    return children.flatMap(child => [Number(child), ...descendantsOf(child)])
  } catch {
    return [] // it has ended meanwhile
  }
}

function commandOf(pid) {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  } catch {
    return '' // it has ended meanwhile
  }
}

const servesConnection = pid => /^sshd[-\w]*: anna/.test(commandOf(pid))

function signal(pid, name) {
  try {
    process.kill(pid, name)
  } catch {} // it has ended meanwhile
}

/**
 * Opens a terminal as the page does, and trusts the host's key. What it prints comes into the page's `output`. Gives the
 * back end's answer, and what it asked.
 */
export const openTerminal = (window, hostEntryId, sessionId, more = {}) =>
  window.run(
    async (hostEntryId, sessionId, more) => {
      const connectionId = `to-${sessionId}`
      const questions = []
      globalThis.output = ''
      await velith.listen(`ssh-data-${sessionId}`, ({ payload }) => {
        globalThis.output += new TextDecoder().decode(new Uint8Array(payload))
      })
      await velith.listen(`ssh-fingerprint-question-${connectionId}`, ({ payload }) => {
        questions.push(payload)
        void velith.call('ssh_confirm_fingerprint', { connectionId, accept: true, hostId: payload.hostId })
      })
      const input = { hostEntryId, connectionId, sessionId, ...more }
      return { answer: JSON.parse(await velith.call('ssh_connect_with_vault_entry', { input })), questions }
    },
    hostEntryId,
    sessionId,
    more,
  )

/** Gives the back end a host that leads there, as the page does before it connects; answers with its id. */
export async function loadHost(window, { port }, name) {
  const owner = await window.call('km_get_user_id')
  const id = randomUUID()
  const login = { username: 'anna', authType: 'password', password: 'secret' }
  const record = await window.call('km_create_vault_entry', {
    payloadJson: JSON.stringify({ createdAt: 1, schemaVersion: 1, name, host: '127.0.0.1', port, ...login }),
    entryId: id,
    expectedUserId: owner,
    personalWorkspaceId: owner,
  })
  const encryptedHost = { id, ...record, personalWorkspaceId: owner }
  assert.equal((await window.call('host_load', { encryptedHost })).name, name)
  return id
}
