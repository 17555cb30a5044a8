/*
 * Delivers protocol commands to the browser's pages and records what agents do there. A command's
 * page is looked up by target id and woken, the person gets to go first, agent activity is marked
 * on the entry, and `sendCommand` then sends the command over a road, the function that delivers
 * it. Sessions opened here take the same path with a road of their own, whereas a load for the
 * person or the app goes straight to the page and isn't counted as an agent's.
 */
import type { Drawing } from '@tesselwick/desktop/types/drawing.ts'
import type { GuestSession } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import { notifyEntriesChanged, type EntryTable } from '../entry-table.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { wakeGuest } from '../life/sleep.ts'
import { pageRules } from '../page-rules.ts'
import { presses } from '../presses.ts'
import { CdpCommandTimeoutError } from './command-timeout.ts'
import { fillingRoad, takeWaiting, waitsForText } from './fill-field.ts'
import { isPageWork } from './page-work.ts'
import { letPersonGoFirst } from './person-first.ts'
import { sendCommand, type CommandRoad } from './send-command.ts'

/** For servers that don't answer at all. The browser itself would wait for minutes. */
const LOAD_TIMEOUT_MS = 30_000

type Command = { method: string; params: object; frame: string | undefined }

/** Creates the functions that send commands to pages. Each wakes a sleeping page first. */
export function createCommandRoads({
  drawing,
  entries,
  loadMs = LOAD_TIMEOUT_MS,
  logger,
}: {
  drawing: () => Drawing | undefined
  entries: EntryTable
  loadMs?: number
  logger: Logger
}) {
  /** Another entry may have replaced this one while its page woke. */
  async function awake(targetId: BrowserTargetId): Promise<GuestEntry | undefined> {
    const found = entries.get(targetId)
    // An entry stays in the table with `closing` set while its removal listeners run, so a command
    // sent from one of them fails here instead of waking the page.
    if (found?.closing) throw new Error(`Browser target closing: ${targetId}`)
    if (found) await wakeGuest(found, notifyEntriesChanged, logger)
    return entries.get(targetId)
  }
  const notFound = (targetId: BrowserTargetId, method: string) => {
    logger.error(`sendCommand: target not found targetId=${targetId} method=${method}`)
    return new Error(`Browser target not found: ${targetId}`)
  }

  /** Sends an agent's command, either through the app's own connection to the page or through the agent's. */
  async function sendToGuest(targetId: BrowserTargetId, command: Command, road?: CommandRoad) {
    const entry = await awake(targetId)
    if (!entry) throw notFound(targetId, command.method)
    // Only page work takes the held command; anything else leaves it where it is. Text to insert
    // is combined with it below, while other work sends it ahead.
    const emptying = isPageWork(command.method, command.params) ? takeWaiting(entry) : undefined
    const isFilling = command.method === 'Input.insertText'
    const plainRoad = road ?? ownRoad(entry)
    if (emptying && !isFilling) {
      await letPersonGoFirst(entry, emptying)
      await plainRoad(emptying.method, emptying.params, emptying.frame).catch(() => {}) // The field is gone.
    }
    await letPersonGoFirst(entry, emptying && isFilling ? emptying : command)
    // Nothing is sent in this case. The caller gets the answer of a script that returned nothing.
    if (waitsForText(entry, command)) return { result: { type: 'undefined' } }
    if (isAgentDrivenCommand(command.method)) {
      entry.lastAgentCommandAt = Date.now()
      // Stays true once set. `Page.reload` renews the time above but isn't input, so it leaves
      // this as it was.
      entry.hasAgentInput ||= command.method.startsWith('Input.')
      const isOpening = command.method === 'Page.navigate'
      // For example, `mousePressed` is noted and `mouseMoved` is not. A navigation is recognized
      // by its method, whatever its parameters.
      if (isOpening || isPress(command.params)) presses.note(targetId, { by: 'agent', at: Date.now(), ...(isOpening && { isOpening }) })
      // A command with a road comes from a session, for which `openSession` has already turned
      // this on.
      if (!road) await emulateFocus(entry)
    }
    // The wait above was made for the held command, so text that is written on its own waits for
    // the person again.
    const writeApart = async () => {
      await letPersonGoFirst(entry, command)
      return plainRoad(command.method, command.params, command.frame)
    }
    const taken = emptying && isFilling ? fillingRoad(emptying, plainRoad, writeApart) : plainRoad
    return sendCommand({ ...command, drawing: drawing(), entry, logger, road: taken })
  }
  // The page is taken from the entry when the road is made but checked when a command goes out, so
  // a missing page gives a rejected promise.
  const ownRoad =
    ({ guestContents, targetId }: GuestEntry): CommandRoad =>
    async (method, params, frame) => {
      if (!guestContents) throw notFound(targetId, method)
      return guestContents.command(method, params, frame)
    }
  /** Makes the page behave as if it had the focus while an agent works in it. */
  async function emulateFocus(entry: GuestEntry) {
    if (entry.focusEmulated || !entry.guestContents) return
    // Set before the wait, so that commands arriving meanwhile don't ask again. A failure clears
    // it, and the next agent command tries once more.
    entry.focusEmulated = true
    await entry.guestContents.command('Emulation.setFocusEmulationEnabled', { enabled: true }).catch((error: unknown) => {
      entry.focusEmulated = false
      logger.warn(`focus emulation failed targetId=${entry.targetId}`, error)
    })
  }

  return {
    sendToGuest,
    openSession: async (targetId: BrowserTargetId): Promise<GuestSession> => {
      const guest = entries.get(targetId)?.guestContents
      if (!guest) throw notFound(targetId, 'Target.attachToTarget')
      const session = await guest.openSession()
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      const road: CommandRoad = (method, params, frame) => session.send(method, params, frame)
      // Each command looks the entry up again by target id, but its road remains this session.
      return { ...session, send: (method, params = {}, frame) => sendToGuest(targetId, { method, params, frame }, road) }
    },
    /** Loads an address for the person or the app. */
    loadPage: async (targetId: BrowserTargetId, address: string): Promise<void> => {
      const entry = await awake(targetId)
      if (!entry?.guestContents) throw notFound(targetId, 'Page.navigate')
      pageRules.lead(targetId, address)
      await withinTimeout(
        entry.guestContents.load(address),
        loadMs,
        () => new CdpCommandTimeoutError('Page.navigate', `The page did not answer within ${loadMs / 1000}s; it may be unresponsive.`),
      )
    },
  }
}

/** After these commands, a page may take the window's focus. */
const BOUNCING = new Set([
  'DOM.focus',
  'Input.dispatchMouseEvent',
  'Input.dispatchTouchEvent',
  'Page.bringToFront',
  'Page.navigate',
  'Page.navigateToHistoryEntry',
  'Page.reload',
])
const bouncesGuestFocus = (method: string): boolean => BOUNCING.has(method)

const PRESSES = new Set(['keyDown', 'mousePressed', 'rawKeyDown', 'touchStart'])
const isPress = (params: { type?: unknown }) => typeof params.type === 'string' && PRESSES.has(params.type)

/** Whether the command means that an agent is working in the page. */
const isAgentDrivenCommand = (method: string): boolean => method.startsWith('Input.') || bouncesGuestFocus(method)
