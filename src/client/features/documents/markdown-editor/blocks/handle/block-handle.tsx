/*
 * Tracks the pointer over the editor and shows one grip beside the block at its height, drawn into
 * the editor's root through a portal. A press on the grip goes to `dragBlock`, and a click that
 * ends no drag opens the block's menu, as does Ctrl or Cmd with / for the block at the caret.
 * Pointer moves only store coordinates and ask for a `look` in the next frame, which turns them
 * into a place. The menu holds a kept place for its block, so a choice is applied to where the
 * block is by then, and the place is released once the menu has closed.
 */
import { TextSelection } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { GripVertical } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { scrollingAncestorOf } from '../../../../../kit/hooks/use-near-viewport.ts'
import { formatAcceleratorText } from '../../../../../kit/tools/format-accelerator.ts'
import { IconButton } from '../../../../../kit/ui/icon-button.tsx'
import type { DocumentPartProps } from '../../editor-part.ts'
import { keepPlace, type KeptPlace } from '../../kept-places.ts'
import { duplicate, moveBlocks, remove, targetAround, blockTargetAt, turnInto, type BlockTarget } from '../change-block.ts'
import { followEditor } from '../follow-editor.ts'
import { fadeOnLanding } from '../placement.ts'
import { changeTable, tablePlace } from '../tables/change-table.ts'
import { besideItem } from '../list-items.ts'
import { ordered } from '../slash-menu/slash-state.ts'
import { blockAt, blockElementAt, firstLineOf } from './block-at.ts'
import { BlockMenu, type BlockAct } from './block-menu.tsx'
import { dragBlock } from './drag-block.ts'
import { scaleOf } from '../../../../../kit/tools/scale-of.ts'

/**
 * How far left of the text the grip begins. It is at the far side of the margin, since a click or a selection often begins just left of the
 * text.
 */
const GRIP_DISTANCE = 52

/**
 * `left` and `top` are in the root's own unscaled pixels, while `pos` is the document position
 * just before the block.
 */
type Place = { left: number; top: number; pos: number }
type OpenMenu = {
  /** The grip, or the first line of the caret's block. */
  anchor: HTMLElement | { getBoundingClientRect: () => DOMRect }
  /**
   * Only a menu opened at the caret offers the table rows, and it leaves the grip's
   * `aria-expanded` false.
   */
  isAtCaret: boolean
  /**
   * Follows the block's range through edits while the menu is open. Whoever clears the menu must
   * release it.
   */
  place: KeptPlace
  target: BlockTarget
}

/**
 * The grip beside the block under the pointer. It moves the block by dragging, and opens its menu. It appears only as the pointer comes near, so
 * a press on it that was meant for the text must change nothing.
 */
