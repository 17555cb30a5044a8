import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Protocol } from 'devtools-protocol'
import type { GuestState } from '../../types/guests.ts'
import { isLocal } from '../partitions/local-files.ts'
import type { Pipe } from '../pipe.ts'
import type { HeldGuest } from './held-guest.ts'

/** A page that is only busy answers sooner. */
const HANGS_AFTER_MS = 2000
const ENDED_WITHIN_MS = 500
/** Every load has come to something within this time. */
const LOADED_WITHIN_MS = 60_000

type Paused = Protocol.Fetch.RequestPausedEvent

/**
 * Call this before a page navigates. If the page hangs, this keeps it from blocking the next one. Returns whether the page still answers.
 */
export async function makeWay(one: HeldGuest, pipe: Pipe, { isCrashed }: GuestState): Promise<boolean> {
  if (isCrashed) return false
  const isThere = () => true
  // A page that is gone blocks nobody.
  const answered = one.session.send('Runtime.evaluate', { expression: '0' }).then(isThere, isThere)
  const isFree = await withinTimeout(answered, HANGS_AFTER_MS, () => false)
  if (!isFree) await endScriptsForNext(one, pipe).catch(() => {}) // The page has closed.
  return isFree
}

/**
 * The next page of a site uses the same process, and would wait for ever for the scripts of one that hangs. Once the next page has loaded,
 * the old scripts can't be reached any more. Before that, nobody knows whether the address is a page at all: a download, or a position
 * within the page, leaves the scripts alone. So end them while the page's answer is held up.
 */
async function endScriptsForNext({ news, session, targetId }: HeldGuest, { browser, session: sessionOf }: Pipe): Promise<void> {
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
  const own = sessionOf(sessionId)
  /**
   * Settles once the scripts have ended, or if the page neither answers nor asks. A loop of dialogs ends only after some hundred of them.
   */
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
    // The page is asked whether it wants to stay before any request is sent.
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

/** Whether the browser shows the response, rather than keeping the old page or saving a download. */
export function isPage({ request, responseHeaders = [], responseStatusCode: status }: Paused): boolean {
  // The app reads these files, so there is no server's answer.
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
