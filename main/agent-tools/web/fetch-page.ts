import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { WebFetchInputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import type { z } from 'zod'
import { discardBody, sentOnTo, thisWeb, type WebServices } from '../../files/sites/ask-site.ts'
import { charsetOf } from '../../files/sites/charset.ts'
import { isPublicAddress } from '../../base/network/public-addresses.ts'
import { failureMessage, unsupportedContentMessage } from './failure-message.ts'
import { htmlToMarkdown } from './reading/html-to-markdown.ts'
import { isHtml, isTextual, mediaTypeOf, readBoundedText } from './response-text.ts'

type FetchRequest = z.output<typeof WebFetchInputSchema>
export type FetchedPage = {
  ok: true
  text: string
  truncated: boolean
  /** The whole text, if it had to be cut. */
  spillText?: string
  appliedFormat: 'html' | 'markdown'
  contentType: string
  finalUrl: string
  title?: string
  cachedAgeMs?: number
}
export type FetchResult = FetchedPage | { ok: false; error: string }

const DEFAULT_TIMEOUT_SECONDS = 30
/** Timers with a longer delay fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1
const DEFAULT_TEXT_CHARACTERS = 40_000
export const MAX_REDIRECTS = 10
export const MAX_RESPONSE_BYTES = 5 * 1024 * 1024

export const BROWSER_USER_AGENT = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/146.0.0.0 Safari/537.36'
/** Some bot guards accept a client that openly says that it isn't a browser. */
const CHALLENGE_USER_AGENT = 'Tesselwick/1.0'
const headersWith = (userAgent: string) => ({
  accept: 'text/html,application/xhtml+xml,text/markdown,application/json;q=0.9,text/*;q=0.8,*/*;q=0.5',
  'accept-language': 'en-US,en;q=0.9,*;q=0.5',
  'user-agent': userAgent,
})

/** Some models fill in every field and write 0 for "not set". */
const orUsual = (given: number | undefined, usual: number) => (given !== undefined && given > 0 ? given : usual)
/** How long a page may take. */
export const fetchTimeoutMs = ({ timeout }: Pick<FetchRequest, 'timeout'>) => Math.ceil(orUsual(timeout, DEFAULT_TIMEOUT_SECONDS) * 1000)

/** Reads one page for the agent, without the person's cookies or keys. Failures are returned as sentences. */
export async function fetchPage(
  { format = 'markdown', maxAgeSeconds, maxCharacters, timeout, url }: FetchRequest,
  cancel?: AbortSignal,
  web: WebServices = thisWeb,
): Promise<FetchResult> {
  const address = URL.parse(url)
  if (!address || !isWeb(address)) return failed('URL must be an http:// or https:// address.')
  const asked = address.href
  const limit = AbortSignal.timeout(Math.min(fetchTimeoutMs({ timeout }), LONGEST_TIMER_MS))
  const signal = cancel ? AbortSignal.any([cancel, limit]) : limit
  const render = (page: CachedPage) => renderBody(page, { format, maxCharacters: orUsual(maxCharacters, DEFAULT_TEXT_CHARACTERS), signal })
  try {
    const cached = readCachedPage(asked)
    if (cached && (maxAgeSeconds === undefined || cached.ageMs < maxAgeSeconds * 1000))
      return { ...(await render(cached)), cachedAgeMs: cached.ageMs }

    const ask = (userAgent: string) => guardedFetch(address, { headers: headersWith(userAgent), signal }, web)
    let answer = await ask(BROWSER_USER_AGENT)
    if (answer.ok && answer.value.response.status === 403 && answer.value.response.headers.get('cf-mitigated') === 'challenge') {
      discardBody(answer.value.response)
      answer = await ask(CHALLENGE_USER_AGENT)
    }
    if (!answer.ok) return failed(answer.error.message)
    const { finalUrl, response } = answer.value
    if (!response.ok) return failed(await failureMessage(response))
    const contentType = response.headers.get('content-type') ?? ''
    const mediaType = mediaTypeOf(contentType)
    if (!isTextual(mediaType)) {
      discardBody(response)
      return failed(unsupportedContentMessage(mediaType))
    }
    const body = await readBoundedText(response, MAX_RESPONSE_BYTES, charsetOf(contentType))
    if (!body.ok) return failed(body.error.message)
    const page = { body: body.value, contentType, finalUrl, url: asked }
    cachePage(page)
    return await render(page)
  } catch (error) {
    if (cancel?.aborted) return failed('Fetch was cancelled.')
    return failed(`Failed to fetch ${asked}: ${reasonOf(error)}.`)
  }
}

const failed = (error: string): FetchResult => ({ ok: false, error })
const isWeb = ({ protocol }: URL) => protocol === 'http:' || protocol === 'https:'

function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown error'
  if (error.name === 'TimeoutError') return 'request timed out'
  // The reason is in the innermost cause, such as a proxy's refusal. The error itself says only that the request failed.
  return error.cause instanceof Error && error.cause.message ? reasonOf(error.cause) : error.message
}

