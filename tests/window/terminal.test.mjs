import assert from 'node:assert/strict'
import { execFile, spawn } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'

import { copied, copy, dropFromOutside } from './desktop.mjs'
import { run, xdotool } from './device.mjs'
import { openWindow, pause, until } from './driver.mjs'
import { startLine } from './line.mjs'
import { dialogIsGone } from './lists.mjs'
import {
  changeSetting,
  connect,
  enter,
  focusIsIn,
  focusIsOn,
  hasPrompt,
  openSettings,
  pick,
  pointer,
  press,
  pressWhole,
  screensOf,
  shows,
  storeHost,
  stripIs,
  tabCalled,
  write,
} from './person.mjs'
import { startServer } from './server.mjs'
import { closeAnyway, detachedPageOf, hasTheFocus, modelHasWindows } from './windows.mjs'

let window
let server
let line
/** It runs one command, whatever it is asked for. */
let fixed

/** It writes down which addresses it was given. */
function makeBrowser() {
  const home = process.env.HOME
  mkdirSync(`${home}/.local/share/applications`, { recursive: true })
  mkdirSync(`${home}/.config`, { recursive: true })
  writeFileSync(`${home}/browser`, `#!/bin/sh\necho "$1" >>${home}/browsed\n`, { mode: 0o700 })
  writeFileSync(
    `${home}/.local/share/applications/browser.desktop`,
    `[Desktop Entry]\nType=Application\nName=Browser\nExec=${home}/browser %u\n`,
  )
  writeFileSync(
    `${home}/.config/mimeapps.list`,
    '[Default Applications]\nx-scheme-handler/http=browser.desktop\n',
  )
  writeFileSync(`${home}/browsed`, '')
  return () => readFileSync(`${home}/browsed`, 'utf8')
}
const browsed = makeBrowser()

before(async () => {
  server = await startServer()
  line = await startLine(server)
  fixed = await startServer('LogLevel VERBOSE\nForceCommand echo begun; read a; echo heard; read b')
  window = await openWindow()
  await window.openVault()
  await storeHost(window, server, 'lab')
  await storeHost(window, line, 'remote')
  await storeHost(window, fixed, 'single')
  await window.reload()
  await window.sees('anna@127.0.0.1')
})
after(async () => {
  server.stop()
  fixed.stop()
  await window.close()
})

const allShow = (count, text) =>
  until(
    () => screensOf(window),
    screens => screens.length === count && screens.every(screen => screen.includes(text)),
  )
const textOf = selector => window.run(selector => document.querySelector(selector)?.textContent, selector)

test('Enter on a host opens its terminal, which gets what is typed next', async () => {
  await window.run(() => document.querySelector('[role=listbox]').focus())
  press('Return')
  enter('echo typed-$((2*2))')
  await shows(window, 'typed-4')
  await hasPrompt(window, 'lab')
  await until(async () => (await tabCalled(window, 'lab')).metadata.hostIcon?.startsWith('os:'))
})

test('much output arrives whole, and the terminal stays usable', async () => {
  enter(`seq 1 200000; echo end-$((2*3))`)
  await shows(window, 'end-6')
  const last = (await screensOf(window))[0].split('\n').map(line => line.trim())
  assert.equal(last[last.indexOf('end-6') - 1], '200000')
})

/** Types until an area is drawn anew that is one line high and wider than so many terminals. */
async function drawsOneLine(terminals) {
  const [row, width] = await window.run(() => {
    const row = document.querySelector('.xterm-rows').firstElementChild
    return [row.offsetHeight, row.offsetWidth]
  })
  const id = xdotool('getactivewindow')
  const watcher = spawn(`${process.env.BUILD_FOLDER}/tests/window/watch_drawing`, [id])
  const areas = []
  createInterface(watcher.stdout).on('line', line => areas.push(line.split(' ').map(Number)))
  await until(() => areas.length > 0) // it watches
  await until(async () => {
    press('x')
    await pause(100)
    return areas.some(([wide, high]) => wide > terminals * width && high < 2 * row)
  }).finally(() => watcher.kill())
  press('ctrl+c')
}

