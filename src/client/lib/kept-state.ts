import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { atom, type WritableAtom } from 'jotai'
import { RESET } from 'jotai/utils'
import type { Api } from '../../shared/bridge.ts'
import { memberKey, memberOfKey, type KeptFile } from '../../shared/kept-files.ts'
import { api } from './bridge-api.ts'

export type KeptAtom<Value> = WritableAtom<Value, [Value | typeof RESET | ((before: Value) => Value)], void>
/** What this build makes of a kept value, or the default for one that it cannot use. */
export type ReadKept<Value> = (value: unknown, initial: Value) => Value

/** Where a window holds a kept value. */
const slotOf = (file: KeptFile, key: string): string => `${file}/${key}`

type Listener = (file: KeptFile, key: string, value: unknown) => void

/** This window's copy of what windows keep across launches. It is there before the first frame; the main process has the files. */
export function createKeptState(bridge: Api['keptState'] | undefined) {
  const listeners = new Set<Listener>()
  let copy: Map<string, unknown> | undefined

  function kept(): Map<string, unknown> {
    if (copy) return copy
    const held = new Map<string, unknown>()
    copy = held
    for (const [file, values] of Object.entries(bridge?.initial ?? {}))
      for (const [key, value] of Object.entries(values)) held.set(slotOf(file as KeptFile, key), value)
    bridge?.onChange((file, key, value) => {
      remember(file, key, value)
      for (const listener of Array.from(listeners)) listener(file, key, value)
    })
    return held
  }

  function remember(file: KeptFile, key: string, value: unknown) {
    if (value === undefined) kept().delete(slotOf(file, key))
    else kept().set(slotOf(file, key), value)
  }

  /** Without a value, the key goes. */
  function writeKept(file: KeptFile, key: string, value: unknown): void {
    remember(file, key, value)
    bridge?.set(file, key, value)
  }

  /** A kept value that is used once: it is gone afterwards. */
  function takeKept(file: KeptFile, key: string): unknown {
    const value = kept().get(slotOf(file, key))
    if (value !== undefined) writeKept(file, key, undefined)
    return value
  }

  function listen(listener: Listener): void {
    kept()
    listeners.add(listener)
  }

  /**
   * Holds what `current` answers, and reads it again when what it `concerns` changes elsewhere. From its first watcher or writer on it
   * does so for good: atoms are also read while nobody watches them.
   */
  function heldAtom<Held extends object>(options: {
    current: () => Held
    isSame: (one: Held, other: Held) => boolean
    concerns: (file: KeptFile, key: string) => boolean
  }): WritableAtom<Held | undefined, [Held?], void> {
    const { concerns, current, isSame } = options
    const value = atom<Held | undefined>(undefined)
    const held = atom(
      (get) => get(value),
      (get, set, written?: Held) => {
        const refresh = () => {
          const [before, now] = [get(value), current()]
          if (!before || !isSame(before, now)) set(value, now)
        }
        if (!get(value))
          listen((file, key) => {
            if (concerns(file, key)) refresh()
          })
        if (written) set(value, written)
        else refresh()
      },
    )
    held.onMount = (refresh) => refresh()
    return held
  }

  /** An atom whose value is kept under a key. Without `read`, a value of another kind than `initial` counts as none. */
  function keptAtom<Value>(file: KeptFile, key: string, initial: Value, read: ReadKept<Value> = ofSameKind): KeptAtom<Value> {
    const current = () => {
      const value = kept().get(slotOf(file, key))
      return value === undefined ? initial : read(value, initial)
    }
    const held = heldAtom({
      current: () => ({ value: current() }),
      isSame: (one, other) => deepEqual(one.value, other.value),
      concerns: (changedFile, changedKey) => changedFile === file && changedKey === key,
    })
    return atom(
      (get) => (get(held) ?? { value: current() }).value,
      (_get, set, next) => {
        const value = next === RESET ? initial : isUpdate(next) ? next(current()) : next
        writeKept(file, key, next === RESET ? undefined : value)
        set(held, { value })
      },
    )
  }

  /**
   * An atom whose members are kept one by one, so that windows that change different ones never undo each other's changes. A write
   * touches only what its writer changed in the value that it had seen.
   */
  function keptMembersAtom<Value>(options: {
    /** The file of each member. */
    fileOf: (member: string) => KeptFile
    key: string
    join: (members: ReadonlyMap<string, unknown>) => Value
    split: (value: Value) => ReadonlyMap<string, unknown>
  }): KeptAtom<Value> {
    const { fileOf, key, join, split } = options
    function current() {
      const members = new Map<string, unknown>()
      for (const [slot, value] of kept()) {
        const member = memberOfKey(key, slot.slice(slot.indexOf('/') + 1))
        if (member !== undefined && slot === slotOf(fileOf(member), memberKey(key, member))) members.set(member, value)
      }
      return { members, value: join(members) }
    }
    const held = heldAtom({
      current,
      isSame: (one, other) => sameMembers(one.members, other.members),
      concerns: (_file, changedKey) => memberOfKey(key, changedKey) !== undefined,
    })
    const seen = atom((get) => get(held) ?? current())
    return atom(
      (get) => get(seen).value,
      (get, set, next) => {
        const now = current()
        const base = next === RESET || isUpdate(next) ? now : get(seen)
        const changed = isUpdate(next) ? next(now.value) : next
        if (changed === now.value) return
        const wanted = changed === RESET ? new Map<string, unknown>() : split(changed)
        for (const member of base.members.keys())
          if (!wanted.has(member) && now.members.has(member)) writeKept(fileOf(member), memberKey(key, member), undefined)
        for (const [member, value] of wanted) {
          if (value === now.members.get(member)) continue
          const text = JSON.stringify(value)
          if (text === JSON.stringify(base.members.get(member)) || text === JSON.stringify(now.members.get(member))) continue
          writeKept(fileOf(member), memberKey(key, member), value)
        }
        set(held, current())
      },
    )
  }

  return {
    writeKept,
    takeKept,
    /** What every other window, also a closed one that can come back, keeps under a key of its own. */
    keptInOtherWindows: (key: string): unknown[] => bridge?.otherWindows(key) ?? [],
    keptAtom,
    keptMembersAtom,
  }
}

export const { keptInOtherWindows, keptAtom, keptMembersAtom } = createKeptState(api?.keptState)

const isUpdate = <Value>(next: Value | typeof RESET | ((before: Value) => Value)): next is (before: Value) => Value =>
  typeof next === 'function'

function ofSameKind<Value>(value: unknown, initial: Value): Value {
  return kindOf(value) === kindOf(initial) ? (value as Value) : initial
}
const kindOf = (value: unknown) => (value === null ? 'null' : Array.isArray(value) ? 'list' : typeof value)

const sameMembers = (one: ReadonlyMap<string, unknown>, other: ReadonlyMap<string, unknown>) =>
  one.size === other.size && one.entries().every(([member, value]) => other.has(member) && deepEqual(value, other.get(member)))
