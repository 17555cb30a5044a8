import { isRecord } from '@tesselwick/shared/is-record.ts'
import { stableJson } from './element.ts'

export type RawElement = Record<string, unknown> & { id: string }

/**
 * Gives every element of a file a name that stays the same each time it is read. For an element without an id, or with a duplicate one, the
 * canvas would make up a new id, and each read would seem to add the element again. Entries that aren't elements become undefined.
 */
export function nameElements(raws: readonly unknown[]): (RawElement | undefined)[] {
  const taken = new Set(raws.flatMap((raw) => (hasId(raw) ? raw.id : [])))
  const named = new Set<string>()
  return raws.map((raw) => {
    if (!isRecord(raw)) return undefined
    if (hasId(raw) && !named.has(raw.id)) {
      named.add(raw.id)
      return raw
    }
    const name = `el-${hashOf(stableJson(raw))}`
    let id = name
    for (let count = 2; taken.has(id); count++) id = `${name}-${count}`
    taken.add(id)
    return { ...raw, id }
  })
}

export const hasId = (raw: unknown): raw is RawElement => isRecord(raw) && typeof raw.id === 'string' && raw.id !== ''

/** FNV-1a. Texts with the same hash still get different names. */
function hashOf(text: string): string {
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return (hash >>> 0).toString(36)
}
