import type { EventTarget } from './events'

type None = Record<string, never>
type WindowLabel = { label?: string }
type StoreKey = { store: string; key: string }
type FileFilter = { name: string; extensions: string[] }

export interface OpenDialogOptions {
  title?: string
  /** The folder to begin in, or the nearest above it that is there. "~/" is the home folder. */
  defaultPath?: string
  directory?: boolean
  multiple?: boolean
  filters?: FileFilter[]
}

export interface SaveDialogOptions {
  title?: string
  defaultPath?: string
  filters?: FileFilter[]
}

export type DialogButtons = 'Ok' | 'OkCancel' | { OkCancelCustom: [string, string] }
export type DialogKind = 'info' | 'warning' | 'error'

/** The commands of the shell itself, named "plugin:namespace|command". */
export interface ShellCommands {
  'plugin:event|listen': { args: { event: string; target: EventTarget; handler: number }; answer: number }
  'plugin:event|unlisten': { args: { event: string; eventId: number }; answer: null }
  'plugin:event|emit': { args: { event: string; payload: unknown }; answer: null }
  'plugin:event|emit_to': { args: { target: EventTarget; event: string; payload: unknown }; answer: null }

  'plugin:window|show': { args: WindowLabel; answer: null }
  'plugin:window|close': { args: WindowLabel; answer: null }
  'plugin:window|minimize': { args: WindowLabel; answer: null }
  'plugin:window|toggle_maximize': { args: WindowLabel; answer: null }
  'plugin:window|is_fullscreen': { args: WindowLabel; answer: boolean }
  'plugin:window|is_maximized': { args: WindowLabel; answer: boolean }
  'plugin:window|start_dragging': { args: None; answer: null }
  /** While there are `losses`, the desktop asks before it ends the session, and shows this text. */
  'plugin:window|note_unsaved': {
    args: { losses: string | null; isSaving: boolean; isWorking: boolean }
    answer: null
  }
  /** Whether that window has noted `losses`. */
  'plugin:window|has_unsaved': { args: WindowLabel; answer: boolean }
  /** Whether it has noted that it is working. */
  'plugin:window|is_working': { args: WindowLabel; answer: boolean }
  'plugin:window|outer_position': { args: WindowLabel; answer: { x: number; y: number } }
  'plugin:window|outer_size': { args: WindowLabel; answer: { width: number; height: number } }
  'plugin:window|scale_factor': { args: WindowLabel; answer: number }

  'plugin:dialog|message': {
    args: { message: string; title?: string; kind?: DialogKind; buttons?: DialogButtons }
    answer: string
  }
  'plugin:dialog|open': { args: { options: OpenDialogOptions }; answer: string | string[] | null }
  'plugin:dialog|save': { args: { options: SaveDialogOptions }; answer: string | null }

  'plugin:store|get_store': { args: { store: string }; answer: true | null }
  'plugin:store|get': { args: StoreKey; answer: unknown }
  'plugin:store|set': { args: StoreKey & { value: unknown }; answer: null }
  'plugin:store|has': { args: StoreKey; answer: boolean }
  'plugin:store|delete': { args: StoreKey; answer: boolean }
  'plugin:store|entries': { args: { store: string }; answer: [string, unknown][] }
  'plugin:store|save': { args: { store: string }; answer: null }

  'plugin:clipboard-manager|read_text': { args: None; answer: string | null }
  /** The paths of files that a file manager has copied. */
  'plugin:clipboard-manager|read_files': { args: None; answer: string[] }
  'plugin:clipboard-manager|write_text': { args: { text: string }; answer: null }
  'plugin:clipboard-manager|write_secret': { args: { text: string; seconds: number }; answer: null }
  /** Takes the selected text back if it is still this one. */
  'plugin:clipboard-manager|forget_selection': { args: { text: string }; answer: null }

  'plugin:opener|open_url': { args: { url: string; with?: string }; answer: null }
  'plugin:opener|reveal_item_in_dir': { args: { path: string }; answer: null }

  'plugin:http|fetch': { args: { method: string; url: string; headers: [string, string][] }; answer: number }
  'plugin:http|fetch_send': { args: { request: number }; answer: { status: number } }
  /** The next piece of the body in Base64, or null at its end. */
  'plugin:http|fetch_read_body': { args: { request: number }; answer: string | null }
  'plugin:http|fetch_cancel': { args: { request: number }; answer: null }

  'plugin:app|version': { args: None; answer: string }
  'plugin:app|bundle_type': { args: None; answer: 'program' | 'system' | null }
  'plugin:process|restart': { args: None; answer: null }
  'plugin:process|exit': { args: { code?: number }; answer: null }
  'plugin:deep-link|get_current': { args: None; answer: string[] | null }
  'plugin:log|log': { args: { level: number; message: string; location?: string }; answer: null }
}
