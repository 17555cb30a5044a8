/*
 * Turns a parsed code fence into what the reader sees. The fence's language picks the renderer: a
 * file list, a message card, a diagram or, for anything else, a code block. Whether the fence is
 * still arriving comes through context, from the data of the syntax node, and can hold back or
 * mark the result.
 */
import type { Element } from 'hast'
import { useContext, type ReactNode } from 'react'
import { parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import { MarkdownCodeBlock } from '../code-blocks/markdown-code-block.tsx'
import { late } from '../../kit/ui/late.tsx'
import { FilePiecesContext, MarkdownChatContext } from './contexts.ts'
import { ChatFileLink } from './file-link.tsx'
import { isMermaidLanguage } from './mermaid/is-mermaid-language.ts'
import { MermaidDiagram } from './mermaid/mermaid-diagram.tsx'
import { readFence } from './pipeline/read-fence.ts'
import { ArrivingBlockContext, isFenceOpen, isFenceOpenerArriving } from './streaming/arriving-fences.ts'

const MessageFence = late(async () => (await import('./message-card/message-card.tsx')).MessageFence)

/** Renders a fence by its kind. Renders nothing while its first line is still streaming in, because the kind isn't known yet. */
export function MarkdownPre({ children, node }: { children?: ReactNode; node?: Element }) {
  const arriving = useContext(ArrivingBlockContext)
  const fence = node && readFence(node)
  // A block that can't be read as a fence stays a plain element with its children as they are.
  if (!node || !fence) return <pre>{children}</pre>
  if (arriving !== undefined && isFenceOpenerArriving(arriving, node)) return null
  const { code, filename, language = '' } = fence
  if (language === 'files') return <FilesFence content={code} />
  if (language === 'message') return <MessageFence code={code} />
  if (isMermaidLanguage(language)) return <MermaidDiagram code={code} language={language} />
  // Only code blocks learn that their closing line is still to come.
  const isArriving = arriving !== undefined && isFenceOpen(arriving, node)
  return <MarkdownCodeBlock code={code} filename={filename} isArriving={isArriving} language={language || undefined} />
}

function FilesFence({ content }: { content: string }) {
  const { FilesFence: Known } = useContext(FilePiecesContext)
  const { isStreaming } = useContext(MarkdownChatContext)
  if (Known) return <Known content={content} />
  // While streaming, the last line may be half a path, so it is cut off: "a.ts\nsrc/b" gives
  // "a.ts\n". Without a line break, lastIndexOf returns -1 and the list stays empty.
  const whole = isStreaming ? content.slice(0, content.lastIndexOf('\n') + 1) : content
  return (
    <ul className="markdown-files">
      {parseFilesBlock(whole).map((path) => (
        <li key={path}>
          <ChatFileLink path={path}>{path.split('/').findLast(Boolean)}</ChatFileLink>
        </li>
      ))}
    </ul>
  )
}
