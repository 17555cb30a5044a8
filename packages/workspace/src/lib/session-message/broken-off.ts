import type { SessionMessage } from './message.ts'

// A reply that broke off, for example because the connection did, and the next one, which goes on from there. The last word may be cut
// anywhere, so the model writes it again: nobody could tell whether a space belongs between the pieces.

/** The kind of the request's note that tells the model to go on. */
export const CARRY_ON_KIND = 'carry-on'

/** After these failures, the model has to do something else than before. */
const NOT_CUT: ReadonlySet<string> = new Set(['invalid-tool-input', 'no-such-tool', 'repetition'])

/** Whether a reply was interrupted. */
export const brokeOff = ({ metadata: { error } }: Pick<SessionMessage, 'metadata'>): boolean =>
  error !== undefined && !NOT_CUT.has(error.kind)

/** Whether a reply ended only because the app did. A person who stopped one themselves knows about it. */
export const endedWithApp = ({ metadata: { error } }: Pick<SessionMessage, 'metadata'>): boolean =>
  error?.kind === 'aborted' && (error.reason === undefined || error.reason === 'app' || error.reason === 'unknown')

/** Whether the model was told to go on where its last reply broke off. */
export const goesOn = ({ parts }: Pick<SessionMessage, 'parts'>): boolean =>
  parts.some((part) => part.type === 'data-requestNote' && part.data.kind === CARRY_ON_KIND)

/** What follows the last space. Some languages write without spaces, and there each letter stands for itself. */
const LAST_WORD = /(?<=\s)[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]{1,60}$/u

/** The text of a reply that broke off, without its last word. */
export const beforeBreak = (text: string): string => text.replace(LAST_WORD, '')

/** Joins a text that broke off with the one that goes on. */
export function joinPieces(first: string, next: string): string {
  const [begun, went] = [beforeBreak(first), next.trim()]
  // Some models begin again all the same.
  if (begun.trim().startsWith(went)) return first
  if (went.startsWith(begun.trim())) return next
  return begun + (/\s$/.test(begun) ? next.replace(/^ +/, '') : next)
}

/** The texts of replies in their order, without empty ones. What broke off and went on is one text. */
export function joinedTexts(replies: readonly { text: string; goesOn: boolean }[]): string[] {
  const texts: string[] = []
  for (const { goesOn: joins, text } of replies) {
    if (!text) continue
    const before = joins ? texts.pop() : undefined
    texts.push(before === undefined ? text : joinPieces(before, text))
  }
  return texts
}
