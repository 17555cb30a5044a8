export type LoadHold = {
  /** Settles at the end of the load, after the cap, or when it is cancelled. */
  promise: Promise<void>
  cancel: () => void
}

type FrameEvent = { frame?: { id?: string; parentId?: string }; frameId?: string }

/**
 * Tells when the page's own frame has loaded. A page can carry a dozen frames of advertising, and any of them may stop while the title
 * is still on its way; so may the page that is being left.
 */
export function createMainFrameLoadGate() {
  let mainFrame: string | undefined
  let pending: { hasArrived: boolean; release: () => void } | undefined
  return {
    observe(method: string, params: unknown): void {
      const { frame, frameId } = params as FrameEvent
      if (method === 'Page.frameNavigated' && frame?.id !== undefined && !frame.parentId) {
        mainFrame = frame.id
        if (pending) pending.hasArrived = true
      }
      if (method === 'Page.frameStoppedLoading' && frameId !== undefined && frameId === mainFrame && pending?.hasArrived) pending.release()
    },
    /** Holds until the next page is there and loaded. An older hold then ends only by its cap or its cancel. */
    nextMainFrameLoad(capMs: number): LoadHold {
      const { promise, resolve } = Promise.withResolvers<void>()
      const timer = setTimeout(() => release(), capMs).unref()
      const own = { hasArrived: false, release }
      function release() {
        clearTimeout(timer)
        if (pending === own) pending = undefined
        resolve()
      }
      pending = own
      return { promise, cancel: release }
    },
  }
}

/** Whether the answer to a navigation says that a load follows. None does for a step within the page, a download or what has failed. */
export function hasLoaderId(result: unknown): boolean {
  const { errorText, loaderId } = (result ?? {}) as { errorText?: string; loaderId?: string }
  return loaderId !== undefined && !errorText
}