test('a typed character draws its line anew, not the whole terminal', () => drawsOneLine(0.5))

test('over a terminal the pointer tells that a dropped file is not taken', async () => {
  const move = () => pointer.moveTo(window, '.xterm')
  await dropFromOutside(import.meta.filename, move, promised => promised === 'refused')
})

test('what has scrolled away is found, and goes to the clipboard', async () => {
  press('ctrl+shift+f')
  await focusIsOn(window, 'Find')
  await window.run(() => {
    globalThis.counts = []
    const count = document.querySelector('[role=search] output')
    const parts = { childList: true, characterData: true, subtree: true }
    new MutationObserver(() => counts.push(count.textContent)).observe(count, parts)
  })
  write('19750')
  await window.sees('10 of 10')
  assert.ok(!(await window.run(() => counts)).includes('No match')) // not for a moment, before it has searched
  await shows(window, '197509')
  press('Return', 'Return', 'shift+Return')
  await window.sees('9 of 10')
  write('x')
  await window.sees('No match')
  press('Escape')
  await focusIsOn(window, 'terminal lab')

  enter('clear; echo copied-$((4*4))')
  await shows(window, 'copied-16')
  press('ctrl+shift+f')
  await focusIsOn(window, 'Find')
  write('copied-16')
  await window.sees('1 of 1')
  const firstLineIsCovered = () => {
    const { bottom } = document.querySelector('.xterm-rows > div').getBoundingClientRect()
    return document.querySelector('[role=search]').getBoundingClientRect().top < bottom
  }
  assert.equal(await window.run(firstLineIsCovered), false)
  press('Escape')
  await focusIsOn(window, 'terminal lab')
  press('ctrl+shift+f') // with the last text
  await window.sees('1 of 1')
  press('Escape')
  await focusIsOn(window, 'terminal lab')
  await pointer.moveTo(window, '.xterm-rows > div', [0.02, 0.5])
  pointer.click(1, 2)
  await window.appears('.xterm-selection div')
  press('ctrl+shift+c')
  await until(
    () => window.call('plugin:clipboard-manager|read_text'),
    text => text === 'copied-16',
  )
  await until(() => copied('primary') === 'copied-16')
})

test('a selection of several lines is pasted with its line feeds, and whole when it has scrolled', async () => {
  enter('clear; echo one; echo two')
  await shows(window, '\ntwo')
  await pointer.moveTo(window, '.xterm-rows > div', [0.001, 0.5])
  pointer.down()
  await pointer.moveTo(window, '.xterm-rows > div:nth-child(2)', [0.5, 0.5])
  pointer.up()
  await until(() => copied('primary') === 'one\ntwo')

  enter('clear; seq 300; echo all-$((3*8))')
  await shows(window, 'all-24')
  await pointer.moveTo(window, '.xterm')
  pointer.down()
  await pointer.moveTo(window, '[data-tab-strip]') // above the terminal, which scrolls meanwhile
  await until(async () => (await screensOf(window))[0].startsWith('1\n2\n'))
  pointer.up()
  await until(() => copied('primary').startsWith('1\n2\n'))

  // What was selected here earlier stays marked when a program has the mouse, and a click there offers it to nobody anew.
  enter(String.raw`clear; printf '\e[?1000hclicks\n'; cat -v`)
  await until(async () => (await screensOf(window))[0].startsWith('clicks'))
  await pointer.moveTo(window, '.xterm-rows > div', [0.001, 0.5])
  xdotool('keydown', 'shift')
  pointer.click(1, 2)
  xdotool('keyup', 'shift')
  await until(() => copied('primary') === 'clicks')
  await copy('elsewhere', 'primary')
  pointer.click()
  await shows(window, '^[[M#')
  assert.equal(copied('primary'), 'elsewhere')
  press('ctrl+c')
  enter(String.raw`printf '\e[?1000l'`)
})

test('a long line is selected whole, and the web view lays out none of its letters for that', async () => {
  enter("clear; printf 'a%.0s' {1..200000}; echo; echo printed-$((4*4))")
  await shows(window, 'printed-16')
  await pointer.moveTo(window, '.xterm-rows > div', [0.5, 0.5])
  pointer.click(1, 2)
  await until(() => copied('primary') === 'a'.repeat(200_000))
  const width = await window.run(() => document.querySelector('.xterm-helper-textarea').scrollWidth)
  assert.ok(width < 1000, `${width} px`)
})

