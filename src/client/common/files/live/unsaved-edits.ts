// Keeps what a person types until it is in the file. If the file can't be written, or the app ends too soon, the edits are offered again
// when the file is next opened. They are in the browser's storage until the file or that storage refuses them. Then the main process keeps
// them, and all windows name the file.

import { partsOfKeptName, type KeptEdits } from '../../../../shared/unsaved-edits.ts'
import { rpcClient } from '../../base/rpc/client.ts'
import { followMovedFiles, pathAfter, type Moved } from './moved-files.ts'
import { textFiles } from './text-files.ts'

export type UnsavedEdits = Omit<KeptEdits, 'id'>
type Kept = Omit<KeptEdits, 'base'>

type GetEdits = () => Omit<UnsavedEdits, 'hostPath'> | undefined

export type EditKeeper = {
  /**
   * Stores the result of the function. It is called a moment later, so that it never holds up a key press, and again soon if it returns
   * undefined.
   */
  keep: (edits: GetEdits) => void
  /** The file couldn't be saved. Its edits must now survive anything, until `forget`. */
  refused: () => void
  /** Everything is in the file. */
  forget: () => void
  /** The editor is closed. The next one is offered what is still stored. */
  end: () => void
}

const KEEP_EVERY_MS = 150
const EDITS = 'edits'
const BASES = 'bases'

/** Stores the unsaved edits of an open editor. */
export function createEditKeeper(name: string): EditKeeper {
  let hostPath = name
  const stopFollowing = followMovedFiles((moved) => (hostPath = nameAfter(moved, hostPath) ?? hostPath))
  const id = crypto.randomUUID()
  const ended = Promise.withResolvers<void>()
  void navigator.locks.request(lockOf(id), () => ended.promise)
  let next: GetEdits | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** What is stored: the version to which the edits were made, and whether its text is stored as well. */
  let stored: { baseVersion: string; hasBase: boolean } | undefined
  let isInApp = false
  let work: Promise<unknown> = openStore().catch(noStore)

  const inTurn = (next: () => Promise<unknown>) => {
    work = work.then(next).catch(noStore)
  }
  function moveToApp() {
    if (isInApp) return
    isInApp = true
    // The main process doesn't know the base yet.
    stored = undefined
  }
  function keepNext() {
    timer = undefined
    const kept = next?.()
    if (!kept) {
      if (next) keepSoon()
      return
    }
    next = undefined
    const { base, ...edits } = kept
    const isNewBase = edits.baseVersion !== stored?.baseVersion || (base !== undefined && !stored.hasBase)
    if (isNewBase) stored = { baseVersion: edits.baseVersion, hasBase: base !== undefined }
    const own = { id, hostPath, ...edits } satisfies Kept
    if (isInApp) return inTurn(() => rpcClient.unsavedEdits.keep.call({ ...own, ...(isNewBase && { base }) }))
    inTurn(async () => {
      try {
        await write(await openStore(), (transaction) => {
          transaction.objectStore(EDITS).put(own)
          if (!isNewBase) return
          if (base === undefined) transaction.objectStore(BASES).delete(id)
          else transaction.objectStore(BASES).put(base, id)
        })
      } catch {
        // The browser's storage is full or missing.
        moveToApp()
        await rpcClient.unsavedEdits.keep.call({ ...own, base })
      }
    })
  }
  const keepSoon = () => void (timer ??= setTimeout(keepNext, KEEP_EVERY_MS))

  return {
    keep(edits) {
      next = edits
      keepSoon()
    },
    refused: moveToApp,
    forget() {
      next = undefined
      if (!stored && !isInApp) return
      stored = undefined
      isInApp = false
      inTurn(() => remove(id))
    },
    end() {
      stopFollowing()
      clearTimeout(timer)
      keepNext()
      clearTimeout(timer)
      void work.then(() => ended.resolve())
    },
  }
}

export type LeftEdits = UnsavedEdits & {
  /** Call this when the edits were restored or declined. */
  settle: () => void
}

/** Reports the unsaved edits that earlier editors of a file left behind, each as soon as its editor is closed, until `signal` aborts. */
export async function followLeftEdits(hostPath: string, signal: AbortSignal, tell: (left: LeftEdits) => void): Promise<void> {
  try {
    const all = await Promise.allSettled([rpcClient.unsavedEdits.idsOf.call({ hostPath }), idsInBrowser(hostPath)])
    for (const id of new Set(all.flatMap((ids) => (ids.status === 'fulfilled' ? ids.value : [])))) {
      const offer = async () => {
        // What the main process keeps is newer than what the browser's storage still has.
        const left = (await rpcClient.unsavedEdits.get.call({ id }).catch(() => null)) ?? (await readInBrowser(id))
        if (!left || signal.aborted) return
        // Until the person decides, no other editor offers these edits.
        const decided = Promise.withResolvers<void>()
        signal.addEventListener('abort', () => decided.resolve(), { once: true })
        const settle = () => void remove(id).catch(noStore).then(decided.resolve)
        tell({ ...left, settle })
        await decided.promise
      }
      navigator.locks.request(lockOf(id), { signal }, offer).catch(noStore)
    }
  } catch {
    // Ignore this, like `noStore` below.
  }
}

