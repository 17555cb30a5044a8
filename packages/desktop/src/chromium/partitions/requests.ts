import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { Protocol } from 'devtools-protocol'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { PartitionRules } from '../../partition-rules.ts'
import { REQUEST_KINDS, type GuestRequest, type Header, type RequestFilter, type RequestKind } from '../../types/partitions.ts'
import type { GuestPart } from '../guests/held-guest.ts'
import { isPage } from '../guests/make-way.ts'
import { INTERFACE_HOST, PRIVATE_HOST } from '../server.ts'
import { askForDocumentHeaders } from './document-headers.ts'
import { isLocal, LOCAL_PATTERN, readLocal, originalAddress, type LocalFiles } from './local-files.ts'
import type { FrameDocuments, RuledGuest } from './ruled-guest.ts'

type Paused = Protocol.Fetch.RequestPausedEvent
type Pattern = Protocol.Fetch.RequestPattern

/** The browser reports new documents over another channel than the requests for their parts, so one may arrive before the other. */
const DOCUMENT_TOLD_WITHIN_MS = 1000

const TYPES: Record<RequestKind, Protocol.Network.ResourceType[]> = {
  mainFrame: ['Document'],
  subFrame: ['Document'],
  stylesheet: ['Stylesheet'],
  script: ['Script'],
  image: ['Image'],
  font: ['Font'],
  media: ['Media', 'TextTrack'],
  xhr: ['XHR', 'Fetch', 'EventSource'],
  ping: ['Ping'],
  cspReport: ['CSPViolationReport'],
  other: ['Other', 'Manifest', 'Prefetch', 'Preflight', 'SignedExchange', 'FedCM'],
}
/**
 * The browser doesn't accept these types in a pattern, and a single wrong pattern turns all of them off. So they need a pattern for all
 * requests.
 */
const UNNAMED = new Set<Protocol.Network.ResourceType>(['TextTrack', ...TYPES.other.filter((type) => type !== 'Other')])
const KINDS = new Map(Object.entries(TYPES).flatMap(([kind, types]) => types.map((type) => [type, kind as RequestKind])))
/** Pages get nothing from the app's own server, not even what every program on the computer may read. */
const OWN_HOSTS = [INTERFACE_HOST, PRIVATE_HOST]
const SCHEMES: Record<string, string> = { 'http:': 'http://*', 'https:': 'https://*', 'file:': LOCAL_PATTERN }

/** The patterns for exactly those requests that the browser must pause. */
function patternsOf({ requests, answers, isSignInAsked }: ReturnType<PartitionRules['watched']>, hasDownload: boolean): Pattern[] {
  const of = ({ kinds, schemes }: RequestFilter, requestStage: Pattern['requestStage']) =>
    (schemes ? schemes.flatMap((scheme) => SCHEMES[scheme] ?? []) : ['http*']).flatMap((urlPattern): Pattern[] =>
      kinds
        ? kinds.flatMap((kind) =>
            TYPES[kind].map((resourceType) =>
              UNNAMED.has(resourceType) ? { urlPattern, requestStage } : { urlPattern, resourceType, requestStage },
            ),
          )
        : [{ urlPattern, requestStage }],
    )
  const isDocument = (kind: RequestKind) => kind === 'mainFrame' || kind === 'subFrame'
  // For documents, the guest's element reports the headers. Here, documents only wait until it does.
  const others = answers.map(({ kinds = REQUEST_KINDS, ...only }) => ({ ...only, kinds: kinds.filter((kind) => !isDocument(kind)) }))
  const patterns = [
    ...OWN_HOSTS.map((host): Pattern => ({ urlPattern: `http*://${host}*`, requestStage: 'Request' })),
    // The current page may want to stay.
    ...of({ kinds: ['mainFrame'] }, 'Request'),
    // The browser only hands over a sign-in for requests that it was told to pause.
    ...(isSignInAsked ? [{}] : requests).flatMap((only) => of(only, 'Request')),
    ...(hasDownload ? [...others, { kinds: ['mainFrame'] as const }] : others).flatMap((only) => of(only, 'Response')),
  ]
  return Array.from(new Map(patterns.map((pattern) => [JSON.stringify(pattern), pattern])).values())
}