test('Ctrl and a click open an address that stands in the text, a click alone opens nothing', async () => {
  enter('clear; echo http://lab.lan/one; echo http://lab.lan/two?b=1, and more')
  await shows(window, '\nhttp://lab.lan/two')
  await pointer.moveTo(window, '.xterm-rows > div', [0.02, 0.5])
  pointer.click()
  await pointer.moveTo(window, '.xterm-rows > div:nth-child(2)', [0.02, 0.5])
  await window.appears('[title="Ctrl+click opens http://lab.lan/two?b=1"]')
  pointer.clickWith('ctrl')
  await until(browsed, addresses => addresses === 'http://lab.lan/two?b=1\n')
})

test('a notch of the wheel moves a program as far as the text that has scrolled away', async () => {
  const firstLine = async () => Number((await screensOf(window))[0].trim().split('\n')[0])
  const isAt = line => until(firstLine, now => now === line)
  enter('clear; seq 500; echo all-$((4*6))')
  await shows(window, 'all-24')
  await pointer.moveTo(window, '.xterm')
  const start = await until(firstLine)
  pointer.click(4)
  await isAt(start - 3)
  enter('seq 500 | less')
  await isAt(1)
  pointer.click(5)
  await isAt(4)
  press('q')
})

test('what is typed comes after a paste whose text takes its time', async t => {
  const owner = spawn('xclip', ['-quiet', '-selection', 'clipboard'], { stdio: ['pipe', 'ignore', 'ignore'] })
  t.after(() => owner.kill('SIGKILL'))
  owner.stdin.end('tmp')
  await until(() => copied() === 'tmp')
  write('ls -d /')
  await shows(window, 'ls -d /')
  owner.kill('SIGSTOP')
  press('ctrl+shift+v')
  await pressWhole(window, 'Return')
  owner.kill('SIGCONT')
  await shows(window, '\n/tmp\n')
})

test('the keys paste the clipboard, the middle button only ever the selection', async () => {
  await window.call('plugin:clipboard-manager|write_text', { text: 'clipboard-$((3*3))' })
  await copy('selected', 'primary')
  write('echo ')
  press('ctrl+shift+v')
  await shows(window, 'echo clipboard-')
  await pointer.moveTo(window, '.xterm')
  pointer.click(2)
  await shows(window, 'selected')
  await pointer.moveTo(window, '[data-tab-strip]', [0.9, 0.5])
  // A key between press and release must not turn it into a paste of the clipboard.
  await window.run(() => {
    globalThis.heard = []
    for (const name of ['mousedown', 'keydown', 'mouseup'])
      addEventListener(name, () => heard.push(name), { capture: true, once: true })
  })
  for (const [name, ...action] of [
    ['mousedown', 'mousedown', '2'],
    ['keydown', 'key', 'Shift_L'],
    ['mouseup', 'mouseup', '2'],
  ]) {
    xdotool(...action)
    await until(() => window.run(name => heard.includes(name), name))
  }
  enter('-end')
  await shows(window, '\nclipboard-9selected-end')
})

test('a selection that is gone stays gone when the window gets narrower', async () => {
  const isMarked = () => window.run(() => document.querySelector('.xterm-selection div') !== null)
  await pointer.moveTo(window, '.xterm-rows > div', [0.02, 0.5])
  pointer.click(1, 2)
  await until(isMarked)
  enter('clear; width=$(tput cols); echo wide-$((4*5))')
  await shows(window, 'wide-20')
  assert.equal(await isMarked(), false)
  xdotool('getactivewindow', 'windowsize', 1000, 800)
  enter('until [ $(tput cols) -lt $width ]; do sleep 0.1; done; echo narrow-$((5*5))')
  await shows(window, 'narrow-25')
  assert.equal(await isMarked(), false)
})

