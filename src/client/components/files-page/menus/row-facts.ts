import { folderHref, fileHref } from '../../../../shared/screen-routes.ts'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import type { FileRef } from '../../document-viewers/registry/types.ts'
import type { InfoItem } from '../../file-info/info-item.ts'
import type { ListingEntry } from '../../file-system/contracts.ts'
import { fileKindLabel } from '../../file-system/model/kinds.ts'

// What a row of the listing is to the other surfaces that show the same thing.

/** As the information card tells of it. */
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

/** A file as a viewer shows it; nothing for a folder and for a file that no window may read. */
export function fileTabOf(entry: ListingEntry, hostPath: string | undefined): FileRef | undefined {
  if (entry.kind === 'folder' || hostPath === undefined) return undefined
  const url = entry.url || getComputerFileUrl({ hostPath })
  if (!url) return undefined
  return { filename: nameOf(hostPath), hostPath, url, ...(entry.contentType && { mimeType: entry.contentType }) }
}

/** The address at which a row opens in a tab of its own. A file stands beside the folder on screen, or the one that holds it. */
export const tabHrefOf = ({ kind }: ListingEntry, hostPath: string, folderOnScreen: string | undefined): string =>
  kind === 'folder' ? folderHref(hostPath) : fileHref(hostPath, folderOnScreen ?? folderOf(hostPath))
