/** Certificates that the person trusts although the browser doesn't. Forgotten when the app ends. */
export type CertificateExceptions = {
  /** Whether a page may continue. If its own document was refused, that is remembered for "Continue". */
  decide(asked: { contentsId: string; address: string; fingerprint: string; isOwnDocument: boolean }): boolean
  /** The person chose "Continue": trusts the certificate last refused for the page, if it was for this address's site. */
  allowRefused(contentsId: string, address: string): boolean
  forgetGuest(contentsId: string): void
  /** The names of the sites with such a certificate. */
  hosts: () => string[]
}

type Pair = { site: string; fingerprint: string }
const keyOf = ({ fingerprint, site }: Pair) => `${site} ${fingerprint}`
const siteOf = (address: string) => URL.parse(address)?.host ?? ''

export function createCertificateExceptions(changed: () => void): CertificateExceptions {
  const allowed = new Map<string, Pair>()
  const refused = new Map<string, Pair>()
  return {
    decide({ address, contentsId, fingerprint, isOwnDocument }) {
      const pair = { site: siteOf(address), fingerprint }
      if (!pair.site) return false
      if (allowed.has(keyOf(pair))) return true
      if (isOwnDocument) refused.set(contentsId, pair)
      return false
    },
    allowRefused(contentsId, address) {
      const pair = refused.get(contentsId)
      // Without a fingerprint, any certificate would be accepted.
      if (!pair?.fingerprint || pair.site !== siteOf(address)) return false
      refused.delete(contentsId)
      allowed.set(keyOf(pair), pair)
      changed()
      return true
    },
    forgetGuest: (contentsId) => void refused.delete(contentsId),
    hosts: () => Array.from(new Set(Array.from(allowed.values(), ({ site }) => site))).toSorted(),
  }
}
