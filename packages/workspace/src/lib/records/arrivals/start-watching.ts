import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { watchOne } from '../../files/watch-devices.ts'

type Watching = {
  /** How many levels of subfolders to watch. */
  depth: number
  /** How often to check without an event, because not every file system reports changes. By default, only events count. */
  recheckMs?: number
}

const SETTLE_MS = 200
/** Large folders whose contents people don't edit. */
const UNWATCHED_NAMES: ReadonlySet<string> = new Set(['.git', 'node_modules'])
const GONE = 'gone'

/**
 * Calls `onChange` whenever something in a folder changes, including when the folder itself disappears or returns. Also calls it once when
 * watching has started, because something may have changed after the caller last read the folder. Ignores the details of events; a change
 * counts if names, sizes or times differ. Returns a function that stops watching.
 */
export function startWatching(folder: string, { depth, recheckMs }: Watching, onChange: () => void): () => void {
  let state: string | undefined
  let reading: Promise<void> | undefined
  let isAsked = false
  let isStopped = false
  let watches: (() => void)[] = []
  let settling: NodeJS.Timeout | undefined

  const read = () => {
    isAsked = true
    reading ??= readWhileAsked().finally(() => {
      reading = undefined
    })
  }
  const readSoon = () => {
    if (isStopped) return
    clearTimeout(settling)
    settling = setTimeout(read, SETTLE_MS).unref()
  }

  async function readWhileAsked() {
    while (isAsked && !isStopped) {
      isAsked = false
      const [found, folders] = await Promise.all([stateOf(folder, depth), foldersIn(folder, depth)])
      // The folder is missing. Watch the nearest parent that exists, in which the next folder on the path will appear.
      if (found === GONE) watch([await nearestThere(folder)])
      if (found === state || isStopped) continue
      state = found
      if (found !== GONE) watch([folder, ...folders])
      // Check again, in case something changed before the watchers were ready.
      isAsked = true
      onChange()
    }
  }

  function watch(folders: readonly string[]) {
    for (const stop of watches) stop()
    watches = isStopped ? [] : folders.map((each) => watchOne(each, { persistent: false }, readSoon, readSoon))
  }

  const rechecking = recheckMs === undefined ? undefined : setInterval(read, recheckMs).unref()
  read()
  return () => {
    isStopped = true
    clearInterval(rechecking)
    clearTimeout(settling)
    watch([])
  }
}

async function stateOf(folder: string, depth: number): Promise<string> {
  const there = await stat(folder).catch(() => undefined)
  if (!there?.isDirectory()) return GONE
  const folders = [folder, ...(await foldersIn(folder, depth))]
  const lines = await Promise.all(folders.map(async (each) => (await entriesOf(each)).map((name) => lineOf(path.join(each, name)))))
  return (await Promise.all(lines.flat())).join('\n')
}

async function lineOf(file: string): Promise<string> {
  const stats = await stat(file).catch(() => undefined)
  // A folder's times also change with contents below the watched depth, so they are ignored.
  return stats && !stats.isDirectory() ? `${file} ${stats.size} ${stats.mtimeMs}` : file
}

async function entriesOf(folder: string) {
  const names: string[] = await readdir(folder).catch(() => [])
  return names.toSorted()
}

/** The subfolders of a folder, up to the given depth. Empty if it can't be read. */
async function foldersIn(folder: string, depth: number): Promise<string[]> {
  if (depth <= 0) return []
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const own = entries.filter((entry) => entry.isDirectory() && !UNWATCHED_NAMES.has(entry.name)).map(({ name }) => path.join(folder, name))
  const below = await Promise.all(own.map(async (each) => [each, ...(await foldersIn(each, depth - 1))]))
  return below.flat()
}

/** The nearest existing parent of a missing folder. */
async function nearestThere(folder: string): Promise<string> {
  const parent = path.dirname(folder)
  const stats = await stat(parent).catch(() => undefined)
  return stats?.isDirectory() || parent === folder ? parent : nearestThere(parent)
}
