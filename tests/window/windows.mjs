// Several windows on a wide screen, and the real pointer between them. Places are in logical pixels of the screen.
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'

import { data, output, windowIds, xdotool } from './device.mjs'
import { openProgram, program, until } from './driver.mjs'
import { enter, focusIsOn, pointer, press, shows } from './person.mjs'

const scale = Number(process.env.GDK_SCALE ?? 1)

/** The main window of the next start has its smallest size, at the upper left. */
export function makeRoom() {
  const [width] = xdotool('getdisplaygeometry').split(' ')
  assert.ok(width / scale >= 1920, 'two windows need a wider screen: SESSION_SCREEN=2400x1400')
  mkdirSync(data, { recursive: true })
  const main = { x: 40, y: 60, width: 800, height: 500, isMaximised: false, isFullscreen: false }
  writeFileSync(`${data}/.window-state.json`, JSON.stringify({ main }))
}

/** The driver starts the program, and doesn't tell how it ended. */
export async function openWatched() {
  const [watched, code] = ['watched', 'exit-code'].map(name => `${process.env.HOME}/${name}`)
  rmSync(code, { force: true })
  writeFileSync(watched, `#!/bin/sh\n'${program}' "$@"\necho $? >'${code}'\n`, { mode: 0o755 })
  const window = await openProgram(watched)
  const exitCode = async () => Number(await until(() => existsSync(code) && readFileSync(code, 'utf8')))
  return { window, exitCode }
}

/** Where a window lies without its frame. */
export function placeOfWindow(id) {
  const info = output('xwininfo', '-id', id)
  const [x, y, width, height] = ['upper-left X', 'upper-left Y', 'Width', 'Height'].map(
    name => Number(new RegExp(`${name}: +(-?\\d+)`).exec(info)?.[1]) / scale,
  )
  return { x, y, width, height }
}

/** The windows that show, as the X server has them. */
export const shownWindows = () =>
  windowIds().map(id => {
    const flags = output('xprop', '-id', id, '_NET_WM_STATE').match(
      /(?<=_NET_WM_STATE_)(ABOVE|SKIP_TASKBAR)/g,
    )
    return { id, ...placeOfWindow(id), flags: flags?.sort().join(' ') ?? '' }
  })

export const windowsShow = count => until(shownWindows, shown => shown.length === count)

/** The window whose corner comes to lie there. */
export const windowAt = (x, y, flags = '') =>
  until(shownWindows, shown => shown.some(is(x, y, flags))).then(shown => shown.find(is(x, y, flags)))

const is = (x, y, flags) => window => window.x === x && window.y === y && window.flags === flags

const addressOf = page => page.run(() => location.href).catch(() => '')

/** The page of the window of the model with that id, once it shows tabs; of the main window without an id. */
export const pageOfWindow = (any, id) =>
  until(async () => {
    for (const page of await any.pages()) {
      const isIt = id =>
        new URLSearchParams(location.search).get('window') === id &&
        !!document.querySelector('[data-tab-strip]')
      if (await page.run(isIt, id ?? null).catch(() => false)) return page
    }
  })

/** The id of the window of the model that holds the tab or pane with that title; null for the main window. */
export async function windowIdOf(any, title) {
  const { windows, tabs } = await any.call('session_get_state')
  const { id } = Object.values(tabs).find(tab => tab.title === title) ?? {}
  const holds = owner => owner === id || JSON.stringify(tabs[owner].panes).includes(id)
  return Object.values(windows).find(({ tabIds }) => tabIds.some(holds))?.id
}

/** The page of the detached window that the tab with that title comes to stand in. */
export const detachedPageOf = async (any, title, otherThan = null) =>
  pageOfWindow(
    any,
    await until(
      () => windowIdOf(any, title),
      id => id && id !== otherThan,
    ),
  )

export const modelHasWindows = (any, count) =>
  until(
    async () => Object.keys((await any.call('session_get_state')).windows),
    keys => keys.length === count,
  )

/** The page of the spare window, once it has loaded. */
export const sparePage = any =>
  until(async () => {
    for (const page of await any.pages())
      if ((await addressOf(page)).includes('spare=1'))
        if (await page.run(() => document.querySelector('.h-screen .h-screen') !== null).catch(() => false))
          return page
  })

