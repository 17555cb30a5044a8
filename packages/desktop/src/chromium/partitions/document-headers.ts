/*
 * Lets a partition's rules rewrite the response headers of documents that a guest loads.
 * `askForDocumentHeaders` sends `askHeaders` as text to the window's page, where it puts a
 * blocking interceptor on the guest's element. For each document, the interceptor posts the
 * headers to the app, where `answerDocumentHeaders` finds the guest by its id and passes them to
 * its rules. The answer is a full list of pairs, or null to leave the response unchanged.
 */
import type { PartitionRules } from '../../partition-rules.ts'
import { LINK_NAME } from '../../page/link.ts'
import type { Bridge } from '../../types/bridge.ts'
import type { Header } from '../../types/partitions.ts'
import { runExpression } from '../app-window.ts'
import { guestElementExpression } from '../guests/guest-elements.ts'
import type { RuledGuest } from './ruled-guest.ts'

/** The name under which a window's page asks. */
const ASK = 'guest-headers'
/**
 * Travels as JSON. Pairs keep a header that occurs twice, which an object's keys would merge.
 */
type Asked = { guest: string; address: string; method: string; isMainFrame: boolean; status: number; headers: [string, string][] }
/**
 * DevTools reports headers too late to change a document's policies. So the guest's element asks for them while the response's headers are
 * read.
 */
type Element = HTMLElement & {
  request: {
    createWebRequestInterceptor(options: object): {
      addEventListener(name: 'headersreceived', listener: (event: HeadersEvent) => void): void
    }
  }
  headersAsked?: boolean
}
type HeadersEvent = {
  request: { url: string; method: string; type: string }
  response: { statusCode: number; headers: Iterable<[string, string]> }
  setResponseHeaders(headers: Headers): void
}

/** Runs in the window's page, to which it is sent as text. */
function askHeaders(this: Element, guest: string, { base, window }: { base: string; window: string }, name: string) {
  // A second call for the same element would add another interceptor, and each document would be
  // asked about twice.
  if (this.headersAsked) return
  this.headersAsked = true
  const interceptor = this.request.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    resourceTypes: ['main-frame', 'sub-frame'],
    blocking: true,
    includeHeaders: 'all',
  })
  interceptor.addEventListener('headersreceived', (event) => {
    const { request, response } = event
    const headers = Array.from(response.headers)
    const { url: address, method, type } = request
    const asked: Asked = { guest, address, method, isMainFrame: type === 'main-frame', status: response.statusCode, headers }
    const ask = new XMLHttpRequest()
    // `false` makes the request synchronous: a promise would settle only after this listener had
    // returned. The window's page stands still meanwhile.
    ask.open('POST', `${base}/ask/${window}/${name}`, false)
    ask.withCredentials = true
    ask.send(JSON.stringify(asked))
    // An empty answer counts as null, because `JSON.parse('')` throws.
    const changed = JSON.parse(ask.responseText || 'null') as [string, string][] | null
    if (changed && ask.status === 200) event.setResponseHeaders(new Headers(changed))
  })
}

/** Lets the partitions' rules judge the headers of documents. */
export function answerDocumentHeaders(bridge: Bridge, find: (guest: string) => { one: RuledGuest; rules: PartitionRules } | undefined) {
  bridge.answerSync(ASK, (value) => {
    const { guest: id, address, method, isMainFrame, status, headers: pairs } = value as Asked
    const found = find(id)
    if (!found) return null
    const { one, rules } = found
    const headers = pairs.map(([name, text]): Header => ({ name, value: text }))
    const kind = isMainFrame ? ('mainFrame' as const) : ('subFrame' as const)
    // The event names no frame, but a main frame can be given its target's id. Subframes go
    // without.
    const frame = isMainFrame ? { id: one.targetId, isMain: true } : undefined
    const request = { guest: one.guest, address, method, kind, headers: [], ...(frame && { frame }) }
    return rules.headersToShow(request, { status, headers })?.map(({ name, value: text }) => [name, text]) ?? null
  })
}

/** Settles once the guest's element asks for the headers. */
export async function askForDocumentHeaders({ guest, window }: RuledGuest) {
  // The first value becomes `this`. `LINK_NAME` stays unquoted, so the page evaluates it to the
  // object with `base` and `window`.
  const given = `${guestElementExpression(guest.id)}, ${JSON.stringify(guest.id)}, ${LINK_NAME}, ${JSON.stringify(ASK)}`
  if (window) await runExpression(window.session, `(${askHeaders.toString()}).call(${given})`)
}