test('the line of the cursor keeps its end when the window gets narrower', async () => {
  const width = await window.run(() => innerWidth)
  enter('clear; printf "%0150d" 0; printf end-$((6*7)); read')
  await shows(window, 'end-42')
  xdotool('getactivewindow', 'windowsize', 800, 800)
  await until(() => window.run(() => innerWidth < 900))
  await until(async () => (await screensOf(window))[0].replace(/\s/g, '').includes('0end-42'))
  xdotool('getactivewindow', 'windowsize', width, 800)
  press('Return')
})

test('a terminal that was hidden while the window got lower goes on showing what comes', async () => {
  const sizeTo = async height => {
    xdotool('getactivewindow', 'windowsize', await window.run(() => innerWidth), height)
    await until(() => window.run(height => innerHeight === height, height))
  }
  const latest = async () => Number((await screensOf(window))[0]?.match(/\d+(?=\s*$)/)?.[0])
  enter('seq 500; while sleep 0.1; do echo $((++line)); done')
  await until(latest, line => line < 100)
  press('ctrl+shift+o')
  await focusIsOn(window, 'Hosts')
  await sizeTo(600)
  press('alt+1')
  await focusIsOn(window, 'terminal lab')
  const line = await until(latest)
  await until(latest, now => now > line + 10)
  press('ctrl+c')
  await sizeTo(800)
})

test('a terminal is written in a font of this computer, which the settings list by its name', async () => {
  const [name] = run('fc-list', [':spacing=100:lang=en:scalable=true', 'family']).split(/[,\n]/)
  const fontOf = () =>
    window.run(() => getComputedStyle(document.querySelector('.xterm-rows')).fontFamily.replaceAll('"', ''))
  const choose = async font => {
    await openSettings(window, 'Terminal')
    await window.click('combobox', 'Font')
    const fonts = await until(() =>
      window.run(() => [...document.querySelectorAll('[role=option]')].map(option => option.innerText)),
    )
    await window.click('option', font)
    press('Escape')
    await dialogIsGone(window)
    return fonts
  }
  const fonts = await choose(name)
  assert.ok(!fonts.some(font => ['Menlo', 'SF Mono', 'Consolas'].includes(font)), String(fonts))
  await until(fontOf, font => font === `${name}, monospace`)
  await choose('JetBrains Mono')
  await until(fontOf, font => font === 'JetBrains Mono, monospace')
})

test('the lines that programs draw have no gaps between the rows', async () => {
  const [line, row] = await window.run(async () => {
    const rows = document.querySelector('.xterm-rows')
    const { fontSize, fontFamily } = getComputedStyle(rows)
    const context = document.createElement('canvas').getContext('2d')
    const font = `${fontSize} ${fontFamily}`
    await document.fonts.load(font, '│')
    context.font = font
    const { actualBoundingBoxAscent, actualBoundingBoxDescent } = context.measureText('│')
    return [actualBoundingBoxAscent + actualBoundingBoxDescent, rows.firstElementChild.offsetHeight]
  })
  assert.ok(line >= row, `${line} of ${row} pixels`)
})

test('a screen of letters that are all new comes to stand in line', async () => {
  const letters = 'chr(0x4e00+r*40+i) for i in range(30)'
  enter(`clear; python3 -c "for r in range(20): print(*[${letters}],sep='',end='|\\n')"; echo all-$((6*6))`)
  await shows(window, 'all-36')
  const ends = () =>
    window.run(() =>
      [...document.querySelectorAll('.xterm-rows span')]
        .filter(span => span.textContent.trim() === '|')
        .map(span => Math.round(span.getBoundingClientRect().left)),
    )
  await until(ends, found => found.length === 20 && new Set(found).size === 1)
})

test('a screen whose letters all differ in colour is drawn whole, but never in one go', async () => {
  await window.run(() => {
    globalThis.mostAtOnce = 0
    const count = changes => changes.reduce((sum, { addedNodes }) => sum + addedNodes.length, 0)
    globalThis.watching = new MutationObserver(changes => (mostAtOnce = Math.max(mostAtOnce, count(changes))))
    watching.observe(document.querySelector('.xterm-rows'), { childList: true, subtree: true })
  })
  const letters = String.raw`*[f'\x1b[38;2;{r*6};{c*2};9mx' for c in range(100)]`
  enter(
    `clear; python3 -c "for r in range(40): print(${letters},sep='',end='\\x1b[m|\\n')"; echo all-$((6*6))`,
  )
  await shows(window, 'all-36')
  await until(async () => (await screensOf(window))[0].split(`${'x'.repeat(100)}|`).length === 41)
  const most = await window.run(() => (watching.disconnect(), mostAtOnce))
  assert.ok(most < 2500, `${most} pieces at once`)
})

