import type { ChatListRow, ChatStatus } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { STANDING } from '@tesselwick/workspace/lib/chat-list/rows/chat-status.ts'
import { EXCERPT_LENGTH } from '@tesselwick/workspace/lib/transcript/excerpt-length.ts'
import { useWorkElsewhere } from '../../use-work-elsewhere.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { ShimmerSweep } from '../../../../kit/ui/shimmer-sweep.tsx'
import type { RowDensity } from '../row-density.tsx'
import { Marked } from '../search/marked.tsx'
import { foldText } from '@tesselwick/shared/folding.ts'
import { fromFirstFind, wordRanges, wordsOf } from '@tesselwick/shared/word-ranges.ts'

type DotMark = 'unread' | 'working' | 'waiting'
export const DOTS: Readonly<Record<DotMark, { words: string; look: string }>> = {
  unread: { words: 'Unread', look: 'bg-presence' },
  working: { words: 'Working', look: 'animate-pulse bg-presence motion-reduce:animate-none' },
  waiting: { words: 'Waiting for your answer', look: 'bg-muted-foreground' },
}

/**
 * Which dot a chat gets. In the one-line view, only the dot shows the chat's state. A question keeps its dot in every view until it is
 * answered, even if the person has seen it.
 */
export function chatDotOf({ status, unread, working }: Pick<ChatListRow, 'status' | 'unread' | 'working'>, density: RowDensity) {
  if (density === 'one' && status === 'waiting') return 'waiting'
  if (density === 'one' && working) return 'working'
  if (unread) return 'unread'
  return status === 'waiting' ? 'waiting' : undefined
}

/** The dot at the left edge of a row. */
export function RowDot({ chat, density }: { chat: ChatListRow; density: RowDensity }) {
  const elsewhere = useWorkElsewhere(chat.elsewhere)
  const mark = chatDotOf({ ...chat, working: chat.working || elsewhere?.isAtWork === true }, density)
  if (!mark) return null
  const { look, words } = DOTS[mark]
  return (
    <span className={cn('absolute top-3.5 left-1.5 size-1.75 rounded-full', look)} data-dot={mark}>
      <span className="sr-only">{words}</span>
    </span>
  )
}

function WorkingPeek({ chat }: { chat: Pick<ChatListRow, 'latest'> }) {
  const text = chat.latest?.kind === 'step' && chat.latest.text ? chat.latest.text : 'Tesselwick is working'
  return (
    <span className="shiny-text block truncate" data-working>
      {text}
      <ShimmerSweep text={text} />
    </span>
  )
}

/** The list contains only the beginning of a reply, so mark where it was cut. */
const latestLine = ({ latest }: ChatListRow) =>
  latest?.kind === 'reply' && latest.text.length === EXCERPT_LENGTH ? `${latest.text.trimEnd()}…` : latest?.text

/** The text under a chat's title: where the search matched, what the chat is doing, or its latest message. */
export function RowPeek({ chat, line, search }: { chat: ChatListRow; line?: string; search: string }) {
  const elsewhere = useWorkElsewhere(chat.elsewhere)
  const texts = [latestLine(chat), chat.lastReply, chat.lastAsk, chat.firstAsk].flatMap((text) => text || [])
  // If the title matches the search, keep showing the chat's state.
  const isFoundInText = !wordsOf(search).every((word) => foldText(chat.title).includes(word))
  const found = line ?? (isFoundInText ? texts.find((text) => wordRanges(text, search)) : undefined)
  if (found !== undefined) return <Marked search={search} text={fromFirstFind(found, search)} />
  if (chat.status === 'working') return <WorkingPeek chat={chat} />
  const standing = elsewhere?.words ?? (STANDING as Partial<Record<ChatStatus, string>>)[chat.status]
  return (
    <>
      {standing && <span className="font-medium text-soft-foreground">{standing}</span>}
      {standing && texts.length > 0 && ' · '}
      {texts[0]}
    </>
  )
}
