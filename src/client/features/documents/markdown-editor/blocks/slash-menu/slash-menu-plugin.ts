import type { Ctx } from '@milkdown/kit/ctx'
import { Plugin, Selection, type Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { reasonOf } from '../../../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../../../kit/ui/toast/index.ts'
import type { EditorHost } from '../../editor-part.ts'
import { insertFiles } from '../../insertions/insert-files.ts'
import { targetAround, turnBlocksInto } from '../change-block.ts'
import type { SlashItem } from './slash-items.ts'
import { nextSlashState, ordered, SLASH_KEY, type SlashState } from './slash-state.ts'

export const optionId = (index: number): string => `md-slash-${index}`

/** The state and the keys of the slash menu. The editor keeps the focus while the menu is open. */
export const slashMenuPlugin = (host: EditorHost) =>
  $prose(
    (ctx) =>
      new Plugin<SlashState | undefined>({
        key: SLASH_KEY,
        state: {
          init: () => undefined,
          apply: (tr, before, _old, state) => nextSlashState(tr, before, state),
        },
        props: {
          attributes(state): Record<string, string> {
            const menu = SLASH_KEY.getState(state)
            return isShown(menu) ? { 'aria-activedescendant': optionId(menu.active), 'aria-haspopup': 'listbox' } : {}
          },
          // DOM events come before the keys of lists and tables.
          handleDOMEvents: {
            keydown(view, event) {
              const menu = SLASH_KEY.getState(view.state)
              if (!isShown(menu) || event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return false
              const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
              if (step) {
                const { length } = menu.items
                view.dispatch(ordered(view.state.tr, { active: (menu.active + step + length) % length }))
              } else if (event.key === 'Enter' || event.key === 'Tab') choose({ ctx, host, view }, menu.items[menu.active])
              else if (event.key === 'Escape') view.dispatch(ordered(view.state.tr, { close: true }))
              else return false
              event.preventDefault()
              event.stopPropagation()
              return true
            },
          },
        },
      }),
  )

export const isShown = (menu: SlashState | undefined): menu is SlashState => !!menu?.isOpen && menu.items.length > 0

/** Replaces the menu's line with the chosen item. */
export function choose({ ctx, host, view }: { ctx: Ctx; host: EditorHost; view: EditorView }, item: SlashItem): void {
  const { schema, selection, tr } = view.state
  tr.delete(selection.$from.start(), selection.from)
  if ('files' in item) {
    view.dispatch(tr)
    void chooseFiles(item.files)
      .then((files) => (files.length ? insertFiles(view, host.folder, files) : undefined))
      .catch((cause) => toast.error('Couldn’t insert the file', { cause, description: reasonOf(cause) || undefined }))
    return
  }
  const place = tr.selection.$from
  const around = place.node(-1)
  const isWholeItem = around.type.name === 'list_item' && around.childCount === 1
  const target = isWholeItem && item.kind ? targetAround(tr.doc, place.pos) : undefined
  if (target && item.kind) turnBlocksInto(tr, [target], item.kind)
  else put(tr, item.blocks(schema, ctx))
  view.dispatch(tr.scrollIntoView())
  view.focus()
}

/** Replaces the caret's empty line with blocks, or puts them below if the line has to stay. The caret moves into the first one. */
function put(tr: Transaction, blocks: ReturnType<Extract<SlashItem, { blocks: unknown }>['blocks']>): void {
  const { $from } = tr.selection
  const [parent, index] = [$from.node(-1), $from.index(-1)]
  const [first] = blocks
  const start = parent.canReplaceWith(index, index + 1, first.type) ? $from.before() : $from.after()
  // Add a line below, to continue writing.
  const needsLine = first.isLeaf || (index === parent.childCount - 1 && !first.isTextblock)
  tr.replaceWith(start, $from.after(), needsLine ? [...blocks, first.type.schema.nodes.paragraph.create()] : blocks)
  const end = tr.doc.resolve(start + first.nodeSize)
  const isTable = first.type.name === 'table'
  tr.setSelection(isTable ? Selection.near(tr.doc.resolve(start + 1)) : Selection.near(end, first.isLeaf ? 1 : -1))
}

/** Lets the person choose files of a type such as "image/*", or of any type for "". Resolves to an empty list if they cancel. */
function chooseFiles(accept: string): Promise<File[]> {
  const picker = Object.assign(document.createElement('input'), { accept, multiple: true, type: 'file' })
  return new Promise((resolve) => {
    picker.addEventListener('change', () => resolve(Array.from(picker.files ?? [])))
    picker.addEventListener('cancel', () => resolve([]))
    picker.click()
  })
}
