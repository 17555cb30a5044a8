import { thisDisk, type Disk } from './disk/disk.ts'
import type { Found } from './disk/looks.ts'

/** Facts about a watched file; null while there is no regular file at its path. */
type HostFileFacts = { modifiedAt: number } | null

type Watch = {
  path: string
  intervalMs?: number
  disk?: Disk
}
type Watcher = { intervalMs: number; isTold: boolean; tell: (facts: HostFileFacts) => void }
type Poller = { watchers: Set<Watcher>; lookNow: () => void; end: () => void }

const WATCH_INTERVAL_MS = 1000

/** One for each file, shared by everybody who watches it. */
const pollers = new Map<string, Poller>()

/** Sends the facts about a file now and after each change, until the signal aborts. The file needn't exist yet. */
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

/** Looks at one file at regular intervals. A dead disk blocks only the watches of its own files. */
function startPoller(path: string, disk: Disk): Poller {
  const watchers = new Set<Watcher>()
  let last: Found | null = null
  let isLooking = false
  let timer: NodeJS.Timeout | undefined

  async function look() {
    clearTimeout(timer)
    if (isLooking) return
    isLooking = true
    // A file that can't be looked at counts as missing.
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

/** Also detects that another file with the same time has taken the place. */
const isSameFile = (one: Found | null, other: Found | null) =>
  one?.ino === other?.ino && one?.modifiedAt === other?.modifiedAt && one?.size === other?.size
