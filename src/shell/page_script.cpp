/*
 * Builds the script that gives a page its side of the connection to the program. A call gets a
 * number and is posted as text, and its promise waits in calls until an answer with that number
 * settles it. What the program sends arrives in __VELITH_RECEIVE__, where the first number of each
 * item is an index into receivers: 0 for answers, 1 for JSON events, 2 for events with bytes and 3
 * for messages, so their order has to match what Outbox writes. Other listeners report input. The
 * last post announces the load, after everything it needs is defined.
 */
#include "shell/page_script.h"

#include "shell/input_order.h"
#include "shell/outbox.h"
#include "utils/json.h"

namespace velith::shell {

// A message is "key load call command arguments", separated by NUL. Call 0 tells that a page has loaded, or,
// with a number for arguments, how many bytes of scripts it has run, or that it has seen a key or a button
// of the pointer, or that a change of what gets the keys has begun or ended. With the command "marker" it
// tells which marker the page has seen.
static constexpr std::string_view script =
    R"js(((root, key, label, leastConfirmed, firstMarker, lastMarker) => {
  // A window can also be blank, and during development other pages can take the place of velith's.
  if (!location.href.startsWith(root)) return
  const port = webkit.messageHandlers.velith
  const load = crypto.getRandomValues(new Uint32Array(1))[0] + 1
  const calls = new Map(), handlers = new Map()
  let lastCall = 0, lastHandler = 0, received = 0
  const post = (call, command, text) => port.postMessage([key, load, call, command, text].join('\0'))
  const deliver = (handler, message) => {
    try {
      handlers.get(handler)?.(message)
    } catch (error) {
      reportError(error)
    }
  }
  const deliverEvent = (event, listeners, read) => {
    for (let i = 0; i < listeners.length; i += 2) deliver(listeners[i], { event, id: listeners[i + 1], payload: read() })
    // The window has held the keys back until here. From here on the page does, until it knows what to ask.
    if (event === 'window-close-requested') post(0, '', 'changed')
  }
  const receivers = [
    (call, ok, text) => {
      const { resolve, reject, isText } = calls.get(call)
      calls.delete(call)
      try {
        if (ok) resolve(isText ? text : JSON.parse(text))
        else reject(JSON.parse(text))
      } catch (error) {
        reject(String(error))
      }
    },
    (event, listeners, text) => deliverEvent(event, listeners, () => JSON.parse(text)),
    (event, listeners, text) => deliverEvent(event, listeners, () => Uint8Array.fromBase64(text)),
    (handler, text) => deliver(handler, JSON.parse(text)),
  ]
  const shell = {
    label,
    platform: 'linux',
    call: (command, args = {}) =>
      new Promise((resolve, reject) => {
        const isText = typeof args === 'string'
        const text = isText ? args : JSON.stringify(args)
        calls.set(++lastCall, { resolve, reject, isText })
        post(lastCall, command, text)
      }),
    register: (handler) => {
      handlers.set(++lastHandler, handler)
      return lastHandler
    },
    unregister: (handler) => void handlers.delete(handler),
    holdKeys: (change) => {
      post(0, '', 'change')
      const tooLate = new Promise((resolve) => setTimeout(resolve, 2000))
      const end = () => post(0, '', 'changed')
      Promise.race([change, tooLate]).then(end, end)
    },
  }
  Object.defineProperty(window, '__VELITH_SHELL__', { value: Object.freeze(shell) })
  Object.defineProperty(window, '__VELITH_RECEIVE__', {
    value: (target, size, ...items) => {
      if (target !== load) return
      for (const [receiver, ...rest] of items) receivers[receiver](...rest)
      // Small scripts are confirmed together: the program allows for that many unconfirmed bytes.
      received += size
      if (received < leastConfirmed) return
      post(0, '', received)
      received = 0
    },
  })
  // Of a press or a release a page can miss either event: a disabled button lets no mousedown through, of two
  // buttons held at once only the first gives a pointerdown, and after something was dragged the next one gives none.
  for (const way of ['down', 'up']) {
    let last
    const tell = ({ timeStamp }) => {
      if (timeStamp !== last) post(0, '', 'button')
      last = timeStamp
    }
    for (const device of ['pointer', 'mouse']) addEventListener(device + way, tell, true)
  }
  // An input method can take several keys and give one such event for all of them, so that one isn't told.
  addEventListener('keydown', event => event.keyCode !== 229 && post(0, '', 'key'), true)
  addEventListener('keyup', event => {
    const character = event.key.length === 1 ? event.key.charCodeAt(0) : 0
    if (character < firstMarker || character > lastMarker) return
    event.preventDefault()
    event.stopImmediatePropagation()
    post(0, 'marker', character)
  }, true)
  // With nothing selected the web view would copy nothing, in place of what is on the clipboard. Under another alphabet
  // the key of the C copies, too.
  addEventListener('keydown', event => {
    const copies = event.code === 'KeyC' || event.key.toLowerCase() === 'c' || event.key === 'Insert'
    if (event.ctrlKey && copies && getSelection().type === 'None') event.preventDefault()
  })
  // A page marks the places by which its window can be moved.
  const ownPress = 'a,button,input,select,textarea,label,summary,[contenteditable],[tabindex],[role=button],[role=tab],[role=menuitem],[role=link]'
  addEventListener('mousedown', event => {
    const region = event.button === 0 && event.target instanceof Element && event.target
    if (!region || region.dataset.dragRegion !== 'true' || region.matches(ownPress)) return
    event.preventDefault()
    const command = event.detail === 2 ? 'internal_toggle_maximize' : 'start_dragging'
    if (event.detail < 3) shell.call('plugin:window|' + command).catch(() => {})
  })
  // The web view would open a link that is dropped on it, in place of the page and all unsaved text in it. It does so
  // everywhere but in a text, which takes the link as text.
  const takesText = target =>
    target.isContentEditable || (target.matches?.('input, textarea') && !target.readOnly && !target.disabled)
  for (const type of ['dragover', 'drop'])
    addEventListener(type, event => {
      if (event.dataTransfer.types.includes('text/uri-list') && !takesText(event.target)) event.preventDefault()
    })
  // Stops the browser's own menu only after the page's handlers have run, so that the page's menus still open.
  addEventListener('contextmenu', event => event.preventDefault())
  post(0, '', '')
}))js";

// The script text is a function in parentheses, and this adds the call with its arguments, whose
// order has to be that of the parameters. Texts go in as JSON, which is also valid JavaScript, so
// a quote in a label is escaped and can't end the string. The page draws its load number itself, a
// random 32-bit value plus 1, so it is never 0, which stands for no page. A receive call with
// another load number is ignored, so a script meant for an earlier page does nothing in this one.
std::string page_script(std::string_view root, std::string_view key, std::string_view label) {
    // The page adds up the sizes it is given and confirms once the sum reaches least_confirmed,
    // 65536: of three scripts of 30000 bytes the first two stay unconfirmed, and the third makes
    // it post 90000 and start again at 0. Outbox has to allow for the same limit, or it would wait
    // for a confirmation that never comes. The marker bounds are both inclusive. A keyup whose
    // single character lies between them is kept from the page's later handlers and posted as its
    // character code, while other keys pass through untouched, so the range has to be the one that
    // InputOrder uses.
    return std::string(script) + '(' + json::to_text(root) + ',' + json::to_text(key) + ',' +
           json::to_text(label) + ',' + std::to_string(Outbox::least_confirmed) + ',' +
           std::to_string(InputOrder::first_marker) + ',' + std::to_string(InputOrder::last_marker) + ");";
}

} // namespace velith::shell
