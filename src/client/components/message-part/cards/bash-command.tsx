/*
 * Draws a shell command after a "$", either as a bare preview or as a section of a tool card that
 * can be copied and wrapped. The command goes through the highlighter; while that has no markup,
 * the plain text stands in its place. The section passes only the command on as the text to copy,
 * so the "$" is never part of it.
 */
import { useSyntaxHighlighting } from '../../../lib/syntax-highlight.ts'
import { cn } from '../../../lib/cn.ts'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'

/** A shell command behind its prompt. In a single line, each of its lines is cut off at the edge. */
export function BashCommandPreview({
  className,
  command,
  singleLine = false,
}: {
  className?: string
  command: string
  singleLine?: boolean
}) {
  // The plain text folds line breaks for a single line, so "a\n  b" reads "a b". The markup is
  // joined without breaks instead, and each of its lines becomes a block that is cut off by
  // itself.
  const { highlightedHtml } = useSyntaxHighlighting({ code: command, language: 'shellscript' })
  // Wrapping follows the data-wrapped attribute of a surrounding group named "section". Without
  // it, long lines scroll sideways.
  const text = cn(
    'min-w-0 flex-1 font-mono text-xs leading-4.5',
    singleLine
      ? 'truncate'
      : 'overflow-x-auto whitespace-pre group-data-wrapped/section:wrap-anywhere group-data-wrapped/section:whitespace-pre-wrap',
  )
  return (
    <div className={cn('flex min-w-0 gap-2', className)}>
      <span aria-hidden className="shrink-0 font-mono text-xs leading-4.5 text-muted-foreground select-none">
        $
      </span>
      {highlightedHtml ? (
        <div
          className={cn(text, MARKUP_CLASS_NAME, singleLine && '[&_.line]:block [&_.line]:truncate')}
          dangerouslySetInnerHTML={{ __html: highlightedHtml.join(singleLine ? '' : '\n') }}
        />
      ) : (
        <pre className={text}>{singleLine ? command.replace(/\s*\n\s*/g, ' ') : command}</pre>
      )}
    </div>
  )
}

/** The highlighter's block takes the size and the wrapping of where it stands. */
const MARKUP_CLASS_NAME = [
  '[&_.code-highlight]:overflow-visible! [&_.code-highlight]:p-0! [&_.code-highlight]:text-xs!',
  '[&_.code-highlight]:leading-4.5! [&_.code-highlight]:[white-space:inherit]!',
].join(' ')

type BashCommandSectionProps = { borderBottom?: boolean; collapsedHeight?: number; command: string; copyable?: boolean }

export const BashCommandSection = ({ borderBottom = false, collapsedHeight, command, copyable = true }: BashCommandSectionProps) => (
  <ToolCardSection
    borderBottom={borderBottom}
    collapsedHeight={collapsedHeight}
    copyText={copyable ? command : undefined}
    startsWrapped
    wrappable
  >
    <BashCommandPreview className="px-3.5 py-2.25" command={command} />
  </ToolCardSection>
)
