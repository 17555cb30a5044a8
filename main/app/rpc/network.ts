/*
 * Streams the network status to a window, with `getNetworkStatus` as the source and
 * `network.status.updated` as the signal to read again.
 */
import { liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { getNetworkStatus } from '../start/network-status.ts'

export const network = {
  live: {
    status: procedure.handler(({ signal }) =>
      liveRead({ changes: [(onChange) => publisher.subscribe('network.status.updated', onChange)], read: getNetworkStatus, signal }),
    ),
  },
}
