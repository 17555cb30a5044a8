import { toggleMark } from '@milkdown/kit/prose/commands'
import type { MarkType } from '@milkdown/kit/prose/model'
import { TextSelection, type EditorState, type Selection } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { Bold, ChevronDown, Code, Italic, Link, Strikethrough, type LucideIcon } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { createPortal } from 'react-dom'
import { formatAcceleratorText } from '../../../../../kit/tools/format-accelerator.ts'
import { IconButton } from '../../../../../kit/ui/icon-button.tsx'
import { Button } from '../../../../../kit/ui/button.tsx'
import { DropdownMenuTrigger } from '../../../../../kit/ui/dropdown-menu.tsx'
import { TesselwickGlyph } from '../../../../../kit/ui/glyph-button.tsx'
import type { DocumentPartProps } from '../../editor-part.ts'
import { askForAddress } from '../../insertions/link-bar.tsx'
import { kindOf } from '../block-kinds.ts'
import { selectedBlocks, turnAllInto } from '../change-block.ts'
import { useEditorState } from '../follow-editor.ts'
import { KindRows } from '../handle/block-menu.tsx'
import { KIND_CHOICES } from '../kind-choices.ts'
import { fitSelectionToolbar } from '../placement.ts'
import { TextMenu, TextMenuContent } from '../text-menu.tsx'

const MARKS: readonly { icon: LucideIcon; keys?: string; label: string; mark: string }[] = [
  { icon: Bold, keys: 'CmdOrCtrl+B', label: 'Bold', mark: 'strong' },
  { icon: Italic, keys: 'CmdOrCtrl+I', label: 'Italic', mark: 'emphasis' },
  { icon: Strikethrough, keys: 'CmdOrCtrl+Alt+X', label: 'Strikethrough', mark: 'strike_through' },
  { icon: Code, label: 'Code', mark: 'inlineCode' },
]

/** The toolbar above selected text. Alt+F10 moves the focus into it, and Escape back to the text. There, Escape closes it. */
export function SelectionToolbar(props: DocumentPartProps) {
  const { view } = props.session
  const [isHeld, setHeld] = useState(false)
  const isPressed = useIsPressed(view)
  const state = useEditorState(view, (now) => (hasWords(now) ? now : undefined))
  const isWriting = useEditorState(view, () => view.hasFocus() || isInToolbar(document.activeElement))
  /** The selection whose toolbar the person has closed. */
  const [closedFor, setClosedFor] = useState<Selection>()
  const isClosed = closedFor !== undefined && state?.selection.eq(closedFor) === true
  if (closedFor && !isClosed) setClosedFor(undefined)
  if (!state || isPressed || isClosed || !(isWriting || isHeld)) return null
  return createPortal(
    <OpenToolbar {...props} onClose={() => setClosedFor(state.selection)} onHold={setHeld} state={state} />,
    props.host.root,
  )
}

const isInToolbar = (element: Element | null) => !!element?.closest('.md-selection-toolbar')

const hasWords = ({ doc, selection }: EditorState): boolean =>
  selection instanceof TextSelection &&
  !selection.empty &&
  !selection.$from.parent.type.spec.code &&
  !!doc.textBetween(selection.from, selection.to, ' ').trim()

/** Whether the person is still selecting with the pointer, or drags what is selected. */
function useIsPressed(view: EditorView): boolean {
  const [isPressed, setPressed] = useState(false)
  useEffect(() => {
    const press = () => setPressed(true)
    // A drag takes the pointer away as it begins.
    const release = ({ type }: Event) => setPressed(type === 'pointercancel' && !!view.dragging)
    view.dom.addEventListener('pointerdown', press)
    for (const type of RELEASES) window.addEventListener(type, release, true)
    return () => {
      view.dom.removeEventListener('pointerdown', press)
      for (const type of RELEASES) window.removeEventListener(type, release, true)
    }
  }, [view])
  return isPressed
}

/** Words that were dropped elsewhere are gone from their place, and then the end of their drag isn’t heard. */
const RELEASES = ['pointerup', 'pointercancel', 'dragend', 'drop']

type OpenToolbarProps = DocumentPartProps & { onClose: () => void; onHold: (isHeld: boolean) => void; state: EditorState }

