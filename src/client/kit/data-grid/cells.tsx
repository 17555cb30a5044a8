import { ArrowDown, ArrowUp, ChevronDown } from 'lucide-react'
import { useEffectEvent, useLayoutEffect, useRef, type KeyboardEvent, type PointerEvent, type RefObject } from 'react'
import { cn } from '../tools/cn.ts'
import { isArrow, type GridStep } from './selection.ts'
import { MAX_DRAWN_CHARS, type GridColumn } from './types.ts'

export const HEADER_HEIGHT = 32
export const ROW_HEIGHT = 30
const LIGHT_MS = 1600

/** The position in the row, or in the grid. */
type Box = { left: number; width: number }

/** Highlights a cell that another writer changed. Each new set of changed cells highlights it again. */
function useLight(element: RefObject<HTMLElement | null>, lit: object | undefined) {
  useLayoutEffect(() => {
    if (lit) element.current?.animate([{ backgroundColor: 'var(--brand-soft)', offset: 0.4 }, {}], { duration: LIGHT_MS })
  }, [element, lit])
}

type HeaderCellProps = {
  box: Box
  column: GridColumn
  /** The position among the visible columns. */
  index: number
  isMenuOpen: boolean
  /** The set of changed cells, if this cell is in it. */
  lit?: object
  sorted: false | 'asc' | 'desc'
  onMenu: (anchor: HTMLElement) => void
  /** Without it, the column can't be renamed. */
  onRename?: () => void
  onResetSize: () => void
  onResize: (width: number) => void
  onSort: () => void
}

export function HeaderCell({
  box,
  column,
  index,
  isMenuOpen,
  lit,
  onMenu,
  onRename,
  onResetSize,
  onResize,
  onSort,
  sorted,
}: HeaderCellProps) {
  const cell = useRef<HTMLDivElement>(null)
  useLight(cell, lit)
  const { align, name, type } = column
  const Mark = sorted === 'asc' ? ArrowUp : ArrowDown
  return (
    <div
      aria-colindex={index + 1}
      aria-sort={sorted ? (sorted === 'asc' ? 'ascending' : 'descending') : undefined}
      className={cn('group/head absolute inset-y-0 border-r border-border', isMenuOpen && 'bg-accent')}
      ref={cell}
      role="columnheader"
      style={box}
    >
      <button
        className={cn(
          'flex size-full items-center gap-1 px-2.5 text-left text-soft-foreground hover:text-foreground',
          align === 'right' && 'justify-end',
          sorted && 'font-medium text-foreground',
        )}
        // The second click of a double click is for the name.
        onClick={({ detail }) => (onRename && detail > 1 ? undefined : onSort())}
        onDoubleClick={onRename}
        tabIndex={-1}
        title={type ? `${name} (${type})` : name}
        type="button"
      >
        <span className="truncate">{name}</span>
        {sorted && <Mark absoluteStrokeWidth className="shrink-0" size={12} strokeWidth={1.5} />}
      </button>
      <button
        aria-expanded={isMenuOpen}
        aria-label={`Menu for column ${name}`}
        className="absolute top-1 right-1.5 grid size-6 place-items-center rounded-sm bg-background text-muted-foreground opacity-0 group-hover/head:opacity-100 hover:text-foreground focus-visible:opacity-100 aria-expanded:bg-transparent aria-expanded:opacity-100"
        onClick={({ currentTarget }) => onMenu(currentTarget)}
        tabIndex={-1}
        type="button"
      >
        <ChevronDown absoluteStrokeWidth size={14} strokeWidth={1.5} />
      </button>
      <div
        className="absolute inset-y-0 -right-1 z-1 w-2 cursor-col-resize touch-none"
        data-slot="column-edge"
        onDoubleClick={onResetSize}
        onPointerDown={(event) => dragWidth(event, box.width, onResize)}
      />
    </div>
  )
}

function dragWidth(
  { button, clientX, currentTarget: edge, pointerId }: PointerEvent<HTMLElement>,
  width: number,
  onResize: (width: number) => void,
) {
  if (button !== 0) return
  edge.setPointerCapture(pointerId)
  const dragged = new AbortController()
  const { signal } = dragged
  const move = (event: globalThis.PointerEvent) => onResize(width + (event.clientX - clientX) / edge.currentCSSZoom)
  edge.addEventListener('pointermove', move, { signal })
  edge.addEventListener('lostpointercapture', () => dragged.abort(), { signal })
}

