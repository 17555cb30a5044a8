import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { watchOne } from '../../files/watch-devices.ts'

type Watching = {
  /** How many levels of folders below the folder count. */
  depth: number
  /** How often it is read without any event: not every file system tells of changes. */
  recheckMs: number
}

const SETTLE_MS = 200
/** Folders whose content is large and nobody's own. */
const UNWATCHED_NAMES: ReadonlySet<string> = new Set(['.git', 'node_modules'])
const GONE = 'gone'

/**
 * Calls back whenever something below a folder changes, also when the folder goes or comes back, and once as
 * the watch stands: whoever read before may have missed something. It has no use for what the events say: a
 * change counts when names, sizes or times differ. Answers its stop.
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
      // The next folder on the way to a missing one may have come.
      if (found === GONE) watch([await nearestThere(folder)])
      if (found === state || isStopped) continue
      state = found
      if (found !== GONE) watch([folder, ...folders])
      // Something may have changed before the watches stood.
      isAsked = true
      onChange()
    }
  }

  function watch(folders: readonly string[]) {
    for (const stop of watches) stop()
    watches = isStopped ? [] : folders.map((each) => watchOne(each, { persistent: false }, readSoon, readSoon))
  }

  const rechecking = setInterval(read, recheckMs).unref()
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
  // A folder's own times move with what is below the depth that counts.
  return stats && !stats.isDirectory() ? `${file} ${stats.size} ${stats.mtimeMs}` : file
}

async function entriesOf(folder: string) {
  const names: string[] = await readdir(folder).catch(() => [])
  return names.toSorted()
}

/** The folders below a folder, to so many levels; one that cannot be listed has none. */
async function foldersIn(folder: string, depth: number): Promise<string[]> {
  if (depth <= 0) return []
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const own = entries.filter((entry) => entry.isDirectory() && !UNWATCHED_NAMES.has(entry.name)).map(({ name }) => path.join(folder, name))
  const below = await Promise.all(own.map(async (each) => [each, ...(await foldersIn(each, depth - 1))]))
  return below.flat()
}

/** The folder in which a missing one, or a folder on the way to it, will appear. */
async function nearestThere(folder: string): Promise<string> {
  const parent = path.dirname(folder)
  const stats = await stat(parent).catch(() => undefined)
  return stats?.isDirectory() || parent === folder ? parent : nearestThere(parent)
}
