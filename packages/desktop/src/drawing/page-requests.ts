import type { Protocol } from 'devtools-protocol'
import type { Session } from '../chromium/pipe.ts'
import type { DrawnDocument } from '../types/drawing.ts'

type Limits = { targetId: string; hosts: readonly string[]; onTooMany: () => void }
type Asked = Pick<DrawnDocument, 'path' | 'read' | 'hasScripts'>

/** More than any page requests that can be drawn in time. */
const MOST_REQUESTS = 1000
const MOST_BYTES = 128 * 1024 * 1024

/**
 * Answers all requests of a drawn page. The browser itself opens no file: each page comes from an invented address of its own, so that it
 * can't find what an earlier page stored.
 */
export function answerPageRequests(page: Session, { targetId, hosts, onTooMany }: Limits) {
  let asked: Asked | undefined
  let host = ''
  let requests = 0
  let bytes = 0
  let isOpening = false
  /** The only address that the browser may open by itself. */
  let saved: string | undefined

  async function answer({ requestId, request, frameId, resourceType }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    if (++requests > MOST_REQUESTS) return onTooMany()
    const refuse = (errorReason: 'AccessDenied' | 'Aborted') => {
      // Otherwise the frame would show the browser's error page.
      if (resourceType === 'Document' && frameId !== targetId) page.tell('Fetch.fulfillRequest', { requestId, responseCode: 200 })
      else page.tell('Fetch.failRequest', { requestId, errorReason })
    }
    const isPage = resourceType === 'Document' && frameId === targetId
    // The page tries to navigate away. Aborting the request keeps the current page.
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
      // The file can't be read, or the page's address is malformed. The page goes on without it.
      refuse('AccessDenied')
    }
  }
  page.on('Fetch.requestPaused', (paused) => void answer(paused))
  page.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })

  return {
    /** From here on, requests belong to this document. Returns its address. */
    begin(document: Asked): string {
      asked = document
      saved = undefined
      // Documents without scripts leave nothing behind, so they share a host, and with it a process.
      host = document.hasScripts ? `${crypto.randomUUID()}.invalid` : 'sheet.invalid'
      requests = bytes = 0
      isOpening = true
      return `https://${host}${document.path.split('/').map(encodeURIComponent).join('/')}`
    },
    /** Does the same for a saved page, which contains all that it shows. */
    beginSaved(address: string) {
      asked = undefined
      saved = address
      requests = bytes = 0
      isOpening = true
    },
  }
}
