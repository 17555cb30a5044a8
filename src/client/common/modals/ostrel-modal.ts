import { atom, type WritableAtom } from 'jotai'

/** A window shows at most one app-wide modal. */
const slotAtom = atom<{ owner: symbol; state: unknown } | null>(null)

/**
 * Creates the atom of an app-wide modal: its state while it is open, otherwise null. Opening one replaces any other. The other's dialog
 * then writes null as it closes, which doesn't affect the new one.
 */
export function ostrelModalAtom<State>(): WritableAtom<State | null, [State | null], void> {
  const owner = Symbol('modal')
  return atom(
    (get) => {
      const slot = get(slotAtom)
      return slot?.owner === owner ? (slot.state as State) : null
    },
    (get, set, state) => {
      if (state !== null) set(slotAtom, { owner, state })
      else if (get(slotAtom)?.owner === owner) set(slotAtom, null)
    },
  )
}
