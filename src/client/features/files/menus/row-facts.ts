import { folderHref, fileHref } from '../../../../shared/screen-routes.ts'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import type { FileRef } from '../../../common/files/file-ref.ts'
import type { InfoItem } from '../../../common/files/info/info-item.ts'
import type { ListingEntry } from '../listing/contracts.ts'
import { fileKindLabel } from '../../../common/files/listing/kinds.ts'

// Converts a row of the listing into what other surfaces need to show the same file.

/** For the information card. */
export function infoItemOf(entry: ListingEntry, hostPath: string | undefined): InfoItem[] {
  if (hostPath === undefined) return []
  const { contentType, createdAt, displayName, glyphSrc, kind, previewImageUrl, previewIsIcon, size, typeName, updatedAt } = entry
  const name = nameOf(hostPath)
  const both = { hostPath, ...(createdAt && { createdAt }), ...(updatedAt && { modifiedAt: updatedAt }) }
  if (kind === 'folder') return [{ ...both, kind, kindLabel: 'Folder', name: entry.name || name, ...(glyphSrc && { glyphSrc }) }]
  return [
    {
      ...both,
      kind,
      kindLabel: fileKindLabel({ name, ...(contentType && { contentType }), ...(typeName && { typeName }) }),
      name: displayName ?? name,
      ...(contentType && { contentType }),
      ...(previewImageUrl && !previewIsIcon && { previewImageUrl }),
      ...(size === undefined ? { isPackage: true } : { size }),
    },
  ]
}

/** For a file viewer. Undefined for a folder, and for a file that windows can't read. */
export function fileTabOf(entry: ListingEntry, hostPath: string | undefined): FileRef | undefined {
  if (entry.kind === 'folder' || hostPath === undefined) return undefined
  const url = entry.url || getComputerFileUrl({ hostPath })
  if (!url) return undefined
  return { filename: nameOf(hostPath), hostPath, url, ...(entry.contentType && { mimeType: entry.contentType }) }
}

/** The address that opens a row in its own tab. A file is shown beside the current folder, or else beside the one that contains it. */
export const tabHrefOf = ({ kind }: ListingEntry, hostPath: string, folderOnScreen: string | undefined): string =>
  kind === 'folder' ? folderHref(hostPath) : fileHref(hostPath, folderOnScreen ?? folderOf(hostPath))
