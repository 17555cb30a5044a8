import type { Credentials, Partition } from '@tesselwick/desktop/types/partitions.ts'
import { proxyLogin, signInToProxy } from '../../base/network/network.ts'
import { isAgentsPage } from '../../guests/last-user.ts'
import { guests as livingGuests } from '../../guests/registry.ts'
import type { CertificateExceptions } from './certificate-exceptions.ts'
import type { SignInRequests } from './sign-in-requests.ts'

export type GuestSecurity = { exceptions: CertificateExceptions; signIns: SignInRequests }

/** Nobody can intercept traffic within this computer. */
const OWN_COMPUTER = /^(?:.*\.)?localhost$|^127(?:\.\d+){3}$|^\[::1\]$/

/**
 * Lets the person answer the sign-in and certificate questions of a session's pages in the app instead of the browser. Only they can let a
 * page fill the screen, since that takes the keyboard from whatever they are writing.
 */
export function guardGuestSecurity(
  session: Pick<Partition, 'onCertificate' | 'onPermission' | 'onSignIn'>,
  { exceptions, signIns }: GuestSecurity,
  guests: Pick<typeof livingGuests, 'get'> = livingGuests,
): void {
  const signedInFor = new Set<string>()
  session.onSignIn(({ address, guest, isProxy: proxy, origin, realm, signal }) => {
    const known = proxy ? proxyLogin(address, origin) : undefined
    // If the browser asks again for the same address, the proxy has refused that login, and the person is asked.
    if (known && !signedInFor.delete(address)) {
      signedInFor.add(address)
      return known
    }
    const record = guests.get(guest.targetId)
    if (!record || signal.aborted) return undefined
    const { promise, resolve } = Promise.withResolvers<Credentials | undefined>()
    const asking = URL.parse(origin)
    const request = {
      contentsId: guest.targetId,
      targetId: record.entry.targetId,
      proxy,
      realm,
      site: asking?.host || origin,
      trustworthy: asking?.protocol === 'https:' || OWN_COMPUTER.test(asking?.hostname ?? ''),
    }
    signIns.add(request, (credentials) => {
      if (proxy && credentials) void signInToProxy(origin, credentials)
      resolve(credentials ?? undefined)
    })
    // The page navigated, stopped loading or has gone, so the browser has dropped all of its questions.
    signal.addEventListener('abort', () => signIns.dropGuest(guest.targetId), { once: true })
    return promise
  })
  session.onPermission(({ guest, kinds }) => {
    const entry = guests.get(guest.targetId)?.entry
    return kinds.includes('fullscreen') && !(entry?.shown && !isAgentsPage(entry.targetId)) ? false : undefined
  })
  session.onCertificate(({ address, fingerprint, guest, isMainFrame: isOwnDocument }) =>
    exceptions.decide({ contentsId: guest.targetId, address, fingerprint, isOwnDocument }),
  )
}
