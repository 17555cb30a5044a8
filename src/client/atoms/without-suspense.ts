import { atom, type Atom } from 'jotai'
import { unwrap } from 'jotai/utils'

/** Reads an asynchronous atom without waiting: the fallback until its first value, then always the last one that came. */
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
