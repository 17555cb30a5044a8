import { ABORTED_LOAD, type BrowserTargetId, type LastLoad } from '../../../../../shared/browser/targets.ts'
import type { GuestHandle } from '../../../../lib/guest-pool/guest-handle.ts'
import type { LocatedTypedPath } from '../../../../lib/typed-path/locate-typed-path.ts'
import { isCertificateError, type FailedLoad } from '../failed-load.ts'

/** Why nothing stands where a page would be. */
export type PageFailure = {
  targetId: BrowserTargetId
  /** What was to be opened: an address, or the words that were typed. */
  url: string
  load?: FailedLoad
  /** The browser's name for what is wrong with the site's certificate. */
  certificate?: string
  /** What is really at the path that was asked for. */
  located?: LocatedTypedPath
  /** The path that was typed and leads nowhere. */
  typed?: string
  /** What stands below such a path, where the page there had failed itself. */
  below?: PageFailure
}
export type ChangeFailure = (change: (before: PageFailure | undefined) => PageFailure | undefined) => void

/** A server's error without anything to show: the browser has a page of its own in its place. */
const EMPTY_RESPONSE = -379

/** Runs in the page that the browser shows instead: which error it was. */
const READ_RESPONSE_STATUS = `performance.getEntriesByType('navigation')[0]?.responseStatus`

/** Runs in the page: whether a server's answer has nothing to read or look at. */
const READ_RESPONSE_DOCUMENT = `(() => {
  const { body, contentType } = document
  const shown = 'img, svg, canvas, video, audio, iframe, frame, object, embed, input, button'
  return contentType === 'text/html' || contentType === 'text/plain'
    ? !body || (!body.innerText.trim() && !body.querySelector(shown))
    : false
})()`

type FailureServices = {
  guest: Pick<GuestHandle, 'isLoading' | 'on' | 'run' | 'targetId' | 'url'>
  change: ChangeFailure
  lastLoad: () => Promise<LastLoad | null | undefined>
  /** Looks at what a file's address names; nothing for any other address. */
  locate: (url: string) => Promise<LocatedTypedPath> | undefined
}

/** Tells how a page's loads fail, and that it went on since, until the answered function is called. */
export function watchFailures({ change, guest, lastLoad, locate }: FailureServices): () => void {
  const { targetId } = guest
  let hasStopped = false
  /** A server's error whose document is still to come. */
  let noted: { status?: number; url: string } | undefined

  const clear = () => change(() => undefined)

  function fail({ errorCode, errorDescription, url }: { errorCode: number; errorDescription: string; url: string }) {
    if (errorCode === ABORTED_LOAD) return
    noted = errorCode === EMPTY_RESPONSE ? { url } : undefined
    if (noted) return
    const failure: PageFailure = {
      targetId,
      url,
      load: { errorCode, errorDescription, url },
      ...(isCertificateError(errorCode) && { certificate: errorDescription }),
    }
    change(() => failure)
    const tell = (located: LocatedTypedPath) => change((now) => (now === failure && !hasStopped ? { ...now, located } : now))
    locate(url)?.then(tell, () => {}) // The page's own reason stands.
  }
  const note = (status: number, url: string) => void (noted = status >= 400 ? { status, url } : undefined)
  async function judge() {
    const response = noted
    noted = undefined
    const isThere = () => !hasStopped && response !== undefined && guest.url() === response.url
    if (!response || !isThere()) return
    // It may leave meanwhile.
    const read = (script: string) => guest.run(script).catch(() => undefined)
    const { url } = response
    const isEmpty = response.status === undefined || (await read(READ_RESPONSE_DOCUMENT)) === true
    const httpStatus = response.status ?? Number((await read(READ_RESPONSE_STATUS)) ?? 500)
    if (isEmpty && isThere()) change(() => ({ targetId, url, load: { httpStatus, url } }))
  }

  const stops = [
    // The browser tries a failed page again by itself. Until that leads somewhere, the failure stands.
    guest.on('did-start-loading', ({ url }) => change((before) => (before?.url === url ? before : undefined))),
    guest.on('did-navigate-in-page', clear),
    guest.on('did-navigate', ({ httpResponseCode, url }) => {
      clear()
      note(httpResponseCode, url)
    }),
    guest.on('did-fail-load', ({ isMainFrame, ...failed }) => isMainFrame && fail(failed)),
    guest.on('did-stop-loading', () => void judge()),
  ]
  // What happened before anyone looked.
  const catchUp = (last: LastLoad | null | undefined) => {
    if (!last || hasStopped || guest.isLoading() || last.url !== guest.url()) return
    if ('errorCode' in last) fail(last)
    else note(last.httpResponseCode, last.url)
    void judge()
  }
  lastLoad().then(catchUp, () => {}) // It is told with the next load.
  return () => {
    hasStopped = true
    for (const stop of stops) stop()
  }
}
