import type { Element } from 'hast'
import { useContext, type ReactNode } from 'react'
import { parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import { MarkdownCodeBlock } from '../code-blocks/markdown-code-block.tsx'
import { late } from '../../kit/ui/late.tsx'
import { FilePiecesContext, MarkdownChatContext } from './contexts.ts'
import { ChatFileLink } from './file-link.tsx'
import { isMermaidLanguage } from './mermaid/is-mermaid-language.ts'
import { MermaidDiagram } from './mermaid/mermaid-diagram.tsx'
import { textOfNode } from './pipeline/text-of.ts'
import { ArrivingBlockContext, isFenceOpen, isFenceOpenerArriving } from './streaming/arriving-fences.ts'

const MessageFence = late(async () => (await import('./message-card/message-card.tsx')).MessageFence)

type Fence = { code: string; language?: string; filename?: string }

/** The fence in a `pre` element. Undefined if it contains no code. */
function readFence(pre: Element): Fence | undefined {
  const code = pre.children.find((child): child is Element => child.type === 'element' && child.tagName === 'code')
  if (!code) return undefined
  const classes = Array.isArray(code.properties.className) ? code.properties.className.map(String) : []
  const info = classes.find((name) => name.startsWith('language-'))?.slice('language-'.length) ?? ''
  const [, language, named] = /^([^:]*)(?::(.*))?$/s.exec(info)!
  const filename = fenceFilename(named || fenceMeta(code.properties.dataMeta))
  return { code: textOfNode(code).replace(/\n$/, ''), ...(language && { language }), ...(filename && { filename }) }
}

/** The file that the words after a fence's language name: `title="a.ts"`, `file=a.ts` or the bare name. */
function fenceMeta(meta: unknown): string | undefined {
  if (typeof meta !== 'string') return undefined
  const [, quoted, bare] = /\b(?:file|filename|path|title)\s*=\s*(?:["']([^"']+)["']|(\S+))/i.exec(meta) ?? []
  return quoted ?? bare ?? (/^[^\s={}]+\.[a-z\d]{1,8}$/i.test(meta.trim()) ? meta.trim() : undefined)
}

const fenceFilename = (name: string | undefined) => name?.trim().replace(/^\.\//, '') || undefined

/** Renders a fence by its kind. Renders nothing while its first line is still streaming in, because the kind isn't known yet. */
export function MarkdownPre({ children, node }: { children?: ReactNode; node?: Element }) {
  const arriving = useContext(ArrivingBlockContext)
  const fence = node && readFence(node)
  if (!node || !fence) return <pre>{children}</pre>
  if (arriving !== undefined && isFenceOpenerArriving(arriving, node)) return null
  const { code, filename, language = '' } = fence
  if (language === 'files') return <FilesFence content={code} />
  if (language === 'message') return <MessageFence code={code} />
  if (isMermaidLanguage(language)) return <MermaidDiagram code={code} language={language} />
  const isArriving = arriving !== undefined && isFenceOpen(arriving, node)
  return <MarkdownCodeBlock code={code} filename={filename} isArriving={isArriving} language={language || undefined} />
}

function FilesFence({ content }: { content: string }) {
  const { FilesFence: Known } = useContext(FilePiecesContext)
  const { isStreaming } = useContext(MarkdownChatContext)
  if (Known) return <Known content={content} />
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
