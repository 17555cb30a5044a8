import type { GuestEntry } from '../guest-entry.ts'

/** Sends a command on to the page, or to one of its frames. */
export type CommandRoad = (method: string, params: object, frame: string | undefined) => Promise<unknown>

export type CommandOverride = (command: {
  entry: GuestEntry
  params: Record<string, unknown>
  targetId: string
  /** The command as it came. */
  forward: () => Promise<unknown>
  /** Any other, on the same road. */
  send: (method: string, params?: object) => Promise<unknown>
}) => Promise<unknown>

/** Methods that never reach a page, with what the agent is told. */
export const MAIN_REFUSALS = new Map<string, string>()
/** Methods that the main process answers for the whole tab. The rooms that know how add theirs as they start. */
export const MAIN_OVERRIDES = new Map<string, CommandOverride>()

type Command = {
  entry: GuestEntry
  method: string
  params: object
  frame: string | undefined
  road: CommandRoad
}

/** The last step of a command on its way to a page. */
export async function sendCommand({ entry, method, params, frame, road }: Command): Promise<unknown> {
  const refusal = MAIN_REFUSALS.get(method)
  if (refusal !== undefined) throw new Error(refusal)
  const override = MAIN_OVERRIDES.get(method)
  if (!override) return road(method, params, frame)
  if (frame !== undefined) throw new Error(`${method} works on the whole tab, not inside a frame. Send it to the tab itself.`)
  return override({
    entry,
    params: params as Record<string, unknown>,
    targetId: entry.targetId,
    forward: () => road(method, params, undefined),
    send: (other, given = {}) => road(other, given, undefined),
  })
}
