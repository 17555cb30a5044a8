export type LoadHold = {
  /**
   * Settles when the load named by the browser's answer ends, or one that replaced it. Settles anyway once the page has been there for the
   * cap, or on cancel. Without a name, waits for the next load.
   */
  ended: (loader?: string) => Promise<void>
  cancel: () => void
}

type FrameEvent = { frame?: { id?: string; loaderId?: string; parentId?: string }; frameId?: string }
type Arrival = { loader: string | undefined; hasEnded: boolean }

/**
 * Reports when the page's main frame has loaded. Other frames don't count: a page may carry a dozen frames of ads, and any of them may
 * finish before the title has arrived. Neither does the page being left, whose events a busy browser sends late.
 */
export function createMainFrameLoadGate() {
  let mainFrame: string | undefined
  let pending: { arrivals: Arrival[]; look: () => void } | undefined
  return {
    observe(method: string, params: unknown): void {
      const { frame, frameId } = params as FrameEvent
      if (method === 'Page.frameNavigated' && frame?.id !== undefined && !frame.parentId) {
        mainFrame = frame.id
        pending?.arrivals.push({ loader: frame.loaderId, hasEnded: false })
      }
      const last = pending?.arrivals.at(-1)
      if (method !== 'Page.frameStoppedLoading' || frameId === undefined || frameId !== mainFrame || !last) return
      last.hasEnded = true
      pending?.look()
    },
    /** Waits for the next page to arrive and load. An earlier hold then ends only by its cap or its cancel. */
    nextMainFrameLoad(capMs: number): LoadHold {
      const { promise, resolve } = Promise.withResolvers<void>()
      const latest = Date.now() + 2 * capMs
      const arrivals: Arrival[] = []
      let isWanted: (arrival: Arrival) => boolean = () => false
      let timer: NodeJS.Timeout | undefined
      const own = { arrivals, look }
      function look() {
        const at = arrivals.findIndex(isWanted)
        if (at >= 0 && arrivals.slice(at).some(({ hasEnded }) => hasEnded)) release()
      }
      function release() {
        clearTimeout(timer)
        if (pending === own) pending = undefined
        resolve()
      }
      pending = own
      return {
        ended(wanted) {
          isWanted = ({ loader }) => wanted === undefined || loader === undefined || loader === wanted
          // A server may answer slowly. The cap counts from when the page arrives, so that a slow one gets as much time as any other.
          timer = setTimeout(release, Math.min(capMs, latest - Date.now())).unref()
          look()
          return promise
        },
        cancel: release,
      }
    },
  }
}

/** The load that a navigation's answer announces. There is none after a step within the page, a download or a failure. */
export function announcedLoaderId(result: unknown): string | undefined {
  const { errorText, loaderId } = (result ?? {}) as { errorText?: string; loaderId?: string }
  return errorText ? undefined : loaderId
}
