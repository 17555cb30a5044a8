import { hardbreakAttr, hardbreakSchema } from '@milkdown/kit/preset/commonmark'
import type { Node } from '@milkdown/kit/prose/model'
import { $view } from '@milkdown/kit/utils'
import type { EditorHost } from '../editor-part.ts'

/**
 * Draws the line breaks within the file's paragraphs as such if they are meant, and as spaces if they only wrap the text. Either way, they
 * are saved as they were.
 */
export const drawnLineBreaks = ({ keepsLineBreaks }: EditorHost) =>
  [
    hardbreakSchema.extendSchema((before) => (ctx) => {
      const breaks = before(ctx)
      return {
        ...breaks,
        // One that was copied where it is shown must be shown here too.
        parseDOM: [{ tag: 'br[data-is-inline=true]', getAttrs: () => ({ isInline: keepsLineBreaks }) }, ...(breaks.parseDOM ?? [])],
        ...(keepsLineBreaks && { toDOM: (node) => ['br', ctx.get(hardbreakAttr.key)(node)] }),
      }
    }),
    $view(hardbreakSchema.node, (ctx) => (node, { state: { doc } }, getPos) => {
      const pos = getPos() ?? 0
      const isShown = !node.attrs.isInline || (keepsLineBreaks && isLineEnd(doc.resolve(pos).nodeBefore, doc.resolve(pos + 1).nodeAfter))
      const dom = document.createElement(isShown ? 'br' : 'span')
      for (const [name, value] of Object.entries(ctx.get(hardbreakAttr.key)(node))) dom.setAttribute(name, String(value))
      if (!isShown) dom.textContent = ' '
      return { dom }
    }),
  ].flat()

/** Pictures stand side by side, as in a row of badges, and a line that ends with a tag for it has ended already. */
export const isLineEnd = (before: Node | null, after: Node | null) =>
  !(isPicture(before) && isPicture(after)) && !/^<br\b/i.test(String(before?.attrs.value))

const isPicture = (node: Node | null) => node?.type.name === 'image' || node?.type.name === 'html'
