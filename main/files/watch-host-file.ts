import { thisDisk, type Disk } from './disk/disk.ts'
import type { Found } from './disk/looks.ts'

/** Facts of a watched file; null while no regular file is at its path. */
type HostFileFacts = { modifiedAt: number } | null

type Watch = {
  path: string
  /** How often the file is looked at. */
  intervalMs?: number
  disk?: Disk
}
type Watcher = { intervalMs: number; isTold: boolean; tell: (facts: HostFileFacts) => void }
type Poller = { watchers: Set<Watcher>; lookNow: () => void; end: () => void }

const WATCH_INTERVAL_MS = 1000

/** One for each file, however many follow it. */
const pollers = new Map<string, Poller>()

/** The facts of a file at once, and again after each change, until the signal. It waits for a file that is not there yet. */
export async function* watchHostFile(
  { disk = thisDisk, intervalMs = WATCH_INTERVAL_MS, path }: Watch,
  signal: AbortSignal,
): AsyncGenerator<HostFileFacts, void, void> {
  let news: { facts: HostFileFacts } | undefined
  let wake = () => {}
  const watcher: Watcher = {
    intervalMs,
    isTold: false,
    tell(facts) {
      news = { facts }
      wake()
    },
  }
  const poller = pollers.get(path) ?? startPoller(path, disk)
  const stop = () => wake()
  signal.addEventListener('abort', stop)
  poller.watchers.add(watcher)
  poller.lookNow()
  try {
    while (!signal.aborted) {
      if (!news) await new Promise<void>((resolve) => (wake = resolve))
      if (signal.aborted || !news) continue
      const { facts } = news
      news = undefined
      yield facts
    }
  } finally {
    signal.removeEventListener('abort', stop)
    poller.watchers.delete(watcher)
    if (!poller.watchers.size) poller.end()
  }
}

/** Looks at one file again and again. A disk that is gone holds up none but its own watches. */
function startPoller(path: string, disk: Disk): Poller {
  const watchers = new Set<Watcher>()
  let last: Found | null = null
  let isLooking = false
  let timer: NodeJS.Timeout | undefined

  async function look() {
    clearTimeout(timer)
    if (isLooking) return
    isLooking = true
    // Whatever can't be looked at counts as not there.
    const found = await disk.look('regularFile', { at: path }).catch(() => null)
    isLooking = false
    const isOther = !isSameFile(found, last)
    last = found
    for (const watcher of watchers) {
      if (watcher.isTold && !isOther) continue
      watcher.isTold = true
      watcher.tell(found && { modifiedAt: found.modifiedAt })
    }
    if (watchers.size) timer = setTimeout(() => void look(), Math.min(...Array.from(watchers, ({ intervalMs }) => intervalMs))).unref()
  }

  const poller: Poller = {
    watchers,
    lookNow: () => void look(),
    end() {
      clearTimeout(timer)
      if (pollers.get(path) === poller) pollers.delete(path)
    },
  }
  pollers.set(path, poller)
  return poller
}

/** Also a file that took the place of another with the same time is a change. */
const isSameFile = (one: Found | null, other: Found | null) =>
  one?.ino === other?.ino && one?.modifiedAt === other?.modifiedAt && one?.size === other?.size
