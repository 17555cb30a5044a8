import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { fileVersionOf } from '../../src/shared/app-files.ts'
import { isMissing } from '../base/files/identity.ts'
import { isOnSilentDisk } from '../base/disks/silent-disks.ts'
import { hasUnreadableName, whyFailed } from './actions/why-failed.ts'
import { thisDisk, type Disk } from './disk/disk.ts'

/** Facts about a watched file; null while there is no regular file at its path. */
type HostFileFacts = {
  modifiedAt?: number
  /** The file's state, as in its address (`fileVersionOf`). */
  version?: string
  /** Why nothing more is known right now, as the second half of a sentence. The other facts are the last known ones. */
  trouble?: string
} | null
/** Another file with the same facts can take the place. */
type Seen = { facts: HostFileFacts; ino?: number }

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
  let last: Seen = { facts: null }
  let isLooking = false
  let timer: NodeJS.Timeout | undefined

  async function look() {
    clearTimeout(timer)
    if (isLooking) return
    isLooking = true
    const seen = await lookAt(path, last, disk)
    isLooking = false
    const isOther = !deepEqual(seen, last)
    last = seen
    for (const watcher of watchers) {
      if (watcher.isTold && !isOther) continue
      watcher.isTold = true
      watcher.tell(seen.facts)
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

async function lookAt(path: string, last: Seen, disk: Disk): Promise<Seen> {
  try {
    const found = await disk.look('regularFile', { at: path })
    return found ? { facts: { modifiedAt: found.modifiedAt, version: fileVersionOf(found) }, ino: found.ino } : { facts: null }
  } catch (failure) {
    const error = isMissing(failure) && isOnSilentDisk(path) ? withCode('ENODEV', `the disk of ${path} is away`) : failure
    if (isMissing(error) && !hasUnreadableName(path)) return { facts: null }
    // A disk that is away or doesn't answer may still have the file.
    return { ...last, facts: { ...last.facts, trouble: await whyFailed(error, path, 'read') } }
  }
}
