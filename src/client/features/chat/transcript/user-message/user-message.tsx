/*
 * Draws a sent message as a bubble, with a copy button beside it and a note below if all of it was
 * dictated. The text is split into lines, each line into segments, and each segment becomes plain
 * text or a chip. Copying starts from the message's source text, not from what is drawn.
 */
import { Mic } from 'lucide-react'
import { memo, useMemo, type ReactNode } from 'react'
import { skillMentionLabel } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { Api } from '../../../../../shared/bridge.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { AppMention, SkillMention } from '../../composer/prompt-document/mentions.tsx'
import { CopyButton } from '../../../../kit/ui/copy-button.tsx'
import { InlineLink } from '../../../../common/links/inline-link.tsx'
import { useTurnPieces } from '../turn/turn-pieces.ts'
import { isAllDictated, plainWords, segmentsOf, type WordSegment } from './message-words.ts'
import { PathChip } from './path-chip.tsx'

/**
 * Read once, when the module loads, so a bridge that is set later isn't noticed. Without one,
 * paths are recognized by the rules for Linux.
 */
const { api } = globalThis as { api?: Pick<Api, 'platform'> }
const platform = api?.platform ?? 'linux'

/** The bubble of a message from the person, or of one from a chat to its task. */
export const MessageBubble = ({ children, tone }: { children: ReactNode; tone: 'chat' | 'you' }) => (
  <div
    className={cn(
      'w-fit max-w-[86%] rounded-2xl px-3.5 py-2 text-read wrap-anywhere whitespace-pre-wrap select-text [unicode-bidi:plaintext]',
      tone === 'you' ? 'bg-bubble' : 'bg-muted text-soft-foreground',
    )}
    data-slot="message-bubble"
  >
    {children}
  </div>
)

export const UserMessage = memo(function UserMessage({ part }: { part: Pick<TextPart, 'text'> }) {
  return (
    <div className="flex w-full flex-col items-end gap-1" data-slot="user-message-content">
      <div className="group/sent flex w-full items-end justify-end gap-1">
        <CopyButton
          className="mb-2 text-muted-foreground opacity-0 transition-opacity group-hover/sent:opacity-100 focus-visible:opacity-100"
          iconSize={14}
          label="Copy message"
          onCopy={() => navigator.clipboard.writeText(plainWords(part.text))}
          size="icon-sm"
          tooltip="Copy"
        />
        <MessageBubble tone="you">
          <SkillMentionText text={part.text.trim()} />
        </MessageBubble>
      </div>
      {isAllDictated(part.text) && (
        <span className="flex items-center gap-1 pr-1 text-xs text-muted-foreground select-none">
          <Mic absoluteStrokeWidth aria-hidden size={12} strokeWidth={1.5} />
          Dictated
        </span>
      )}
    </div>
  )
})

/** A sent message is read-only, so it is text with chips in it, not an editor. */
function SkillMentionText({ text }: { text: string }) {
  // `segmentsOf` takes a single line, so the text is split at its line breaks first. The result is
  // kept until the text changes.
  const lines = useMemo(() => text.split('\n').map((line) => segmentsOf(line, platform)), [text])
  // Each line after the first starts with the line break that the split removed: `a\nb` becomes
  // the spans `a` and `\nb`. It shows as a break because the bubble preserves whitespace. Indexes
  // serve as keys, as the segments have no ids and the text is read-only.
  return lines.map((segments, at) => (
    <span key={at}>
      {at > 0 && '\n'}
      {segments.map((segment, index) => (
        <Segment key={index} segment={segment} />
      ))}
    </span>
  ))
}

function Segment({ segment }: { segment: WordSegment }) {
  const { SentSkill } = useTurnPieces()
  switch (segment.type) {
    case 'text':
      return segment.text
    case 'path':
      // The chip opens `path` but shows `text`, so a path typed as `/home/ann/My\ notes.md` keeps
      // its backslash on screen and opens `/home/ann/My notes.md`.
      return <PathChip path={segment.path} text={segment.text} />
    case 'link':
      return (
        <InlineLink className="text-brand-ink underline decoration-current/40 underline-offset-[0.2em]" href={segment.href}>
          {segment.label}
        </InlineLink>
      )
    case 'app':
      return <AppMention app={segment.app} />
    case 'skill':
      return SentSkill ? <SentSkill kind="skill" name={segment.name} /> : <SkillMention name={segment.name} />
    // A typed slash and name may not be a skill, so `SentSkill` is told which kind it has. Without
    // that component, this stays a plain label, whereas a real mention above still gets its chip.
    case 'slash':
      return SentSkill ? <SentSkill kind="slash" name={segment.name} /> : skillMentionLabel(segment.name)
  }
}
