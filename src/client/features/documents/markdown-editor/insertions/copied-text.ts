import { serializerCtx } from '@milkdown/kit/core'
import type { Ctx } from '@milkdown/kit/ctx'
import type { Fragment, Node, Slice } from '@milkdown/kit/prose/model'
import { formsAtOnce, prepareForms } from '../../../../common/markdown/copy/forms-of-markdown.ts'
import type { EditorHost } from '../editor-part.ts'

/** What is copied of a document goes into plain fields as it reads, without the marks of the file. */
export function copiedText(ctx: Ctx, { keepsLineBreaks }: EditorHost) {
  void prepareForms()
  return {
    clipboardTextSerializer({ content }: Slice): string {
      // Words of a single item, quote or cell are copied without it.
      const copied = loneTextblock(content) ?? content
      const doc = content.firstChild?.type.schema.topNodeType.createAndFill(undefined, copied)
      return doc ? formsAtOnce(ctx.get(serializerCtx)(doc), keepsLineBreaks).text : content.textBetween(0, content.size, '\n\n')
    },
  }
}

function loneTextblock({ childCount, firstChild }: Fragment): Node | undefined {
  if (childCount !== 1 || !firstChild) return undefined
  return firstChild.isTextblock ? firstChild : loneTextblock(firstChild.content)
}
