import { decodeEntities, metaContent } from '../text/html-text.ts'
import { askSite, bodyChunksOf, discardBody, thisWeb, type WebServices } from './ask-site.ts'
import { charsetOf, textOfPage } from './charset.ts'

/** For the whole request, including reading. */
const TIMEOUT_MS = 8000
/** Some pages put large scripts before their title. */
const MAX_BYTES = 1024 * 1024
const TITLE_END = /<\/title\s*>/i
/** Longer than any `</title>` that is split between two chunks. */
const MAX_TITLE_END_LENGTH = 100

/**
 * The title of a page on the internet, if it has one. The request sends no cookies, so for a page behind a sign-in this is the title of the
 * sign-in page. Rejects if the site can't be reached in time.
 */
export async function fetchPageTitle(url: string, userAgent: string, web: WebServices = thisWeb): Promise<string | undefined> {
  const headers = { accept: 'text/html', 'user-agent': userAgent }
  const answer = await askSite(url, { headers, plain: true, signal: AbortSignal.timeout(TIMEOUT_MS) }, web)
  if (!answer) return undefined
  const type = answer.headers.get('content-type') ?? ''
  if (!answer.ok || !/html/i.test(type)) {
    discardBody(answer)
    return undefined
  }
  const html = await readHead(answer, charsetOf(type))
  const { pageTitle } = await import('../text/page-title.ts')
  return pageTitle(html) ?? sharedTitle(html)
}

/** The title that a page gives for links to it, for pages without a normal one. */
function sharedTitle(html: string): string | undefined {
  const title = metaContent(html, 'og:title')
  return title && (decodeEntities(title).replace(/\s+/g, ' ').trim() || undefined)
}

/** The beginning of a page, up to the end of its title. */
async function readHead(answer: Response, charset: string | undefined): Promise<string> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  // In all but the rarest encodings, tags have the same bytes.
  let end = ''
  for await (const chunk of bodyChunksOf(answer)) {
    chunks.push(chunk)
    bytes += chunk.length
    end = end.slice(-MAX_TITLE_END_LENGTH) + Buffer.from(chunk).toString('latin1')
    if (bytes >= MAX_BYTES || TITLE_END.test(end)) break
  }
  const head = Buffer.concat(chunks)
  return textOfPage(head, charset)
}
