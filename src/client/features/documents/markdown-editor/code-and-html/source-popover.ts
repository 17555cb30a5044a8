import { autoUpdate, computePosition, flip, offset, shift, size } from '@floating-ui/react-dom'
import { commandKeyHeld } from '../../../../../shared/os-conventions.ts'
import { formatAcceleratorText } from '../../../../kit/tools/format-accelerator.ts'
import { registerOpenField } from '../../../../kit/tools/open-fields.ts'
import { buttonVariants } from '../../../../kit/ui/button.tsx'
import './source-popover.css'

const LEAST_HEIGHT = 120

/** Saves and closes the open popover. */
let saveOpen: (() => void) | undefined

/**
 * Opens a popover at an anchor to edit the source of a block. Only Escape and Cancel discard what was typed: everything else that ends it
 * saves. Each window has at most one. `onEnd` is called last, whether or not anything was saved.
 */
export function openSourcePopover(anchor: Element, value: string, save: (text: string) => void, title = 'HTML', onEnd?: () => void): void {
  saveOpen?.()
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
    if (!(target instanceof Node && popover.contains(target))) commit()
  }
  // Wait until the click that opened the popover is over.
  setTimeout(() => {
    if (!pressed.signal.aborted) document.addEventListener('mousedown', onPress, { capture: true, signal: pressed.signal })
  })

  const stopHearing = registerOpenField(commit)

  function close() {
    if (saveOpen !== commit) return
    saveOpen = undefined
    pressed.abort()
    stopHearing()
    stopPlacing()
    popover.remove()
    onEnd?.()
  }
  function commit() {
    if (saveOpen !== commit) return
    if (source.value !== value) save(source.value)
    close()
  }
  saveOpen = commit

  source.addEventListener('input', fit)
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

/** Saves and closes the open popover. Call this while its document can still take the text. */
export const saveSourcePopover = (): void => saveOpen?.()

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