test('a terminal has the keyboard again after the settings, also when a click has opened them', async () => {
  for (const button of ['Settings', 'Only on this device']) {
    await pointer.moveTo(window, `[aria-label="${button}"]`)
    pointer.click()
    await window.appears('.dialog')
    press('Escape')
    await dialogIsGone(window)
    await focusIsIn(window, '.xterm')
  }
})

test('an open terminal follows the theme and the size of the text', async () => {
  const background = () =>
    window.run(() => getComputedStyle(document.querySelector('.xterm-scrollable-element')).backgroundColor)
  for (const [theme, colour] of [
    ['nord', 'rgb(46, 52, 64)'],
    ['catppuccin-latte', 'rgb(239, 241, 245)'],
  ]) {
    await changeSetting(window, 'theme', theme)
    await until(background, now => now === colour)
  }
  const rows = () => window.run(() => document.querySelector('.xterm-rows').children.length)
  const before = await rows()
  press('ctrl+plus')
  const fewer = await until(rows, now => now < before)
  enter(`until [ $(tput lines) = ${fewer} ]; do sleep 0.1; done; echo told-$((7*7))`)
  await shows(window, 'told-49')
})

test('a light theme keeps text readable where a program sets its own background', async () => {
  await changeSetting(window, 'theme', 'light')
  enter(String.raw`clear; printf '\e[37;44mpanel-%s\e[0m\n' $((4*4))`)
  await shows(window, 'panel-16')
  const contrast = () =>
    window.run(() => {
      const span = [...document.querySelectorAll('.xterm-rows span')].find(
        ({ textContent }) => textContent === 'panel-16',
      )
      const brightness = colour => {
        const parts = colour.match(/\d+/g).slice(0, 3)
        const [r, g, b] = parts.map(part => Math.pow((part / 255 + 0.055) / 1.055, 2.4))
        return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05
      }
      const { color, backgroundColor } = getComputedStyle(span)
      const [a, b] = [brightness(color), brightness(backgroundColor)]
      return Math.max(a, b) / Math.min(a, b)
    })
  await until(contrast, now => now > 2.9)
})

test('panes of one tab can hear the same typing, but not what their terminals answer', async () => {
  press('ctrl+shift+d')
  await focusIsOn(window, 'Find a host')
  press('Return')
  await hasPrompt(window, 'lab (1)')
  enter('asks=yes')
  press('ctrl+shift+b')
  const bands = () =>
    window.run(() => document.body.innerText.split('What you type goes to all panes').length - 1)
  await until(bands, count => count === 2)
  enter(String.raw`clear; [ $asks ] && read -sdR -p $'\e[6n'; echo both-$((5*5))`)
  await allShow(2, 'both-25')
  enter('echo clean-$((6*6))')
  await allShow(2, '\nclean-36')
  await drawsOneLine(1.5) // both in one frame
  // This shell takes the marks around a paste for text, and the other one has asked for them.
  enter('[ $asks ] && dash')
  await shows(window, '\n$')
  press('ctrl+shift+Left')
  await focusIsOn(window, 'terminal lab')
  await copy('cd /\necho in-$PWD\ncd')
  press('ctrl+shift+v', 'Return')
  await allShow(2, 'in-/\n')
  await window.click('button', 'Stop')
  await until(bands, count => count === 0)
  press('ctrl+shift+Right')
  await focusIsOn(window, 'terminal lab (1)')
  enter('exit')
  press('ctrl+shift+Left')
  await focusIsOn(window, 'terminal lab')
})