type BodyCellProps = {
  box: Box
  id: string
  isAnchor: boolean
  isRight: boolean
  isSelected: boolean
  lit?: object
  /** A short text in a circle in the corner. */
  mark?: string
  value: string | null
}

export function BodyCell({ box, id, isAnchor, isRight, isSelected, lit, mark, value }: BodyCellProps) {
  const cell = useRef<HTMLDivElement>(null)
  useLight(cell, lit)
  return (
    <div
      aria-selected={isSelected}
      className={cn(
        'absolute inset-y-0 truncate px-2.5 leading-[30px]',
        isRight && 'text-right tabular-nums',
        isSelected && (isAnchor ? 'bg-card' : 'bg-brand-soft'),
      )}
      id={id}
      ref={cell}
      role="gridcell"
      style={box}
      title={value?.slice(0, MAX_DRAWN_CHARS) ?? 'NULL'}
    >
      {value?.slice(0, MAX_DRAWN_CHARS) ?? <span className="text-muted-foreground italic">NULL</span>}
      {mark !== undefined && (
        <span className="absolute top-1.5 right-1.5 grid size-4 place-items-center rounded-full bg-brand text-2xs text-brand-foreground">
          {mark}
        </span>
      )}
    </div>
  )
}

type CellEditorProps = {
  box: Box & { top: number; height: number }
  draft: string
  /** The person has typed straight into the selected cell, so the arrows lead on to other cells. Otherwise, they move the caret. */
  isTyped: boolean
  /** A name is mostly replaced as a whole. */
  isName: boolean
  label: string
  onCancel: () => void
  /** Called with the key that goes on to another cell, if one does. */
  onCommit: (step?: GridStep) => void
  onDraft: (draft: string) => void
}

/** The field for editing a cell. As in other tables, Alt+Enter inserts a line break. */
export function CellEditor({ box, draft, isName, isTyped, label, onCancel, onCommit, onDraft }: CellEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  const movesCaret = useRef(!isTyped)
  const beginsAt = useEffectEvent(() => (isName ? 0 : -1))
  useLayoutEffect(() => {
    field.current?.focus({ preventScroll: true })
    field.current?.setSelectionRange(beginsAt(), -1)
  }, [])
  const lines = Math.min(draft.split('\n').length, 8)
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    const { altKey, ctrlKey, key, metaKey, shiftKey: isBack } = event
    if (key === 'Escape') onCancel()
    else if (key === 'Tab') onCommit({ key, isBack })
    else if (key === 'F2') movesCaret.current = true
    else if (isArrow(key) && !movesCaret.current && !altKey && !ctrlKey && !metaKey && !isBack) onCommit({ key, isBack })
    else if (key === 'Enter' && event.altKey)
      event.currentTarget.setRangeText('\n', event.currentTarget.selectionStart, event.currentTarget.selectionEnd, 'end')
    else if (key === 'Enter') onCommit({ key, isBack })
    else return
    event.preventDefault()
    if (event.altKey) onDraft(event.currentTarget.value)
  }
  return (
    <textarea
      aria-label={label}
      className="absolute z-3 resize-none overflow-hidden bg-card px-2.5 py-1.5 text-sm whitespace-pre caret-current shadow-md-soft outline-[1.5px] -outline-offset-[1.5px] outline-brand"
      onBlur={() => onCommit()}
      onChange={({ target }) => onDraft(target.value)}
      onKeyDown={onKeyDown}
      onPointerDown={() => (movesCaret.current = true)}
      ref={field}
      rows={1}
      spellCheck={false}
      style={{ ...box, height: box.height + (lines - 1) * 18 }}
      value={draft}
    />
  )
}

/** The word that an input method is composing for a cell. It looks like the field that takes its place. */
export const ComposedText = ({ box, text }: { box: CellEditorProps['box']; text: string }) => (
  <div
    className="absolute z-3 overflow-hidden bg-card px-2.5 py-1.5 text-sm whitespace-pre underline shadow-md-soft outline-[1.5px] -outline-offset-[1.5px] outline-brand"
    style={box}
  >
    {text}
  </div>
)
