import { emphasisSchema, imageSchema, linkSchema } from '@milkdown/kit/preset/commonmark'
import { strikethroughSchema } from '@milkdown/kit/preset/gfm'
import { markRule } from '@milkdown/kit/prose'
import { InputRule } from '@milkdown/kit/prose/inputrules'
import type { Node } from '@milkdown/kit/prose/model'
import { $inputRule } from '@milkdown/kit/utils'
import { siteOrMail } from './document-links.ts'

/** The Markdown syntax of a link or a picture. The address may contain parentheses, and there may be a title. */
const WRITTEN = /(!?)\[([^[\]]*)\]\((<[^<>]*>|(?:[^\s()<]|\([^\s()]*\))(?:[^\s()]|\([^\s()]*\))*)(?:\s+"([^"]*)")?\)$/

/** Turns a link or a picture typed in Markdown syntax into a real one. */
export const typedLinks = $inputRule(
  (ctx) =>
    new InputRule(WRITTEN, ({ doc, tr }, [whole, mark, words, written, title = ''], from, to) => {
      if (isCode(doc, from, to) || (!mark && !words.trim())) return null
      const plain = written.replace(/^<|>$/g, '')
      const address = (!mark && /^www\.|@/i.test(plain) && siteOrMail(plain)) || plain
      if (mark) return tr.replaceWith(from, to, imageSchema.type(ctx).create({ src: address, alt: words, title }))
      const link = linkSchema.type(ctx)
      const end = from + whole.indexOf(']')
      // The words keep their other marks, such as bold.
      tr.delete(end, to).delete(from, from + 1)
      return tr.addMark(from, end - 1, link.create({ href: address, title: title || null })).removeStoredMark(link)
    }),
)

/** Whether typed text is code, or may become it because of an open backtick before it. */
export function isCode(doc: Node, from: number, to: number): boolean {
  const before = doc.resolve(from)
  return (
    before.parent.textBetween(0, before.parentOffset, undefined, ' ').split('`').length % 2 === 0 ||
    doc.rangeHasMark(from, to, doc.type.schema.marks.inlineCode)
  )
}

/** The stars touch their words, and the first one begins a word. Those of “5 * 3 * 2” and “5*3*2” stay. */
export const typedEmphasis = $inputRule((ctx) =>
  markRule(/(?<![*\p{Script=Latin}\p{N}])\*([^\s*](?:[^*]*[^\s*])?)\*$/u, emphasisSchema.type(ctx), { getAttr: () => ({ marker: '*' }) }),
)

/** A single tilde means “about”, or an index as in H~2~O. */
export const typedStrike = $inputRule((ctx) => markRule(/~~([^\s~](?:[^~]*[^\s~])?)~~$/, strikethroughSchema.type(ctx)))
