import { linkSchema } from '@milkdown/kit/preset/commonmark'
import { InputRule } from '@milkdown/kit/prose/inputrules'
import { LINK_ENDS } from '@tesselwick/shared/markdown/link-ends.ts'
import { $inputRule } from '@milkdown/kit/utils'
import { ADDRESS } from '../sync/bare-addresses.ts'
import { isCode } from './typed-links.ts'

/** What follows an address ends it, except for signs after which it could go on, such as a full stop. */
const TYPED = new RegExp(String.raw`(?<!\]\()(${ADDRESS})[?!.,:;'"*_~)\p{Pi}\p{Pf}]*[\s!,;")\p{Pi}\p{Pf}${LINK_ENDS}]$`, 'iu')

/** Turns a typed address into a link as soon as something else follows it. */
export const typedAddresses = $inputRule(
  (ctx) =>
    new InputRule(TYPED, ({ doc, tr }, [, address], from) => {
      const link = linkSchema.type(ctx)
      const to = from + address.length
      if (isCode(doc, from, to) || doc.rangeHasMark(from, to, link)) return null
      const scheme = /^https?:/i.test(address) ? '' : /^www\./i.test(address) ? 'http://' : 'mailto:'
      return tr.addMark(from, to, link.create({ href: scheme + address }))
    }),
)
