import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { pageEdits } from '../page-edits.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { withMacEditingCommands } from './mac-editing-commands.ts'
import { noteElementUnderPointer, refusePressOnMovedElement } from './aimed-element.ts'
import { CdpCommandTimeoutError } from './command-timeout.ts'
import { guestIsRendering } from './guest-probes.ts'
import type { CommandRoad } from './send-command.ts'
import { pageAsks } from './page-asks.ts'
import { ENDS } from './person-first.ts'
import { refusePasting } from './persons-clipboard.ts'

type Input = { entry: GuestEntry; method: string; params: object; frame: string | undefined; road: CommandRoad; logger: Logger }

const COMMIT_TIMEOUT_MS = 5000
/** Sends an agent's input after making sure that the page accepts it and that it hits the intended element. */
export async function sendInput({ entry, frame, logger, method, params, road }: Input): Promise<unknown> {
  refusePasting(params)
  const send = () => {
    const sent = road(method, withMacEditingCommands(method, params), frame)
    return method === 'Input.insertText' ? withinTimeout(sent, COMMIT_TIMEOUT_MS, textNotTaken) : sent
  }
  const { type } = params as { type?: string }
  const guest = entry.guestContents
  if (!guest || ENDS.has(type)) return send()
  if (pageEdits.of(guest)) throw new Error('The person is editing this page. Change its file instead.')
  const { dialog } = guest.state()
  if (dialog) throw pageAsks(dialog)
  const isRendering = await guestIsRendering(entry, method)
  if (method === 'Input.dispatchMouseEvent') {
    if (type === 'mouseMoved') await noteElementUnderPointer({ entry, frame, params, road })
    if (type === 'mousePressed') await refusePressOnMovedElement({ entry, frame, logger, params, road })
  }
  const taken = isRendering ? send() : guest.window.whileDrawing(send)
  // While something is being dragged, a page may need every step.
  if (type !== 'mouseMoved' || (params as { buttons?: number }).buttons) return taken
  taken.catch(() => {}) // The page has closed. The next command reports it.
  moves.set(entry, taken)
  return {}
}

/**
 * The latest pointer move in each page. The page receives it with its next frame, which comes late if many pages keep their window busy.
 */
const moves = new WeakMap<GuestEntry, Promise<unknown>>()
const MOVE_TAKEN_MS = 1000
/** Enough for a window that draws smoothly. If the move takes longer, the page gets it together with the press. */
const MOVE_BEFORE_PRESS_MS = 50
const NEEDS_MOVE = /^(?:Accessibility|DOM|DOMSnapshot|Input|Runtime)\.|^Page\.(?:capture|print)/

/** Waits until the page has received the pointer's last move, so that the agent's next command finds the pointer there. */
export async function moveTaken(entry: GuestEntry, method: string, params: object): Promise<void> {
  const taken = moves.get(entry)
  if (!taken || !NEEDS_MOVE.test(method)) return
  const isPress = (params as { type?: string }).type === 'mousePressed'
  const settled = taken.then(
    () => {},
    () => {}, // The page has closed.
  )
  await withinTimeout(settled, isPress ? MOVE_BEFORE_PRESS_MS : MOVE_TAKEN_MS, () => undefined)
  if (moves.get(entry) === taken) moves.delete(entry)
}

const textNotTaken = () =>
  new CdpCommandTimeoutError(
    'Input.insertText',
    `The page did not take the text within ${COMMIT_TIMEOUT_MS / 1000}s; it may be unresponsive. Take a snapshot to see whether the text landed before typing it again.`,
  )
