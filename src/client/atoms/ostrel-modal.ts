import { atom, type WritableAtom } from 'jotai'

/** At most one app-wide modal is open in a window. */
const slotAtom = atom<{ owner: symbol; state: unknown } | null>(null)

/**
 * Makes the atom of an app-wide modal: its state while it is open, else null. Opening one takes the place of any other, whose
 * dialog then writes null as it closes; that leaves the new one open.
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
