import { linkSchema } from '@milkdown/kit/preset/commonmark'
import type { ResolvedPos } from '@milkdown/kit/prose/model'
import { Plugin } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'
import { runsScript } from '../../../../common/links/targets/runs-script.ts'

/**
 * Links can have addresses within the app, and keep them through the clipboard. Only addresses that would run code are removed. Text typed
 * after a link isn't part of it.
 */
export const linkToAnything = linkSchema.extendSchema((before) => (ctx) => ({
  ...before(ctx),
  inclusive: false,
  toDOM: ({ attrs: { href, title } }) => ['a', { href: runsScript(String(href)) ? '' : String(href), ...(title && { title }) }],
}))

/** Typing that replaces the last words of a link stays in the link until the caret moves. */
export const continueLinkWhileTyping = $prose(
  (ctx) =>
    new Plugin({
      appendTransaction([root], before, { doc, selection, tr }) {
        if (root.mapping.maps.length !== 1 || !selection.empty || root.getMeta('addToHistory') === false || root.getMeta('history$'))
          return null
        const linkOf = (node: ResolvedPos['nodeBefore']) => linkSchema.type(ctx).isInSet(node?.marks ?? [])
        root.mapping.maps[0]?.forEach((from, to, start, end) => {
          const [$start, $end] = [doc.resolve(start), doc.resolve(end)]
          if (selection.head !== end || !$start.sameParent($end) || !$end.parent.isTextblock) return
          const [$from, $to] = [before.doc.resolve(from), before.doc.resolve(to)]
          const replaced = to > from && linkOf($from.nodeAfter)
          const isInside = replaced && linkOf($to.nodeBefore)?.eq(replaced) && (end > start || linkOf($from.nodeBefore)?.eq(replaced))
          const link = isInside ? replaced : end > start && linkOf($end.nodeBefore)
          if (!link || linkOf($end.nodeAfter)?.eq(link)) return
          if (isInside && end > start) tr.addMark(start, end, link)
          tr.addStoredMark(link)
        })
        return tr.docChanged || tr.storedMarksSet ? tr : null
      },
    }),
)
