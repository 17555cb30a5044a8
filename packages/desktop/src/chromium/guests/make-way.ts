import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Protocol } from 'devtools-protocol'
import type { GuestState } from '../../types/guests.ts'
import { isLocal } from '../partitions/local-files.ts'
import type { Pipe } from '../pipe.ts'
import type { HeldGuest } from './held-guest.ts'

/** A page that is only busy answers sooner. */
const HANGS_AFTER_MS = 2000
const ENDED_WITHIN_MS = 500
/** Whatever comes of a load has come by then. */
const LOADED_WITHIN_MS = 60_000

type Paused = Protocol.Fetch.RequestPausedEvent

/** To be called before a page goes elsewhere: keeps it from holding up the next one where it hangs. Answers whether it can still be asked anything. */
export async function makeWay(one: HeldGuest, pipe: Pipe, { isCrashed }: GuestState): Promise<boolean> {
  if (isCrashed) return false
  const isThere = () => true
  // One that is gone is in nobody's way.
  const answered = one.session.send('Runtime.evaluate', { expression: '0' }).then(isThere, isThere)
  const isFree = await withinTimeout(answered, HANGS_AFTER_MS, () => false)
  if (!isFree) await endScriptsForNext(one, pipe).catch(() => {}) // It went meanwhile.
  return isFree
}

/**
 * The next page of a site comes by the same process, and would wait without end for the scripts of one that hangs. Once it has come,
 * nothing reaches them any more, and before that nobody knows whether it is a page at all: a download, or a place within the page, leaves
 * them alone. So they end while its answer is held up.
 */
async function endScriptsForNext({ news, session, targetId }: HeldGuest, { browser, session: sessionOf }: Pipe): Promise<void> {
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
  const own = sessionOf(sessionId)
  /** Settles once they have ended, or the page neither answers nor asks. Only after some hundred questions does a loop of them end. */
  async function endScripts() {
    const isOver = () => true
    const ended = session.send('Runtime.terminateExecution').then(isOver, isOver)
    let hasAsked = true
    const stop = session.on('Page.javascriptDialogOpening', () => void (hasAsked = true))
    while (hasAsked) {
      hasAsked = false
      if (await withinTimeout(ended, ENDED_WITHIN_MS, () => false)) break
    }
    stop()
  }
  let isAskedFor = false
  own.on('Fetch.requestPaused', (paused) => {
    const { frameId, requestId, responseStatusCode } = paused
    const goOn = () => own.tell(responseStatusCode === undefined ? 'Fetch.continueRequest' : 'Fetch.continueResponse', { requestId })
    isAskedFor ||= frameId === targetId
    if (frameId === targetId && isPage(paused)) void endScripts().then(goOn)
    else goOn()
  })
  const patterns = (['Request', 'Response'] as const).map((requestStage) => ({ resourceType: 'Document' as const, requestStage }))
  await own.send('Fetch.enable', { patterns })

  const stops = [
    // The page is asked whether it wants to stay before anything is asked for.
    news.subscribe('started', () => void setTimeout(() => isAskedFor || void endScripts(), HANGS_AFTER_MS).unref()),
    ...(['navigated', 'finished', 'crashed', 'gone'] as const).map((name) => news.subscribe(name, end)),
  ]
  const latest = setTimeout(end, LOADED_WITHIN_MS).unref()
  function end() {
    clearTimeout(latest)
    isAskedFor = true
    for (const stop of stops) stop()
    browser.tell('Target.detachFromTarget', { sessionId })
  }
}

/** Whether the browser shows what has come, rather than keep the page or save it. */
function isPage({ request, responseHeaders = [], responseStatusCode: status }: Paused): boolean {
  // It is read by the app, and no server answers.
  if (status === undefined) return isLocal(request.url)
  const header = (sought: string) => responseHeaders.find(({ name }) => name.toLowerCase() === sought)?.value.toLowerCase() ?? ''
  const [type] = header('content-type').split(';')
  const isShown =
    !type || /^(?:text|image|audio|video|multipart)\/|^application\/(?:pdf|(?:x-)?javascript|(?:.*\+)?(?:json|xml))$/.test(type.trim())
  return (
    status !== 204 &&
    status !== 205 &&
    !(status >= 300 && status < 400) &&
    isShown &&
    !header('content-disposition').startsWith('attachment')
  )
}
