/** The minimum time between two reloads because of a closed port. */
const RELOAD_SPACING_MS = 60_000
/** When the window last reloaded because of a closed port. Kept in session storage, which survives reloads of its own window only. */
export const RELOADED_FOR_PORT_KEY = 'rpc.reloadedForClosedPort'
/** "1" until the reloaded page has reported the closed port. */
export const CLOSED_PORT_TO_REPORT_KEY = 'rpc.closedPortToReport'

type PageOfPort = {
  storage: Pick<Storage, 'getItem' | 'setItem'>
  now: () => number
  reload: () => void
  /** Keeps the window as it is, without a connection. */
  stay: (error: Error) => void
}

/**
 * Decides what a window does when its connection to the main process closes. Open calls and streams would never be answered, so the page
 * reloads. If the port closes again soon after that, the page stays, since it might reload for ever.
 */
export function answerClosedPort({ storage, now, reload, stay }: PageOfPort): void {
  const since = now() - Number(storage.getItem(RELOADED_FOR_PORT_KEY) ?? 0)
  // If the clock was set back, this time is meaningless.
  if (since >= 0 && since <= RELOAD_SPACING_MS) {
    stay(new Error("The window's RPC port closed again within a minute of a reload"))
    return
  }
  storage.setItem(RELOADED_FOR_PORT_KEY, String(now()))
  storage.setItem(CLOSED_PORT_TO_REPORT_KEY, '1')
  reload()
}
