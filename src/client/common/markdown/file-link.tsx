/*
 * Draws a file or folder path as a chip that can be opened. A relative path is first resolved
 * against the document that contains it, then handed to the surface's own link component or,
 * without one, to the plain chip here.
 */
import { File, Folder } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { withoutPlaceInFile } from '@tesselwick/shared/chat-file-hrefs.ts'
import { computerFileBeside, hostPathOfComputerFileUrl } from '../../../shared/app-files.ts'
import { readsAsFolder } from '../files/typed-path/paths-in-text.ts'
import { ChipBody, ChipButton, INLINE_CHIP_ICON_CLASS_NAME } from '../links/chip.tsx'
import { useOpenGestures } from '../../kit/tools/open-gestures.ts'
import { FilePiecesContext, LinkBaseContext, MarkdownChatContext, MarkdownSurfaceContext } from './contexts.ts'
import { PathTooltip } from '../files/trail/path-tooltip.tsx'

type FileLinkProps = { children?: ReactNode; className?: string; path: string }

/** A link to a file or folder. Surfaces that know the chat's files provide their own component for it. */
export function ChatFileLink({ path, ...props }: FileLinkProps) {
  const { FileLink: Known = FileLink } = useContext(FilePiecesContext)
  const { documentUrl } = useContext(MarkdownSurfaceContext)
  // A base from the context wins over the surface's document. With neither, the path is passed on
  // as written.
  const base = useContext(LinkBaseContext) ?? documentUrl
  return <Known {...props} path={base === undefined ? path : pathBeside(base, path)} />
}

/** Resolves a path relative to the file that contains it. */
function pathBeside(documentUrl: string, path: string): string {
  // Paths from a root, a home folder or a drive, such as "C:\notes", don't depend on the document.
  if (/^(?:[/\\~]|[a-z]:)/i.test(path)) return path
  // Each segment is encoded by itself, so the slashes still separate folders while "#" or "?"
  // stays part of a name: "a b/c#1.md" becomes "a%20b/c%231.md".
  const beside = computerFileBeside(documentUrl, path.split('/').map(encodeURIComponent).join('/'))
  return (beside && hostPathOfComputerFileUrl(beside)) ?? path
}

export function FileLink({ children, className, path }: FileLinkProps) {
  const { chatId } = useContext(MarkdownChatContext)
  const { onAuxClick, onClick, onContextMenu } = useOpenGestures({ kind: 'path', path, ...(chatId && { chatId }) })
  // Only the icon ignores a place in the file. The tooltip and the gestures get the full path.
  const Icon = readsAsFolder(withoutPlaceInFile(path)) ? Folder : File
  return (
    <PathTooltip path={path}>
      <ChipButton className={className} onActivate={onClick} onAuxClick={onAuxClick} onContextMenu={onContextMenu}>
        <ChipBody icon={<Icon absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>{children}</ChipBody>
      </ChipButton>
    </PathTooltip>
  )
}
