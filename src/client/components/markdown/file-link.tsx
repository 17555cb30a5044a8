/*
 * Draws a path named in a text as a chip with an icon, or leaves the drawing to a component that a
 * provider higher up supplies through context.
 */
import { File, Folder } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { readsAsFolder } from '../../lib/typed-path/paths-in-text.ts'
import { ChipBody, ChipButton, INLINE_CHIP_ICON_CLASS_NAME } from '../links/chip.tsx'
import { useOpenGestures } from '../links/open-gestures.ts'
import { FilePiecesContext, MarkdownChatContext } from './contexts.ts'

type FileLinkProps = { children?: ReactNode; className?: string; path: string }

/** A link to a file or a folder. Where the chat's files are known it is theirs to draw. */
export function ChatFileLink(props: FileLinkProps) {
  // The context's default is an empty object, so without a provider, or with one that sets no
  // FileLink, the plain chip below is drawn.
  const { FileLink: Known = FileLink } = useContext(FilePiecesContext)
  return <Known {...props} />
}

export function FileLink({ children, className, path }: FileLinkProps) {
  const { chatId } = useContext(MarkdownChatContext)
  // Without a chat the key is left out altogether, not passed as undefined.
  const { onAuxClick, onClick, onContextMenu } = useOpenGestures({ kind: 'path', path, ...(chatId && { chatId }) })
  const Icon = readsAsFolder(path) ? Folder : File
  return (
    <ChipButton className={className} onActivate={onClick} onAuxClick={onAuxClick} onContextMenu={onContextMenu} title={path}>
      <ChipBody icon={<Icon absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>{children}</ChipBody>
    </ChipButton>
  )
}
