import tls from 'node:tls'
import { X509Certificate } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { PartitionRules } from '../../partition-rules.ts'
import type { RuledGuest } from './ruled-guest.ts'

const READ_WITHIN_MS = 5000
/** A page with many pictures from its server asks once for each of them. */
const KNOWN_FOR_MS = 10_000
/** The browser knows the certificate a moment after the page has loaded. */
const LOOKS = 20
const LOOK_MS = 100

/** The browser's error codes for invalid certificates. */
const CODES: Record<string, number> = {
  COMMON_NAME_INVALID: -200,
  DATE_INVALID: -201,
  AUTHORITY_INVALID: -202,
  CONTAINS_ERRORS: -203,
  NO_REVOCATION_MECHANISM: -204,
  UNABLE_TO_CHECK_REVOCATION: -205,
  REVOKED: -206,
  INVALID: -207,
  WEAK_SIGNATURE_ALGORITHM: -208,
  NON_UNIQUE_NAME: -210,
  WEAK_KEY: -211,
  NAME_CONSTRAINT_VIOLATION: -212,
  VALIDITY_TOO_LONG: -213,
}
const UNTRUSTED = -207

/** Lets the partition's rules judge certificates that the browser doesn't trust. */
export function createCertificates(rules: PartitionRules, logger: Logger) {
  const known = new Map<string, { fingerprint: Promise<string>; at: number }>()

  function fingerprintOf(url: URL): Promise<string> {
    const before = known.get(url.host)
    if (before && Date.now() - before.at < KNOWN_FOR_MS) return before.fingerprint
    const fingerprint = readFingerprint(url)
    known.set(url.host, { fingerprint, at: Date.now() })
    return fingerprint
  }

  /**
   * The browser doesn't name the certificate before the page has loaded, so the app reads it over a connection of its own. If the page's
   * certificate turns out to be another one, it isn't the one that the app trusts.
   */
  async function compare({ session }: RuledGuest, url: URL, fingerprint: string) {
    let chain: string[] = []
    for (let times = 0; !chain.length && times < LOOKS; times++) {
      if (times) await wait(LOOK_MS, undefined, { ref: false })
      const asked = await session.send('Network.getCertificate', { origin: url.origin }).catch(() => undefined)
      if (!asked) return // The page has closed.
      chain = asked.tableNames
    }
    if (chain.length && digitsOf(new X509Certificate(Buffer.from(chain[0], 'base64')).fingerprint256) === fingerprint) return
    logger.warn('A server showed the browser another certificate than the one that was trusted')
    known.delete(url.host)
    session.tell('Page.navigate', { url: 'about:blank' })
  }

  async function judge(one: RuledGuest, { eventId, errorType, requestURL }: Protocol.Security.CertificateErrorEvent) {
    const { session, guest } = one
    const answer = (action: 'continue' | 'cancel') => session.tell('Security.handleCertificateError', { eventId, action })
    const url = URL.parse(requestURL)
    const isMainFrame = guest.state().stage === 'waiting'
    const fingerprint = url ? await fingerprintOf(url) : ''
    const ask = { guest, address: requestURL, error: `net::${errorType}`, fingerprint, isMainFrame }
    if (!url || !fingerprint || !(await rules.isTrusted(ask))) {
      answer('cancel')
      // The browser reports this load as aborted, without the reason.
      const code = CODES[errorType.replace('ERR_CERT_', '')] ?? UNTRUSTED
      if (isMainFrame) one.news.publish('failed', { address: requestURL, code, name: errorType, isMainFrame })
      return
    }
    if (isMainFrame) {
      session.tell('Network.enable')
      const stop = guest.on('navigated', ({ address }) => {
        stop()
        if (URL.parse(address)?.host === url.host) void compare(one, url, fingerprint)
      })
    }
    answer('continue')
  }

  return {
    follow(one: RuledGuest) {
      const { session } = one
      // Otherwise the browser would show its own warning in the guest, which then stops answering.
      session.tell('Security.enable')
      session.tell('Security.setOverrideCertificateErrors', { override: true })
      session.on('Security.certificateError', (told) => void judge(one, told))
    },
  }
}

const digitsOf = (fingerprint: string) => fingerprint.replaceAll(':', '').toLowerCase()

function readFingerprint({ hostname, port }: URL): Promise<string> {
  const name = hostname.replace(/^\[|\]$/g, '')
  // The browser always takes these names for this computer, whatever the system's settings say.
  const host = /(?:^|\.)localhost$/.test(name) ? 'localhost' : name
  return new Promise((resolve) => {
    const servername = /^[\d.]+$|:/.test(name) ? undefined : name
    const socket = tls.connect({ host, port: Number(port || 443), servername, rejectUnauthorized: false, timeout: READ_WITHIN_MS })
    const end = (fingerprint: string) => {
      resolve(fingerprint)
      socket.destroy()
    }
    socket.once('secureConnect', () => end(digitsOf(socket.getPeerCertificate().fingerprint256 ?? '')))
    socket.once('error', () => end(''))
    socket.once('timeout', () => end(''))
  })
}
