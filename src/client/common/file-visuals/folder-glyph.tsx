import { cn } from '../../kit/tools/cn.ts'
import { folderGlyphUrl } from '../../kit/icons/folder-glyph.tsx'

type FileSystemFolderGlyphProps = {
  className?: string
  /** Marks the glyph of a key folder, which is reduced to its symbol in rows. */
  'data-key-mark'?: boolean | ''
  /** The icon of a folder that has its own. */
  src?: string
}

/** Set its size with `className`. */
export const FileSystemFolderGlyph = ({ className, src = folderGlyphUrl(), ...mark }: FileSystemFolderGlyphProps) => (
  <img alt="" aria-hidden className={cn('shrink-0 object-contain', className)} draggable={false} src={src} {...mark} />
)
