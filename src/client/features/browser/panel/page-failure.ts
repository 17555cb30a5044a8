import { ABORTED_LOAD, type BrowserTargetId, type LastLoad } from '../../../../shared/browser/targets.ts'
import type { GuestHandle } from '../../../common/pages/guest-handle.ts'
import type { LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import { isCertificateError, type FailedLoad } from '../failed-load.ts'

/** Why a page couldn't be shown. */
export type PageFailure = {
  targetId: BrowserTargetId
  /** The address that was opened, or the text that was typed. */
  url: string
  load?: FailedLoad
  /** The browser's name for the certificate's error. */
  certificate?: string
  /** What was found at the requested path. */
  located?: LocatedTypedPath
  /** The typed path, if nothing was found there. */
  typed?: string
  /** The failure of the page that was there before, which the person can return to. */
  below?: PageFailure
}
export type ChangeFailure = (change: (before: PageFailure | undefined) => PageFailure | undefined) => void

/** The browser's error code for a server error without content, for which it shows a page of its own. */
const EMPTY_RESPONSE = -379

/** Runs in the page that the browser shows instead, and reads the HTTP status. */
const READ_RESPONSE_STATUS = `performance.getEntriesByType('navigation')[0]?.responseStatus`

/** Runs in the page, and checks whether the server's response has nothing to show. */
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
  /** Looks up what is at a file's address. Returns undefined for other addresses. */
  locate: (url: string) => Promise<LocatedTypedPath> | undefined
}

/** Reports when a page's loads fail, and when the page recovers. Returns a function that stops this. */
export function watchFailures({ change, guest, lastLoad, locate }: FailureServices): () => void {
  const { targetId } = guest
  let hasStopped = false
  /** A server error whose document is still loading. */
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
    locate(url)?.then(tell, () => {}) // The failure keeps the reason that the page gave.
  }
  const note = (status: number, url: string) => void (noted = status >= 400 ? { status, url } : undefined)
  async function judge() {
    const response = noted
    noted = undefined
    const isThere = () => !hasStopped && response !== undefined && guest.url() === response.url
    if (!response || !isThere()) return
    // The page may navigate while the script runs.
    const read = (script: string) => guest.run(script).catch(() => undefined)
    const { url } = response
    const isEmpty = response.status === undefined || (await read(READ_RESPONSE_DOCUMENT)) === true
    const httpStatus = response.status ?? Number((await read(READ_RESPONSE_STATUS)) ?? 500)
    if (isEmpty && isThere()) change(() => ({ targetId, url, load: { httpStatus, url } }))
  }

  const stops = [
    // The browser retries a failed page by itself. Keep the failure until that succeeds.
    guest.on('did-start-loading', ({ url }) =>
      // Below the notice is the browser's own error page, until another page has arrived. Until then, nothing is shown.
      change((before) => (!before || [before.url, before.below?.url].includes(url) ? before : { targetId, url })),
    ),
    guest.on('did-navigate-in-page', clear),
    guest.on('did-navigate', ({ httpResponseCode, url }) => {
      clear()
      note(httpResponseCode, url)
    }),
    guest.on('did-fail-load', ({ isMainFrame, ...failed }) => isMainFrame && fail(failed)),
    guest.on('did-stop-loading', () => void judge()),
  ]
  // Handles a load that ended before this started to listen.
  const catchUp = (last: LastLoad | null | undefined) => {
    if (!last || hasStopped || guest.isLoading() || last.url !== guest.url()) return
    if ('errorCode' in last) fail(last)
    else note(last.httpResponseCode, last.url)
    void judge()
  }
  lastLoad().then(catchUp, () => {}) // The next load reports it.
  return () => {
    hasStopped = true
    for (const stop of stops) stop()
  }
}
