import { z } from 'zod'
import type { ChordId } from './window-chords.ts'
import type { ShownMenu } from './menus.ts'
import type { CarryView, TakenTab } from './tab-carry.ts'
import type { WindowAsk } from './window-asks.ts'

/** Drawn as a warning, with its buttons side by side in this order. */
export type ShownAlert = {
  message: string
  /** Paragraphs apart by an empty line, lines kept as they are. */
  detail: string
  buttons: string[]
  /** The label that Return chooses. */
  defaultButton: string
  /** The label that Escape chooses. */
  dismissedAs: string
  /** A box to tick, under the words. With one, the answer is an `AlertAnswer`. */
  checkbox?: string
}

export const AlertAnswerSchema = z.object({ button: z.string(), isChecked: z.boolean() })
export type AlertAnswer = z.infer<typeof AlertAnswerSchema>

/**
 * What the main process tells one app window. Its page reads them from the stream `window.events.command`, and is up and listening
 * for as long as it reads. A command with a `requestId` is answered once with `window.answerCommand`.
 */
export type WindowCommand =
  /** To be put up one after another. */
  | { type: 'asks'; asks: WindowAsk[] }
  /** Bring up the tab that stands at this address, and answer whether there is one. */
  | { type: 'showTab'; href: string; requestId: string }
  /** A tab is carried over this window's strip, or no longer is. */
  | { type: 'carryTab'; view: CarryView }
  /** Take a tab in that another window lets go, and answer true. */
  | ({ type: 'takeTab'; requestId: string } & TakenTab)
  /** Answer which pages are being edited, as `EditedPages`. */
  | { type: 'tellEdits'; requestId: string }
  /** Draw this menu, and answer the id of the row that was picked, or null. */
  | ({ type: 'showMenu'; requestId: string } & ShownMenu)
  /** Ask the person this over everything else, and answer the label of the button they chose. */
  | ({ type: 'showAlert'; requestId: string } & ShownAlert)
  /** The person pressed the chord or picked its row. One that can mean a page that is open in the window means that first. */
  | { type: 'chord'; chord: ChordId }
  | { type: 'chord'; chord: ChordId; requestId: string }
  | { type: 'openDebugPages' | 'toggleDeveloperStrip' | 'reportProblem' | 'shortcutGuide' | 'about' }
