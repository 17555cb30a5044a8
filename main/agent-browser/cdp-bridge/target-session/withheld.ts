import { isPageWork } from '../../../guests/commands/page-work.ts'
import { ENDS } from '../../../guests/commands/person-first.ts'
import type { CdpParams } from '../cdp-messages.ts'

/** Events that say that a page comes or goes, but nothing about its content. */
const TELLS_NOTHING =
  /^(?:Inspector\.|Runtime\.executionContext|Page\.(?:frame(?:Attached|Detached|StartedLoading|StoppedLoading)|domContentEventFired|lifecycleEvent|loadEventFired|javascriptDialogClosed)$)/
/** Commands that navigate away from a closed page, and those that keep the agent's program working until then. */
const LEADS_ELSEWHERE = /^(?:Page\.(?:navigate|stopLoading)|Runtime\.runIfWaitingForDebugger|Target\.setAutoAttach)$|\.(?:enable|disable)$/

/** Whether an event is held back while its page shows a file that is closed to the agent. */
export const isWithheld = (method: string): boolean => !TELLS_NOTHING.test(method)

export const passesClosedFileGate = (method: string, params: CdpParams): boolean =>
  LEADS_ELSEWHERE.test(method) || (method === 'Runtime.evaluate' && !isPageWork(method, params))

/** Such commands reach a page that was left to the person too, unless they would change what it shows or load. */
export const passesPersonsPage = (method: string, params: CdpParams): boolean =>
  ENDS.has(params['type']) || (passesClosedFileGate(method, params) && method !== 'Page.navigate' && method !== 'Fetch.enable')

type Addressed = Partial<Record<'frame' | 'request' | 'response', { url?: unknown }>> & { url?: unknown }

export function addressOfEvent(params: unknown): string | undefined {
  const { frame, request, response, url } = (params ?? {}) as Addressed
  const address = url ?? frame?.url ?? request?.url ?? response?.url
  return typeof address === 'string' ? address : undefined
}

/** The command that resumes a page paused by an event that the agent never sees. */
export function resumeCommandFor(method: string, params: unknown): { method: string; params: CdpParams } | undefined {
  const { interceptionId, requestId, sessionId } = params as CdpParams
  if (method === 'Fetch.requestPaused') return { method: 'Fetch.continueRequest', params: { requestId } }
  if (method === 'Network.requestIntercepted') return { method: 'Network.continueInterceptedRequest', params: { interceptionId } }
  // Otherwise, a recording would get no more pictures.
  if (method === 'Page.screencastFrame') return { method: 'Page.screencastFrameAck', params: { sessionId } }
  return method === 'Debugger.paused' ? { method: 'Debugger.resume', params: {} } : undefined
}

/** Replaces the address and title of a file that is closed to the agent, since they may reveal its content. */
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
 * Removes the cookies from an event about a request. A page may load a picture from any site, and the event would then reveal the person's
 * sign-in there. The agent can still ask for the cookies of the page's own site (`withoutSignIns`).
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

type Sends = { request?: { postData?: unknown; postDataEntries?: unknown } }

/** Removes from an event what a request sends, if the person was the last to act in its page. It can be a password that they have entered. */
export function withoutEntries(params: unknown, isPersons: () => boolean): unknown {
  const { request, ...rest } = params as Sends
  const { postData, postDataEntries, ...others } = request ?? {}
  return (postData ?? postDataEntries) !== undefined && isPersons() ? { ...rest, request: others } : params
}

type Cookie = { httpOnly?: boolean; value: string }

/**
 * The cookies of a page without the values that its own scripts can't read either. These are mostly sign-ins: whoever has one is signed in as
 * the person, from any computer. The agent works in the page with them, and never needs the values.
 */
export function withoutSignIns(result: unknown): unknown {
  const { cookies = [] } = (result ?? {}) as { cookies?: Cookie[] }
  return { cookies: cookies.map((cookie) => (cookie.httpOnly ? { ...cookie, value: '(kept by the browser)' } : cookie)) }
}
