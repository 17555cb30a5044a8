import type { MarkType } from '@milkdown/kit/prose/model'
import { InputRule } from '@milkdown/kit/prose/inputrules'
import { $inputRule } from '@milkdown/kit/utils'
import { isCode } from './typed-links.ts'

// Signs format the words between them only if they can't mean anything else. These stay: “5 * 3 * 2”, “2*3*4”, “August (*1834) and Emma
// (*1839)”, “3 €*, 4 €*”, “*.jpg,*.png”, “__ + 3 = __”, and “_MG_1234.jpg”.

/** A sign that begins a phrase isn't right behind a word, a number or a price. Some languages have no spaces between words. */
const OPENING = String.raw`(?<=^|[\s\p{Ps}\p{Pi}\p{Pf}\p{Pd}\p{Lo}"'*_~\uFFFC])`
/** A phrase has both of its brackets, and touches both signs. */
const phrase = (sign: string) => String.raw`(?![\s\p{Pe},;:/]|\.\w)((?:[^()${sign}]|\([^()${sign}]*\))+)(?<![\s\p{Ps}/])`

const typedMark = (name: string, sign: string, { after = '', not = '' } = {}) =>
  $inputRule(() => {
    const written = sign.replaceAll('*', String.raw`\*`)
    const pattern = new RegExp(`${OPENING}${not}${written}${phrase(sign[0])}${written}${after}$`, 'u')
    return new InputRule(pattern, ({ doc, schema, tr }, [whole, words], from, to) => {
      if (isCode(doc, from, to)) return null
      const type: MarkType = schema.marks[name]
      const end = from + sign.length + words.length
      tr.delete(end, end + sign.length).delete(from, from + sign.length)
      tr.addMark(from, from + words.length, type.create('marker' in (type.spec.attrs ?? {}) ? { marker: sign[0] } : null))
      // What follows is outside the phrase.
      return whole.endsWith(sign) ? tr.setStoredMarks(doc.resolve(from).marks()) : tr
    })
  })

export const typedMarks = [
  typedMark('strong', '**'),
  typedMark('emphasis', '*', { not: String.raw`(?<!\*)` }),
  // The name of a file may go on after the second one.
  typedMark('emphasis', '_', { after: String.raw`[\s\p{Pe}\p{Pi}\p{Pf}.,;:!?…"'*~]` }),
  // A single tilde means “about”, or an index as in H~2~O.
  typedMark('strike_through', '~~'),
  typedMark('inlineCode', '`'),
]
