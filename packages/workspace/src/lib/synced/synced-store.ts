import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { makeFolderInData } from '../files/data-folder.ts'
import { keptByNameOnly } from '../files/found-files.ts'
import { holdWithin, openPlace, placeInHeldFolder } from '../files/held-folder.ts'
import { codeOf } from '../files/own-file.ts'
import { withReserve } from '../files/reserve.ts'
import { inTurn } from '../files/turns.ts'
import { watchDevices } from '../files/watch-devices.ts'
import { withHandle } from '../files/whole-lines.ts'
import { syncDirectory } from '../files/write-once.ts'
import { checkDomain, TEXT_FIELDS } from './domains.ts'
import { SyncedFold } from './synced-fold.ts'
import { APPEND_FLAGS, isSyncedFile, keepWritable, ownSyncedFile, syncedFiles, type SyncedPlace } from './synced-files.ts'
import { textToAppend, recordsFor, type SyncedOp } from './synced-lines.ts'

export type SyncedStore = {
  get: (key: string) => unknown
  entries: (prefix?: string) => Map<string, unknown>
  /** Whether a device deleted the key. False if the key was never set or its file hasn't arrived. */
  isDeleted: (key: string) => boolean
  /** Resolves with the changed keys once the changes are on disk and visible in the store. */
  apply: (ops: readonly SyncedOp[]) => Promise<string[]>
  /** Calls back after each change, whichever device made it. Returns a function that unsubscribes. */
  subscribe: (listener: () => void) => () => void
  /** Checks the devices' files for changes now. */
  look: () => Promise<void>
  close: () => void
}

type Opening = SyncedPlace & {
  domain: string
  /** False for a store that is read once. */
  watch?: boolean
  /** Called if another device's changes can't be read. The store continues without them. */
  onError?: (error: unknown) => void
  tryAgainMs?: number
}

/** Sync services write several files at once. Wait this long and check them together. */
const SETTLE_MS = 50
/** Files locked by another program are read again after this time, because nothing announces when they become available. */
const TRY_AGAIN_MS = 10_000

/** Opens a store that every computer of the workspace shares, each writing a file of its own. */
export async function openSyncedStore({
  device,
  devicesDir,
  domain,
  watch = true,
  onError = () => {},
  tryAgainMs = TRY_AGAIN_MS,
}: Opening): Promise<SyncedStore> {
  checkDomain(domain)
  const fold = new SyncedFold(TEXT_FIELDS[domain])
  const listeners = new Set<() => void>()
  const lastSeen = new Map<string, string>()
  const own = ownSyncedFile({ device, devicesDir, domain })
  let closed = false

  const take = (file: string, bytes: Uint8Array) => {
    if (!fold.add(file, bytes).size) return
    for (const listener of Array.from(listeners)) {
      try {
        listener()
      } catch (error) {
        // The change is already written, so a failing listener must not undo it.
        onError(error)
      }
    }
  }

  const unreadable = new Set<string>()
  let trying: NodeJS.Timeout | undefined
  const notRead = (file: string, error: unknown) => {
    if (codeOf(error) === 'ENOENT') return
    if (!unreadable.has(file)) onError(error)
    unreadable.add(file)
    if (closed) return
    trying ??= setTimeout(() => {
      trying = undefined
      void look()
    }, tryAgainMs).unref()
  }

  async function readAgain(file: string) {
    try {
      const stats = await stat(file)
      const seen = `${stats.size} ${stats.mtimeMs}`
      if (lastSeen.get(file) === seen) return
      lastSeen.set(file, seen)
      const read = async () => {
        try {
          take(file, await readWhole(file, devicesDir))
          unreadable.delete(file)
        } catch (error) {
          lastSeen.delete(file)
          throw error
        }
      }
      // Don't wait for a download, which may take until the computer is online again.
      if (keptByNameOnly(stats)) void inTurn(`download ${devicesDir}`, read).catch((error) => notRead(file, error))
      else await read()
    } catch (error) {
      notRead(file, error)
    }
  }

  let looking: Promise<void> | undefined
  let again = false
  async function lookNow() {
    do {
      again = false
      await Promise.all(syncedFiles(devicesDir, domain).map(readAgain))
    } while (again && !closed)
    looking = undefined
  }
  // A check that is already running may have missed the latest change, so run another one after it.
  const look = async () => {
    if (closed) return
    again = looking !== undefined
    await (looking ??= lookNow())
  }

  async function write(ops: readonly SyncedOp[]) {
    // First read all changes that have arrived, even unannounced ones, so that this one counts as newer.
    await look()
    const held = await readWhole(own, devicesDir).catch((error) => {
      if (codeOf(error) === 'ENOENT') return Buffer.alloc(0)
      throw error
    })
    take(own, held)
    const lines = recordsFor(ops, {
      newest: (key) => fold.newest(key),
      seen: (key) => fold.seen(key),
      device,
      now: Date.now(),
      equal: isDeepStrictEqual,
    })
    if (!lines.length) return []
    const text = textToAppend(held, lines)
    keepWritable(own, held, devicesDir)
    await append(own, devicesDir, text, held.length === 0)
    take(own, Buffer.concat([held, Buffer.from(text)]))
    return lines.map(({ key }) => key)
  }

  let settle: NodeJS.Timeout | undefined
  const lookSoon = () => {
    settle ??= setTimeout(() => {
      settle = undefined
      void look()
    }, SETTLE_MS).unref()
  }
  // Start watching before the first check, so that no change is missed in between.
  const isOurs = (name: string) => isSyncedFile(name, domain)
  const stop = watch ? watchDevices({ devicesDir, isOurs, onChange: lookSoon, onError, persistent: false }) : () => {}
  await look()

  return {
    get(key) {
      const line = fold.newest(key)
      return line?.t === 'set' ? line.value : undefined
    },
    entries: (prefix) => fold.entries(prefix),
    isDeleted: (key) => fold.newest(key)?.t === 'del',
    apply: (ops) => inTurn(own, () => withReserve(own, () => write(ops))),
    subscribe(listener) {
      const told = () => listener()
      listeners.add(told)
      return () => listeners.delete(told)
    },
    look,
    close() {
      closed = true
      clearTimeout(settle)
      clearTimeout(trying)
      stop()
    },
  }
}

const readWhole = (file: string, devicesDir: string) => withHandle(file, { ownFolder: devicesDir }, (handle) => handle.readFile())

async function append(file: string, devicesDir: string, text: string, isNew: boolean) {
  const folder = path.dirname(file)
  await makeFolderInData(devicesDir)
  using held = holdWithin(path.dirname(devicesDir), folder, { make: true })
  const handle = await openPlace(placeInHeldFolder(held, path.basename(file)), APPEND_FLAGS, 0o666)
  try {
    await handle.writeFile(text)
    await handle.sync()
  } finally {
    await handle.close()
  }
  if (isNew) await syncDirectory(folder)
}
