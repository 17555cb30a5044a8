import { oneLine } from '@tesselwick/shared/one-line.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DraftFile } from './draft-file.ts'

/** The text of a message that was made from a draft, when it was sent, and what the draft held besides, if that is known. */
export type SentWords = { at: Date; things?: readonly string[]; words: string }

export const sentWordsOf = ({ metadata, parts }: SessionMessage): SentWords => ({
  at: metadata.createdAt,
  words: parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n'),
})

type Version = Pick<DraftFile, 'updated' | 'words'> & Pick<SentWords, 'things'>

/**
 * Whether a message has all that a draft holds, so that the draft can go. Its id doesn't tell: another computer may have written on, or
 * attached something, before it heard of the message.
 */
export function isSentAs({ things, updated, words }: Version, sent: SentWords): boolean {
  const [own, its] = [oneLine(words), oneLine(sent.words)]
  // An earlier version became the message.
  if (updated <= sent.at) return its.includes(own)
  const added = things?.filter((thing) => !sent.things?.includes(thing))
  // A later one may have lost its words on purpose. Without them, only what is attached tells.
  return own === its ? !added?.length : own === '' && added?.length === 0
}

/** Ignores differences that storing a text can make. */
export const haveSameWords = (one: string, other: string): boolean => oneLine(one) === oneLine(other)
