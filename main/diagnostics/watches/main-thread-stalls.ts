import { logger } from '../../base/logger.ts'

/** How often the main thread shows that it runs. */
const TICK_MS = 1000
/** A person feels a click that waits so long. */
const STALL_MS = 500

/** The calls of windows, any of which may have held the main thread up. */
export type RunningProcedures = {
  running(): string[]
  /** Those that ran since the last call of this. */
  takeRan(): string[]
}

type StallServices = {
  procedures: RunningProcedures
  /** Whether the whole process stood still for that time, as when the computer sleeps. */
  wasHeld: (ms: number) => boolean
  now?: () => number
  warn?: (line: string) => void
}

/** Logs each time the main thread kept everything waiting. `onTick` runs on every tick, late or not. */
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

/** Such as "; ran files.list, chats.open; still running files.copyInto". */
function describeStall(ran: readonly string[], running: readonly string[]): string {
  const ended = ran.filter((name) => !running.includes(name))
  return [
    ['ran', ended],
    ['still running', running],
  ]
    .flatMap(([what, names]) => (names.length ? [`; ${String(what)} ${(names as string[]).join(', ')}`] : []))
    .join('')
}
