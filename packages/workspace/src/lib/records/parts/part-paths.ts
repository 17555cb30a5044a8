/*
 * Rewrites the file paths inside message parts, from absolute to relative to the workspace for
 * saving, and back for use on the current computer. Both directions go through `mapPaths`, which
 * knows where each type of part keeps its paths, so they cover the same fields. A path that can't
 * be converted stays as it is. Parts are copied where a path is mapped, never changed in place.
 */
import type { SessionMessagePart } from '../../session-message/part.ts'
import { inWorkspacePath, workspaceHostPath } from '../format/workspace-paths.ts'

type MapPath = (path: string) => string

/** Converts paths in a part for saving, so that they also work on other computers. */
export function portablePart(part: SessionMessagePart, workspaceRoot: string): SessionMessagePart {
  // With the root `/w`, `/w/a` is saved as `workspace:/a`. `/tmp/b` lies outside, and `/w` itself
  // has no saved form either, so both are kept as absolute paths.
  return mapPaths(part, (path) => inWorkspacePath(path, workspaceRoot) ?? path)
}

/** Converts the paths in a saved part to paths on this computer. */
export function partOnThisComputer(part: SessionMessagePart, workspaceRoot: string): SessionMessagePart {
  // Text without the `workspace:/` prefix is passed through, as is a saved path with a `..`
  // segment, which therefore never turns into a path outside the workspace.
  return mapPaths(part, (path) => workspaceHostPath(path, workspaceRoot) ?? path)
}

/** Applies `map` to every path in a part's data. Parts without paths are returned unchanged. */
function mapPaths(part: SessionMessagePart, map: MapPath): SessionMessagePart {
  // A type of part that isn't listed here is saved with its paths untouched, so a new type that
  // holds paths needs a case of its own.
  switch (part.type) {
    case 'data-asks':
      return { ...part, data: { asks: part.data.asks.map((ask) => ({ ...ask, file: placed(ask.file, map) })) } }
    case 'data-branchedFrom': {
      const { folder, records, work } = part.data
      // `folder` is only added if it was there, so that the copy doesn't gain a key with the value
      // undefined. Other fields, such as a title that looks like a path, aren't mapped.
      const paths = { ...(folder !== undefined && { folder: map(folder) }), records: map(records), work: map(work) }
      return { ...part, data: { ...part.data, ...paths } }
    }
    case 'data-attachments': {
      const { folders } = part.data
      return folders ? { ...part, data: { ...part.data, folders: folders.map((folder) => placed(folder, map)) } } : part
    }
    case 'data-folderChanges': {
      const { added, removed } = part.data
      const data = { added: added.map((folder) => placed(folder, map)), removed: removed.map((folder) => placed(folder, map)) }
      return { ...part, data }
    }
    case 'data-permissionAnswer':
      // The target is a path only for this kind of answer. For others it is left alone, even if it
      // looks like one.
      return part.data.kind === 'folder' ? { ...part, data: { ...part.data, target: map(part.data.target) } } : part
    case 'data-taskEvent': {
      const events = part.data.events.map((event) => (event.files ? { ...event, files: event.files.map(map) } : event))
      return { ...part, data: { events } }
    }
    case 'data-project': {
      const { project } = part.data
      // The project can be null, and then the part itself is returned.
      return project?.folders ? { ...part, data: { project: { ...project, folders: project.folders.map(map) } } } : part
    }
    case 'data-viewContext': {
      const { attached, chosen, file, folder } = part.data
      // Holds only the fields that are present, and replaces just those in the copy. Chips of
      // other kinds than `paths` are kept as they are, and so is the folder's other data, such as
      // its display text.
      const paths = {
        ...(attached && {
          attached: attached.map((chip) =>
            chip.kind === 'paths' ? { ...chip, items: chip.items.map((item) => placed(item, map)) } : chip,
          ),
        }),
        ...(chosen && { chosen: chosen.map((entry) => placed(entry, map)) }),
        ...(file && { file: placed(file, map) }),
        ...(folder?.mount !== undefined && { folder: { ...folder, mount: map(folder.mount) } }),
      }
      return { ...part, data: { ...part.data, ...paths } }
    }
    default:
      return part
  }
}

/** Maps the place's path and, if it has one, its mount. */
function placed<Place extends { path: string; mount?: string }>(place: Place, map: MapPath): Place {
  // The spread keeps the place's other fields, such as a name or an agent's path, without mapping
  // them.
  return { ...place, path: map(place.path), ...(place.mount !== undefined && { mount: map(place.mount) }) }
}
