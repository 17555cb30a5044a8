import type { Drawing } from '@tesselwick/desktop/types/drawing.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { showAgentAction } from '../agent-pointer/agent-pointer.ts'
import { handlePrintToPDF } from '../captures/pdf.ts'
import { endScreencast, startScreencast } from '../captures/screencast.ts'
import { captureViewportScreenshot } from '../captures/screenshot.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { isAgentsPage } from '../last-user.ts'
import { noteMeasuredElement } from './aimed-element.ts'
import { unlessAsked } from './page-asks.ts'
import { isPageWork } from './page-work.ts'
import { MAIN_REFUSALS } from './refusals.ts'
import { reloadPage } from './reload-page.ts'
import { runScript } from './running-scripts.ts'
import { moveTaken, sendInput } from './send-input.ts'

/** Sends a command to the page or to one of its frames. */
export type CommandRoad = (method: string, params: object, frame: string | undefined) => Promise<unknown>

export type CommandOverride = (command: {
  entry: GuestEntry
  params: Record<string, unknown>
  targetId: string
  /** Sends the original command. */
  forward: () => Promise<unknown>
  /** Sends another command in the same way. */
  send: (method: string, params?: object) => Promise<unknown>
  drawing: Drawing | undefined
  logger: Logger
}) => Promise<unknown>

/** Methods that the main process answers for the whole tab. Other rooms add theirs when they start. */
export const MAIN_OVERRIDES = new Map<string, CommandOverride>([
  ['Network.clearBrowserCookies', clearPageCookies],
  ['Page.captureScreenshot', captureViewportScreenshot],
  ['Page.printToPDF', handlePrintToPDF],
  ['Page.reload', reloadPage],
  ['Page.startScreencast', startScreencast],
  ['Page.stopScreencast', endScreencast],
])

type Command = {
  entry: GuestEntry
  method: string
  params: object
  frame: string | undefined
  road: CommandRoad
  drawing: Drawing | undefined
  logger: Logger
}

/** The last step before a command reaches a page. */
export async function sendCommand(command: Command): Promise<unknown> {
  const { drawing, entry, frame, logger, method, params, road } = command
  const refusal = MAIN_REFUSALS.get(method)
  if (refusal !== undefined) throw new Error(refusal)
  const override = MAIN_OVERRIDES.get(method)
  if (override && frame !== undefined) throw new Error(`${method} works on the whole tab, not inside a frame. Send it to the tab itself.`)
  await moveTaken(entry, method, params)
  await pageRead(entry, method, params)
  const answer = override
    ? override({
        entry,
        params: params as Record<string, unknown>,
        targetId: entry.targetId,
        forward: () => road(method, params, undefined),
        send: (other, given = {}) => road(other, given, undefined),
        drawing,
        logger,
      })
    : forwardToDebugger(command)
  const { guestContents: guest, targetId } = entry
  const result = await (guest && isPageWork(method, params)
    ? unlessAsked(guest, answer, { isAgents: () => isAgentsPage(targetId), isScript: method === 'Runtime.evaluate' })
    : answer)
  showAgentAction(entry, method, params, frame)
  return result
}

async function forwardToDebugger({ entry, frame, logger, method, params, road }: Command): Promise<unknown> {
  if (method.startsWith('Input.')) return sendInput({ entry, frame, logger, method, params, road })
  if (method === 'Runtime.evaluate')
    return runScript({ params, targetId: entry.targetId, send: (other, given) => road(other, given, frame) })
  const result = await road(method, params, frame)
  if (method === 'DOM.getBoxModel') noteMeasuredElement({ entry, frame, params }, result)
  return result
}

type Cookies = { cookies: { name: string; domain: string; path: string }[] }
/** Deletes only this page's cookies. Deleting all would sign the person out everywhere. */
async function clearPageCookies({ send }: Parameters<CommandOverride>[0]) {
  const { cookies } = (await send('Network.getCookies')) as Cookies
  for (const { domain, name, path } of cookies) await send('Network.deleteCookies', { domain, name, path })
  return {}
}

/** Most pages are parsed by then. A slower or endless one is used as it is, and doesn't delay further commands. */
const READ_WITHIN_MS = 1000
const LOOKS = /^(?:Accessibility|DOM|DOMSnapshot|Runtime)\./
const ENDS = ['ready', 'finished', 'crashed', 'gone'] as const

const arrivals = new WeakMap<Guest, Promise<void>>()

/** Waits until a page that a click led to has been parsed. An agent that looked at once would see no title and only part of the page. */
async function pageRead({ guestContents: guest }: GuestEntry, method: string, params: object): Promise<void> {
  if (!guest || !/^(?:waiting|committed)$/.test(guest.state().stage) || !LOOKS.test(method) || !isPageWork(method, params)) return
  const arrival = arrivals.get(guest) ?? withinTimeout(nextArrival(guest), READ_WITHIN_MS, () => undefined)
  arrivals.set(guest, arrival)
  await arrival
}

function nextArrival(guest: Guest): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      for (const stop of stops) stop()
      arrivals.delete(guest)
      resolve()
    }
    const stops = ENDS.map((name) => guest.on(name, end))
  })
}
