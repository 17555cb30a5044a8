import { isPageWork } from '../../../guests/commands/page-work.ts'
import type { CdpParams } from '../cdp-messages.ts'

/** These tell that a page comes and goes, and nothing of what it holds. */
const TELLS_NOTHING =
  /^(?:Inspector\.|Runtime\.executionContext|Page\.(?:frame(?:Attached|Detached|StartedLoading|StoppedLoading)|domContentEventFired|lifecycleEvent|loadEventFired|javascriptDialogClosed)$)/
/** What it takes to lead a page elsewhere, and what keeps the agent's program in order meanwhile. */
const LEADS_ELSEWHERE = /^(?:Page\.(?:navigate|stopLoading)|Runtime\.runIfWaitingForDebugger|Target\.setAutoAttach)$|\.(?:enable|disable)$/

/** Whether an event stays here while its page shows a file that is closed to the agent. */
export const isWithheld = (method: string): boolean => !TELLS_NOTHING.test(method)

export const passesClosedFileGate = (method: string, params: CdpParams): boolean =>
  LEADS_ELSEWHERE.test(method) || (method === 'Runtime.evaluate' && !isPageWork(method, params))

type Addressed = Partial<Record<'frame' | 'request' | 'response', { url?: unknown }>> & { url?: unknown }

/** The address that an event tells. */
export function addressOfEvent(params: unknown): string | undefined {
  const { frame, request, response, url } = (params ?? {}) as Addressed
  const address = url ?? frame?.url ?? request?.url ?? response?.url
  return typeof address === 'string' ? address : undefined
}

/** What lets the page go on where an event that the agent never sees has stopped it. */
export function releaseOf(method: string, params: unknown): { method: string; params: CdpParams } | undefined {
  const { interceptionId, requestId } = params as CdpParams
  if (method === 'Fetch.requestPaused') return { method: 'Fetch.continueRequest', params: { requestId } }
  if (method === 'Network.requestIntercepted') return { method: 'Network.continueInterceptedRequest', params: { interceptionId } }
  return method === 'Debugger.paused' ? { method: 'Debugger.resume', params: {} } : undefined
}

/** In place of the address of a file that is closed to the agent. Its name and title may say what is in it. */
export const CLOSED_PAGE = { title: '', url: 'file:///' }

type Entry = { title: string; url: string; userTypedURL?: string }

/** The tab's history without the names of files that are closed to the agent. */
export function withoutClosedPages(result: unknown, hides: (address: string) => boolean): unknown {
  const { entries, ...rest } = result as { entries?: Entry[] }
  const shown = entries?.map((entry) => (hides(entry.url) ? { ...entry, ...CLOSED_PAGE, userTypedURL: CLOSED_PAGE.url } : entry))
  return { ...rest, entries: shown }
}

const COOKIE_HEADER = /^(?:set-)?cookie2?$/i
type Traffic = { headers?: Record<string, string>; responseHeaders?: { name: string }[] }

/**
 * An event without the cookies that requests carry. A page may ask any site for a picture, and would tell the person's sign-in there;
 * those of its own site can be asked for.
 */
export function withoutCookies(method: string, params: unknown): unknown {
  if (method === 'Fetch.requestPaused') {
    const { responseHeaders, ...rest } = params as Traffic
    return responseHeaders ? { ...rest, responseHeaders: responseHeaders.filter(({ name }) => !COOKIE_HEADER.test(name)) } : params
  }
  if (!/^Network\..+ExtraInfo$/.test(method)) return params
  const { headers = {}, ...rest } = params as Traffic
  const shown = Object.fromEntries(Object.entries(headers).filter(([name]) => !COOKIE_HEADER.test(name)))
  const none = { associatedCookies: [], blockedCookies: [], exemptedCookies: [], headersText: undefined }
  return { ...rest, ...Object.fromEntries(Object.entries(none).filter(([name]) => name in rest)), headers: shown }
}
