import { logger } from '../../base/logger.ts'

/** How often the main thread shows that it is running. */
const TICK_MS = 1000
/** People notice when a click takes this long. */
const STALL_MS = 500

/** Calls from windows, any of which may have blocked the main thread. */
export type RunningProcedures = {
  running(): string[]
  /** The calls that have run since the last time this was called. */
  takeRan(): string[]
}

type StallServices = {
  procedures: RunningProcedures
  /** Whether the whole process stood still for that time, as when the computer sleeps. */
  wasHeld: (ms: number) => boolean
  now?: () => number
  warn?: (line: string) => void
}

/** Logs each time the main thread was blocked. `onTick` runs on every tick, even a late one. */
export function watchMainThreadStalls(onTick: () => void, services: StallServices): () => void {
  const { now = () => performance.now(), procedures, warn = (line) => logger.scope('mainThread').warn(line), wasHeld } = services
  let tickedAt = now()
  const timer = setInterval(() => {
    onTick()
    const sinceMs = now() - tickedAt
    const lateMs = sinceMs - TICK_MS
    tickedAt += sinceMs
    const ran = procedures.takeRan()
    if (lateMs < STALL_MS || wasHeld(sinceMs)) return
    warn(`Main thread stalled for ${Math.round(lateMs)}ms${describeStall(ran, procedures.running())}`)
  }, TICK_MS).unref()
  return () => clearInterval(timer)
}

/** For example "; ran files.list, chats.open; still running files.copyInto". */
function describeStall(ran: readonly string[], running: readonly string[]): string {
  const ended = ran.filter((name) => !running.includes(name))
  return [
    ['ran', ended],
    ['still running', running],
  ]
    .flatMap(([what, names]) => (names.length ? [`; ${String(what)} ${(names as string[]).join(', ')}`] : []))
    .join('')
}
