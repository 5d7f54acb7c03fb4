// Takes pictures of the real window. Each file in areas/ is a script that walks through its scenes.
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'

import { openWindow, until } from '../../tests/window/driver.mjs'
import { changeSetting } from '../../tests/window/person.mjs'

export const large = [1280, 800]
export const small = [800, 500]

/** Starts the program, plays the scenes in it and ends it. The device keeps its vaults for the next start. */
export async function inWindow(scenes, { scale = 1, args = [] } = {}) {
  process.env.GDK_SCALE = String(scale)
  const window = await openWindow(...args)
  try {
    await window.canBeUsed()
    await resize(window, large)
    await scenes(window)
  } catch (failure) {
    writeFileSync(`${process.env.PICTURES}/failed.png`, await window.picture())
    throw failure
  } finally {
    await window.close()
  }
}

/** Writes what the window shows now, in each theme and size, and leaves it dark and large. */
export async function take(window, scene, { themes = ['dark', 'light', 'nord'], sizes = [large] } = {}) {
  const scale = process.env.GDK_SCALE === '1' ? '' : `@${process.env.GDK_SCALE}`
  for (const size of sizes) {
    await resize(window, size)
    for (const theme of themes) {
      await setTheme(window, theme)
      await standsStill(window)
      const file = `${process.env.PICTURES}/${scene}-${theme}-${size.join('x')}${scale}.png`
      writeFileSync(file, await window.picture())
      console.log(file)
    }
  }
  await setTheme(window, 'dark')
  await resize(window, large)
}

async function setTheme(window, value) {
  await changeSetting(window, 'theme', value)
  await until(() => window.run(theme => localStorage.getItem('velith-theme') === theme, value))
}

export async function resize(window, size) {
  const pixels = size.map(length => String(length * process.env.GDK_SCALE))
  execFileSync('xdotool', ['getactivewindow', 'windowsize', ...pixels])
  await until(
    () => window.run(() => [innerWidth, innerHeight]),
    now => now.join() === size.join(),
  )
}

/** Waits until nothing moves any more, but for spinners, which never end. */
const standsStill = window =>
  until(() =>
    window.run(() =>
      document
        .getAnimations()
        .every(
          ({ playState, effect }) => playState !== 'running' || effect.getTiming().iterations === Infinity,
        ),
    ),
  )