type Asked = { headers: Record<string, string>; signal: AbortSignal }

/**
 * Requests a page and follows redirects. A page on the internet may not redirect to this computer or its network, because it could then
 * read there through the agent.
 */
async function guardedFetch(
  address: URL,
  asked: Asked,
  { fetch, resolveHost }: WebServices,
): Promise<Result<{ response: Response; finalUrl: string }>> {
  let current: URL | null = address
  let isOutside = false
  for (let made = 0; made <= MAX_REDIRECTS; made++) {
    if (!current || !isWeb(current)) return fail(new Error('Refusing to follow a redirect to a non-http(s) URL.'))
    const found = await untilAborted(resolveHost(current.hostname.replace(/^\[|\]$/g, '')), asked.signal)
    const near = found.filter((address) => !isPublicAddress(address))
    if (isOutside && near.length) return fail(new Error('Refusing to follow a redirect from the internet into the local network.'))
    isOutside = !near.length
    // Connect to the addresses that were checked, because a name can point elsewhere a moment later. If a name has both local and public
    // addresses, use the local ones, or a stranger's answer would count as a local one.
    const response = await fetch(current.href, { addresses: near.length ? near : found, ...asked })
    const location = sentOnTo(response)
    if (location === undefined) return ok({ finalUrl: response.url || current.href, response })
    discardBody(response)
    current = URL.parse(location, current.href)
  }
  return fail(new Error('Too many redirects.'))
}

async function renderBody(
  { body, contentType, finalUrl }: CachedPage,
  { format, maxCharacters, signal }: { format: 'html' | 'markdown'; maxCharacters: number; signal: AbortSignal },
): Promise<FetchedPage> {
  const isPage = isHtml(mediaTypeOf(contentType))
  const whole = isPage && format === 'markdown' ? await htmlToMarkdown(body, signal) : body
  const truncated = whole.length > maxCharacters
  const title = isPage ? (await import('../../files/text/page-title.ts')).pageTitle(body) : undefined
  return {
    ok: true,
    text: truncated ? startOfText(whole, maxCharacters) : whole,
    truncated,
    ...(truncated && { spillText: whole }),
    appliedFormat: isPage ? format : 'html',
    contentType,
    finalUrl,
    ...(title !== undefined && { title }),
  }
}

/** A page's original text. It is kept unprocessed because another call may want another format or more of it. */
type CachedPage = { url: string; finalUrl: string; contentType: string; body: string }

const MAX_CHARACTERS = 32 * 1024 * 1024
/** An agent that gives no maximum age wants the page as it is now, not as it was days ago. */
const MAX_AGE_MS = 15 * 60_000

const pages = new Map<string, CachedPage & { storedAt: number }>()
let characters = 0

function cachePage(page: CachedPage): void {
  forget(page.url)
  pages.set(page.url, { ...page, storedAt: Date.now() })
  characters += page.body.length
  for (const oldest of pages.keys()) {
    if (characters <= MAX_CHARACTERS) break
    forget(oldest)
  }
}

function forget(url: string) {
  characters -= pages.get(url)?.body.length ?? 0
  pages.delete(url)
}

function readCachedPage(url: string): (CachedPage & { ageMs: number }) | undefined {
  const page = pages.get(url)
  const ageMs = page ? Date.now() - page.storedAt : 0
  // If the clock was set back, the page's age is unknown.
  return page && ageMs >= 0 && ageMs < MAX_AGE_MS ? { ...page, ageMs } : undefined
}
