import { dropIndicatorConfig, dropIndicatorDOMPlugin, dropIndicatorState } from '@milkdown/kit/plugin/cursor'
import { Plugin } from '@milkdown/kit/prose/state'
import { dropPoint } from '@milkdown/kit/prose/transform'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { ownFileDragInAir } from '../../../../common/files/drag/own-drag.ts'
import { blockAt, blockElementAt, slotBeside, type Slot } from '../blocks/handle/block-at.ts'

/** Shows where something that is dragged over the text would go: words into a line, like the caret, and files between two blocks. */
export const dropPlace = [
  dropIndicatorConfig,
  dropIndicatorState,
  dropIndicatorDOMPlugin,
  $prose((ctx) => {
    const hide = () => ctx.set(dropIndicatorState.key, null)
    return new Plugin({
      props: {
        handleDOMEvents: {
          dragover(view, event) {
            const place = isOfFiles(view, event) ? slotAt(view, event) : caretAt(view, event)
            if (place) ctx.set(dropIndicatorState.key, { view, ...place })
            else hide()
          },
          dragleave: hide,
          dragend: hide,
          // What is dropped goes where the line is.
          drop: () => void setTimeout(hide),
        },
      },
    })
  }),
].flat()

const isOfFiles = (view: EditorView, { dataTransfer }: DragEvent) =>
  !view.dragging && (ownFileDragInAir() || !!dataTransfer?.types.includes('Files'))

function slotAt(view: EditorView, { clientY }: DragEvent) {
  const near = blockAt(view, clientY)
  const element = near && blockElementAt(view, near.pos)
  return near && element && between(view, slotBeside(near, element, clientY))
}

function between({ dom }: EditorView, { pos, y }: Slot) {
  const { paddingLeft, paddingRight } = getComputedStyle(dom)
  const { left, right } = dom.getBoundingClientRect()
  return { pos, line: { p1: { x: left + Number.parseFloat(paddingLeft), y }, p2: { x: right - Number.parseFloat(paddingRight), y } } }
}

function caretAt(view: EditorView, { clientX, clientY }: DragEvent) {
  const { doc } = view.state
  const under = view.posAtCoords({ left: clientX, top: clientY })?.pos
  if (under === undefined) return undefined
  const pos = (view.dragging && dropPoint(doc, under, view.dragging.slice)) ?? under
  const { bottom, left, top } = view.coordsAtPos(pos)
  if (!doc.resolve(pos).parent.inlineContent) return between(view, { pos, y: top })
  return { pos, line: { p1: { x: left, y: top }, p2: { x: left, y: bottom } } }
}
