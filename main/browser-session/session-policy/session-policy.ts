import type { Browser } from '@tesselwick/desktop/types/desktop.ts'
import type { Header, Partition } from '@tesselwick/desktop/types/partitions.ts'
import { preferredLanguages, thisComputer, userAgentMetadata } from './user-agent.ts'

/**
 * Makes the browser look like an ordinary one, with the person's languages, to pages and their servers. The browser sends client hints only
 * over secure connections.
 */
export function applyStandardUserAgent(session: Pick<Partition, 'setIdentity'>, browser: Pick<Browser, 'version' | 'userAgent'>): void {
  const computer = thisComputer(browser)
  const metadata = userAgentMetadata(computer)
  if (metadata) session.setIdentity({ userAgent: computer.userAgent, languages: preferredLanguages(), metadata })
}

const NO_PASSKEYS = { name: 'permissions-policy', value: 'publickey-credentials-create=(), publickey-credentials-get=()' }
/** Matches a valid permissions policy, such as `camera=(self "https://example.com"), fullscreen=*`. */
const POLICY = /^\s*[a-z*][\w.*-]*(=(\([^()]*\)|"[^"]*"|[\w*?]+))?(\s*,\s*[a-z*][\w.*-]*(=(\([^()]*\)|"[^"]*"|[\w*?]+))?)*\s*$/

/** Disables passkeys for pages and all frames in them. An embedded page that asked for one would wait forever. */
export function refusePasskeys(session: Pick<Partition, 'onHeaders'>): () => void {
  // The browser joins all policies into one text, so an invalid one from the site would invalidate this one too. Drop it, as the browser
  // itself would.
  const isNone = ({ name, value }: Header) => name.toLowerCase() === NO_PASSKEYS.name && !POLICY.test(value)
  return session.onHeaders((_request, { headers }) => [...headers.filter((header) => !isNone(header)), NO_PASSKEYS], {
    kinds: ['mainFrame'],
  })
}
