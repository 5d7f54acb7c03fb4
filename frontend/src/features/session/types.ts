import type { Commands, PaneLayout, Tab } from '@/bridge/commands.gen'

export type {
  PaneLayout,
  PaneSplit,
  SessionState,
  Tab,
  TabMetadata,
  TabUpdates,
  Window as SessionWindow,
} from '@/bridge/commands.gen'

export type TabType = Tab['type']
export type TabStatus = Tab['status']
export type WindowType = Commands['session_set_window_type']['args']['windowType']
export type PaneNode = PaneLayout['root']
export type Orientation = Commands['session_split_pane']['args']['orientation']
export type PanePlacement = Commands['session_place_pane']['args']['placement']
export type DropSide = Extract<PanePlacement, { side: unknown }>['side']
