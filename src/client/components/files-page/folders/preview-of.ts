import { extensionOf, picturedAs } from '@tesselwick/shared/file-extensions.ts'
import { getComputerFileUrl, getComputerThumbnailUrl } from '../../../../shared/app-files.ts'
import type { ComputerEntry } from '../../../../shared/computer-folder-patch.ts'
import { currentOs, type OperatingSystem } from '../../../../shared/os-conventions.ts'
import { RENDERED_EXTENSIONS } from '../../../../shared/rendered-kinds.ts'
import type { RowPreview } from '../contracts.ts'

const PICTURE_SIZE = 512

/** The kinds of files that have a picture of what is in them, besides pictures themselves. */
const thumbnailExtensions = (os: OperatingSystem): ReadonlySet<string> =>
  os === 'linux' ? RENDERED_EXTENSIONS : new Set([...RENDERED_EXTENSIONS, ...picturedAs('system', 'system-text')])
const THUMBNAIL_EXTENSIONS = thumbnailExtensions(currentOs())

/** Where a file's row finds what is in it, and a picture of that. */
export function previewOf(entry: ComputerEntry, theme: 'dark' | 'light'): RowPreview {
  if (entry.kind === 'folder') return {}
  const { mimeType, modifiedAt: version, name, path: hostPath } = entry
  const url = getComputerFileUrl({ hostPath, version })
  const previewImageUrl = () => getComputerThumbnailUrl({ hostPath, size: PICTURE_SIZE, theme, version })
  if (entry.package) return { url, previewImageUrl: previewImageUrl(), previewIsIcon: true, previewAspectRatio: 1 }
  const hasPicture = mimeType?.startsWith('image/') || THUMBNAIL_EXTENSIONS.has(extensionOf(name))
  return hasPicture ? { url, previewImageUrl: previewImageUrl() } : { url }
}
