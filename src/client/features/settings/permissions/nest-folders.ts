import { relativeHostPath } from '../../../../shared/host-path.ts'

type Held<Id, Folder> = { under: Map<Id, Folder[]>; elsewhere: Folder[] }

/**
 * Groups folders by the place that contains them. If places are nested, the innermost one counts. `elsewhere` are the folders outside of
 * all places.
 */
export function nestFolders<Id, Folder extends { path: string }>(
  places: readonly { id: Id; paths: readonly string[] }[],
  folders: readonly Folder[],
): Held<Id, Folder> {
  const roots = places.flatMap(({ id, paths }) => paths.map((path) => ({ id, path })))
  const held: Held<Id, Folder> = { under: new Map(), elsewhere: [] }
  for (const folder of folders) {
    const holding = roots.filter(({ path }) => relativeHostPath(path, folder.path) !== undefined)
    const [place, ...others] = holding
    if (!place) {
      held.elsewhere.push(folder)
      continue
    }
    const { id } = others.reduce((deepest, root) => (root.path.length > deepest.path.length ? root : deepest), place)
    const siblings = held.under.get(id)
    if (siblings) siblings.push(folder)
    else held.under.set(id, [folder])
  }
  return held
}
