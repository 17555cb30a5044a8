/*
 * Shows a shell command behind a `$` prompt, highlighted as shell script, in a section of a tool
 * card. `BashCommandSection` supplies the frame with copying, wrapping and folding, and the
 * preview inside it draws the prompt and the code. The prompt cannot be selected and is hidden
 * from screen readers, so it does not become part of the command.
 */
import { useSyntaxHighlighting } from '../../../../common/code-blocks/syntax-highlight.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { ToolCardCode } from '../tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'

const LANGUAGE = 'shellscript'

type BashCommandPreviewProps = { className?: string; command: string; singleLine?: boolean }

/** A shell command with its prompt. With `singleLine`, long lines are cut at the edge. */
const BashCommandPreview = ({ className, command, singleLine = false }: BashCommandPreviewProps) => (
  <div className={cn('flex min-w-0 gap-2', className)}>
    <span aria-hidden className="shrink-0 font-mono text-xs leading-4.5 text-muted-foreground select-none">
      $
    </span>
    {singleLine ? <CutLines command={command} /> : <ToolCardCode className={WHOLE_CLASS_NAME} code={command} language={LANGUAGE} />}
  </div>
)

/** Commands often contain a whole file, so they are shown in the style of one. */
const WHOLE_CLASS_NAME = 'flex-1 [&_.code-highlight]:p-0!'

function CutLines({ command }: { command: string }) {
  const { highlightedHtml } = useSyntaxHighlighting({ code: command, language: LANGUAGE })
  const text = 'min-w-0 flex-1 truncate font-mono text-xs leading-4.5'
  if (!highlightedHtml) return <pre className={text}>{command.replace(/\s*\n\s*/g, ' ')}</pre>
  return <div className={cn(text, MARKUP_CLASS_NAME)} dangerouslySetInnerHTML={{ __html: highlightedHtml.join('') }} />
}

/** Makes the highlighter's block take the size of its container. */
const MARKUP_CLASS_NAME = [
  '[&_.code-highlight]:overflow-visible! [&_.code-highlight]:p-0! [&_.code-highlight]:text-xs!',
  '[&_.code-highlight]:leading-4.5! [&_.line]:block [&_.line]:truncate',
].join(' ')

/**
 * Without a `collapsedHeight`, the section receives undefined, and the choice is left to
 * `ToolCardSection`.
 */
type BashCommandSectionProps = { borderBottom?: boolean; collapsedHeight?: number; command: string; copyable?: boolean }

/**
 * Copying takes the raw `command`, without the prompt and the highlighter's markup. With
 * `copyable` off, `copyText` is undefined. The padding sits on the preview here, because the code
 * block's own is set to 0.
 */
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
