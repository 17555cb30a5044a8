/** How long a key stays silent after a warning. */
const EVERY_MS = 60 * 60 * 1000
const MAX_KEYS = 200
const PER_LAUNCH = 50

export type AlarmGate = {
  /**
   * Logs a warning unless its key has warned recently or this launch has used up its share. Returns whether it logged. `line` is called
   * only if so, which keeps suppressed warnings free.
   */
  raise(key: string, line: () => string, warn: (line: string) => void): boolean
}

/** The one gate of this process. All warnings about amounts of work share its limit per launch. */
export const alarms: AlarmGate = createAlarmGate()

export function createAlarmGate(options: { everyMs?: number; maxKeys?: number; perLaunch?: number; now?: () => number } = {}): AlarmGate {
  const { everyMs = EVERY_MS, maxKeys = MAX_KEYS, perLaunch = PER_LAUNCH, now = Date.now } = options
  const warnedAt = new Map<string, number>()
  let logged = 0
  let hasToldOfMore = false

  function raise(key: string, line: () => string, warn: (line: string) => void) {
    const moment = now()
    const last = warnedAt.get(key)
    if (last === undefined ? warnedAt.size >= maxKeys : moment - last < everyMs) return false
    if (logged >= perLaunch) {
      if (!hasToldOfMore) {
        hasToldOfMore = true
        warn(`Alarms: ${perLaunch} logged this launch; the rest are held back until the next one`)
      }
      return false
    }
    warnedAt.set(key, moment)
    logged++
    warn(line())
    return true
  }

  return {
    raise(key, line, warn) {
      try {
        return raise(key, line, warn)
      } catch {
        // A warning must never break the work that it is about.
        return false
      }
    },
  }
}
