// What reaches the server from keys and clipboard, and what a server's bytes can do to the terminal.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { copy } from './desktop.mjs'
import { logs, run, xdotool } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { enter, openShells, pointer, press, screensOf, shows } from './person.mjs'
import { startServer } from './server.mjs'

let window
let server
before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  await openShells(window, server, 'lab')
})
after(async () => {
  server.stop()
  await window.close()
})

let lines = 0

/** The line that arrives at the server while `input` runs, in a terminal with bracketed paste. */
async function received(input) {
  const mark = `line-${++lines}`
  enter(
    `clear; printf '\\e[?2004h%s:' ${mark}; IFS= read -r got; printf '\\e[?2004l<%s>' $(printf %s "$got" | base64)`,
  )
  await shows(window, `${mark}:`)
  await input()
  press('Return')
  const found = await until(async () => /:[^]*<([\w+/=]*)>/.exec((await screensOf(window))[0]))
  return Buffer.from(found[1], 'base64').toString()
}

test('no way of pasting lets the text end its own brackets', async () => {
  const text = 'a\x1b[201~\x03\x15\x7f\u009b\tü'
  for (const selection of ['clipboard', 'primary']) await copy(text, selection)
  await pointer.moveTo(window, '.xterm')
  for (const paste of [() => press('ctrl+shift+v'), () => press('shift+Insert'), () => pointer.click(2)]) {
    const line = await received(async () => {
      paste()
      await shows(window, 'ü')
    })
    assert.equal(line, '\x1b[200~a[201~\tü\x1b[201~')
  }
})

test('each composed character arrives once, however fast it is typed', async () => {
  // Codes of real keys: xdotool sends a character that it is given by name past the input method.
  const [acute, compose, space, a, e, o, s] = [21, 135, 65, 38, 26, 32, 39]
  const keys = [acute, e, space, acute, a, space, acute, o, compose, s, s, space, compose, s, s, acute, e, a]
  for (const delay of [100, 0]) {
    const line = await received(async () => {
      run('setxkbmap', ['de', '-option', 'compose:menu'])
      press('--delay', delay, ...keys)
      await until(async () => /a\s*$/.test((await screensOf(window))[0])).finally(() =>
        run('setxkbmap', ['us', '-option', '']),
      )
    })
    assert.equal(line, 'é á óß ßéa')
  }
})

test('the key after a composed character is not lost, and one that only composes is not sent', async () => {
  const [altGr, tilde, e, nine, space, x] = [108, 35, 26, 18, 65, 53]
  const line = await received(async () => {
    run('setxkbmap', ['no'])
    press(x)
    xdotool('keydown', altGr, 'key', tilde, 'keyup', altGr, 'key', space, 'key', 'BackSpace')
    press('ctrl+shift+u', e, nine, 'Return')
    await shows(window, 'é').finally(() => run('setxkbmap', ['us']))
  })
  assert.equal(line, 'xé')
})

test('Ctrl and Alt go with the sign that a key writes, wherever it lies', async () => {
  const [ctrl, alt, altGr, shift] = [37, 64, 108, 50]
  const chords = [
    [17, ctrl], // _ on a French keyboard
    [20, ctrl, altGr], // ]
    [59, alt, shift], // .
    [35, ctrl], // $, which would be Ctrl+\ and end the program
    [53], // x
  ]
  const line = await received(async () => {
    run('setxkbmap', ['fr'])
    for (const [key, ...held] of chords)
      xdotool(...held.flatMap(key => ['keydown', key]), 'key', key, ...held.flatMap(key => ['keyup', key]))
    await shows(window, '^_^]^[.x').finally(() => run('setxkbmap', ['us']))
  })
  assert.equal(line, '\x1f\x1d\x1b.x')
})

test('with a Ukrainian keyboard, Ctrl and Alt go with the places of Latin letters', async () => {
  const [ctrl, alt] = [37, 64]
  const chords = [
    [56, ctrl], // B
    [34, ctrl], // [
    [56, alt],
    [60, alt], // .
  ]
  const line = await received(async () => {
    run('setxkbmap', ['ua,us'])
    for (const [key, held] of chords) xdotool('keydown', held, 'key', key, 'keyup', held)
    press(38)
    await shows(window, '^B^[^[b^[.ф').finally(() => run('setxkbmap', ['us']))
  })
  assert.equal(line, '\x02\x1b\x1bb\x1b.ф')
})

test('stray bytes stay out of the log', async () => {
  enter(`clear; printf '\\e[\\303\\274m\\177 stray-%s\\n' bytes`)
  await shows(window, 'stray-bytes')
  await window.run(() => console.error('last line'))
  assert.doesNotMatch(await until(logs, text => text.includes('last line')), /xterm\.js/)
})

test('a huge repeat count neither ends nor freezes the terminal, and a small one holds', async () => {
  enter(`clear; printf 'x\\e[2000000000%s' b I Z L M S T; printf '\\r\\n<y\\e[3b>'`)
  await shows(window, '<yyyy>')
})
