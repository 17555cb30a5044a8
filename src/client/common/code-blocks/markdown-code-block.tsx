import { useMemo } from 'react'
import { languageName } from '../../../shared/syntax-highlight-names.ts'
import { useExpandedBlock } from '../../kit/find/sought-words.ts'
import { cn } from '../../kit/tools/cn.ts'
import { BlockExpandButton, CodeWithCopy } from './block-buttons.tsx'
import { CodeBlock } from './code-block.tsx'
import { useReleaseAutoScroll } from '../../kit/tools/transcript-scroll.ts'

/** A block with more lines than `LONG_BLOCK_LINES` opens folded to `FOLDED_LINES`. */
const LONG_BLOCK_LINES = 36
const FOLDED_LINES = 28

type MarkdownCodeBlockProps = {
  code: string
  filename?: string
  language?: string
  /** The block's closing fence hasn't arrived yet. */
  isArriving?: boolean
}

/** A code block in a Markdown text. Folded lines aren't drawn at all, so long code costs no more than its first lines. */
export function MarkdownCodeBlock({ code, filename, isArriving = false, language }: MarkdownCodeBlockProps) {
  const releaseAutoScroll = useReleaseAutoScroll()
  const folded = useMemo(() => firstLines(code), [code])
  const isLong = folded !== undefined
  const [isExpanded, setExpanded] = useExpandedBlock(() => (isLong ? code.slice(folded.length) : undefined))
  const name = filename ?? (language && languageName(language.toLowerCase()))
  return (
    <CodeWithCopy className="markdown-code" content={code}>
      {name && <div className={cn('markdown-code-name', filename && 'font-mono')}>{name}</div>}
      <div className={cn(isLong && (isExpanded ? 'pb-8' : 'markdown-code-folded'))} data-arriving={isArriving || undefined}>
        <CodeBlock code={isLong && !isExpanded ? folded : code} language={language} />
      </div>
      {isLong && (
        <BlockExpandButton
          isExpanded={isExpanded}
          onToggle={() => {
            releaseAutoScroll()
            setExpanded(!isExpanded)
          }}
        />
      )}
    </CodeWithCopy>
  )
}

/** The lines that stay visible when long code is folded, or undefined if the code is too short to fold. */
function firstLines(code: string): string | undefined {
  let end = -1
  let foldedEnd = 0
  for (let line = 1; line <= LONG_BLOCK_LINES; line++) {
    end = code.indexOf('\n', end + 1)
    if (end < 0) return undefined
    if (line === FOLDED_LINES) foldedEnd = end
  }
  return code.slice(0, foldedEnd)
}
