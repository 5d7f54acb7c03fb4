// A window beside a server, a folder on each side, and what the two panes show of them.
import { chownSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'

import { openWindow, until } from './driver.mjs'
import { startLine } from './line.mjs'
import { enter, findHost, focusIsIn, focusIsOn, press, storeHost } from './person.mjs'
import { startServer } from './server.mjs'

const anna = 1000

/** Texts by their paths; a path that ends in a slash is a folder. All of it belongs to the server's user. */
export function fill(folder, files) {
  for (const [name, text] of Object.entries(files)) {
    const path = `${folder}/${name}`
    mkdirSync(name.endsWith('/') ? path : dirname(path), { recursive: true })
    if (!name.endsWith('/')) writeFileSync(path, text)
    for (let made = path; made.length >= folder.length; made = dirname(made)) chownSync(made, anna, anna)
  }
}

export const numbered = (count, name) =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [name(100 + i), '']))

export const becomes = (ask, wanted) => until(ask, answer => isDeepStrictEqual(answer, wanted))

export const holds = (folder, names) => becomes(() => readdirSync(folder).sort(), names.toSorted())

let folders = 0

export function paneOf(window, name, folder) {
  const label = `Files on ${name}`
  const list = `[aria-label="${label}"]`
  const names = selector =>
    window.run(selector => [...document.querySelectorAll(selector)].map(row => row.ariaLabel), selector)
  const path = () => window.run(name => document.querySelector(`[aria-label="Path on ${name}"]`)?.value, name)
  const focusedRow = () =>
    window.run(list => {
      const id = document.querySelector(list)?.getAttribute('aria-activedescendant')
      return document.getElementById(id)?.ariaLabel
    }, list)
  const pane = {
    folder,
    list,
    row: name => `${list} [role=option][aria-label="${name}"]`,
    rows: () => names(`${list} [role=option]`),
    shows: wanted => becomes(pane.rows, wanted),
    hasSelected: wanted => becomes(() => names(`${list} [aria-selected=true]`), wanted),
    hasKeys: () => focusIsOn(window, label),
    isOnRow: wanted => becomes(focusedRow, wanted),
    isIn: wanted => becomes(path, wanted),
    scrollTop: () => window.run(list => document.querySelector(list).parentElement.scrollTop, list),
    /** With the keyboard, which is in this pane. */
    async goTo(typed, reached = typed) {
      await pane.hasKeys()
      press('ctrl+l')
      await focusIsOn(window, `Path on ${name}`)
      enter(typed)
      await pane.hasKeys()
      await pane.isIn(reached)
    },
    /** Takes the keyboard and goes to a new folder with these files; answers with that folder. */
    async show(files, prepare = () => {}) {
      const made = `${folder}/case-${++folders}`
      fill(made, files)
      prepare(made)
      await window.appears(list)
      await window.run(list => document.querySelector(list).focus(), list)
      await pane.goTo(made)
      return made
    },
  }
  return pane
}

/** The vault holds the host "lab", and whatever `prepare` stores. */
export async function startSides(prepare = async () => {}) {
  const server = await startServer()
  const line = await startLine(server)
  // The server has homes of its own, but this folder is the same for both.
  const served = mkdtempSync(`${tmpdir()}/served-`)
  chownSync(served, anna, anna)
  const window = await openWindow()
  await window.openVault()
  await storeHost(window, line, 'lab')
  await prepare(window, line)
  await window.reload()
  return {
    window,
    line,
    here: paneOf(window, 'this computer', process.env.HOME),
    there: paneOf(window, 'lab', served),
    async stop() {
      await window.close()
      server.stop()
      rmSync(served, { recursive: true })
    },
  }
}

/** Those of a host, from a new tab. */
export async function openFiles(window, host = 'lab') {
  await findHost(window, host)
  press('ctrl+Return')
  await paneOf(window, host).isIn('/home/anna')
}

export const sessionIsClosed = (window, sessionId) =>
  until(async () => /Not found/.test(await window.call('sftp_get_session_state', { sessionId })))

/** Walks down the open menu to that item and takes it. */
export async function chooseItem(window, name) {
  const labels = () =>
    window.run(() =>
      [...document.querySelectorAll('[role=menuitem]')].map(item => item.innerText.split('\n')[0]),
    )
  const place = (await until(labels, labels => labels.includes(name))).indexOf(name)
  await focusIsIn(window, '[role=menu]')
  const focusedPlace = () =>
    window.run(() => [...document.querySelectorAll('[role=menuitem]')].indexOf(document.activeElement))
  for (let at = await focusedPlace(); at < place;) {
    press('Down')
    const before = at
    at = await until(focusedPlace, now => now > before)
  }
  press('Return')
}
