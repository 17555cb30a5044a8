import { networkInterfaces } from 'node:os'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { getDesktop } from '../desktop.ts'
import { IS_DEVELOPMENT } from '../launch/build.ts'

/** `unreachable`: there is a connection, but the app's platform does not answer over it. */
const NETWORK_STATUSES = ['online', 'offline', 'unreachable'] as const
type NetworkStatus = (typeof NETWORK_STATUSES)[number]

const ONLINE_CHECK_INTERVAL_MS = 15_000

type NetworkServices = {
  /** Work that failed for lack of a connection is worth trying again. */
  onBackOnline: () => void
  environment?: Record<string, string | undefined>
  isPackaged?: boolean
  isOnline?: () => boolean
  /** Begins to follow whether the platform answers; the answered function tells. */
  followPlatform?: (onChange: () => void) => () => boolean
  /** Calls back when the computer wakes or is unlocked. */
  onWake?: (check: () => void) => void
}

let current: NetworkStatus = 'online'
export const getNetworkStatus = (): NetworkStatus => current

/** Once for the process. Every change is published, and windows follow it. */
export function startNetworkStatus(services: NetworkServices): void {
  const { onBackOnline, environment = process.env, isPackaged = !IS_DEVELOPMENT, isOnline = hasConnection } = services
  const { followPlatform = () => () => true, onWake = (check) => getDesktop().capabilities.system?.on('resume', check) } = services
  // A released build follows the network alone: a variable left behind would look like a broken connection.
  const pinned = isPackaged ? undefined : NETWORK_STATUSES.find((status) => status === environment.TESSELWICK_NETWORK_STATUS)
  if (pinned) logger.info(`Network status pinned to ${pinned} by the environment`)

  const recompute = () => {
    const next = pinned ?? (!isOnline() ? 'offline' : platformAnswers() ? 'online' : 'unreachable')
    if (next === current) return
    logger.info(`Network status ${current} -> ${next}`)
    current = next
    publisher.publish('network.status.updated', null)
    if (next === 'online') onBackOnline()
  }
  let platformAnswers = () => true
  platformAnswers = followPlatform(recompute)
  recompute()
  onWake(recompute)
  setInterval(recompute, ONLINE_CHECK_INTERVAL_MS).unref()
}

/** What a browser calls online: an interface that leads further than this computer. */
const hasConnection = () =>
  Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some(({ address, internal }) => !internal && !address.startsWith('fe80:') && !address.startsWith('169.254.')),
  )