export function BlockHandle({ host, session }: DocumentPartProps) {
  const { root } = host
  const { view } = session
  const [place, setPlace] = useState<Place>()
  const [menu, setMenu] = useState<OpenMenu>()
  const grip = useRef<HTMLButtonElement>(null)
  /** The click at the end of a drag must not open the menu. */
  const wasDragged = useRef(false)
  // Viewport coordinates of the last move, or undefined once the pointer has left, is over a menu,
  // or a key was pressed. As a ref, it changes without a render.
  const pointer = useRef<{ x: number; y: number }>(undefined)
  useEffect(() => fadeOnLanding(root), [root])

  const open = (target: BlockTarget, anchor: OpenMenu['anchor'], isAtCaret = false) =>
    setMenu({ anchor, isAtCaret, place: keepPlace(view, target.pos, target.pos + target.node.nodeSize), target })
  // While a menu is open the grip stays where it is, as the menu may be anchored to it. Otherwise
  // no pointer, no block or no element for it gives undefined, which hides the grip.
  const look = useEffectEvent(() => {
    if (menu) return
    const at = pointer.current
    const target = at && isBeside(root, at) ? blockAt(view, at.y) : undefined
    const next = target && placeOf(view, root, target)
    // Returning the old object for an unchanged place lets React skip the render, which matters as
    // this can run in every frame.
    setPlace((shown) => (next && shown && next.pos === shown.pos && next.top === shown.top && next.left === shown.left ? shown : next))
  })
  // The anchor measures the line whenever it is asked, so it stays right when the document scrolls
  // under the open menu.
  const openAtCaret = useEffectEvent(() => {
    const target = targetAround(view.state.doc, view.state.selection.head)
    const element = target && blockElementAt(view, target.pos)
    if (element) open(target, { getBoundingClientRect: () => lineBoxOf(element, root) }, true)
  })
  useEffect(() => {
    const scroller = scrollingAncestorOf(root) ?? root
    let frame = 0
    const onMove = ({ buttons, clientX: x, clientY: y, target }: PointerEvent) => {
      const isOverMenu = target instanceof Element && target.closest('.md-selection-toolbar, .md-slash-menu')
      pointer.current = isOverMenu ? undefined : { x, y }
      // However many moves arrive, one frame is pending at most. `frame` goes back to 0 before
      // `look`, or no later move could ask for another. With a button held, as in a drag or a text
      // selection, the grip is left alone.
      if (!buttons) frame ||= requestAnimationFrame(() => ((frame = 0), look()))
    }
    const forget = () => {
      pointer.current = undefined
      look()
    }
    const onKey = (event: KeyboardEvent) => {
      // Hide the grip while the person types.
      forget()
      if (event.key !== '/' || !(event.ctrlKey || event.metaKey) || event.defaultPrevented) return
      event.preventDefault()
      openAtCaret()
    }
    scroller.addEventListener('pointermove', onMove)
    scroller.addEventListener('pointerleave', forget)
    view.dom.addEventListener('keydown', onKey)
    return () => {
      cancelAnimationFrame(frame)
      scroller.removeEventListener('pointermove', onMove)
      scroller.removeEventListener('pointerleave', forget)
      view.dom.removeEventListener('keydown', onKey)
    }
  }, [root, view])
  // Changes by other programs may move the block beside the grip.
  useEffect(() => followEditor(view, look), [view])

  // The document may have changed since the menu opened, so the block is found again from its kept
  // place. If it is gone, or a node of another type is there, the choice does nothing.
  const act = (chosen: BlockAct) => {
    const now = menu?.place.now()
    const target = now && blockTargetAt(view.state.doc, now.from)
    if (target && target.node.type === menu?.target.node.type) run(chosen, target)
  }
  // Table changes take the session instead of the target: they are offered only for a menu at the
  // caret, so the caret tells the row and column.
  const run = (chosen: BlockAct, target: BlockTarget) => {
    if (typeof chosen === 'object') {
      if ('into' in chosen) turnInto(view, target, chosen.into)
      else changeTable(session, chosen.table)
    } else if (chosen === 'add') addBelow(view, target)
    else if (chosen === 'duplicate') duplicate(view, target)
    else if (chosen === 'remove') remove(view, target)
    else if (chosen === 'select') {
      const { doc: all, tr } = view.state
      // The block's outer edges are rarely places for text, so `TextSelection.between` looks for
      // the nearest ones that are.
      const end = target.pos + target.node.nodeSize
      view.dispatch(tr.setSelection(TextSelection.between(all.resolve(target.pos), all.resolve(end))))
    } else moveBlocks(view, [target], chosen === 'up' ? -1 : 1)
  }
  const shownTarget = () => (place ? blockTargetAt(view.state.doc, place.pos) : undefined)

  return (
    <>
      {createPortal(
        <div
          className="md-block-handle absolute m-0! z-10 flex select-none"
          hidden={!place}
          onMouseDown={(event) => event.stopPropagation()}
          style={place && { left: place.left, top: place.top }}
        >
          <IconButton
            aria-expanded={!!menu && !menu.isAtCaret}
            aria-haspopup="menu"
            className="h-6 w-4 p-0"
            icon={GripVertical}
            onClick={() => {
              const target = shownTarget()
              if (target && grip.current && !wasDragged.current) open(target, grip.current)
            }}
            onPointerDown={({ button, nativeEvent }) => {
              const target = shownTarget()
              // Reset on each press. The promise settles on pointerup, before the browser sends
              // the click, so the click handler already sees whether this press was a drag.
              wasDragged.current = false
              if (target && button === 0)
                void dragBlock(view, root, target, nativeEvent).then((isDrag) => {
                  wasDragged.current = isDrag
                })
            }}
            ref={grip}
            tooltip={`Drag to move, press for more  ${formatAcceleratorText('CmdOrCtrl+/')}`}
            variant="ghost-toolbar"
          />
        </div>,
        root,
      )}
      {menu && (
        <BlockMenu
          anchor={menu.anchor}
          canAsk={!!host.ask}
          onAct={act}
          onClosed={() => {
            // Not released earlier, since `act` reads this place when an item is chosen.
            menu.place.release()
            setMenu(undefined)
          }}
          onLeave={(isAsking) => (isAsking ? host.ask?.() : view.focus())}
          table={menu.isAtCaret ? tablePlace(view) : undefined}
          target={menu.target}
          view={view}
        />
      )}
    </>
  )
}

