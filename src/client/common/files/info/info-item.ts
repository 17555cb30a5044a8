import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { useComputerFolder } from '../folders/computer-folder.ts'
import { fileKindLabel } from '../listing/kinds.ts'

/** A file or folder, as the information card needs it. */
export type InfoItem = {
  hostPath: string
  kind: 'file' | 'folder'
  name: string
  kindLabel: string
  /** A date that `new Date` can parse. */
  createdAt?: string
  modifiedAt?: string
  contentType?: string
  /** A file's, in bytes. */
  size?: number
  /** The icon of a folder that has its own. */
  glyphSrc?: string
  /** A folder that the system shows as one file. */
  isPackage?: boolean
  previewImageUrl?: string
}

/** A file as its folder's listing has it, if it is there. */
export function useFileItem(hostPath: string | undefined): InfoItem | undefined {
  const { data: folder } = useComputerFolder(hostPath === undefined ? undefined : folderOf(hostPath))
  if (hostPath === undefined || folder?.kind !== 'listing') return undefined
  const entry = folder.entries.find(({ path }) => path === hostPath)
  if (!entry) return undefined
  const file = entry.kind === 'file' ? entry : undefined
  return {
    hostPath,
    kind: entry.kind,
    name: file?.displayName ?? nameOf(hostPath),
    kindLabel: file ? fileKindLabel({ contentType: file.mimeType, name: file.name, typeName: file.typeName }) : 'Folder',
    ...(entry.createdAt !== undefined && { createdAt: new Date(entry.createdAt).toISOString() }),
    ...(entry.modifiedAt !== undefined && { modifiedAt: new Date(entry.modifiedAt).toISOString() }),
    ...(file?.mimeType !== undefined && { contentType: file.mimeType }),
    ...(file?.size !== undefined && { size: file.size }),
    ...(file?.package && { isPackage: true }),
  }
}
