import { StateField, type EditorState, type Extension } from '@codemirror/state'
import { EditorView, showTooltip, tooltips, type Tooltip } from '@codemirror/view'
import { tesselwickMark } from '../ui/tesselwick-mark.ts'

const EDGE_PX = 8

/** Floats a button over a selection, by which the person asks about it. */
export function askTooltip(onAsk: (state: EditorState) => void): Extension {
  const create = (view: EditorView) => {
    const button = document.createElement('button')
    button.type = 'button'
    button.className =
      'flex h-7 items-center gap-1.5 rounded-md px-2 font-sans text-sm font-medium text-foreground transition-colors hover:bg-accent'
    button.append(tesselwickMark(14), 'Ask')
    // A press would take the selection away that it is about.
    button.addEventListener('mousedown', (event) => event.preventDefault())
    button.addEventListener('click', () => onAsk(view.state))
    return { dom: button }
  }
  const tooltipOf = ({ selection: { main, ranges } }: EditorState): Tooltip | null =>
    main.empty || ranges.length > 1 ? null : { above: true, arrow: false, create, pos: main.from, strictSide: false }
  const shown = StateField.define<Tooltip | null>({
    create: tooltipOf,
    update: (before, { docChanged, selection, state }) => (docChanged || selection ? tooltipOf(state) : before),
    provide: (field) => showTooltip.from(field),
  })
  return [shown, tooltips({ tooltipSpace: ({ scrollDOM }) => spaceOf(scrollDOM) })]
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

/** The first and the last line of a selection, as a person counts them. */
export type Lines = { first: number; last: number }

export function linesOf({ doc }: EditorState, { from, to }: { from: number; to: number }): Lines {
  const last = doc.lineAt(to)
  const first = doc.lineAt(from).number
  // A selection up to the beginning of a line has nothing of it.
  return { first, last: to === last.from && last.number > first ? last.number - 1 : last.number }
}

export const linesLabel = ({ first, last }: Lines): string => (first === last ? `line ${first}` : `lines ${first}–${last}`)
