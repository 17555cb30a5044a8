/*
 * Draws a file's icon as a reference to a symbol, by `#` and its name, so that symbol must be
 * present in the same document.
 */
import { cn } from '../../kit/tools/cn.ts'
import { fileIconColor, resolveEntryIcon, resolveFileTypeIcon, type FileIcon } from './file-type-icons.ts'

/**
 * A non-empty `contentType` takes precedence, and `fallbackExtension` is then ignored.
 */
type FileTypeIconProps = { className?: string; contentType?: string; fallbackExtension?: string; fileName: string }

/** The icon of a file's type. Set its size with `className`. */
export const FileTypeIcon = ({ className, contentType, fallbackExtension, fileName }: FileTypeIconProps) => (
  <FileTypeGlyph
    className={className}
    icon={contentType ? resolveEntryIcon(fileName, contentType) : resolveFileTypeIcon(fileName, fallbackExtension)}
  />
)

/**
 * An icon without a token gets no inline colour, so the muted colour of its class, or one from
 * `className`, applies.
 */
export const FileTypeGlyph = ({ className, icon }: { className?: string; icon: FileIcon }) => (
  <svg
    aria-hidden
    className={cn('size-4 shrink-0 text-muted-foreground', className)}
    style={{ color: icon.token && fileIconColor(icon) }}
    viewBox={icon.viewBox ?? '0 0 16 16'}
  >
    <use href={`#${icon.name}`} />
  </svg>
)
