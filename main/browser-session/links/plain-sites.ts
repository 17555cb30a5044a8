import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { connect } from 'node:tls'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import { isInOwnNetwork } from '../../base/network/public-addresses.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'

/** A device that isn't asleep answers sooner. */
const SILENT_MS = 5000

type PlainSitesServices = {
  load: (targetId: BrowserTargetId, address: string) => Promise<unknown>
  addressesOf?: (host: string) => Promise<string[]>
  silentMs?: number
}

/**
 * Many devices in a person's network, such as routers, have no encrypted pages. If the person named one without a scheme, this loads its
 * plain page instead. On the internet, that would hand the page to whoever is on the way.
 */
export function createPlainSites({ addressesOf = addressesOfHost, load, silentMs = SILENT_MS }: PlainSitesServices) {
  let guessed: string | undefined

  async function isPlain({ hostname, port }: URL): Promise<boolean> {
    const host = hostname.replace(/^\[|\]$/g, '')
    const addresses = await addressesOf(host).catch(() => [])
    const [address] = addresses
    if (address === undefined || !addresses.every(isInOwnNetwork)) return false
    const { promise, resolve } = Promise.withResolvers<boolean>()
    // A certificate's fault is for the person to judge, so it counts as encrypted.
    const options = { host: address, port: Number(port || 443), rejectUnauthorized: false, ...(!isIP(host) && { servername: host }) }
    const socket = connect(options, () => resolve(false))
    socket.on('error', () => resolve(true))
    socket.on('close', () => resolve(true))
    socket.setTimeout(silentMs, () => resolve(true))
    return promise.finally(() => socket.destroy())
  }

  return {
    /** Call before the load of an address whose scheme the person left out. */
    noteGuessed: (address: string): void => void (guessed = URL.parse(address)?.href),
    watchGuest({ entry, guest }: BoundGuest): void {
      let loads = 0
      guest.on('started', ({ address }) => {
        const current = ++loads
        if (address !== guessed || !address.startsWith('https:')) return
        guessed = undefined
        void isPlain(new URL(address)).then((is) => {
          // Ignore an error: the tab shows why the page can't be loaded.
          if (is && current === loads) load(entry.targetId, address.replace(/^https/, 'http')).catch(() => {})
        })
      })
      guest.on('navigated', () => {
        loads++
      })
    },
  }
}

const addressesOfHost = async (host: string) => (await lookup(host, { all: true })).map(({ address }) => address)
