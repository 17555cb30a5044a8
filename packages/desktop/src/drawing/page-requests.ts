import type { Protocol } from 'devtools-protocol'
import type { Session } from '../chromium/pipe.ts'
import type { DrawnDocument } from '../types/drawing.ts'

type Limits = { targetId: string; hosts: readonly string[]; onTooMany: () => void }
type Asked = Pick<DrawnDocument, 'path' | 'read' | 'hasScripts'>

/** More than any page asks for that can be drawn in time. */
const MOST_REQUESTS = 1000
const MOST_BYTES = 128 * 1024 * 1024

/**
 * Answers all that a drawn page asks for. The browser itself opens no file: a page comes from an address that does not exist, each
 * from another one, so that none finds what an earlier one stored.
 */
export function answerPageRequests(page: Session, { targetId, hosts, onTooMany }: Limits) {
  let asked: Asked | undefined
  let host = ''
  let requests = 0
  let bytes = 0
  let isOpening = false
  /** The one address that the browser may open by itself. */
  let saved: string | undefined

  async function answer({ requestId, request, frameId, resourceType }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    if (++requests > MOST_REQUESTS) return onTooMany()
    const refuse = (errorReason: 'AccessDenied' | 'Aborted') => {
      // A frame would show the browser's own words for what went wrong.
      if (resourceType === 'Document' && frameId !== targetId) page.tell('Fetch.fulfillRequest', { requestId, responseCode: 200 })
      else page.tell('Fetch.failRequest', { requestId, errorReason })
    }
    const isPage = resourceType === 'Document' && frameId === targetId
    // Where else a page wants to go is nobody's wish. Given up without a word, the page that stands is kept.
    if (isPage && !isOpening) return refuse('Aborted')
    if (isPage) isOpening = false
    if (isPage && request.url === saved) return page.tell('Fetch.continueRequest', { requestId })
    const url = URL.parse(request.url)
    if (url?.protocol === 'https:' && hosts.includes(url.host) && request.method === 'GET')
      return page.tell('Fetch.continueRequest', { requestId })
    const current = asked
    if (!current || url?.host !== host || request.method !== 'GET' || bytes > MOST_BYTES) return refuse('AccessDenied')
    try {
      const file = await current.read(decodeURIComponent(url.pathname))
      if (!file || current !== asked) return refuse('AccessDenied')
      bytes += file.body.length
      const headers = { 'content-type': file.type, ...(!current.hasScripts && { 'content-security-policy': "script-src 'none'" }) }
      page.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(file.body).toString('base64'),
      })
    } catch {
      // Not to be read, or no address that a program wrote: the page goes without it.
      refuse('AccessDenied')
    }
  }
  page.on('Fetch.requestPaused', (paused) => void answer(paused))
  page.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })

  return {
    /** From here on the requests are those of this document. Answers its address. */
    begin(document: Asked): string {
      asked = document
      saved = undefined
      // Documents without scripts leave nothing behind, and share a process from one to the next.
      host = document.hasScripts ? `${crypto.randomUUID()}.invalid` : 'sheet.invalid'
      requests = bytes = 0
      isOpening = true
      return `https://${host}${document.path.split('/').map(encodeURIComponent).join('/')}`
    },
    /** The same for a saved page, which brings along all that it shows. */
    beginSaved(address: string) {
      asked = undefined
      saved = address
      requests = bytes = 0
      isOpening = true
    },
  }
}
