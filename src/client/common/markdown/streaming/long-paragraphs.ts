/** The lengths from which a paragraph is split: at the end of a sentence, then between any two words, and finally even within markup. */
const SENTENCE_FROM = 2000
const WORD_FROM = 4000
const ANYWHERE_FROM = 8000

/** Text that would start another kind of block at the beginning of a piece. */
const BEGINS_OTHER = /(?:[-+*](?:\s|$)|\d{1,9}[.)]|#|[-_*=]{2}|[<>|~`$&\\:[])/y
const LONGEST_MARK = 12
const SENTENCE_END = /[.!?…]["'”’)*_]*$/

/**
 * Splits a very long paragraph into pieces that render the same. Such paragraphs come from a person's notes or a model in a loop. In one
 * piece, it would be parsed and laid out again with each new word. The splits stay in place as more text arrives.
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
      // The following text may still become a marker.
      if (text.length - end < LONGEST_MARK) break
      pieces.push(text.slice(start, end))
      start = end
      ;[ticks, stars, brackets] = [0, 0, 0]
    }
  return start ? [...pieces, text.slice(start)] : [text]
}
