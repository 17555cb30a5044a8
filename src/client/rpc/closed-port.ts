/** The shortest time between two reloads for a closed port. */
const RELOAD_SPACING_MS = 60_000
/** Session storage, which outlives reloads of its window only: when the window last reloaded for a closed port. */
export const RELOADED_FOR_PORT_KEY = 'rpc.reloadedForClosedPort'
/** "1" while the page that came of such a reload still has to report it. */
export const CLOSED_PORT_TO_REPORT_KEY = 'rpc.closedPortToReport'

type PageOfPort = {
  storage: Pick<Storage, 'getItem' | 'setItem'>
  now: () => number
  reload: () => void
  /** The window stays as it is, without a connection. */
  stay: (error: Error) => void
}

/**
 * What a window does when its connection to the main process dies: calls and streams on it never answer again, so the page
 * begins anew. A port that closes again soon after would have it reload for ever, so then it stays.
 */
export function answerClosedPort({ storage, now, reload, stay }: PageOfPort): void {
  const since = now() - Number(storage.getItem(RELOADED_FOR_PORT_KEY) ?? 0)
  // A clock that was set back says nothing.
  if (since >= 0 && since <= RELOAD_SPACING_MS) {
    stay(new Error("The window's RPC port closed again within a minute of a reload"))
    return
  }
  storage.setItem(RELOADED_FOR_PORT_KEY, String(now()))
  storage.setItem(CLOSED_PORT_TO_REPORT_KEY, '1')
  reload()
}
