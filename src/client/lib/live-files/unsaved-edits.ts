// Keeps what a person types until it is in the file. If the file can't be written, or the app ends too soon, the edits are offered again
// when the file is next opened.

import { followMovedFiles, pathAfter, type Moved } from './moved-files.ts'

/** Edits to one version of a file that haven't been saved to it. */
export type UnsavedEdits = {
  hostPath: string
  /** The text to which the edits were made, if it is worth storing. */
  base?: string
  baseVersion: string
  /** In the format of the editor that made them. */
  edits: unknown
}
type Kept = Omit<UnsavedEdits, 'base'> & { id: string }

type GetEdits = () => Omit<UnsavedEdits, 'hostPath'> | undefined

export type EditKeeper = {
  /**
   * Stores the result of the function. It is called a moment later, so that it never holds up a key press, and again soon if it returns
   * undefined.
   */
  keep: (edits: GetEdits) => void
  /** Everything is in the file. */
  forget: () => void
  /** The editor is closed. The next one is offered what is still stored. */
  end: () => void
}

const KEEP_EVERY_MS = 150
/** Editors whose edits have a format of their own keep them under a name that begins with their kind. */
const NAME = /^((?:table|drawing|page editor): ?)?(.*)$/s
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
  let work: Promise<unknown> = openStore()

  const store = (change: (transaction: IDBTransaction) => void) => {
    work = work.then(async () => write(await openStore(), change)).catch(noStore)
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
    store((transaction) => {
      transaction.objectStore(EDITS).put({ id, hostPath, ...edits } satisfies Kept)
      if (!isNewBase) return
      if (base === undefined) transaction.objectStore(BASES).delete(id)
      else transaction.objectStore(BASES).put(base, id)
    })
  }
  const keepSoon = () => void (timer ??= setTimeout(keepNext, KEEP_EVERY_MS))

  return {
    keep(edits) {
      next = edits
      keepSoon()
    },
    forget() {
      next = undefined
      if (!stored) return
      stored = undefined
      store((transaction) => remove(transaction, id))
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
    const db = await openStore()
    const all = await answerOf<Kept[]>(db.transaction(EDITS).objectStore(EDITS).index('hostPath').getAll(hostPath))
    for (const { id } of all) {
      const offer = async () => {
        const transaction = db.transaction([EDITS, BASES])
        const kept = answerOf<Kept | undefined>(transaction.objectStore(EDITS).get(id))
        const base = answerOf<string | undefined>(transaction.objectStore(BASES).get(id))
        const left = await kept
        if (!left || signal.aborted) return
        // Until the person decides, no other editor offers these edits.
        const decided = Promise.withResolvers<void>()
        signal.addEventListener('abort', () => decided.resolve(), { once: true })
        const settle = () =>
          void write(db, (change) => remove(change, id))
            .catch(noStore)
            .then(decided.resolve)
        tell({ ...left, base: await base, settle })
        await decided.promise
      }
      navigator.locks.request(lockOf(id), { signal }, offer).catch(noStore)
    }
  } catch {
    // Ignore this, like `noStore` below.
  }
}

const nameAfter = (moved: Moved, name: string): string | undefined => {
  const [, kind = '', hostPath = ''] = NAME.exec(name) ?? []
  const now = pathAfter(moved, hostPath)
  return now === undefined ? undefined : kind + now
}

/** What earlier editors left follows their file. Every window does this, with the same result. */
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
/**
 * Ignores errors of the browser's storage, which may be full or missing, and of waits that end with their editor. The text on screen is
 * what counts.
 */
const noStore = () => {}

let opened: Promise<IDBDatabase> | undefined
function openStore(): Promise<IDBDatabase> {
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

function remove(transaction: IDBTransaction, id: string) {
  transaction.objectStore(EDITS).delete(id)
  transaction.objectStore(BASES).delete(id)
}

const answerOf = <Answer>(request: IDBRequest): Promise<Answer> =>
  new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result as Answer))
    request.addEventListener('error', () => reject(request.error ?? new Error('Not read')))
  })
