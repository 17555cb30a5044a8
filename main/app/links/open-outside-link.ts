import { HOSTS } from '@tesselwick/shared/app-links.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { asksOfOutsideLink, type HostedPage, type OutsideLinkChecks } from '../../../src/shared/outside-links.ts'
import type { ShowRequest } from '../../../src/shared/window-requests.ts'
import { logger } from '../../base/logger.ts'
import { askOfPath } from './ask-of-path.ts'
import { fetchHostedPage, hostOfPage, keepPage, type FetchedPage } from './hosted-page.ts'

/** More than this would overwhelm a person. */
const WAITING_MAX = 20
const LOGGED_MAX = 40

const KNOWN_NOUNS: ReadonlySet<string> = new Set([...Object.keys(HOSTS), 'file', 'files', 'page', 'new'])
/** Shared by the whole process, because links may arrive in several ways. */
const processGate = createLinkGate()

type OpenOutsideLink = {
  /** Shows all the given asks to the person at once. */
  ask: (asks: ShowRequest[]) => void | Promise<void>
  checks?: OutsideLinkChecks
  gate?: (url: string) => boolean
  log?: Pick<Logger, 'info'>
  /** How many asks are already waiting for a window. */
  waiting: number
}

/**
 * Opens what a link from outside names. It never sends, runs or changes anything, because anybody can write such a link. Words and paths in
 * it are private, so the log mentions only what kind of thing it names.
 */
export async function openOutsideLink(url: string, given: OpenOutsideLink): Promise<void> {
  const { ask, checks = linkChecks, gate = processGate, log = logger.scope('outside-link'), waiting } = given
  const host = /^[a-z][a-z\d+.-]*:\/\/([^/?#]*)/i.exec(url.trim())?.[1].toLowerCase() ?? ''
  const isKnown = KNOWN_NOUNS.has(host)
  const noun = isKnown ? host : 'unknown'
  if (waiting >= WAITING_MAX) return log.info(`Let a ${noun} link go: ${WAITING_MAX} asks already wait for the window`)
  if (!gate(url)) return log.info(`Let a ${noun} link go: the same link again, or too many this minute`)

  const asks = await asksOfOutsideLink(url, checks)
  if (!asks.length) {
    return log.info(`A ${noun} link opens nothing: it names a path that is not plainly this computer's or that the app refuses`)
  }
  if (!asks.some(({ type }) => type === 'linkNotOpened'))
    log.info(`A ${noun} link asks the window to ${asks.map(({ type }) => type).join(', ')}`)
  else if (host && !isKnown)
    // Log only the host, because what follows may be private words or a token.
    log.info(`A link the app does not know asks the window to say so: ${JSON.stringify(host.slice(0, LOGGED_MAX))}`)
  else log.info(`A ${noun} link in a shape the app does not read asks the window to say so`)
  await ask(asks)
}

type PageChecks = { fetchPage: (page: HostedPage) => Promise<FetchedPage>; keep: (id: string, bytes: Uint8Array) => Promise<string> }
const pageChecks: PageChecks = { fetchPage: ({ id, token }) => fetchHostedPage(id, { token }), keep: (id, bytes) => keepPage(id, bytes) }

/** Opens a copy of a published page, saved where it can't reach other files. */
export async function askOfPage(page: HostedPage, { fetchPage, keep }: PageChecks = pageChecks): Promise<ShowRequest> {
  const log = logger.scope('outside-link')
  const host = hostOfPage(page.id)
  const fetched = await fetchPage(page)
  if ('failed' in fetched) {
    log.info(`${host} ${fetched.failed}`)
    return { type: 'pageNotOpened', host, why: 'noAnswer' }
  }
  try {
    return { type: 'openFile', hostPath: await keep(page.id, fetched.body) }
  } catch (error) {
    log.warn(`A copy of ${host} could not be kept in Downloads`, error)
    return { type: 'pageNotOpened', host, why: 'notKept' }
  }
}

const linkChecks: OutsideLinkChecks = { askOfPath: (path) => askOfPath(path), askOfPage: (page) => askOfPage(page) }

/** More than a person would click. A page that opens links by itself exceeds this. */
const PER_MINUTE = 10
/** The time in which a repeat is a double click, or a browser passing on a link twice. */
const REPEAT_MS = 2000
const REMEMBERED_MS = 60_000

/** Returns a function that tells whether a link may be opened now. It rejects immediate repeats and floods. */
export function createLinkGate(now: () => number = () => performance.now()): (url: string) => boolean {
  let letThrough: { at: number; url: string }[] = []
  return (url) => {
    const at = now()
    letThrough = letThrough.filter((link) => at - link.at < REMEMBERED_MS)
    if (letThrough.length >= PER_MINUTE) return false
    if (letThrough.some((link) => link.url === url && at - link.at < REPEAT_MS)) return false
    letThrough.push({ at, url })
    return true
  }
}
