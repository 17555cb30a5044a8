import { htmlSchema } from '@milkdown/kit/preset/commonmark'
import { undoInputRule } from '@milkdown/kit/prose/inputrules'
import { NodeSelection, Plugin, TextSelection, type EditorState } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { isMacOS } from '../../../../../shared/os-conventions.ts'

/**
 * A click into the words of a piece of HTML selects all of it, as the arrow keys do beside a tag. Letters that are typed then must not replace it.
 * They go behind it, unless it stands alone: there, they would end up in its source.
 */
export const writeBesideHtml = $prose(
  () =>
    new Plugin({
      props: {
        handleTextInput(view, _from, _to, text) {
          if (!isHtmlSelected(view.state)) return false
          if (view.state.selection.$from.parent.childCount > 1) view.dispatch(behindSelection(view.state).insertText(text))
          return true
        },
        handleKeyDown: deleteBesideTags,
        handleDOMEvents: {
          // What an input method composes can’t be refused.
          compositionstart(view) {
            if (isHtmlSelected(view.state)) view.dispatch(behindSelection(view.state))
          },
        },
      },
    }),
)
const behindSelection = ({ doc, selection, tr }: EditorState) => tr.setSelection(TextSelection.create(doc, selection.to))
const isHtmlSelected = ({ selection }: EditorState) => selection instanceof NodeSelection && selection.node.type.name === htmlSchema.node.id

/**
 * Beside hidden tags, Backspace and Delete take the letter or word that is seen there. The browser and the library would take the tags along.
 * Whatever else stands behind the tags is left to them, with the caret right beside it.
 */
function deleteBesideTags(view: EditorView, { altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean {
  const isBack = key === 'Backspace'
  const [isByWord, isOther] = isMacOS() ? [altKey, ctrlKey || metaKey] : [ctrlKey, altKey || metaKey]
  if (!(isBack || (key === 'Delete' && !shiftKey)) || isOther || (isBack && undoInputRule(view.state))) return false
  const { doc, selection } = view.state
  const isHidden = (pos: number) => {
    const dom = view.nodeDOM(pos)
    return dom instanceof Element && dom.matches('.md-html') && !dom.checkVisibility()
  }
  // The arrow keys select a tag, which nobody sees.
  if (!selection.empty && !(isHtmlSelected(view.state) && isHidden(selection.from))) return false
  let caret = isBack ? selection.from : selection.to
  while (isHidden(isBack ? caret - 1 : caret)) caret += isBack ? -1 : 1
  const $caret = doc.resolve(caret)
  if (!$caret.parent.children.some(({ type }) => type.name === htmlSchema.node.id)) return false
  if (!selection.empty || caret !== selection.from) view.dispatch(view.state.tr.setSelection(TextSelection.create(doc, caret)))
  const seen = getSelection()
  if (!($caret[isBack ? 'nodeBefore' : 'nodeAfter']?.isText && seen?.focusNode)) return false

  seen.modify('extend', isBack ? 'backward' : 'forward', isByWord ? 'word' : 'character')
  // Of a letter with signs, such as a vowel's in Hindi, Backspace only takes the last sign.
  const sign = isBack && !isByWord ? /(?<=[\p{L}\p{M}])\p{M}$/u.exec($caret.nodeBefore?.text ?? '')?.[0] : undefined
  const end = sign === undefined ? view.posAtDOM(seen.focusNode, seen.focusOffset) : caret - sign.length
  const [from, to] = isBack ? [Math.max(end, $caret.start()), caret] : [caret, Math.min(end, $caret.end())]
  const { tr } = view.state
  let isEmptied = true
  $caret.parent.forEach((node, offset) => {
    const pos = $caret.start() + offset
    if (node.isText ? pos < from || pos + node.nodeSize > to : !isHidden(pos)) isEmptied = false
  })
  // With tags around nothing, the line would only look empty.
  if (isEmptied) tr.delete($caret.start(), $caret.end())
  else
    doc.nodesBetween(from, to, (node, pos) => {
      if (node.isInline && !isHidden(pos)) tr.delete(tr.mapping.map(Math.max(pos, from)), tr.mapping.map(Math.min(pos + node.nodeSize, to)))
    })
  // What is typed next looks like what was there.
  view.dispatch(tr.ensureMarks(doc.resolve(from).marksAcross(doc.resolve(to)) ?? []).scrollIntoView())
  return true
}
