/** The certificates that the person trusts although the browser does not, until the app ends. */
export type CertificateExceptions = {
  /** Whether a page is to go on. What its own document was refused is remembered, for "Continue". */
  decide(asked: { contentsId: string; address: string; fingerprint: string; isOwnDocument: boolean }): boolean
  /** "Continue": trusts what the page was refused last, if that was at this address's site. */
  allowRefused(contentsId: string, address: string): boolean
  forgetGuest(contentsId: string): void
  /** The sites with such a certificate, by name. */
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
      // Without a fingerprint, any certificate would do.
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
