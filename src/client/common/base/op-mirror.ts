import { atom } from 'jotai'
import { ulid } from 'ulid'
import type { OpChannel } from '../../../shared/bridge.ts'
import type { Acks, OpBatch } from '../../../shared/op-batches.ts'

/** Identifies this window among those that send ops. New at each load. */
const CLIENT = ulid()

type Acked = { acks: Acks }
export type MirrorBridge<Snapshot extends Acked, Op> = OpChannel<Snapshot, OpBatch<Op>>
/** What a window knows of a store, and its own batches that the store hasn't applied yet, oldest first. */
type Sync<Snapshot extends Acked, Op> = { confirmed: Snapshot; pending: OpBatch<Op>[] }

/**
 * A main process store as this window shows it: the newest snapshot with the window's own changes on top. These show at once. Changes by
 * other windows go underneath, since the main process will apply this window's changes after them.
 */
export function createOpMirror<Snapshot extends Acked, Op, Shown>(
  bridge: MirrorBridge<Snapshot, Op>,
  /** Applies ops by the same rules as the store. */
  show: (snapshot: Snapshot, ops: readonly Op[]) => Shown,
  client = CLIENT,
) {
  type Held = Sync<Snapshot, Op>
  const listeners = new Set<() => void>()
  let newest = bridge.initial
  let seq = 0
  bridge.onChange((snapshot) => {
    newest = snapshot
    for (const listener of Array.from(listeners)) listener()
  })
  const upToDate = (sync: Held | undefined): Held => rebaseMirror(sync ?? { confirmed: newest, pending: [] }, newest, client)
  const shownOf = ({ confirmed, pending }: Held) =>
    show(
      confirmed,
      pending.flatMap(({ ops }) => ops),
    )

  const syncAtom = atom<Held | undefined>(undefined)
  syncAtom.onMount = (set) => {
    const rebase = () => set(upToDate)
    rebase()
    listeners.add(rebase)
    return () => void listeners.delete(rebase)
  }

  return {
    shownAtom: atom((get) => shownOf(get(syncAtom) ?? upToDate(undefined))),
    /**
     * Shows ops at once, and settles when the store has applied and written them. If the store refuses them, they are removed again and
     * this rejects. A function can be passed to create the ops from the current state.
     */
    applyOpsAtom: atom(null, async (get, set, given: readonly Op[] | ((shown: Shown) => readonly Op[])) => {
      const sync = upToDate(get(syncAtom))
      const ops = typeof given === 'function' ? given(shownOf(sync)) : given
      if (!ops.length) return
      const batch: OpBatch<Op> = { client, ops: Array.from(ops), seq: ++seq }
      set(syncAtom, { ...sync, pending: [...sync.pending, batch] })
      try {
        await bridge.apply(batch)
      } catch (error) {
        set(syncAtom, (now) => now && { ...now, pending: now.pending.filter((each) => each !== batch) })
        throw error
      }
    }),
  }
}

/** Updates the sync to a newer snapshot, and removes the batches that it acknowledges. */
function rebaseMirror<Snapshot extends Acked, Op>(
  { pending }: Sync<Snapshot, Op>,
  snapshot: Snapshot,
  client = CLIENT,
): Sync<Snapshot, Op> {
  const applied = snapshot.acks[client] ?? 0
  return { confirmed: snapshot, pending: pending.filter(({ seq }) => seq > applied) }
}

/** Replaces the main process's store with one in this page's memory, for pages without a main process. */
export function memoryMirrorBridge<Snapshot extends Acked, Op>(
  initial: Snapshot,
  apply: (snapshot: Snapshot, ops: readonly Op[]) => Snapshot,
): MirrorBridge<Snapshot, Op> & { reset(next: Omit<Snapshot, 'acks'>): void } {
  const listeners = new Set<(snapshot: Snapshot) => void>()
  let snapshot = initial
  const tell = () => {
    for (const listener of Array.from(listeners)) listener(snapshot)
  }
  return {
    get initial() {
      return snapshot
    },
    onChange(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    async apply({ client, ops, seq }) {
      snapshot = { ...apply(snapshot, ops), acks: { ...snapshot.acks, [client]: seq } }
      // The main process would never answer synchronously either.
      await Promise.resolve()
      tell()
    },
    reset(next) {
      snapshot = { ...snapshot, ...next }
      tell()
    },
  }
}
