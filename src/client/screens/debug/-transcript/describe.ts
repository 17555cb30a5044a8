/*
 * Turns a frame's mark into an icon and a short line of words. Calls are described from the mark
 * alone, while prose, reasoning and user frames quote the end of the latest matching text in the
 * frame's messages, with a plain word in its place when there is none.
 */
import { CircleCheck, Database, Info, Lightbulb, MessageSquareText, TriangleAlert, UserRound, type LucideIcon } from 'lucide-react'
import { toolIcon } from '../../../features/chat/transcript/activity-row/step-mark.tsx'
import { splitDetail } from '../-scenarios/call-detail.ts'
import type { Frame, Mark } from '../-scenarios/frame.ts'

type FrameDescription = { Icon: LucideIcon; words: string }

/** How a frame is shown in the list. */
export function describe({ mark, messages }: Frame): FrameDescription {
  const { detail, kind, phase } = mark
  switch (kind) {
    case 'call':
      return { Icon: toolIcon(mark.toolType), words: callWords(mark) }
    case 'context':
      return { Icon: Info, words: joined('context', detail) }
    case 'empty-step':
      return { Icon: toolIcon(), words: 'empty step' }
    case 'notes':
      return { Icon: Database, words: joined('data', detail) }
    case 'pause':
      return { Icon: toolIcon(), words: 'pause' }
    case 'prose':
      return { Icon: MessageSquareText, words: latestWords(messages, 'assistant', 'text') || 'reply' }
    case 'reasoning':
      return { Icon: Lightbulb, words: latestWords(messages, 'assistant', 'reasoning') || 'reasoning' }
    case 'turn':
      return { Icon: phase === 'capped' || phase === 'failed' ? TriangleAlert : CircleCheck, words: joined('turn', detail) }
    case 'user': {
      // A detail of "user" only repeats the role, so it is dropped. Any other detail is added
      // after the person's words.
      const told = detail === 'user' ? undefined : detail
      const said = latestWords(messages, 'user', 'text')
      if (!said) return { Icon: UserRound, words: joined('user', told) }
      return { Icon: UserRound, words: told ? `${said} + ${told}` : said }
    }
  }
}

function callWords({ detail, toolType }: Mark): string {
  const name = toolType?.replace(/^tool-/, '') || 'tool'
  if (detail === undefined) return name
  // Blank words would leave an empty line in the list, so the tool and field are named instead:
  // "tool-bash" with blank words and no field gives "bash, blank detail".
  const { field = 'detail', words } = splitDetail(detail)
  return words.trim() ? words : `${name}, blank ${field}`
}

const joined = (word: string, detail: string | undefined) => (detail ? `${word} ${detail}` : word)

const LATEST_CHARS = 60

/** The end of the latest text or thought, where a growing text has changed. */
function latestWords(messages: Frame['messages'], role: 'assistant' | 'user', type: 'reasoning' | 'text'): string {
  const parts = messages.findLast((message) => message.role === role)?.parts ?? []
  const part = parts.findLast((each) => each.type === type)
  const text =
    part && 'text' in part
      ? part.text
          .slice(-LATEST_CHARS * 2)
          .replaceAll(/\s+/g, ' ')
          .trim()
      : ''
  if (text.length <= LATEST_CHARS) return text
  // The cut can fall inside a word, so everything up to the first space is dropped: an end of
  // "dget for the tour" becomes "…for the tour". Without a space indexOf gives -1, and all 60
  // characters stay.
  const end = text.slice(-LATEST_CHARS)
  return `…${end.slice(end.indexOf(' ') + 1)}`
}
