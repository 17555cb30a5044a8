import type { ChatListRow, ChatStatus } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { EXCERPT_LENGTH } from '@tesselwick/workspace/lib/transcript/excerpt-length.ts'
import { cn } from '../../../../lib/cn.ts'
import { ShimmerSweep } from '../../../shimmer-sweep.tsx'
import type { RowDensity } from '../row-density.tsx'
import { Marked } from '../search/marked.tsx'
import { foldCase, fromFirstFind, wordRanges, wordsOf } from '../search/word-ranges.ts'

type DotMark = 'unread' | 'working' | 'waiting'
export const DOTS: Readonly<Record<DotMark, { words: string; look: string }>> = {
  unread: { words: 'Unread', look: 'bg-presence' },
  working: { words: 'Working', look: 'animate-pulse bg-presence motion-reduce:animate-none' },
  waiting: { words: 'Waiting for your answer', look: 'bg-muted-foreground' },
}

/**
 * What a chat's dot says. A row without further lines has to tell by it how the chat stands; a question keeps one in every row until
 * it is answered, also once it was looked at.
 */
export function dotOf({ status, unread, working }: Pick<ChatListRow, 'status' | 'unread' | 'working'>, density: RowDensity) {
  if (density === 'one' && status === 'waiting') return 'waiting'
  if (density === 'one' && working) return 'working'
  if (unread) return 'unread'
  return status === 'waiting' ? 'waiting' : undefined
}

/** The dot in the row's gutter. */
export function RowDot({ chat, density }: { chat: ChatListRow; density: RowDensity }) {
  const mark = dotOf(chat, density)
  if (!mark) return null
  const { look, words } = DOTS[mark]
  return (
    <span className={cn('absolute top-3.5 left-1.5 size-1.75 rounded-full', look)} data-dot={mark}>
      <span className="sr-only">{words}</span>
    </span>
  )
}

/** The line under the title of a chat at work. */
function WorkingPeek({ chat }: { chat: Pick<ChatListRow, 'latest'> }) {
  const text = chat.latest?.kind === 'step' && chat.latest.text ? chat.latest.text : 'Tesselwick is working'
  return (
    <span className="shiny-text block truncate" data-working>
      {text}
      <ShimmerSweep text={text} />
    </span>
  )
}

/** How a chat stands, where its latest words alone would read as if all had gone well. */
export const STANDING = {
  waiting: 'Asks you',
  failed: 'Couldn’t finish',
  limited: 'Stopped at a usage limit',
  stopped: 'Stopped by you',
} satisfies Partial<Record<ChatStatus, string>>

/** A reply is listed by its beginning. */
const latestLine = ({ latest }: ChatListRow) =>
  latest?.kind === 'reply' && latest.text.length === EXCERPT_LENGTH ? `${latest.text.trimEnd()}…` : latest?.text

/** What there is to read of a chat under its title: where it was found, what it is doing, or its latest words. */
export function RowPeek({ chat, search }: { chat: ChatListRow; search: string }) {
  const texts = [latestLine(chat), chat.lastReply, chat.lastAsk, chat.firstAsk].flatMap((text) => text || [])
  // A chat found by its title goes on telling how it stands.
  const isFoundInText = !wordsOf(search).every((word) => foldCase(chat.title).includes(word))
  const found = isFoundInText ? texts.find((text) => wordRanges(text, search)) : undefined
  if (found !== undefined) return <Marked search={search} text={fromFirstFind(found, search)} />
  if (chat.status === 'working') return <WorkingPeek chat={chat} />
  const standing = (STANDING as Partial<Record<ChatStatus, string>>)[chat.status]
  return (
    <>
      {standing && <span className="font-medium text-soft-foreground">{standing}</span>}
      {standing && texts.length > 0 && ' · '}
      {texts[0]}
    </>
  )
}
