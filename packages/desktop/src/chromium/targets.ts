import type { FreshPage } from './app-window.ts'
import type { GuestsRoom } from './guests/guests.ts'
import type { Pipe } from './pipe.ts'
import type { WindowsRoom } from './windows.ts'

const PAGES = [{ type: 'page' }, { type: 'app' }, { type: 'webview' }, { type: 'other' }]

/** Holds every page that opens in the browser until its owner, the windows or the guests, has set it up. */
export function watchTargets({ browser, session, end }: Pipe, windows: WindowsRoom, guests: GuestsRoom) {
  const sessions = new Map<string, string>()
  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    const { targetId, type, url, openerId } = targetInfo
    // Pages that a DevTools command attached belong to whoever sent that command.
    if (sessions.has(targetId) || !PAGES.some((page) => page.type === type)) return
    // The browser's own developer tools show other pages, so leave them alone. Their page is only attached by an explicit command.
    if (url.startsWith('devtools://')) {
      if (!waitingForDebugger) return
      session(sessionId).tell('Runtime.runIfWaitingForDebugger')
      return browser.tell('Target.detachFromTarget', { sessionId })
    }
    // A hidden page of an extension is neither a guest nor a window.
    if (type === 'other' && url.startsWith('chrome-extension://')) return
    sessions.set(targetId, sessionId)
    const page: FreshPage = { session: session(sessionId), targetId }
    if (type === 'other' || type === 'webview') guests.attached(page, { openerId })
    else windows.attached(page, { url, openerId })
  })
  browser.on('Target.targetInfoChanged', ({ targetInfo }) => guests.changed(targetInfo))
  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    const end = { reason: status, exitCode: errorCode }
    windows.crashed(targetId, end)
    guests.crashed(targetId, end)
  })
  browser.on('Target.detachedFromTarget', ({ sessionId }) => end(sessionId))
  browser.on('Target.targetDestroyed', ({ targetId }) => {
    sessions.delete(targetId)
    guests.gone(targetId)
    windows.detached(targetId)
  })
  // The browser runs commands in order, so the first window needn't wait for these answers.
  browser.tell('Target.setDiscoverTargets', { discover: true, filter: PAGES })
  browser.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: PAGES })
}
