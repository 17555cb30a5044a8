import { autoUpdate, computePosition, flip, offset, shift, size } from '@floating-ui/react-dom'
import type { EditorView } from '@milkdown/kit/prose/view'
import { commandKeyHeld } from '../../../../../shared/os-conventions.ts'
import { formatAcceleratorText } from '../../../../kit/tools/format-accelerator.ts'
import { registerOpenField } from '../../../../kit/tools/open-fields.ts'
import { buttonVariants } from '../../../../kit/ui/button.tsx'
import { setDraft, type Draft } from '../session/drafts.ts'
import './source-popover.css'

const LEAST_HEIGHT = 120

/** The popovers that are open, of which each document has at most one. */
const open = new Map<EditorView, { commit: () => void; popover: HTMLElement; remove: () => void }>()

type Source = {
  title: string
  value: string
  /** Returns what the document would be with the text. It is kept while the person types, in case the app ends before they save it. */
  draftOf: (text: string) => Draft
  /** Returns whether the document could take the text. If not, the person goes on editing it. */
  save: (text: string) => boolean
  /** Called last, whether or not anything was saved. */
  onEnd?: () => void
}

/**
 * Opens a popover at an anchor to edit the source of a part of the document. Only Escape and Cancel discard what was typed: everything else
 * that ends it saves.
 */
export function openSourcePopover(view: EditorView, anchor: Element, { draftOf, onEnd, save, title, value }: Source): void {
  saveShown()
  // Its text must be mended first.
  if (open.has(view)) return onEnd?.()
  const popover = element('div', { className: 'source-popover' })
  const panel = element('div', { className: 'source-popover-panel', role: 'dialog', ariaLabel: `Edit ${title}` })
  const hint = `${formatAcceleratorText('CmdOrCtrl+Enter')} to save · Esc to cancel`
  const source = element('textarea', { ariaLabel: `${title} source`, spellcheck: false, value })
  const button = (words: string, variant: 'ghost' | 'brand', onClick: () => void) => {
    const made = element('button', { className: buttonVariants({ size: 'xs', variant }), textContent: words, type: 'button' })
    made.addEventListener('click', onClick)
    return made
  }
  const head = element('header', {})
  head.append(element('strong', { textContent: title }), element('span', { textContent: hint }))
  const foot = element('footer', {})
  foot.append(button('Cancel', 'ghost', close), button('Save', 'brand', commit))
  panel.append(head, source, foot)
  popover.append(panel)
  // The popover is outside of the zoomed page, so it must apply the window's zoom itself.
  const zoom = (anchor as { currentCSSZoom?: number }).currentCSSZoom ?? 1
  panel.style.zoom = String(zoom)
  document.body.append(popover)

  const fit = () => {
    source.style.height = 'auto'
    source.style.height = `${Math.min(source.scrollHeight + 2, innerHeight / 2 / zoom)}px`
  }
  const place = async () => {
    const { x, y } = await computePosition(anchor, popover, {
      strategy: 'fixed',
      placement: 'bottom-start',
      middleware: [
        offset(6),
        flip({ padding: 8 }),
        shift({ crossAxis: true, padding: 8 }),
        size({
          padding: 8,
          apply: ({ availableHeight }) => void (panel.style.maxHeight = `${Math.max(LEAST_HEIGHT, availableHeight) / zoom}px`),
        }),
      ],
    })
    Object.assign(popover.style, { left: `${x}px`, top: `${y}px` })
  }
  const stopPlacing = autoUpdate(anchor, popover, () => void place())
  const pressed = new AbortController()
  const onPress = ({ target }: Event) => {
    if (!popover.hidden && !(target instanceof Node && popover.contains(target))) commit()
  }
  // Wait until the click that opened the popover is over.
  setTimeout(() => {
    if (!pressed.signal.aborted) document.addEventListener('mousedown', onPress, { capture: true, signal: pressed.signal })
  })

  const stopHearing = registerOpenField(commit)

  function remove() {
    open.delete(view)
    pressed.abort()
    stopHearing()
    stopPlacing()
    popover.remove()
    onEnd?.()
  }
  function close() {
    if (!popover.isConnected) return
    setDraft(view, FIELD, undefined)
    remove()
  }
  function commit() {
    if (popover.isConnected && (source.value === value || save(source.value))) close()
  }
  open.set(view, { commit, popover, remove })

  source.addEventListener('input', () => {
    fit()
    setDraft(view, FIELD, source.value === value ? undefined : draftOf(source.value))
  })
  source.addEventListener('keydown', (event) => {
    const isCommit = event.key === 'Enter' && commandKeyHeld(event)
    if (event.key !== 'Escape' && !isCommit) return
    // Escape must not also close what the document is in.
    event.stopPropagation()
    if (event.isComposing) return
    event.preventDefault()
    if (isCommit) commit()
    else close()
  })
  fit()
  source.focus()
}

const FIELD = 'source'

function saveShown(): void {
  for (const { commit, popover } of Array.from(open.values())) if (!popover.hidden) commit()
}

/**
 * Call this when a document comes into view. Returns a function for when it goes, which saves its popover. One whose text the document can't
 * take is hidden until the document is back.
 */
export function showSourcePopover(view: EditorView): () => void {
  const show = (isShown: boolean) => {
    const popover = open.get(view)?.popover
    if (popover) popover.hidden = !isShown
  }
  show(true)
  return () => {
    open.get(view)?.commit()
    show(false)
  }
}

/** Saves and closes a document's popover. What the document can't take stays its draft. Call this while it can still take text. */
export function endSourcePopover(view: EditorView): void {
  open.get(view)?.commit()
  open.get(view)?.remove()
}

type Given = {
  ariaLabel?: string
  className?: string
  role?: string
  spellcheck?: boolean
  textContent?: string
  type?: string
  value?: string
}
const element = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, given: Given): HTMLElementTagNameMap[Tag] =>
  Object.assign(document.createElement(tag) as HTMLElement, given) as HTMLElementTagNameMap[Tag]
