export { forwardConsole } from './console'
export { CommandChannel } from './channel'
export { callCommand } from './commands'
export type { Commands } from './commands.gen'
export { saveText } from './dialogs'
export { download } from './downloads'
export { environment } from './environment'
export { emitEvent, emitEventTo, listenEvent, listenEventOnce, listenWindowEvent } from './events'
export type { EventHandler, EventMessage, RecordType, Release } from './events'
export { AccountChangedError, errorText, isMalformed, reasonOf } from './failures'
export {
  hasUnsaved,
  isWindowWorking,
  isMainWindow,
  isWindowOpen,
  mainWindow,
  mayCall,
  reopenMainWindow,
  requestMainWindowHosts,
  tellMainWindow,
} from './main-window'
export { paced } from './paced'
export { detectPlatform, guessPlatform, usePlatform } from './platform'
export { sha256 } from './sha256'
export { holdKeys, insideShell, shell } from './shell'
export { nextTurn, takingTurns } from './turns'
export { until } from './until'
export { useSubscription } from './use-subscription'
