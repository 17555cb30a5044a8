import { z } from 'zod'
import type { ChordId } from './window-chords.ts'
import type { ShownMenu } from './menus.ts'
import type { CarryView, TakenTab } from './tab-carry.ts'
import type { ShowRequest } from './window-requests.ts'

/** Shown as a warning. The buttons are side by side, in this order. */
export type ShownAlert = {
  message: string
  /** Paragraphs are separated by an empty line. Other line breaks are kept. */
  detail: string
  buttons: string[]
  /** The label of the button that Return presses. */
  defaultButton: string
  /** A page's question gives the keyboard to none of its answers. */
  isFromPage?: boolean
  /** The label of the button that Escape presses. */
  dismissedAs: string
  /** The label of a checkbox under the text. With one, the answer is an `AlertAnswer`. */
  checkbox?: string
}

export const AlertAnswerSchema = z.object({ button: z.string(), isChecked: z.boolean() })
export type AlertAnswer = z.infer<typeof AlertAnswerSchema>

/**
 * A command of the main process to one app window. Its page reads them from the stream `window.events.command`, which also shows that the
 * page is ready. A command with a `requestId` is answered once, with `window.answerCommand`.
 */
export type WindowCommand =
  /** Show these one after another. */
  | { type: 'asks'; asks: ShowRequest[] }
  /** Switch to the tab at this address, and answer whether there is one. */
  | { type: 'showTab'; href: string; requestId: string }
  /** A tab is being dragged over this window's strip, or has left it. */
  | { type: 'carryTab'; view: CarryView }
  /** Add a tab that comes from another window, and answer true. */
  | ({ type: 'takeTab'; requestId: string } & TakenTab)
  /** Answer with the pages that are being edited, as `EditedPages`. */
  | { type: 'tellEdits'; requestId: string }
  /** Show this menu, and answer with the id of the chosen row, or null. */
  | ({ type: 'showMenu'; requestId: string } & ShownMenu)
  /** Ask the person this on top of everything else, and answer with the label of the chosen button. */
  | ({ type: 'showAlert'; requestId: string } & ShownAlert)
  /** The person pressed the shortcut or chose its menu row. If an open web page can also handle it, the page takes precedence. */
  | { type: 'chord'; chord: ChordId }
  | { type: 'chord'; chord: ChordId; requestId: string }
  | { type: 'openDebugPages' | 'toggleDeveloperStrip' | 'reportProblem' | 'shortcutGuide' | 'about' }
  /** The menu's row means the chats also where its shortcut leads to a web page's address. */
  | { type: 'searchChats' }