test('a terminal that connects while its tab has a broadcast gets only its own typing until it is included', async () => {
  const runsAlone = async (title, text) => {
    enter(`echo ${text}-$((3*3))`)
    await shows(window, `\n${text}-9`)
    await focusIsOn(window, `terminal ${title}`)
    assert.equal((await screensOf(window)).filter(screen => screen.includes(text)).length, 1)
  }
  await pick(window, 'lab')
  await hasPrompt(window, 'lab (2)')
  await connect(window, 'remote', 'ctrl+shift+d')
  press('ctrl+shift+b')
  await window.find('button', 'Stop')
  enter('echo both-$((2*3))')
  await allShow(2, 'both-6')

  line.cut()
  await window.sees('The connection was reset')
  await window.click('button', 'Reconnect')
  await hasPrompt(window, 'remote')
  await window.sees('This terminal gets only its own typing')
  await runsAlone('remote', 'late')
  press('ctrl+shift+Left')
  await focusIsOn(window, 'terminal lab (2)')
  await runsAlone('lab (2)', 'early')

  await window.click('button', 'Include')
  enter('echo all-$((3*3))')
  await allShow(2, '\nall-9')
  await window.click('button', 'Leave out')
  await window.sees('This terminal gets only its own typing')
  await window.reload()
  await hasPrompt(window, 'lab (2)')
  await window.sees('This terminal gets only its own typing')
  await pause(1000) // right after a reload keys are dropped
  await runsAlone('lab (2)', 'left')

  press('ctrl+shift+w')
  await focusIsOn(window, 'terminal remote')
  press('ctrl+shift+w')
  await stripIs(window, 'lab, 2 panes*')
})

test('a page that is loaded again finds its terminals as they were, also the hidden ones', async () => {
  await connect(window, 'remote')
  await window.reload()
  await hasPrompt(window, 'remote')
  await pause(1000) // right after a reload keys are dropped
  // More than a session sends to a terminal that takes nothing.
  const { sshSessionId: sessionId } = await tabCalled(window, 'lab')
  const flood = 'head -c 3000000 /dev/zero; touch done\n'
  await window.call('ssh_send_data', { sessionId, data: [...Buffer.from(flood)] })
  enter('until [ -e done ]; do sleep 0.1; done; echo taken-$((8*8))')
  await shows(window, 'taken-64')
  press('alt+1')
  await allShow(2, 'both-25')
  // The question in its history has not been answered a second time.
  press('ctrl+shift+Right')
  await focusIsOn(window, 'terminal lab (1)')
  enter('echo alone-$((9*9))')
  await shows(window, '\nalone-81')
})

test('a page that is loaded again under the hands of somebody who types gives the end to no pane', async () => {
  write('cd build; ')
  let isBack = false
  const reload = window.reload().then(async () => {
    await focusIsOn(window, 'terminal lab (1)')
    isBack = true
  })
  for (; !isBack; await pause(50)) press('a')
  enter('; echo half')
  await reload
  await pause(1000)
  press('ctrl+u')
  enter('echo whole-$((7*7))')
  await shows(window, '\nwhole-49')
  await focusIsOn(window, 'terminal lab (1)')
  assert.ok(!(await screensOf(window)).some(screen => screen.includes('half')))
})

test('a session that has ended says how, and Enter begins it anew', async () => {
  press('ctrl+shift+w')
  await focusIsOn(window, 'terminal lab')
  enter('exit 3')
  await window.sees('Session ended with status 3')
  await until(() => textOf('[aria-keyshortcuts=Enter]'))
  press('Return')
  await stripIs(window, 'lab*', 'remote')
  await hasPrompt(window, 'lab')

  line.cut()
  await stripIs(window, 'lab*', 'remote, ended')
  press('alt+2')
  await window.sees('The connection was reset')
  await window.click('button', 'Close remote')
  await stripIs(window, 'lab*')
  await focusIsOn(window, 'terminal lab')
})

