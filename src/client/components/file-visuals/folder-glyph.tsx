import { cn } from '../../lib/cn.ts'
import { folderGlyphUrl } from '../icons/folder-glyph.tsx'

type FileSystemFolderGlyphProps = {
  className?: string
  /** Marks a key folder's glyph, which is a bare mark in rows. */
  'data-key-mark'?: boolean | ''
  /** The glyph of a folder that has one of its own. */
  src?: string
}

/** It takes its size from `className`. */
export const FileSystemFolderGlyph = ({ className, src = folderGlyphUrl(), ...mark }: FileSystemFolderGlyphProps) => (
  <img alt="" aria-hidden className={cn('shrink-0 object-contain', className)} draggable={false} src={src} {...mark} />
)
