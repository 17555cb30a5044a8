import type { GuestSession } from '../../types/guests.ts'
import { withShownAddresses } from '../partitions/local-files.ts'
import type { Pipe, Session } from '../pipe.ts'
import type { HeldGuest } from './held-guest.ts'

/** Commands that concern only the page. The others reach the whole browser, its other pages and what other sites have stored. */
const OF_PAGES = new Set(
  (
    'Accessibility Animation Audits CSS Console DOM DOMDebugger DOMSnapshot DOMStorage Debugger Emulation EventBreakpoints Fetch ' +
    'HeapProfiler IO IndexedDB Input Inspector LayerTree Log Media Network Overlay Page Performance PerformanceTimeline Profiler ' +
    'Runtime Schema WebAudio WebMCP'
  ).split(' '),
)
const BEYOND_PAGES = new Set([
  'Network.clearBrowserCache',
  'Network.clearBrowserCookies',
  'Network.getAllCookies',
  // This command reads any site, as no page could.
  'Network.loadNetworkResource',
  'Page.close',
  'Page.crash',
  'Page.setDownloadBehavior',
])

/** Opens a session that ends with its owner, and undoes what was set in it. */
export async function openSession(
  one: HeldGuest,
  { browser, session: sessionOf }: Pipe,
  send: (to: Session, part: Session, method: string, params: object) => Promise<unknown>,
): Promise<GuestSession & { session: Session; close(): void }> {
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId: one.targetId, flatten: true })
  /** Keyed by the id that the connection uses. The page's own session has none. */
  const sessions = new Map<string | undefined, { session: Session; targetId: string }>()
  const hearers = new Set<Parameters<GuestSession['onEvent']>[0]>()
  const enders = new Set<() => void>()
  let isOpen = true

  function listen(id: string | undefined, session: Session, targetId: string) {
    sessions.set(id, { session, targetId })
    session.onAny((method, params) => {
      if (method === 'Target.attachedToTarget') {
        const inner = params as { sessionId: string; targetInfo: { targetId: string } }
        listen(inner.sessionId, sessionOf(inner.sessionId), inner.targetInfo.targetId)
      }
      const told = withShownAddresses(params)
      for (const hearer of hearers) hearer(method, told, id)
      if (method === 'Target.detachedFromTarget') sessions.delete((params as { sessionId: string }).sessionId)
    })
  }
  listen(undefined, sessionOf(sessionId), one.targetId)

  function close() {
    if (!isOpen) return
    isOpen = false
    for (const listener of enders) listener()
  }
  return {
    session: sessionOf(sessionId),
    async send(method, params = {}, id) {
      if (!isOpen) throw new Error(`${method}: the session has ended`)
      const to = sessions.get(id)
      if (!to) throw new Error(`${method}: the frame or worker is gone`)
      if (method === 'Target.setAutoAttach') return to.session.sendAny(method, { ...params, flatten: true })
      if (!OF_PAGES.has(method.split('.')[0]) || BEYOND_PAGES.has(method)) throw new Error(`${method} reaches beyond the page`)
      return send(to.session, one.parts.get(to.targetId)?.session ?? to.session, method, params)
    },
    onEvent(listener) {
      hearers.add(listener)
      return () => void hearers.delete(listener)
    },
    onEnd(listener) {
      enders.add(listener)
      return () => void enders.delete(listener)
    },
    end() {
      if (isOpen) browser.tell('Target.detachFromTarget', { sessionId })
      close()
    },
    close,
  }
}