test('the text of a lost session stays while another is sought, and stands above it', async () => {
  const text = () => screensOf(window).then(screens => screens[0] ?? '')
  await connect(window, 'remote')
  enter(String.raw`clear; printf '\e[?1049h\e[?1000hunsaved-%s' $((2*2)); read`)
  await shows(window, 'unsaved-4')
  line.target = { port: 1 }
  line.cut()
  await stripIs(window, 'lab', 'remote, ended*')
  await window.click('button', 'Reconnect')
  await window.sees('Could not connect to remote')
  assert.match(await text(), /unsaved-4/)
  line.target = server
  await window.click('button', 'Try again')
  await hasPrompt(window, 'remote')
  enter('echo again-$((3*3))')
  const inOrder = /unsaved-4\s+─+ Reconnected ─+[^]*again-9/
  await until(text, now => inOrder.test(now))
  await window.reload()
  await until(text, now => inOrder.test(now))

  line.hold()
  line.cut()
  await window.run(() => {
    // The page goes as soon as the tab connects, and the new session has no id yet.
    const handler = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const isThere = () => document.body.innerText.includes('Connecting to remote')
    const observer = new MutationObserver(
      () => isThere() && (handler.postMessage = () => new Promise(() => {})),
    )
    observer.observe(document.body, { childList: true, subtree: true })
  })
  await window.click('button', 'Reconnect')
  await window.sees('Connecting to remote')
  await window.reload()
  await until(text, now => inOrder.test(now))
  await window.click('button', 'Try again')
  await window.sees('Connecting to remote')
  await window.click('button', 'Cancel')
  await window.sees('Not connected to remote')
  await until(text, now => inOrder.test(now))
  line.release()
  await window.click('button', 'Try again')
  await hasPrompt(window, 'remote')
  await until(text, now => inOrder.test(now))
  press('ctrl+shift+w')
  await stripIs(window, 'lab*')
})

test('text above a long command stays while the window gets wider in steps, and in another window', async () => {
  const isWhole = async page => {
    const [screen] = await screensOf(page)
    for (const disk of [1, 2, 3, 4, 5]) assert.match(screen, new RegExp(`^disk ${disk} is full$`, 'm'))
  }
  const sizeTo = async width => {
    xdotool('getactivewindow', 'windowsize', width, 800)
    await until(() => window.run(width => innerWidth === width, width))
  }
  const isFilled = () =>
    window.run(() => {
      const screen = document.querySelector('.xterm-screen')
      return screen.closest('.absolute').clientWidth - screen.clientWidth < 40
    })
  await connect(window, 'remote')
  const width = await window.run(() => innerWidth)
  await sizeTo(700)
  enter('clear; until [ $(tput cols) -lt 90 ]; do sleep 0.1; done; seq -f "disk %g is full" 5')
  await shows(window, 'disk 5 is full')
  write(`: ${'c'.repeat(300)}d`)
  await shows(window, 'cd')
  line.rate.down = 2000 // the shell's answer to a size takes longer than the next step
  await sizeTo(850)
  await sizeTo(1000)
  await until(isFilled)
  write('e')
  await shows(window, 'cde')
  await isWhole(window)
  line.rate.down = Infinity
  await sizeTo(width)
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'remote')
  await shows(other, 'cde')
  await isWhole(other)
  await closeAnyway(other)
  await modelHasWindows(window, 1)
  await hasTheFocus(window)
})

test('what somebody types while a tab connects waits for its shell, but not behind a question', async () => {
  const connectAgain = async () => {
    line.cut()
    await window.find('button', 'Reconnect')
    await pause(1000) // Enter reconnects only after one
    press('Return')
  }
  /** As a security key does. The question goes by itself once the host has signed in. */
  const askForTouch = async () => {
    const { sshSessionId: sessionId } = await tabCalled(window, 'remote')
    const payload = { sessionId, deviceName: 'Blue key', message: 'Touch the blinking key' }
    await window.call('plugin:event|emit', { event: 'fido2-touch-required', payload })
    await focusIsOn(window, 'Cancel')
  }
  let rounds = 0
  for (const [isSlow, asks] of [[true], [false], [true, true]]) {
    for (const begin of [() => pick(window, 'remote'), connectAgain]) {
      const { connections } = line
      const command = `cd build; echo half-${++rounds}`
      if (isSlow) line.hold()
      await begin()
      if (isSlow) await window.sees('Connecting to remote')
      if (asks) {
        await until(() => line.connections > connections)
        await askForTouch()
      }
      const typing = promisify(execFile)('xdotool', ['type', '--delay', '100', '--', `${command}\n`])
      await pause(500)
      line.release()
      await typing
      await pause(1000)
      enter(`echo over-$((${rounds}*9))`)
      await shows(window, `over-${rounds * 9}`)
      const [screen] = await screensOf(window)
      const runs = screen.includes(`half-${rounds}`)
      assert.equal(runs, screen.includes(command), screen)
      // The terminal of a session that has ended can still get the first keys, and then none of them count.
      if (asks || begin !== connectAgain) assert.equal(runs, !asks, screen)
    }
    press('ctrl+shift+w')
    await stripIs(window, 'lab*')
  }
})

