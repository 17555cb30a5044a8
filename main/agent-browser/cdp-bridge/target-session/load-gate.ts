export type LoadHold = {
  /**
   * Settles at the end of the load that the browser's answer names, or of one that took its place; at the latest when the page has been
   * there for the cap, or when it is cancelled. Without a name, the next load counts.
   */
  ended: (loader?: string) => Promise<void>
  cancel: () => void
}

type FrameEvent = { frame?: { id?: string; loaderId?: string; parentId?: string }; frameId?: string }
type Arrival = { loader: string | undefined; hasEnded: boolean }

/**
 * Tells when the page's own frame has loaded. A page can carry a dozen frames of advertising, and any of them may stop while the title
 * is still on its way; so may the page that is being left, of which a busy browser tells late.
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
    /** Follows the next page until it is there and loaded. An older hold then ends only by its cap or its cancel. */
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
          // A server may take its time to answer; the page then needs as much as any other.
          timer = setTimeout(release, Math.min(capMs, latest - Date.now())).unref()
          look()
          return promise
        },
        cancel: release,
      }
    },
  }
}

/** The load that follows, by the answer to a navigation. None does for a step within the page, a download or what has failed. */
export function loaderOf(result: unknown): string | undefined {
  const { errorText, loaderId } = (result ?? {}) as { errorText?: string; loaderId?: string }
  return errorText ? undefined : loaderId
}
