import { alarms, type AlarmGate } from '@tesselwick/shared/alarm-gate.ts'

/** How much may be written within an hour before the log contains a warning. */
const LOG_VOLUME_LIMITS = { scopeBytes: 10_000_000, totalBytes: 30_000_000 }
const BUCKET_MS = 5 * 60_000
const BUCKETS = 12
const MAX_SCOPES = 100
const WITHOUT_SCOPE = 'main'
const FURTHER_SCOPES = 'others'

type LogVolumeMeter = {
  /** Never throws. */
  wrote(scope: string | undefined, bytes: number): void
}

/** Warns if one scope, or the whole log, writes too much. */
export function createLogVolumeMeter(options: {
  warn: (line: string) => void
  now?: () => number
  gate?: AlarmGate
  limits?: typeof LOG_VOLUME_LIMITS
}): LogVolumeMeter {
  const { warn, now = Date.now, gate = alarms, limits = LOG_VOLUME_LIMITS } = options
  const scopes = new Map<string, Hour>()
  const whole = createHour()
  let isWarning = false

  function raise(key: string, line: () => string) {
    // The warning is a log line too and must not be measured.
    isWarning = true
    try {
      gate.raise(key, line, warn)
    } finally {
      isWarning = false
    }
  }
  function measure(given: string | undefined, bytes: number) {
    const bucket = Math.floor(now() / BUCKET_MS)
    const named = given ?? WITHOUT_SCOPE
    const scope = scopes.has(named) || scopes.size < MAX_SCOPES ? named : FURTHER_SCOPES
    const hour = scopes.get(scope) ?? createHour()
    scopes.set(scope, hour)
    const ofScope = hour.add(bucket, bytes)
    const ofAll = whole.add(bucket, bytes)
    if (ofScope > limits.scopeBytes) {
      raise(`log-volume:scope:${scope}`, () => `Log volume: ${scope} wrote ${inMegabytes(ofScope)} to the log within an hour`)
    }
    if (ofAll <= limits.totalBytes) return
    raise('log-volume:total', () => {
      const most = Array.from(scopes, ([name, each]) => ({ name, bytes: each.add(bucket, 0) }))
      const top = most.sort((one, other) => other.bytes - one.bytes).slice(0, 3)
      const listed = top.map((each) => `${each.name} ${inMegabytes(each.bytes)}`).join(', ')
      return `Log volume: the log took ${inMegabytes(ofAll)} within an hour (most: ${listed})`
    })
  }

  return {
    wrote(scope, bytes) {
      if (isWarning) return
      try {
        measure(scope, bytes)
      } catch {
        // A failure to measure must not affect logging.
      }
    },
  }
}

type Hour = ReturnType<typeof createHour>

/** Counts the bytes of the last hour in slots that are reused. */
function createHour() {
  const slots = Array.from({ length: BUCKETS }, () => ({ bucket: -1, bytes: 0 }))
  return {
    /** Adds to a slot and returns the hour's total. */
    add(bucket: number, bytes: number) {
      const slot = slots[bucket % BUCKETS]
      if (slot.bucket !== bucket) Object.assign(slot, { bucket, bytes: 0 })
      slot.bytes += bytes
      return slots.reduce((sum, each) => (each.bucket > bucket - BUCKETS ? sum + each.bytes : sum), 0)
    },
  }
}

const inMegabytes = (bytes: number) => `${(bytes / 1_000_000).toFixed(1)} MB`