test('what was typed for a tab that connects waits also while another one shows', async () => {
  line.hold()
  await pick(window, 'remote')
  await window.sees('Connecting to remote')
  enter('echo left\t-$((2*2))') // no Tab in a command leads to "Cancel"
  press('ctrl+Tab')
  await hasPrompt(window, 'lab')
  line.release()
  await stripIs(window, 'lab*', 'remote')
  press('ctrl+Tab')
  await shows(window, 'left-4')
  press('ctrl+shift+w')
  await stripIs(window, 'lab*')
})

test('a terminal asks before it closes while a command runs, but not for a pager', async () => {
  await connect(window, 'remote')
  enter('echo runs-$((2*2)); read; echo over-$((3*3))')
  await shows(window, 'runs-4')
  press('ctrl+shift+w')
  await window.sees('A program still runs in remote, and what is not saved there will be lost.')
  press('Escape')
  await dialogIsGone(window)
  press('Return')
  await shows(window, 'over-9')
  enter('seq 500 | less')
  await shows(window, '\n:')
  press('ctrl+shift+w')
  await stripIs(window, 'lab*')
})

test('a session that ends as soon as it begins shows its last words and its end', async () => {
  enter('echo "echo no-entry; exit 5" > .bash_profile; echo shut-$((1+1))')
  await shows(window, 'shut-2')
  await pick(window, 'remote')
  await window.sees('Session ended with status 5')
  await shows(window, 'no-entry')
  await stripIs(window, 'lab', 'remote, ended*')
  press('ctrl+shift+w')
  await focusIsOn(window, 'terminal lab')
  enter('rm .bash_profile; echo open-$((1+1))')
  await shows(window, 'open-2')
})

test('a logged session carries the path of its file, and a log that fails stops nothing', async () => {
  await openSettings(window, 'Terminal')
  await window.click('switch', 'Log every terminal')
  const folder = (await window.call('session_log_folder')).path
  await window.sees(folder)
  press('Escape')
  await focusIsOn(window, 'terminal lab')
  await connect(window, 'remote')
  const mark = await until(() =>
    window.run(() => document.querySelector('[aria-label^="Logged to"]')?.ariaLabel),
  )
  enter('echo logged-$((2*5))')
  await until(() => readFileSync(mark.replace('Logged to ', ''), 'utf8').includes('logged-10'))
  press('ctrl+shift+w')
  await stripIs(window, 'lab*')

  rmSync(folder, { recursive: true })
  writeFileSync(folder, '')
  await pick(window, 'remote')
  await window.sees('Could not log the session of remote')
  await hasPrompt(window, 'remote')
  press('ctrl+shift+w')
  await stripIs(window, 'lab*')
})

test('a tab closes at once, also when its host is frozen, and its session goes', async () => {
  const { sshSessionId: sessionId } = await tabCalled(window, 'lab')
  server.signal('SIGSTOP')
  try {
    press('ctrl+shift+w')
    await stripIs(window)
    await until(async () => typeof (await window.call('ssh_get_session_history', { sessionId })) === 'string')
  } finally {
    server.signal('SIGCONT')
  }
})

test('a command that a server runs in place of a shell runs once', async () => {
  await pick(window, 'single')
  await shows(window, 'begun')
  press('Return')
  await shows(window, 'heard')
  press('Return')
  await window.sees('Session ended')
  assert.equal(fixed.log().split('Starting session').length - 1, 1)
})
