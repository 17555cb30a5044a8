import type { ChordId } from './window-chords.ts'

/**
 * Menus that a window draws, since the app has neither a native menu bar nor native context menus. The main process sends them with the
 * command "showMenu", and waits for the id of the chosen row.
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
      /** The chord that does the same. By it, the window knows whether the row would do anything now. */
      chord?: ChordId
      /** The name of the row's icon. */
      symbol?: string
      isDisabled?: boolean
      /** The label is a name, not a command, so it is shown exactly as written. */
      isVerbatim?: boolean
      /** The page itself does this, to the element that had the focus before the menu opened. The menu then returns no answer. */
      edit?: EditAction
    }
export const EDIT_ACTIONS = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'] as const
export type EditAction = (typeof EDIT_ACTIONS)[number]

export type ShownMenu = {
  rows: MenuRow[]
  /** In the page's own pixels. Without it, the menu opens at the pointer. */
  at?: { x: number; y: number }
  /** The menu was opened by a key, so its first row gets the focus. */
  fromKeyboard?: boolean
}

/** A row of the app's menu in search results. */
export type MenuCommand = { id: string; label: string; accelerator?: string; chord?: ChordId }
