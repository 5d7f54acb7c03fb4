// Tabs arrive in this window and leave it. What only a page knows about one goes with it: the page that gets the tab
// asks all windows, and the one that had it answers.
import { create } from 'zustand'

import { emitEvent, emitEventTo, listenEvent, listenWindowEvent, shell, until } from '@/bridge'

import { useSessionStore } from '../session/store'
import type { SessionState, Tab } from '../session/types'

/** What only the page that shows a tab knows of it. Each feature adds members of its own. */
export interface TabState {
  /** A state with unsaved text is kept until another page has taken it, however late that is. */
  hasUnsavedText?: boolean
}

/** What the features that live in tabs do when these change windows. */
export interface Travel<State extends TabState> {
  /** Lets go of the tab without ending anything. `before` is the model in which it was still here. */
  leave(tab: Tab, before: SessionState): State
  /** Takes in the tab, with its `state` if another page had one. `isHere` turns false once the tab has left again. */
  arrive(tab: Tab, state: State | undefined, isHere: () => boolean): Promise<unknown>
  /** Takes in unsaved text that comes late, since the page that had it was too busy to answer in time. */
  arriveLate(tab: Tab, state: State): Promise<unknown>
}

/** If no page has answered for so long, none has a state for the tab. */
const timeout = 500

/** One stay of a tab in this window. */
interface Stay {
  answer?: (state: TabState) => void
  /** The state that another page has sent, until the features have taken it in. */
  received?: TabState | undefined
}

const stays = new Map<string, Stay>()

export const useHandOver = create(() => ({
  /** The tabs that are here, and whose state isn't yet. */
  awaited: {} as Record<string, true>,
  /** The states of tabs that have left, until another page has them. */
  parked: {} as Record<string, TabState>,
}))

const sessions = () => useSessionStore.getState()
const report = (failure: unknown) => console.error('[Windows] A tab was not handed over:', failure)

export const useIsAwaited = (tabId: string) => useHandOver(({ awaited }) => tabId in awaited)

type Parked = ReturnType<typeof useHandOver.getState>
const countUnsaved = ({ parked }: Parked) =>
  Object.values(parked).filter(state => state.hasUnsavedText).length

/** The unsaved texts of tabs that have left, which would still be lost with this page. */
export const parkedUnsavedCount = () => countUnsaved(useHandOver.getState())
export const useHasParkedUnsaved = () => useHandOver(state => countUnsaved(state) > 0)

/** Resolves once this page may go: all that it holds for others was taken, or nobody seems to want it. */
export async function handedOver(): Promise<void> {
  await until(useHandOver, ({ parked }) => Object.keys(parked).length === 0, timeout)
  await until(useHandOver, state => countUnsaved(state) === 0)
}

let following: Promise<void> | undefined

/**
 * Has `travel` deal with each tab that comes into this window or leaves it. The tabs that a page finds when it loads
 * count as newly arrived. Further calls in the same page do nothing.
 */
export const followTabs = <State extends TabState>(travel: Travel<State>) =>
  (following ??= follow(travel as Travel<TabState>))

async function follow(travel: Travel<TabState>) {
  const listening = Promise.all([
    listenEvent('tab-state-wanted', ({ payload }) => void answer(payload.tabId, payload.label).catch(report)),
    listenEvent('tab-state-taken', ({ payload }) => unpark(payload.tabId)),
    listenWindowEvent('tab-state', ({ payload }) =>
      receive(travel, payload.tabId, payload.state as TabState),
    ),
  ])
  let before: SessionState | undefined
  const notice = () => {
    const { state, currentWindowId, getWindowSessionTabs } = sessions()
    if (state === before || Object.keys(state.windows).length === 0) return
    const last = before
    before = state
    const here = new Map(getWindowSessionTabs(currentWindowId).map(tab => [tab.id, tab]))
    for (const [id, { received }] of stays) {
      if (here.has(id)) continue
      stays.delete(id)
      setAwaited(id, false)
      if (state.tabs[id]) park(id, { ...travel.leave(state.tabs[id], last!), ...received })
    }
    for (const id of Object.keys(useHandOver.getState().parked)) if (!state.tabs[id]) unpark(id)
    for (const id of here.keys()) {
      if (stays.has(id)) continue
      stays.set(id, {})
      const isNew = last && !last.tabs[id]
      if (!isNew) arrive(travel, id).catch(report)
    }
  }
  useSessionStore.subscribe(notice)
  notice()
  await Promise.all([listening, sessions().initialize()])
}

async function arrive(travel: Travel<TabState>, tabId: string) {
  const stay = stays.get(tabId)!
  const isHere = () => stays.get(tabId) === stay
  setAwaited(tabId, true)
  stay.received = useHandOver.getState().parked[tabId]
  unpark(tabId)
  // The main window alone has nobody to ask.
  if (!stay.received && sessions().getWindows().length > 1) await ask(tabId, stay)
  if (!isHere()) return
  try {
    await travel.arrive(sessions().getTab(tabId)!, stay.received, isHere)
    stay.received = undefined
  } finally {
    if (isHere()) setAwaited(tabId, false)
  }
}

async function ask(tabId: string, stay: Stay) {
  const { promise: answered, resolve } = Promise.withResolvers<unknown>()
  stay.answer = resolve
  await emitEvent('tab-state-wanted', { tabId, label: shell().label }).catch(report)
  setTimeout(resolve, timeout)
  await answered
  delete stay.answer
}

/** Takes a tab's state from another page, which keeps the state if the tab has left this window meanwhile. */
function receive(travel: Travel<TabState>, tabId: string, state: TabState) {
  const stay = stays.get(tabId)
  if (!stay) return
  if (stay.answer) {
    stay.received = state
    stay.answer(state)
    delete stay.answer
  } else if (state.hasUnsavedText) {
    stay.received = state
    travel.arriveLate(sessions().getTab(tabId)!, state).then(() => (stay.received = undefined), report)
  }
  emitEvent('tab-state-taken', { tabId }).catch(report)
}

async function answer(tabId: string, label: string) {
  if (label === shell().label) return
  // The page that asks can have heard sooner than this one that the tab has moved.
  if (stays.has(tabId)) await sessions().syncState()
  const state = useHandOver.getState().parked[tabId]
  if (state) await emitEventTo(label, 'tab-state', { tabId, state })
}

const park = (tabId: string, state: TabState) =>
  useHandOver.setState(({ parked }) => ({ parked: { ...parked, [tabId]: state } }))

const unpark = (tabId: string) =>
  useHandOver.setState(({ parked: { [tabId]: _, ...parked } }) => ({ parked }))

const setAwaited = (tabId: string, isAwaited: boolean) =>
  useHandOver.setState(({ awaited: { [tabId]: _, ...others } }) => ({
    awaited: isAwaited ? { ...others, [tabId]: true } : others,
  }))