/** Gives a function that tells which of these events the page has heard since it was asked last. */
export async function listenTo(page, ...events) {
  await page.run(async events => {
    globalThis.heard = []
    await Promise.all(globalThis.stopHearing?.map(stop => stop()) ?? [])
    globalThis.stopHearing = await Promise.all(
      events.map(name => velith.listen(name, ({ payload }) => heard.push([name, payload]))),
    )
  }, events)
  return () => page.run(() => heard.splice(0))
}

export const tab = title => `[role=tab][aria-label^="${title}"]`
export const pane = title => `section[aria-label="${title}"]`

/** A place in an element, given in parts of its width and height; above 1 in pixels. */
export async function placeOf(page, selector, [across, down] = [0.5, 0.5]) {
  const box = await page.boxOf(selector)
  const place = [box.x + (across > 1 ? across : box.width * across), box.y + box.height * down]
  return page.run(async place => {
    const { x, y } = await velith.call('plugin:window|outer_position')
    return [x / devicePixelRatio + place[0], y / devicePixelRatio + place[1]].map(Math.round)
  }, place)
}

export const moveTo = ([x, y]) => xdotool('mousemove', x * scale, y * scale)

export async function clickOn(page, selector, button = 1, part) {
  moveTo(await placeOf(page, selector, part))
  pointer.click(button)
}

/** Presses on it and pulls a little, until the page has told the back end. */
export async function takeHold(page, selector, part = [45, 0.5]) {
  const calls = await page.watchCalls()
  const [x, y] = await placeOf(page, selector, part)
  moveTo([x, y])
  pointer.down()
  moveTo([x + 10, y])
  await until(calls, calls => calls.some(([command]) => command === 'drag_start'))
}

/** Holds the pointer at a place until that is noticed. A hand is never quite still. */
export const holdAt = ([x, y], isNoticed) =>
  until(() => {
    moveTo([x + 1, y])
    moveTo([x, y])
    return isNoticed()
  })

/** Onto the free desktop, where the tab gets a window. Its corner is then 93 to the left and 24 above. */
export async function pullOut(page, title, place) {
  const before = shownWindows().length
  await takeHold(page, tab(title))
  await holdAt(place, () => shownWindows().length > before)
  pointer.up()
  return windowAt(place[0] - 93, place[1] - 24)
}

export const goToDesktop = number => xdotool('set_desktop', number)
export const sendToDesktop = ({ id }, number) => xdotool('set_desktop_for_window', id, number)

export const hasTheFocus = page => until(() => page.run(() => document.hasFocus()))

let checks = 0

/** The next keys reach the shell that knows itself by that `name`, without a click. Gives what it has printed. */
export async function takesKeys(page, name) {
  await hasTheFocus(page)
  await focusIsOn(page, `terminal ${name}`)
  enter(`echo ${++checks} is $name`)
  await shows(page, `${checks} is ${name}`)
  return `${checks} is ${name}`
}

/** From now on the page's calls of that command fail; with null none does any more. */
export const refuse = (page, command) =>
  page.run(command => {
    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const isFirst = !('refused' in globalThis)
    globalThis.refused = command
    if (!isFirst) return
    // Below the watcher of calls, which puts itself on top.
    const post = globalThis.unwatchedPost ?? port.postMessage
    port.postMessage = globalThis.unwatchedPost = function (message) {
      return post.call(this, refused ? message.replace(`\0${refused}\0`, `\0${refused}_refused\0`) : message)
    }
  }, command)

/** As its button does. The page may be gone before it can answer. */
export const closeWindow = page =>
  page.run(() => void setTimeout(() => velith.call('plugin:window|close'))).catch(() => {})

/** Closes a window with all that would end with it, which its question names. */
export async function closeAnyway(page, question = 'Close 1 open terminal?') {
  await closeWindow(page)
  await page.sees(question)
  await hasTheFocus(page)
  await focusIsOn(page, 'Cancel')
  press('Tab', 'Return')
}

/** Answers the question that a window has put in a dialog of the desktop. */
export async function answerQuestion(...keys) {
  const find = () =>
    shownWindows().find(({ id }) => /window id/.test(output('xprop', '-id', id, 'WM_TRANSIENT_FOR')))
  xdotool('windowactivate', '--sync', (await until(find)).id, 'key', ...keys)
  await until(() => !find())
}
