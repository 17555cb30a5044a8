import { atom, type Atom } from 'jotai'
import { unwrap } from 'jotai/utils'

/**
 * Reads an asynchronous atom without suspending. Returns the fallback until the first value arrives, and after that always the latest one.
 */
export function atomWithoutSuspense<Value, Fallback>(source: Atom<Promise<Value>>, fallback: Fallback): Atom<Value | Fallback> {
  const latest = unwrap(
    atom(async (get) => ({ value: await get(source) })),
    (previous) => previous,
  )
  return atom((get) => {
    const held = get(latest)
    return held ? held.value : fallback
  })
}
