import type { ChordId } from './window-chords.ts'

/**
 * Menus that a window draws, since the app has neither a native menu bar nor native context menus. The main process sends
 * them with the command "showMenu", and waits for the id of the chosen row.
 */
export type MenuRow =
  | { type: 'separator' }
  | { type: 'menu'; label: string; accessKey?: string; rows: MenuRow[] }
  | {
      type: 'row'
      id: string
      label: string
      accessKey?: string
      accelerator?: string
      /** The name of a picture for the row. */
      symbol?: string
      isDisabled?: boolean
      /** The label is no command's name: it is drawn as it is written. */
      isVerbatim?: boolean
      /** Done by the page itself, to whatever had the keyboard before the menu opened; nothing is answered for it. */
      edit?: EditAction
    }
export const EDIT_ACTIONS = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'] as const
export type EditAction = (typeof EDIT_ACTIONS)[number]

export type ShownMenu = {
  rows: MenuRow[]
  /** In the page's own pixels; where the pointer is when missing. */
  at?: { x: number; y: number }
  /** Opened by a key: the first row has the keyboard. */
  fromKeyboard?: boolean
}

/** A row of the app's menu as a search finds it. */
export type MenuCommand = { id: string; label: string; accelerator?: string; chord?: ChordId }