/** Whether a point is over the text or the margin with the grip. */
function isBeside(root: HTMLElement, { x }: { x: number }): boolean {
  // Only `x` is checked; the height is left to `blockAt`. With the root's left edge at 300 and a
  // scale of 1, points from 196 to the right edge count.
  const { left, right } = root.getBoundingClientRect()
  return x >= left - GRIP_DISTANCE * 2 * scaleOf(root) && x <= right
}

/**
 * Measures in viewport pixels and divides by the scale, since the grip is positioned inside the
 * scaled root.
 */
function placeOf(view: EditorView, root: HTMLElement, target: BlockTarget): Place | undefined {
  const element = blockElementAt(view, target.pos)
  if (!element) return undefined
  const scale = scaleOf(root)
  const box = root.getBoundingClientRect()
  // The computed padding is unscaled but the box is not, so the padding is multiplied before they
  // are added.
  const text = view.dom.getBoundingClientRect().left + Number.parseFloat(getComputedStyle(view.dom).paddingLeft) * scale
  // Space between the scroller's left edge and the text. If the text begins at 140 and the
  // scroller at 100, unscaled, there is room for 40, so the grip begins 40 left of the text
  // instead of 52 and isn't cut off.
  const room = (text - (scrollingAncestorOf(root) ?? root).getBoundingClientRect().left) / scale
  return {
    left: (text - box.left) / scale - Math.min(GRIP_DISTANCE, room),
    top: (firstLineOf(element, scale) - box.top) / scale - 12,
    pos: target.pos,
  }
}

/**
 * A box without width, 24 unscaled pixels high, with the `firstLineOf` height in its middle. At a
 * scale of 2 it starts 48 / 2 = 24 viewport pixels above that height.
 */
function lineBoxOf(element: HTMLElement, root: HTMLElement): DOMRect {
  const { left } = element.getBoundingClientRect()
  const scale = scaleOf(root)
  return new DOMRect(left, firstLineOf(element, scale) - 12 * scale, 0, 24 * scale)
}

/** Adds an empty line below a block, with the menu of what it can become. */
function addBelow(view: EditorView, { node, pos }: BlockTarget): void {
  const { list_item, paragraph } = view.state.schema.nodes
  const end = pos + node.nodeSize
  const isItem = node.type === list_item
  const line = paragraph.create()
  const tr = view.state.tr.insert(end, isItem ? list_item.create(besideItem(node), line) : line)
  // The caret goes inside the new paragraph: one step past its opening, or two if an item opens
  // around it. For a block at 10 of size 7, `end` is 17 and the caret lands at 18, or at 19 in a
  // list. It must be resolved in `tr.doc`, as the old document lacks the line.
  tr.setSelection(TextSelection.create(tr.doc, end + (isItem ? 2 : 1)))
  view.dispatch(ordered(tr.scrollIntoView(), { open: true }))
  view.focus()
}
