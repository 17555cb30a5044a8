/*
 * Writes the messages that explain why a page could not be read. For a refused request, it
 * combines the status, a short quotation from the response body and advice about retrying. The
 * body is optional throughout: if it can't be read or converted, the message goes without it. For
 * a content type that can't be read, the message depends on whether it is a known document format.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { discardBody } from '../../files/sites/ask-site.ts'
import { charsetOf } from '../../files/sites/charset.ts'
import { FOLDER_VARIABLES } from '../../permissions/places/folder-variables.ts'
import { SKILL_NAMES } from '../../base/skills/skill-record.ts'
import { htmlToMarkdown } from './reading/html-to-markdown.ts'
import { isHtml, isTextual, mediaTypeOf, readBoundedText } from './response-text.ts'

/**
 * Limits what is read from the site, while the next limit applies to the text after conversion.
 * HTML can need many bytes for a few readable words, so the first is much larger.
 */
const MAX_ERROR_BODY_BYTES = 64 * 1024
const MAX_ERROR_BODY_CHARACTERS = 500

/**
 * Used only for status 403 or 429 without a Retry-After header. With the header, the site's own
 * waiting time is given instead.
 */
const BLOCKED =
  'There is no Retry-After header, so this is more likely a block on automated requests than a limit that lifts. Such a host refuses the great majority of requests whatever the client or the headers, and answers inconsistently: one more attempt is reasonable, a third is not, and changing the HTTP client or copying a browser’s headers does not help. The browser is the better bet, though no guarantee: open the page there, and ask the user to clear any human check it shows. If the browser is refused as well, a browser the user already uses is a different client: offer that where this environment has one before you tell the user that the site is refusing, rather than working down a list of clients. Either way, if you carry on without this page, say so in your reply rather than leaving the gap unmentioned.'

/** Returns why a site refused a page, in the site's own words if it gave any. */
export async function failureMessage(response: Response): Promise<string> {
  const { headers, status, statusText } = response
  // This consumes or discards the body, so the response can't be read again afterwards.
  const said = await failureBody(response)
  const retryAfter = headers.get('retry-after')
  // Parts that don't apply are filtered out. A 429 with `Retry-After: 30` and no readable body
  // gives "Request failed with status 429 Too Many Requests. It asks you to retry after 30." The
  // status text can be empty, as it is over HTTP/2.
  return [
    statusText ? `Request failed with status ${status} ${statusText}.` : `Request failed with status ${status}.`,
    said && `The site said: ${said}`,
    retryAfter !== null && `It asks you to retry after ${retryAfter}.`,
    retryAfter === null && (status === 403 || status === 429) && BLOCKED,
  ]
    .filter(Boolean)
    .join(' ')
}

async function failureBody(response: Response): Promise<string | undefined> {
  const contentType = response.headers.get('content-type') ?? ''
  const mediaType = mediaTypeOf(contentType)
  // Images and other binary content have no words to quote, so the body is dropped unread.
  if (!isTextual(mediaType)) {
    discardBody(response)
    return undefined
  }
  // A connection that breaks here must not hide the original failure, so the error becomes a
  // missing quotation.
  const body = await readBoundedText(response, MAX_ERROR_BODY_BYTES, charsetOf(contentType)).catch(() => undefined)
  if (!body?.ok) return undefined
  const text = isHtml(mediaType) ? await htmlToMarkdown(body.value).catch(() => '') : body.value
  // Puts the text on one line, so that the limit isn't spent on indentation and the quotation fits
  // into a sentence.
  const line = text.replace(/\s+/g, ' ').trim()
  const cut = startOfText(line, MAX_ERROR_BODY_CHARACTERS)
  // The dots show that the site said more. A blank body becomes undefined, which leaves out "The
  // site said".
  return cut.length < line.length ? `${cut}...` : line || undefined
}

/** Document types for which the app ships skills. */
const OFFICE = 'application/vnd.openxmlformats-officedocument.'
/**
 * Compared by exact match, so a type must come without parameters such as a charset.
 */
const DOCUMENT_MIMES: ReadonlySet<string> = new Set([
  'application/pdf',
  'application/msword',
  'application/vnd.ms-excel',
  'application/vnd.ms-powerpoint',
  `${OFFICE}presentationml.presentation`,
  `${OFFICE}spreadsheetml.sheet`,
  `${OFFICE}wordprocessingml.document`,
  'application/vnd.oasis.opendocument.presentation',
  'application/vnd.oasis.opendocument.spreadsheet',
  'application/vnd.oasis.opendocument.text',
  'application/epub+zip',
  'application/rtf',
])

/**
 * Returns advice that fits the type: a known document should be downloaded and read with a skill,
 * and anything else opened in the browser. An empty type is shown as "unknown" and gets the
 * browser advice.
 */
export function unsupportedContentMessage(mediaType: string): string {
  const label = mediaType || 'unknown'
  if (!DOCUMENT_MIMES.has(mediaType))
    return `Unsupported content type "${label}". ${TOOL_NAMES.webFetch} reads text, HTML, and JSON pages. If the page needs JavaScript, a login, or interaction, use the browser instead.`
  return `${TOOL_NAMES.webFetch} cannot read "${label}" documents directly. Download the file into your work folder, \`$${FOLDER_VARIABLES.work}\` (for example \`curl -L -o\`), then use the \`${SKILL_NAMES.pdf}\` or \`${SKILL_NAMES.documentToMarkdown}\` skill to extract its text.`
}
