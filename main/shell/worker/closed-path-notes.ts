import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { isThere } from '../commands/operands.ts'
import type { Layout } from '../contracts.ts'
import { canonicalIn, hostPathIn } from '../paths/layout.ts'
import { appDataBounds } from '../paths/layout-rules.ts'
import { pathRefusal } from '../paths/refusals.ts'
import { normalizePath, shellPath } from '../paths/spelling.ts'

const MAX_NOTES = 3
/** Of so many, the first ones are told that the person can do something about. */
const MAX_FOUND = 20
const LAST = 2
/** A program complains at its end. */
const LOOKED_AT = 100_000
const DENIED = /permission denied|operation not permitted/i
const READ_ONLY = /read-only file system/i
/** A path between quotes, or up to what ends one in a program's complaint. */
const NAMED_PATH = /'([^'\n]+)'|"([^"\n]+)"|‘([^’\n]+)’|((?:[A-Za-z]:)?[\w.~/\\][^\s:'"‘’]*)/g

/**
 * What the rules say of the paths that programs complain of. A program only hears that it may not; the agent has
 * to know whether it can ask the person for the folder.
 */
export function closedPathNotes(layout: Layout, written: string, cwd: string): string[] {
  const notes = new Map<string, number>()
  const ownData = appDataBounds(layout).closed
  for (const line of written.slice(-LOOKED_AT).split('\n')) {
    const operation = READ_ONLY.test(line) ? 'write' : DENIED.test(line) ? 'read' : undefined
    if (!operation) continue
    // The program names itself first, and what it was refused right before the reason.
    const names = [...line.matchAll(NAMED_PATH)].map(([, ...each]) => shellPath(each.find((name) => name !== undefined) ?? ''))
    const placeOf = (name: string) => normalizePath(name.startsWith('/') ? name : `${cwd}/${name}`)
    const name = names.findLast((each) => each.includes('/') || isThere(hostPathIn(layout, placeOf(each))))
    const note = name && (pathRefusal(layout, placeOf(name), operation) ?? refusalBehindLinks(layout, placeOf(name), operation))
    const isOwnData = name && ownData.includes(hostPathIn(layout, placeOf(name)))
    if (note) notes.set(note, note.includes(TOOL_NAMES.askPermission) ? 0 : isOwnData ? LAST : 1)
    if (notes.size === MAX_FOUND) break
  }
  const found = [...notes].toSorted(([, one], [, other]) => one - other)
  // The app's own data lies in the way of every walk of the home folder, which is not worth a word beside others.
  return found.flatMap(([note, rank], index) => (index < MAX_NOTES && (rank < LAST || found[0][1] === LAST) ? [note] : []))
}

function refusalBehindLinks(layout: Layout, place: string, operation: 'read' | 'write') {
  const real = canonicalIn(layout, hostPathIn(layout, place))
  return real === null ? undefined : pathRefusal(layout, shellPath(real), operation)
}
