/** A longer paragraph is cut at the end of a sentence, then between any two words, then also within what a mark holds together. */
const SENTENCE_FROM = 2000
const WORD_FROM = 4000
const ANYWHERE_FROM = 8000

/** What would begin another kind of block if it stood at the beginning of one. */
const BEGINS_OTHER = /(?:[-+*](?:\s|$)|\d{1,9}[.)]|#|[-_*=]{2}|[<>|~`$&\\:[])/y
const LONGEST_MARK = 12
const SENTENCE_END = /[.!?…]["'”’)*_]*$/

/**
 * A paragraph in pieces that read alike, joined the whole. Few write one that long: a person's notes, or a model in a loop. As one
 * it would be read and laid out anew with each word that comes. Where a piece ends does not change as more text arrives.
 */
export function cutParagraph(text: string): string[] {
  const pieces: string[] = []
  let start = 0
  let counted = 0
  let [ticks, stars, brackets] = [0, 0, 0]
  if (text.length > SENTENCE_FROM)
    for (const gap of text.matchAll(/(?<!\s)\s+(?=\S)/g)) {
      const end = gap.index + gap[0].length
      for (; counted < end; counted++) {
        const character = text[counted]
        if (character === '`') ticks++
        else if (character === '*') stars++
        else if (character === '[' || character === '(') brackets++
        else if (character === ']' || character === ')') brackets--
      }
      const length = end - start
      if (length < SENTENCE_FROM) continue
      const isClosed = ticks % 2 === 0 && stars % 2 === 0 && brackets === 0
      const isSentence = length >= WORD_FROM || SENTENCE_END.test(text.slice(gap.index - 5, gap.index))
      BEGINS_OTHER.lastIndex = end
      if (!(isClosed && isSentence) && length < ANYWHERE_FROM) continue
      if (BEGINS_OTHER.test(text)) continue
      // What follows may still become a mark.
      if (text.length - end < LONGEST_MARK) break
      pieces.push(text.slice(start, end))
      start = end
      ;[ticks, stars, brackets] = [0, 0, 0]
    }
  return start ? [...pieces, text.slice(start)] : [text]
}
