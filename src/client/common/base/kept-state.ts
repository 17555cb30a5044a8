import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { atom, type WritableAtom } from 'jotai'
import { RESET } from 'jotai/utils'
import type { Api } from '../../../shared/bridge.ts'
import { memberKey, memberOfKey, type KeptFile } from '../../../shared/kept-files.ts'
import { api } from './bridge-api.ts'

export type KeptAtom<Value> = WritableAtom<Value, [Value | typeof RESET | ((before: Value) => Value)], void>
/** Converts a stored value to one that this build can use, or returns the default. */
export type ReadKept<Value> = (value: unknown, initial: Value) => Value

/** The name under which a window holds a stored value. */
const slotOf = (file: KeptFile, key: string): string => `${file}/${key}`

type Listener = (file: KeptFile, key: string, value: unknown) => void

/**
 * Creates this window's copy of the state that windows keep between launches. It is available before the first frame. The main process
 * manages the files.
 */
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

  /** Without a value, removes the key. */
  function writeKept(file: KeptFile, key: string, value: unknown): void {
    remember(file, key, value)
    bridge?.set(file, key, value)
  }

  /** Returns a stored value and removes it, so that it is only used once. */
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
   * Creates an atom that holds the result of `current`, and updates it when a value that it `concerns` changes elsewhere. Starts with the
   * first subscriber or write and never stops, since atoms are also read without a subscriber.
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

  /** Creates an atom whose value is stored under a key. Without `read`, a stored value of another type than `initial` is ignored. */
  function keptAtom<Value>(file: KeptFile, key: string, initial: Value, read: ReadKept<Value> = ofSameKind): KeptAtom<Value> {
    const slot = slotOf(file, key)
    /** Keep the result, since `read` may create new objects, and everything that uses the value would then render again. */
    let last: { stored: unknown; value: Value } | undefined
    const current = () => {
      const stored = kept().get(slot)
      if (stored === undefined) return initial
      if (last?.stored !== stored) last = { stored, value: read(stored, initial) }
      return last.value
    }
    const held = heldAtom({
      current: () => ({ value: current() }),
      isSame: (one, other) => deepEqual(one.value, other.value),
      concerns: (changedFile, changedKey) => changedFile === file && changedKey === key,
    })
    return atom(
      (get) => (get(held) ?? { value: current() }).value,
      (_get, set, next) => {
        const before = current()
        const value = next === RESET ? initial : isUpdate(next) ? next(before) : next
        // A value that isn't stored yet is written even if it is the initial one.
        if (next !== RESET && value === before && kept().has(slot)) return
        last = { stored: value, value }
        writeKept(file, key, next === RESET ? undefined : value)
        set(held, { value })
      },
    )
  }

  /**
   * Creates an atom whose members are stored separately, so that windows which change different members never undo each other's changes. A
   * write only stores the members that differ from the value that its writer had seen.
   */
  function keptMembersAtom<Value>(options: {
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
    /** Returns what all other windows have stored under a key of their own, including closed ones that can be reopened. */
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
