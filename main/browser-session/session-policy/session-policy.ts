import type { Browser } from '@tesselwick/desktop/types/desktop.ts'
import type { Header, Partition } from '@tesselwick/desktop/types/partitions.ts'
import { preferredLanguages, thisComputer, userAgentMetadata } from './user-agent.ts'

/** Pages and their servers see an ordinary browser with the person's languages. The browser tells hints only where it is safe to. */
export function applyStandardUserAgent(session: Pick<Partition, 'setIdentity'>, browser: Pick<Browser, 'version' | 'userAgent'>): void {
  const computer = thisComputer(browser)
  const metadata = userAgentMetadata(computer)
  if (metadata) session.setIdentity({ userAgent: computer.userAgent, languages: preferredLanguages(), metadata })
}

const NO_PASSKEYS = { name: 'permissions-policy', value: 'publickey-credentials-create=(), publickey-credentials-get=()' }
/** A list of features with who may use each, such as `camera=(self "https://example.com"), fullscreen=*`. */
const POLICY = /^\s*[a-z*][\w.*-]*(=(\([^()]*\)|"[^"]*"|[\w*?]+))?(\s*,\s*[a-z*][\w.*-]*(=(\([^()]*\)|"[^"]*"|[\w*?]+))?)*\s*$/

/** An embedded page that asks for a passkey would wait for ever. What a page may not do, no frame in it may. */
export function refusePasskeys(session: Pick<Partition, 'onHeaders'>): () => void {
  // The browser reads all policies as one text. A site's that is none would put this one out of force, as it does itself.
  const isNone = ({ name, value }: Header) => name.toLowerCase() === NO_PASSKEYS.name && !POLICY.test(value)
  return session.onHeaders((_request, { headers }) => [...headers.filter((header) => !isNone(header)), NO_PASSKEYS], {
    kinds: ['mainFrame'],
  })
}
