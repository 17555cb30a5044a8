import type { Layout } from '../contracts.ts'
import { pathRefusal } from '../paths/refusals.ts'
import { normalizePath, shellPath } from '../paths/spelling.ts'

const MAX_NOTES = 3
const DENIED = /permission denied|operation not permitted/i
const READ_ONLY = /read-only file system/i
/** A path between quotes, or up to what ends one in a program's complaint. */
const NAMED_PATH = /'([^'\n]+)'|"([^"\n]+)"|((?:[A-Za-z]:)?[\w.~/\\][^\s:'"]*)/g

/**
 * What the rules say of the paths that programs complain of. A program only hears that it may not; the agent has
 * to know whether it can ask the person for the folder.
 */
export function closedPathNotes(layout: Layout, written: string, cwd: string): string[] {
  const notes = new Set<string>()
  for (const line of written.split('\n')) {
    const operation = READ_ONLY.test(line) ? 'write' : DENIED.test(line) ? 'read' : undefined
    if (!operation) continue
    for (const [, ...names] of line.matchAll(NAMED_PATH)) {
      const name = shellPath(names.find((each) => each !== undefined) ?? '')
      if (!name.includes('/')) continue
      const place = normalizePath(name.startsWith('/') ? name : `${cwd}/${name}`)
      const note = pathRefusal(layout, place, operation)
      if (note) notes.add(note)
      if (notes.size === MAX_NOTES) return [...notes]
    }
  }
  return [...notes]
}
