import { logger } from '../base/logger.ts'
import { isExpectedNetworkError } from '../base/expected-network-error.ts'
import { platformServices } from './services.ts'

/** The platform counts as reachable until a request fails. */
type PlatformApiReachability = 'reachable' | 'unreachable'

const PROBE_TIMEOUT = 10_000
const FIRST_PROBE_MS = 2000
const PROBES_AT_MOST_EVERY_MS = 60_000

let reachability: PlatformApiReachability = 'reachable'
let failedProbes = 0
let timer: NodeJS.Timeout | undefined
let onChange: (now: PlatformApiReachability) => void = () => {}

/** Starts reporting each change to `onChange`. */
export function startPlatformApiReachability(services: { onChange: typeof onChange }) {
  onChange = services.onChange
}
export const isPlatformApiUnreachable = (): boolean => reachability === 'unreachable'

/** Any response counts, whatever its status. */
export const notePlatformApiAnswered = () => setReachability('reachable')
/** Call when a request got no response. A request that was aborted, or could never be sent, says nothing about the platform. */
export function notePlatformApiFailed(error: unknown) {
  if (isExpectedNetworkError(error)) setReachability('unreachable')
}

function setReachability(next: PlatformApiReachability) {
  if (next === reachability) return
  reachability = next
  failedProbes = 0
  clearTimeout(timer)
  timer = undefined
  const { apiBaseUrl, isPackaged } = platformServices()
  if (next === 'unreachable') {
    const question = isPackaged ? '; its' : '; is the API server running? Its'
    logger.warn(`Platform API not reachable at ${apiBaseUrl()}${question} connection errors go uncaptured until it answers.`)
    scheduleProbe()
  } else logger.info(`Platform API reachable again at ${apiBaseUrl()}`)
  onChange(next)
}

/** Each pause is twice as long as the one before. */
function scheduleProbe() {
  const pause = Math.min(FIRST_PROBE_MS * 2 ** Math.min(failedProbes, 10), PROBES_AT_MOST_EVERY_MS)
  timer = setTimeout(() => void probe(), pause).unref()
}

async function probe() {
  timer = undefined
  try {
    await fetch(platformServices().apiBaseUrl(), { method: 'HEAD', signal: AbortSignal.timeout(PROBE_TIMEOUT) })
    notePlatformApiAnswered()
  } catch (error) {
    notePlatformApiFailed(error)
  }
  // Meanwhile, another request may have reached the platform and then lost it again.
  if (reachability !== 'unreachable' || timer) return
  failedProbes++
  scheduleProbe()
}
