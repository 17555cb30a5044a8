import { networkInterfaces } from 'node:os'
import { logger } from '../../base/logger.ts'
import { endLostConnections } from '../../base/network/network.ts'
import { publisher } from '../../base/publisher.ts'
import { getDesktop } from '../desktop.ts'
import { IS_DEVELOPMENT } from '../launch/build.ts'

/** `unreachable` means that there is a connection, but the platform doesn't answer. */
const NETWORK_STATUSES = ['online', 'offline', 'unreachable'] as const
type NetworkStatus = (typeof NETWORK_STATUSES)[number]

const ONLINE_CHECK_INTERVAL_MS = 15_000

type NetworkServices = {
  /** Called when work that failed without a connection is worth another try. */
  onBackOnline: () => void
  environment?: Record<string, string | undefined>
  isPackaged?: boolean
  isOnline?: () => boolean
  /** Starts to check whether the platform answers. The returned function gives the current result. */
  followPlatform?: (onChange: () => void) => () => boolean
  /** Registers a function that is called when the computer wakes or is unlocked. */
  onWake?: (check: () => void) => void
}

let current: NetworkStatus | undefined
/** Until it is followed, only says whether there is a connection. */
export const getNetworkStatus = (): NetworkStatus => current ?? (hasConnection() ? 'online' : 'offline')

/** Starts to follow the network's status, once per process. Every change is published for the windows. */
export function startNetworkStatus(services: NetworkServices): void {
  const { onBackOnline, environment = process.env, isPackaged = !IS_DEVELOPMENT, isOnline = hasConnection } = services
  const { followPlatform = () => () => true, onWake = (check) => getDesktop().capabilities.system?.on('resume', check) } = services
  // Released builds ignore the variable, because a forgotten one would look like a broken connection.
  const pinned = isPackaged ? undefined : NETWORK_STATUSES.find((status) => status === environment.TESSELWICK_NETWORK_STATUS)
  if (pinned) logger.info(`Network status pinned to ${pinned} by the environment`)

  const recompute = () => {
    // Without any network, a lost address often comes back in a moment.
    if (isOnline()) endLostConnections()
    const next = pinned ?? (!isOnline() ? 'offline' : platformAnswers() ? 'online' : 'unreachable')
    const before = getNetworkStatus()
    current = next
    if (next === before) return
    logger.info(`Network status ${before} -> ${next}`)
    publisher.publish('network.status.updated', null)
    if (next === 'online') onBackOnline()
  }
  let platformAnswers = () => true
  platformAnswers = followPlatform(recompute)
  recompute()
  onWake(recompute)
  setInterval(recompute, ONLINE_CHECK_INTERVAL_MS).unref()
}

/** Whether there is a network interface that leads beyond this computer, which is how browsers define "online". */
const hasConnection = () =>
  Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some(({ address, internal }) => !internal && !address.startsWith('fe80:') && !address.startsWith('169.254.')),
  )
