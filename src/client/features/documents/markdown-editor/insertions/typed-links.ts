import { imageSchema, linkSchema } from '@milkdown/kit/preset/commonmark'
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

/** Whether typed text is code, or may become it because of an open backtick before it. One within a word is an apostrophe. */
export function isCode(doc: Node, from: number, to: number): boolean {
  const before = doc.resolve(from)
  return (
    before.parent.textBetween(0, before.parentOffset, undefined, ' ').split(/(?<![\p{Script=Latin}\p{N}])`/u).length % 2 === 0 ||
    doc.rangeHasMark(from, to, doc.type.schema.marks.inlineCode)
  )
}
