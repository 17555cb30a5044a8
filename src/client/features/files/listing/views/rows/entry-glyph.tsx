/*
 * Picks the small sign for an entry's row and the name to show for it. Folders are handled first,
 * then files whose preview serves as their icon, and the rest get an icon for their type.
 */
import { cn } from '../../../../../kit/tools/cn.ts'
import { FileTypeIcon } from '../../../../../common/file-visuals/file-type-icon.tsx'
import { FileVisual } from '../../../../../common/file-visuals/file-visual.tsx'
import { FileSystemFolderGlyph } from '../../../../../common/file-visuals/folder-glyph.tsx'
import { isKeyFolderGlyphUrl } from '../../../../../kit/icons/folder-glyph.tsx'
import type { ListingEntry } from '../../contracts.ts'

/** The small sign before a name in a row. */
export function EntryGlyph({ entry }: { entry: ListingEntry }) {
  const { contentType, glyphSrc, hidden, kind, name, previewIsIcon } = entry
  // Hidden entries are dimmed in all three cases.
  const look = cn('size-4', hidden && 'opacity-50')
  if (kind === 'folder')
    return <FileSystemFolderGlyph className={look} data-key-mark={isKeyFolderGlyphUrl(glyphSrc) || undefined} src={glyphSrc} />
  // The type icon is passed along as the generic picture for this visual.
  if (previewIsIcon)
    return <FileVisual className={look} file={entry} generic={<FileTypeIcon className="size-4" fileName={name} />} pageAspect={1} />
  return <FileTypeIcon className={look} contentType={contentType} fileName={name} />
}

/** The name as the system shows it, which may be without its extension. */
export const shownName = ({ displayName, name }: ListingEntry): string => displayName ?? name
