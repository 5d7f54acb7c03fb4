import { deriveKey } from '../argon2.mjs'
import { printRatio } from '../compare.mjs'
import { openWindow, printCount } from '../page.mjs'

// The driver reads the program's path when it is loaded, so what uses it comes after page.mjs.
const { chooseServer, fillSignIn, fromAccountMenu, isOpen, signUp } =
  await import('../../tests/window/server-account.mjs')
const { startStandIn } = await import('../../tests/window/stand-in.mjs')

const anna = { email: 'anna@example.com', password: 'correct horse' }
const standIn = await startStandIn()
const window = await openWindow()
await chooseServer(window, standIn.url)
await signUp(window, standIn, anna)

/** From the click to the key being open: the page's first call after the login is `accounts_record`. */
async function signInOnce() {
  await fromAccountMenu(window, 'Sign out')
  await window.find('button', 'Sign in')
  await window.run(() => {
    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const post = (globalThis.unwatchedPost ??= port.postMessage)
    const run = (globalThis.signingIn = { longestPause: 0 })
    port.postMessage = function (message) {
      if (message.includes('\0accounts_record\0')) run.time ??= performance.now() - run.start
      return post.call(this, message)
    }
    const watch = last =>
      requestAnimationFrame(() => {
        const now = performance.now()
        run.longestPause = Math.max(run.longestPause, now - last)
        if (!run.time) watch(now)
      })
    addEventListener('submit', () => watch((run.start = performance.now())), { capture: true, once: true })
  })
  await fillSignIn(window, anna)
  await isOpen(window)
  return window.run(() => signingIn)
}

const [ours, bare] = [[], []]
for (let i = 0; i < 5; ++i) {
  ours.push(await signInOnce())
  bare.push(...deriveKey())
}
printRatio(
  'a sign-in at a server, not its bare key',
  'ms',
  '-',
  ours.map(({ time }) => time),
  bare,
)
printCount(
  '  longest pause between frames, ms',
  Math.round(Math.max(...ours.map(run => run.longestPause))),
  '-',
)
await window.close()
