import { readFileSync } from 'node:fs'

// A sandbox is made of mounts. They tell what its programs can change, and where on the computer a folder of theirs is. Paths have one
// character for each byte.

export type SeenMount = { id: string; at: string; isReadOnly: boolean; disk: string; root: string }
/** `inside` has each mount by the one around it and its place, and `names` those in each folder. */
export type MountTable = { top: SeenMount | undefined; inside: Map<string, SeenMount>; names: Map<string, Set<string>>; all: SeenMount[] }

/** The mounts as a process sees them. */
export function mountTable(process: number | 'self'): MountTable {
  const table: MountTable = { top: undefined, inside: new Map(), names: new Map(), all: [] }
  for (const line of readFileSync(`/proc/${process}/mountinfo`, 'latin1').split('\n')) {
    const [id, around, disk, root, at, options] = line.split(' ')
    if (!options) continue
    const mount = { id, at: plain(at), isReadOnly: /^ro(?:,|$)/.test(options), disk, root: plain(root) }
    table.all.push(mount)
    table.inside.set(`${around} ${mount.at}`, mount)
    if (mount.at === '') table.top ??= mount
    const cut = mount.at.lastIndexOf('/')
    const names = table.names.get(mount.at.slice(0, cut)) ?? new Set()
    table.names.set(mount.at.slice(0, cut), names.add(mount.at.slice(cut + 1)))
  }
  return table
}

/** Spaces and the like are written as their octal codes. The root becomes an empty text, to which a name can be added. */
const plain = (field: string) =>
  field === '/' ? '' : field.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 8)))

/** The mount on which a place is. Links on the way have to be followed first. */
export function mountOfPlace({ inside, top }: MountTable, place: string): SeenMount | undefined {
  let found = top
  for (let end = place.indexOf('/', 1); found; end = place.indexOf('/', end + 1)) {
    const at = end < 0 ? place : place.slice(0, end)
    // Several can be mounted at the same place, one over the other.
    for (let over = inside.get(`${found.id} ${at}`); over; over = inside.get(`${found.id} ${at}`)) found = over
    if (end < 0) break
  }
  return found
}

/**
 * Where the computer has what is at a place of a mount: at the same place, if it is there, too. Undefined for what only the sandbox has.
 */
export function placeOnComputer(computer: MountTable, mount: SeenMount, place: string): string | undefined {
  const onDisk = mount.root + place.slice(mount.at.length)
  const there = mountOfPlace(computer, place)
  if (there?.disk === mount.disk && there.root + place.slice(there.at.length) === onDisk) return place
  for (const each of computer.all) {
    if (each.disk !== mount.disk || !(onDisk === each.root || onDisk.startsWith(`${each.root}/`))) continue
    const found = each.at + onDisk.slice(each.root.length)
    // Another mount may hide it there.
    if (mountOfPlace(computer, found) === each) return found
  }
  return undefined
}
