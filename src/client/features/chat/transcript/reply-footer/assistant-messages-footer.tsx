/*
 * Draws the row of actions and facts below a reply, which can consist of several messages. Both
 * copy buttons take their Markdown from `wordsOf`, and the source list comes from `sourcesOf`, so
 * each covers all the messages. Branching and the time use the last message alone. A control whose
 * data or callback is absent is left out, not shown disabled.
 */
import { FileCode, FileText, GitBranch } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { endsInCall, joinedTexts } from '@tesselwick/workspace/lib/session-message/broken-off.ts'
import { wholeText } from '@tesselwick/workspace/lib/session-message/readings.ts'
import type { TranscriptMessage, TranscriptPart } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { SourceDocumentPart, SourceUrlPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { CopyButton } from '../../../../kit/ui/copy-button.tsx'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../../kit/ui/popover.tsx'
import { showError } from '../../../../kit/ui/toast/index.ts'
import { separatorTimeLabel } from '../notes/separator.tsx'
import { useTurnPieces } from '../turn/turn-pieces.ts'
import { ModelUsageChip } from '../model-chips/model-chip.tsx'
import { runUsage } from '../model-chips/models-answering.ts'
import { SourceLink } from '../../../../common/links/source-link.tsx'

type FooterProps = {
  /**
   * Without an id, the button that undoes the reply's file changes isn't drawn.
   */
  chatId?: string
  messages: readonly TranscriptMessage[]
  /**
   * Gets the id of the reply's last message. A rejection is shown as an error toast, so callers
   * needn't report it themselves.
   */
  onBranch?: (messageId: string) => Promise<unknown>
  /** Keeps the footer visible even when neither the pointer nor the focus is in the reply. */
  isVisible?: boolean
}

/** The actions for a reply, and facts about it. */
export function AssistantMessagesFooter({ chatId, isVisible = false, messages, onBranch }: FooterProps) {
  // True while a branch is being made. It disables the button, so that impatient clicks don't
  // start a second one.
  const [isBranching, setBranching] = useState(false)
  const { UndoReplyFiles } = useTurnPieces()
  const sources = useMemo(() => sourcesOf(messages), [messages])
  // An empty list draws nothing. This check has to stay below the hooks, because React needs them
  // to run in the same order on each render.
  const last = messages.at(-1)
  if (!last) return null
  const branch = async () => {
    setBranching(true)
    try {
      await onBranch?.(last.id)
    } catch (cause) {
      showError('Couldn’t branch the chat', { cause })
    } finally {
      // Also runs after a failure, so the person can try again.
      setBranching(false)
    }
  }
  const { endedAt, finishedAt } = last.metadata
  // `finishedAt` wins over `endedAt`. With neither, the time is left out.
  const at = finishedAt ?? endedAt
  const usage = runUsage(messages, 'last')
  // The order matters to `FactLine`, which places dots by index: the first fact carries the dot
  // after it, and facts from the third on carry the one before them. Time and model therefore
  // share one dot, and a single fact has none.
  const facts: FooterFact[] = [
    ...(at ? [{ key: 'time', node: separatorTimeLabel(at) }] : []),
    ...(usage ? [{ key: 'model', node: <ModelUsageChip usage={usage} /> }] : []),
  ]
  return (
    <div className="-ml-0.5 flex h-6.5 items-center gap-0.5" data-slot="reply-footer">
      {/* Always visible. The other buttons only appear on hover. */}
      {UndoReplyFiles && chatId !== undefined && <UndoReplyFiles chatId={chatId} messages={messages} />}
      <div
        className={cn(
          'flex min-w-0 items-center gap-0.5 transition-opacity duration-(--time-quick)',
          !isVisible && 'opacity-0 group-focus-within/turn:opacity-100 group-hover/turn:opacity-100 has-data-[state=open]:opacity-100',
        )}
      >
        <CopyButton iconSize={14} label="Copy reply" onCopy={() => copyReply(messages)} size="icon-sm" tooltip="Copy" />
        <CopyButton
          icon={FileCode}
          iconSize={14}
          label="Copy as Markdown"
          onCopy={() => navigator.clipboard.writeText(wordsOf(messages))}
          size="icon-sm"
          tooltip="Copy as Markdown"
        />
        {onBranch && (
          <IconButton
            className="size-6 p-0 text-muted-foreground hover:text-foreground"
            disabled={isBranching}
            icon={GitBranch}
            onClick={() => void branch()}
            tooltip="Branch from here"
          />
        )}
        {sources.length > 0 && (
          <Popover>
            <PopoverTrigger className="h-6 rounded-sm px-1.5 text-xs text-muted-foreground transition-colors hover:bg-accent hover:text-foreground">
              {sources.length} {sources.length === 1 ? 'source' : 'sources'}
            </PopoverTrigger>
            <PopoverContent align="start" className="scroll-fade flex max-h-80 w-96 flex-col gap-2 overflow-y-auto p-3 text-sm">
              {sources.map((part) => (
                <SourceItem key={part.metadata.id} part={part} />
              ))}
            </PopoverContent>
          </Popover>
        )}
        <span className="min-w-0 pl-1.5">
          <FactLine facts={facts} />
        </span>
      </div>
    </div>
  )
}

/**
 * Copies the reply in the forms that `formsOfMarkdown` makes of its Markdown, while the other
 * button writes the Markdown itself as plain text. Both modules are imported on demand, since
 * drawing the footer doesn't need them.
 */
async function copyReply(messages: readonly TranscriptMessage[]): Promise<void> {
  const { formsOfMarkdown } = await import('../../../../common/markdown/copy/forms-of-markdown.ts')
  const { copyForms } = await import('../../../../kit/tools/clipboard-forms.ts')
  await copyForms(await formsOfMarkdown(wordsOf(messages), { isReply: true }))
}

/**
 * The reply's Markdown, from its text parts only: reasoning, tool calls and sources are left out.
 * `endsInCall` must get the unfiltered parts, because the filter for `text` would remove the very
 * call it looks for. What `joinedTexts` returns is separated by blank lines.
 */
const wordsOf = (messages: readonly TranscriptMessage[]) =>
  joinedTexts(
    messages.map(({ goesOn = false, parts }) => ({
      goesOn,
      endsInCall: endsInCall(parts),
      text: wholeText({ parts: parts.filter((part) => part.type === 'text') }),
    })),
  ).join('\n\n')

type SourcePart = Extract<TranscriptPart, { type: 'source-document' | 'source-url' }>

/**
 * Lists each web address once, and each document once by its part id. A repeated key keeps its
 * first position in the Map but takes the later part: for the addresses A, B, A, the result is the
 * second A, then B.
 */
function sourcesOf(messages: readonly TranscriptMessage[]): SourcePart[] {
  const sources = messages.flatMap(({ parts }) =>
    parts.filter((part): part is SourcePart => part.type === 'source-url' || part.type === 'source-document'),
  )
  return [...new Map(sources.map((part) => [part.type === 'source-url' ? part.url : part.metadata.id, part])).values()]
}

/** `drop` is a class that hides the fact where space is short. */
type FooterFact = { key: string; node: ReactNode; drop?: string }

/**
 * Hidden from screen readers, as it only separates the facts visually.
 */
const Dot = () => (
  <span aria-hidden className="px-1">
    ·
  </span>
)

/**
 * Facts separated by dots. Each dot belongs to the fact beside it and is hidden with it. They aren't part of a selection, but one can begin on
 * them.
 */
const FactLine = ({ facts }: { facts: readonly FooterFact[] }) => (
  <span className="pointer-events-none flex min-w-0 items-center text-xs text-muted-foreground tabular-nums select-none [&_button]:pointer-events-auto">
    {facts.map(({ drop, key, node }, index) => (
      <span className={cn('flex min-w-0 items-center', drop)} key={key}>
        {index > 1 && <Dot />}
        {node}
        {index === 0 && facts.length > 1 && <Dot />}
      </span>
    ))}
  </span>
)

function SourceItem({ part }: { part: SourceDocumentPart | SourceUrlPart }) {
  // Only web sources are links. A document shows its title and, below it, what is known of its
  // file.
  if (part.type === 'source-url') return <SourceLink title={part.title} url={part.url} />
  // Missing values are dropped before joining, so no bullet is left over: `plan.pdf` without a
  // media type gives just `plan.pdf`. With neither, the second line isn't drawn.
  const told = [part.filename, part.mediaType].filter(Boolean).join(' • ')
  return (
    <span className="flex min-w-0 items-start gap-2">
      <FileText absoluteStrokeWidth aria-hidden className="mt-0.5 shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      <span className="min-w-0">
        <span className="block truncate font-medium">{part.title}</span>
        {told && <span className="block truncate text-xs text-muted-foreground">{told}</span>}
      </span>
    </span>
  )
}
