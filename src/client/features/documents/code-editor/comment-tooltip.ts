import { StateField, type EditorState, type Extension } from '@codemirror/state'
import { EditorView, keymap, showTooltip, tooltips, type Tooltip } from '@codemirror/view'
import { ASK_SHORTCUT } from '../../../../shared/shortcuts.ts'
import type { Lines } from '../../../common/comments/comment-lines.ts'
import { formatAcceleratorText } from '../../../kit/tools/format-accelerator.ts'
import { tesselwickMark } from '../../../kit/ui/tesselwick-mark.ts'

const EDGE_PX = 8
const TRIPLE_CLICK_MS = 300

/** Shows a button above the selection, to ask about it. */
export function askTooltip(onAsk: (state: EditorState) => void): Extension {
  const create = (view: EditorView) => {
    const button = document.createElement('button')
    button.type = 'button'
    button.className =
      'flex h-7 items-center gap-1.5 rounded-md px-2 font-sans text-sm font-medium text-foreground transition-colors hover:bg-accent'
    button.title = formatAcceleratorText(ASK_SHORTCUT.accelerator)
    button.append(tesselwickMark(14), 'Ask')
    // Otherwise the press would clear the selection.
    button.addEventListener('mousedown', (event) => event.preventDefault())
    button.addEventListener('click', () => onAsk(view.state))
    // It can appear under the pointer of somebody who is still on the way to a triple click.
    button.style.pointerEvents = 'none'
    setTimeout(() => (button.style.pointerEvents = ''), TRIPLE_CLICK_MS)
    return { dom: button }
  }
  const tooltipOf = ({ selection: { main, ranges } }: EditorState): Tooltip | null =>
    main.empty || ranges.length > 1 ? null : { above: true, arrow: false, create, pos: main.from, strictSide: false }
  const shown = StateField.define<Tooltip | null>({
    create: tooltipOf,
    update: (before, { docChanged, selection, state }) => (docChanged || selection ? tooltipOf(state) : before),
    provide: (field) => showTooltip.from(field),
  })
  const run = ({ state }: EditorView) => {
    if (state.selection.main.empty) return false
    onAsk(state)
    return true
  }
  return [
    shown,
    keymap.of([{ key: 'Mod-Shift-a', preventDefault: true, run }]),
    tooltips({ tooltipSpace: ({ scrollDOM }) => spaceOf(scrollDOM) }),
  ]
}

/** The bounds of a selection on screen, as far as it is rendered. */
export function boxOf(view: EditorView, { from, to }: { from: number; to: number }): DOMRect {
  const frame = view.scrollDOM.getBoundingClientRect()
  const [start, end] = [view.coordsAtPos(from, 1), view.coordsAtPos(to, -1)]
  const top = start?.top ?? frame.top
  const bottom = Math.max(top, end?.bottom ?? frame.bottom)
  const left = start && end ? Math.min(start.left, end.left) : (start?.left ?? frame.left)
  return new DOMRect(left, top, Math.max(0, (end?.right ?? left) - left), bottom - top)
}

function spaceOf(scroller: HTMLElement) {
  const { bottom, left, right, top } = scroller.getBoundingClientRect()
  return {
    top: Math.max(top, 0) + EDGE_PX,
    left: Math.max(left, 0) + EDGE_PX,
    bottom: Math.min(bottom, innerHeight) - EDGE_PX,
    right: Math.min(right, innerWidth) - EDGE_PX,
  }
}

export function selectedLines({ doc }: EditorState, { from, to }: { from: number; to: number }): Lines {
  const last = doc.lineAt(to)
  const first = doc.lineAt(from).number
  // A selection that ends at the start of a line includes nothing of that line.
  return { first, last: to === last.from && last.number > first ? last.number - 1 : last.number }
}