const areDocumentsAsked = (answers: RequestFilter[]) =>
  answers.some(({ kinds }) => !kinds || kinds.includes('mainFrame') || kinds.includes('subFrame'))

export type GuestRequests = {
  follow(part: GuestPart): void
  /** Makes the browser pause the requests that the rules ask about now. */
  apply(part: GuestPart): void
  /** Loads an address as a download, whatever its content. The guest keeps its page, also if this fails. */
  download(address: string): Promise<void>
}

/** Applies the rules to the requests of a guest's page, its frames and its workers. */
export function createGuestRequests(
  one: RuledGuest,
  { rules, documents, files, logger }: { rules: PartitionRules; documents: FrameDocuments; files: LocalFiles; logger: Logger },
): GuestRequests {
  let headersAsked: Promise<void> | undefined
  /** The address that is to be downloaded, and its request once that has started. */
  let wanted: { address: string; request?: string; begun(): void; failed(error: Error): void } | undefined

  const isWanted = ({ resourceType, frameId, networkId }: Paused) =>
    wanted !== undefined && resourceType === 'Document' && frameId === one.targetId && networkId === wanted.request
  /** Call after the request was released, because the browser is then told to pause fewer of them. */
  function forgetWanted() {
    wanted = undefined
    for (const part of one.parts.values()) apply(part)
  }
  /** The response has arrived: let the browser continue with it as a download, or refuse it. */
  function takeWanted(part: GuestPart, paused: Paused, status: number, goOn: () => void) {
    if (status >= 400) return loseWanted(part, paused, `The server answers with the status ${status}`)
    goOn()
    wanted?.begun()
    forgetWanted()
  }
  function loseWanted({ session }: GuestPart, { requestId }: Paused, reason: string) {
    // After any other reason, the browser would replace the page with one about the error.
    session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    wanted?.failed(new Error(reason))
    forgetWanted()
  }

  /** Requests of the page's frames whose response may not take the place of what is there. */
  const downloadsOnly = new Set<string | undefined>()
  function stay({ session }: GuestPart, { requestId }: Paused) {
    session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    one.news.publish('kept', undefined)
  }

  function requestOf({ request, resourceType, frameId }: Paused, pageId?: string): GuestRequest {
    const isPage = resourceType === 'Document'
    const isMain = frameId === one.targetId
    const asks = isPage && !isMain ? documents.around(frameId) : frameId
    const document = asks === undefined ? undefined : documents.loadedIn(asks)
    const documentId = asks === undefined ? undefined : documents.loadIn(asks)
    return {
      guest: one.guest,
      address: originalAddress(request.url),
      method: request.method,
      kind: isPage ? (isMain ? 'mainFrame' : 'subFrame') : (KINDS.get(resourceType) ?? 'other'),
      headers: Object.entries(request.headers).map(([name, value]) => ({ name, value: String(value) })),
      ...(documents.has(frameId) && { frame: { id: frameId, isMain } }),
      ...(document && { document: originalAddress(document) }),
      ...(documentId && { documentId }),
      ...(pageId && { pageId }),
    }
  }

  /**
   * A request for a file carries the secret host of its document's folder. Returns the address to load instead, or undefined if the
   * document has no right to that host.
   */
  async function placeOfLocal(part: GuestPart, paused: Paused): Promise<string | undefined> {
    const { url, headers } = paused.request
    const asks = paused.resourceType === 'Document' && paused.frameId !== one.targetId ? documents.around(paused.frameId) : paused.frameId
    const documentOfAsking = () => (asks === undefined ? undefined : documents.loadedIn(asks))
    const hostOfAsking = () => URL.parse(documentOfAsking() ?? '')?.host
    const { host } = new URL(url)
    if (paused.resourceType === 'Document' && paused.frameId === one.targetId) {
      const own = files.loadedAddress(url)
      const isLed = one.led !== undefined && withoutHash(files.loadedAddress(one.led)) === url
      if (isLed) delete one.led
      if (isLed || isWanted(paused) || documents.isReturning(paused.frameId)) return own
      // The page is following a link, and was reported before it could do so. Asking about it here would only take time: until the next page
      // is there, the browser doesn't answer. A site may have learned the host from a local page that embeds it.
      return isLocal(documentOfAsking() ?? '') && (new URL(own).host === host || hostOfAsking() === host) ? own : undefined
    }
    // A service worker would outlive its page.
    if (Object.keys(headers).some((name) => name.toLowerCase() === 'service-worker')) return undefined
    if (documents.expected.has(asks ?? '') || hostOfAsking() !== host) {
      await settledWithin(part.session.send('Page.getFrameTree'), DOCUMENT_TOLD_WITHIN_MS)
      documents.expected.delete(asks ?? '')
    }
    return hostOfAsking() === host ? url : undefined
  }

  async function judge(part: GuestPart, paused: Paused): Promise<void> {
    const { session } = part
    const { requestId, request: asked } = paused
    // Read this before any `await`: the frame may start its next navigation meanwhile.
    const pageId = paused.resourceType === 'Document' ? documents.loadFor(paused.frameId) : undefined
    const answer = (responseCode: number, headers: Header[], body: string | Uint8Array = '') =>
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode,
        responseHeaders: headers,
        body: Buffer.from(body as string).toString('base64'),
      })
    const refuse = () =>
      isWanted(paused)
        ? loseWanted(part, paused, 'The address is blocked')
        : session.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })

    if (OWN_HOSTS.includes(new URL(asked.url).hostname)) return refuse()
    if (paused.resourceType === 'Document') {
      const mayGo = isWanted(paused) || ((await one.mayGo?.(paused.frameId)) ?? true)
      if (!mayGo) return session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      if (mayGo === 'download') {
        // Whatever else is sent to a server may have an effect there.
        if (asked.method !== 'GET' || isLocal(asked.url)) return stay(part, paused)
        downloadsOnly.add(paused.networkId)
      }
      const isForm = asked.method !== 'GET'
      if (isForm && documents.sendsAgain(paused.frameId) && (await one.maySendAgain?.()) === false)
        return session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      // After a redirect, the page may come from another request of the same load.
      if (pageId) one.formLoads[isForm ? 'add' : 'delete'](pageId)
      await headersAsked
    }
    if (isLocal(asked.url)) {
      const place = await placeOfLocal(part, paused)
      if (place === undefined) return refuse()
      if (place !== asked.url) return answer(307, [{ name: 'location', value: place }])
    }
    const request = requestOf(paused, pageId)
    const verdict = await rules.verdictOn(request)
    if (verdict === 'block') return refuse()
    // Outside of the document's own folder, a file is only readable if a rule names it.
    if (isLocal(asked.url) && verdict === 'pass' && !files.isWithinReach(asked.url)) return refuse()
    if (isLocal(asked.url) && (verdict === 'pass' || 'file' in verdict)) {
      const { status, headers, body } = await readLocal(request.address, request.headers, verdict === 'pass' ? undefined : verdict.file)
      if (isWanted(paused)) return takeWanted(part, paused, status, () => answer(status, asDownload(headers), body))
      if (paused.resourceType === 'Document') documents.expected.add(paused.frameId)
      return answer(status, rules.headersToShow(request, { status, headers }) ?? headers, body)
    }
    if (verdict === 'pass' || 'file' in verdict)
      return session.tell('Fetch.continueRequest', {
        requestId,
        headers: rules.headersToSend(request),
        ...(downloadsOnly.has(paused.networkId) && { interceptResponse: true }),
      })
    if ('answer' in verdict) {
      const { status = 200, headers = [], body } = verdict.answer
      return answer(status, rules.headersToShow(request, { status, headers }) ?? headers, body)
    }
    if (!verdict.redirect.startsWith('data:')) {
      if (paused.frameId === one.targetId) one.led = verdict.redirect
      return answer(307, [{ name: 'location', value: files.loadedAddress(verdict.redirect) }])
    }
    const held = await fetch(verdict.redirect)
    const origin = request.headers.find(({ name }) => name.toLowerCase() === 'origin')?.value
    const headers = [
      { name: 'content-type', value: held.headers.get('content-type') ?? 'text/plain' },
      { name: 'access-control-allow-origin', value: origin ?? '*' },
      ...(origin ? [{ name: 'access-control-allow-credentials', value: 'true' }] : []),
    ]
    return answer(200, headers, new Uint8Array(await held.arrayBuffer()))
  }

  function show(part: GuestPart, paused: Paused) {
    const { session } = part
    const { requestId, responseStatusCode: status = 0, responseHeaders: headers = [] } = paused
    // The browser follows redirects by itself.
    if (status < 200 || (status >= 300 && status < 400)) return session.tell('Fetch.continueResponse', { requestId })
    if (isWanted(paused))
      return takeWanted(part, paused, status, () =>
        session.tell('Fetch.continueResponse', { requestId, responseCode: status, responseHeaders: asDownload(headers) }),
      )
    if (downloadsOnly.delete(paused.networkId) && isPage(paused)) return stay(part, paused)
    const isDocument = paused.resourceType === 'Document'
    const shown = isDocument ? undefined : rules.headersToShow(requestOf(paused), { status, headers })
    session.tell('Fetch.continueResponse', { requestId, ...(shown && { responseCode: status, responseHeaders: shown }) })
  }

  function apply({ session, kind }: GuestPart) {
    // The requests of dedicated workers arrive over their pages' sessions.
    if (kind === 'worker') return
    const watched = rules.watched()
    if (!headersAsked && areDocumentsAsked(watched.answers))
      headersAsked = askForDocumentHeaders(one).catch((error) => logger.error('The headers of pages are not asked for', error))
    const patterns = patternsOf(watched, wanted !== undefined)
    session.tell('Fetch.enable', { patterns, handleAuthRequests: watched.isSignInAsked })
  }

  async function answerSignIn({ session }: GuestPart, asked: Protocol.Fetch.AuthRequiredEvent) {
    const { requestId, request, authChallenge } = asked
    const isOver = new AbortController()
    const end = () => isOver.abort()
    const stops = (['started', 'finished', 'gone'] as const).map((name) => one.guest.on(name, end))
    const { origin, realm, source } = authChallenge
    const ask = { guest: one.guest, address: request.url, origin, realm, isProxy: source === 'Proxy', signal: isOver.signal }
    const given = await rules.credentialsFor(ask)
    for (const stop of stops) stop()
    session.tell('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: given
        ? { response: 'ProvideCredentials', username: given.user, password: given.password }
        : { response: 'CancelAuth' },
    })
  }

  return {
    follow(part) {
      const { session } = part
      session.on('Fetch.requestPaused', (paused) => {
        const { requestId, responseStatusCode, responseErrorReason } = paused
        if (wanted && !wanted.request && paused.request.url === wanted.address) wanted.request = paused.networkId
        if (responseErrorReason && isWanted(paused)) loseWanted(part, paused, `The server can’t be reached: ${responseErrorReason}`)
        else if (responseErrorReason) session.tell('Fetch.continueRequest', { requestId })
        else if (responseStatusCode !== undefined) show(part, paused)
        else
          judge(part, paused).catch((error) => {
            logger.error('A request could not be judged', error)
            session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
          })
      })
      session.on('Fetch.authRequired', (asked) => void answerSignIn(part, asked))
      apply(part)
    },
    apply,
    async download(address) {
      wanted?.failed(new Error('Another download began'))
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      // Requests are reported without the part after the "#".
      const href = withoutHash(files.loadedAddress(address))
      const asked = { address: href, begun: resolve, failed: reject }
      wanted = asked
      for (const part of one.parts.values()) apply(part)
      const referrer = documents.loadedIn(one.targetId)
      async function setOut() {
        const { errorText = 'it did not become a download' } = await one.session.send('Page.navigate', {
          url: href,
          ...(referrer && { referrer }),
        })
        // The request ended without a response, for example because the person stopped it.
        if (wanted !== asked) return
        forgetWanted()
        throw new Error(`${address}: ${errorText}`)
      }
      await Promise.all([promise, setOut()])
    },
  }
}

const withoutHash = (address: string) => address.replace(/#.*/s, '')

/** Keeps the file name that the server gives, if any. */
function asDownload(headers: Header[]): Header[] {
  const is = ({ name }: Header) => name.toLowerCase() === 'content-disposition'
  const [, named = ''] = /^[^;]*(;.*)?$/.exec(headers.find(is)?.value ?? '') ?? []
  return [...headers.filter((header) => !is(header)), { name: 'content-disposition', value: `attachment${named}` }]
}