function OpenToolbar({ host, onClose, onHold, session: { view }, state }: OpenToolbarProps) {
  const bar = useRef<HTMLDivElement>(null)
  const { from, to } = state.selection
  const { link } = state.schema.marks
  useLayoutEffect(() => fitSelectionToolbar(host.root, () => selectionBox(view)), [from, host, to, view])

  const onKey = useEffectEvent((event: globalThis.KeyboardEvent) => {
    const isEscape = event.key === 'Escape' && !event.isComposing
    if (!isEscape && !(event.key === 'F10' && event.altKey)) return
    event.preventDefault()
    // What the document is in stays open.
    event.stopPropagation()
    if (isEscape) onClose()
    else bar.current?.querySelector('button')?.focus()
  })
  useEffect(() => {
    const hear = (event: globalThis.KeyboardEvent) => onKey(event)
    // Before the editor, which has another use for Escape.
    view.dom.addEventListener('keydown', hear, { capture: true })
    return () => view.dom.removeEventListener('keydown', hear, { capture: true })
  }, [view])

  const targets = selectedBlocks(state)
  const kinds = new Set(targets.map(({ node, parent }) => kindOf(node, parent)))
  const kind = kinds.size === 1 ? [...kinds][0] : undefined
  const canTurn = [...kinds].some(Boolean)
  return (
    <div
      aria-label="Selected text"
      className="md-selection-toolbar absolute m-0! top-0 left-0 z-30 flex w-max flex-wrap items-center gap-0.5 rounded-lg bg-popover p-1 text-sm text-popover-foreground shadow-float-sm select-none"
      onKeyDown={(event) => step(event, () => view.focus())}
      // Clicks must not change the selection or the focus.
      onMouseDown={(event) => event.preventDefault()}
      ref={bar}
      role="toolbar"
    >
      {canTurn && (
        <TextMenu onOpenChange={(isOpen) => isOpen && onHold(true)} onOpenChangeComplete={(isOpen) => !isOpen && onHold(false)}>
          <DropdownMenuTrigger asChild>
            <Button aria-label="Turn into" className="h-7 gap-1 rounded-sm px-2 font-normal" variant="ghost">
              {KIND_CHOICES.find((choice) => choice.kind === kind)?.label ?? 'Turn into'}
              <ChevronDown className="text-muted-foreground" size={14} strokeWidth={1.5} />
            </Button>
          </DropdownMenuTrigger>
          <TextMenuContent className="w-44" view={view}>
            <KindRows kind={kind} onKind={(into) => turnAllInto(view, selectedBlocks(view.state), into)} />
          </TextMenuContent>
        </TextMenu>
      )}
      {MARKS.map(({ icon, keys, label, mark }) => {
        const type = state.schema.marks[mark]
        return (
          <IconButton
            aria-label={label}
            aria-pressed={isMarked(state, type)}
            icon={icon}
            key={mark}
            onClick={() => toggleMark(type)(view.state, view.dispatch)}
            size="icon"
            className="size-7 p-0"
            tooltip={keys ? `${label}  ${formatAcceleratorText(keys)}` : label}
            variant="ghost-toolbar"
          />
        )
      })}
      <IconButton
        aria-pressed={isMarked(state, link)}
        className="size-7 p-0"
        icon={Link}
        onClick={() => askForAddress(view)}
        size="icon"
        tooltip="Link"
        variant="ghost-toolbar"
      />
      {host.ask && (
        <Button className="ml-0.5 h-7 gap-1.5 rounded-sm px-2" onClick={host.ask} variant="ghost">
          <TesselwickGlyph className="text-brand-ink" size={14} />
          Ask
        </Button>
      )}
    </div>
  )
}

/** Whether all of the selected text has the mark. */
function isMarked({ doc, selection: { from, to } }: EditorState, type: MarkType): boolean {
  let isWorn = true
  doc.nodesBetween(from, to, (node) => {
    if (node.isText && !type.isInSet(node.marks)) isWorn = false
  })
  return isWorn
}

/** The bounds from the selection's first line to its last. */
function selectionBox(view: EditorView): { top: number; bottom: number; left: number } {
  const { from, to } = view.state.selection
  const [start, end] = [view.coordsAtPos(from, 1), view.coordsAtPos(to, -1)]
  return { top: start.top, bottom: end.bottom, left: end.top > start.top ? Math.min(start.left, end.left) : start.left }
}

/** Moves between the buttons with the arrow keys. */
function step(event: KeyboardEvent<HTMLElement>, leave: () => void): void {
  const by = event.key === 'ArrowRight' ? 1 : event.key === 'ArrowLeft' ? -1 : 0
  if (event.key === 'Escape') leave()
  else if (by) {
    const buttons = Array.from(event.currentTarget.querySelectorAll('button'))
    const at = buttons.findIndex((button) => button === document.activeElement)
    buttons.at((at + by) % buttons.length)?.focus()
  } else return
  event.preventDefault()
}
