import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DraftFile } from './draft-file.ts'

/** The text of a message that was made from a draft, and when it was sent. */
export type SentWords = { at: Date; words: string }

export const sentWordsOf = ({ metadata, parts }: SessionMessage): SentWords => ({
  at: metadata.createdAt,
  words: parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n'),
})

/**
 * Whether a message has all the words of a draft, so that the draft can go. Its id doesn't tell: another computer may have written on before
 * it heard of the message.
 */
export function isSentAs({ updated, words }: Pick<DraftFile, 'updated' | 'words'>, sent: SentWords): boolean {
  const [own, its] = [plain(words), plain(sent.words)]
  // An earlier version became the message. A later one may be shorter on purpose.
  return own === '' || own === its || (updated <= sent.at && its.includes(own))
}

/** Ignores differences that storing a text can make. */
export const haveSameWords = (one: string, other: string): boolean => plain(one) === plain(other)

/** A file can't hold half a character, such as a part of an emoji. */
const plain = (text: string) => text.toWellFormed().replace(/\s+/g, ' ').trim()
