import { hardbreakAttr, hardbreakSchema } from '@milkdown/kit/preset/commonmark'
import type { EditorHost } from '../editor-part.ts'

/**
 * Draws the line breaks within the file's paragraphs as such if they are meant, and as spaces if they only wrap the text. Either way, they
 * are saved as they were.
 */
export const drawnLineBreaks = ({ keepsLineBreaks }: EditorHost) =>
  hardbreakSchema.extendSchema((before) => (ctx) => {
    const breaks = before(ctx)
    return {
      ...breaks,
      parseDOM: [{ tag: 'br[data-is-inline=true]', getAttrs: () => ({ isInline: true }) }, ...(breaks.parseDOM ?? [])],
      ...(keepsLineBreaks && { toDOM: (node) => ['br', ctx.get(hardbreakAttr.key)(node)] }),
    }
  })