/**
 * Saves what closed editors left behind, as on a full disk, into each file that nobody has changed since. The other edits wait until the
 * person opens their file, and are added to `outdated`, so that they aren't tried again.
 */
export async function saveLeftEdits(outdated: Set<string>): Promise<void> {
  for (const id of await rpcClient.unsavedEdits.savable.call()) {
    if (outdated.has(id)) continue
    // An open editor saves its edits itself, or offers those that an earlier one left.
    await navigator.locks.request(lockOf(id), { ifAvailable: true }, async (lock) => {
      const left = lock && (await rpcClient.unsavedEdits.get.call({ id }))
      if (left?.content === undefined) return
      const { baseVersion, content, hostPath } = left
      const { path } = partsOfKeptName(hostPath)
      const write = (place: string) => textFiles.write({ baseVersion, content, path: place })
      const written = await write(path).catch(async () => {
        const aside = await setAsideAt(path, baseVersion).catch(noStore)
        return aside === undefined ? undefined : write(aside).catch(noStore)
      })
      if (written?.ok) await remove(id)
      else if (written) outdated.add(id)
    })
  }
}

/** Where a sync service has put a version of a file whose next one it hasn't brought yet. */
async function setAsideAt(path: string, version: string): Promise<string | undefined> {
  if (!(await textFiles.isMissing(path))) return undefined
  return (await rpcClient.files.setAside.call({ path })).find((aside) => aside.version === version)?.path
}

const nameAfter = (moved: Moved, name: string): string | undefined => {
  const { kind, path } = partsOfKeptName(name)
  const now = pathAfter(moved, path)
  return now === undefined ? undefined : kind + now
}

/** What earlier editors left in the browser's storage follows their file. Every window does this, with the same result. */
followMovedFiles((moved) => {
  const follow = async () => {
    const db = await openStore()
    const left = await answerOf<Kept[]>(db.transaction(EDITS).objectStore(EDITS).getAll())
    const changed = left.flatMap((kept) => {
      const hostPath = nameAfter(moved, kept.hostPath)
      return hostPath === undefined ? [] : [{ ...kept, hostPath }]
    })
    if (changed.length) await write(db, (change) => changed.forEach((kept) => change.objectStore(EDITS).put(kept)))
  }
  follow().catch(noStore)
})

const lockOf = (id: string) => `unsaved-edits/${id}`
/** Ignores errors of both storages, and of waits that end with their editor. The text on screen is what counts. */
const noStore = () => {}

let opened: Promise<IDBDatabase> | undefined
/** Rejects on a full disk. If a write failed there, the browser would open a bubble that takes the keyboard, and no setting prevents that. */
async function openStore(): Promise<IDBDatabase> {
  const hasRoom = await rpcClient.unsavedEdits.hasBrowserRoom.call().catch(() => true)
  if (!hasRoom) throw new Error('The disk is full')
  opened ??= new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open('unsaved-edits', 1)
    request.addEventListener('upgradeneeded', () => {
      request.result.createObjectStore(EDITS, { keyPath: 'id' }).createIndex('hostPath', 'hostPath')
      request.result.createObjectStore(BASES)
    })
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error ?? new Error('No storage')))
  })
  opened.catch(() => (opened = undefined))
  return opened
}

function write(db: IDBDatabase, change: (transaction: IDBTransaction) => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const transaction = db.transaction([EDITS, BASES], 'readwrite', { durability: 'relaxed' })
    transaction.addEventListener('complete', () => resolve())
    transaction.addEventListener('abort', () => reject(transaction.error ?? new Error('Not stored')))
    change(transaction)
    transaction.commit()
  })
}

const idsInBrowser = async (hostPath: string): Promise<string[]> => {
  const all = (await openStore()).transaction(EDITS).objectStore(EDITS).index('hostPath').getAll(hostPath)
  return (await answerOf<Kept[]>(all)).map(({ id }) => id)
}

async function readInBrowser(id: string): Promise<UnsavedEdits | undefined> {
  const transaction = (await openStore()).transaction([EDITS, BASES])
  const [kept, base] = await Promise.all([
    answerOf<Kept | undefined>(transaction.objectStore(EDITS).get(id)),
    answerOf<string | undefined>(transaction.objectStore(BASES).get(id)),
  ])
  return kept && { ...kept, base }
}

/** Removes edits from both storages. Each may have some, and one of them may refuse. */
async function remove(id: string): Promise<void> {
  const inBrowser = async () =>
    write(await openStore(), (transaction) => {
      transaction.objectStore(EDITS).delete(id)
      transaction.objectStore(BASES).delete(id)
    })
  await Promise.allSettled([rpcClient.unsavedEdits.forget.call({ id }), inBrowser()])
}

const answerOf = <Answer>(request: IDBRequest): Promise<Answer> =>
  new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result as Answer))
    request.addEventListener('error', () => reject(request.error ?? new Error('Not read')))
  })
