import { compareNames } from '../../../../../shared/name-order.ts'

export type ArchiveMember = { filename: string; uncompressedSize: number }

export type ArchiveFolder = {
  kind: 'folder'
  name: string
  /** Ends with "/"; empty for the archive itself. */
  path: string
  children: ArchiveNode[]
  /** At any depth. */
  fileCount: number
  size: number
}
type ArchiveFile<Member extends ArchiveMember = ArchiveMember> = { kind: 'file'; name: string; path: string; entry: Member }
type ArchiveNode = ArchiveFolder | ArchiveFile

/**
 * Builds the folders that an archive unpacks into from the paths of its members. Skips top folders that hold nothing but one other folder.
 * Paths can be tens of thousands of folders deep, so nothing here recurses.
 */
export function archiveTree(members: readonly ArchiveMember[]): ArchiveFolder {
  const root = folderNode('', '')
  const foldersIn = new Map<ArchiveFolder, Map<string, ArchiveFolder>>()
  for (const entry of members) {
    const names = entry.filename.split('/').filter(Boolean)
    const name = names.pop()
    if (name === undefined) continue
    // Folder paths are slices of this string, so they share its memory.
    const whole = names.length ? `${names.join('/')}/` : ''
    let folder = root
    let end = 0
    for (const part of names) {
      end += part.length + 1
      const known = foldersIn.get(folder) ?? new Map<string, ArchiveFolder>()
      foldersIn.set(folder, known)
      let next = known.get(part)
      if (!next) {
        next = folderNode(part, whole.slice(0, end))
        known.set(part, next)
        folder.children.push(next)
      }
      folder = next
    }
    folder.children.push({ kind: 'file', name, path: folder.path + name, entry })
  }
  tally(root)
  let top = root
  for (let only = onlyFolderIn(top); only; only = onlyFolderIn(top)) top = only
  return top
}

const folderNode = (name: string, path: string): ArchiveFolder => ({ kind: 'folder', name, path, children: [], fileCount: 0, size: 0 })

function onlyFolderIn({ children }: ArchiveFolder): ArchiveFolder | undefined {
  const [only] = children
  return children.length === 1 && only.kind === 'folder' ? only : undefined
}

/** Counts and sorts a folder and everything under it, in place. */
function tally(top: ArchiveFolder): void {
  const folders = [top]
  // The list grows while the loop runs, so every folder comes after its parent.
  for (const { children } of folders) for (const child of children) if (child.kind === 'folder') folders.push(child)
  for (const folder of folders.reverse()) {
    folder.fileCount = 0
    folder.size = 0
    for (const child of folder.children) {
      folder.fileCount += child.kind === 'folder' ? child.fileCount : 1
      folder.size += child.kind === 'folder' ? child.size : child.entry.uncompressedSize
    }
    folder.children.sort((a, b) => (a.kind === b.kind ? compareNames(a.name, b.name) : a.kind === 'folder' ? -1 : 1))
  }
}

export type ArchiveRow = { node: ArchiveNode; depth: number }

/** The visible rows of a tree in which the folders at the paths in `open` are open. */
export function archiveRows(top: ArchiveFolder, open: ReadonlySet<string>): ArchiveRow[] {
  const rows: ArchiveRow[] = []
  const waiting = [{ children: top.children, depth: 0, next: 0 }]
  for (let level = waiting.at(-1); level; level = waiting.at(-1)) {
    const node = level.children[level.next++]
    if (!node) {
      waiting.pop()
      continue
    }
    rows.push({ node, depth: level.depth })
    if (node.kind === 'folder' && open.has(node.path)) waiting.push({ children: node.children, depth: level.depth + 1, next: 0 })
  }
  return rows
}
