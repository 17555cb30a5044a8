import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { EARLY_KEYS, earlyPaste, type EarlyWords } from '../../../../shared/page-editor/messages.ts'
import type { PooledGuest } from '../../../common/pages/pool.ts'
import { scrollOnArrival } from '../tabs/reload-keeping-scroll.ts'

/** Don't wait longer than this, because a hidden window draws nothing. */
const DRAWN_WITHIN_MS = 1000
/** After this long, the page gets its input back, whatever has happened to its editor. */
const HELD_AT_MOST_MS = 20_000

type HeldPage = Pick<PooledGuest, 'container' | 'handle'> & { guest: Pick<PooledGuest['guest'], 'element' | 'zoom'> }
/** The number of window pixels per pixel of the page. */
const scaleOf = ({ guest }: HeldPage) => (guest.element.getBoundingClientRect().width / guest.element.offsetWidth || 1) * guest.zoom()

/**
 * Captures what the person does while a page is being replaced, because the browser would lose it. `keyCame` is called for keys that still
 * arrive here just after the page has got the focus back.
 */
export function createHeldInput(pageNow: () => HeldPage | undefined, keyCame: () => void) {
  let words: EarlyWords = []
  let scrolled = { x: 0, y: 0 }
  let over = new AbortController()
  /** The person is moving into the page, so take the focus wherever it is. */
  let isEntering = false
  /** The cover stays until the person has finished composing a word. */
  let composition: { isAwaited: boolean } | undefined
  // Input methods work only in editable elements.
  const cover = document.createElement('div')
  cover.contentEditable = 'plaintext-only'
  cover.tabIndex = -1
  Object.assign(cover.style, { position: 'absolute', inset: '0', outline: 'none', cursor: 'text', color: 'transparent', overflow: 'clip' })

  function press({ button, clientX, clientY }: MouseEvent, page: HeldPage) {
    if (button !== 0) return
    const { left, top } = page.guest.element.getBoundingClientRect()
    const scale = scaleOf(page)
    words.push({ text: '', pressed: { x: (clientX - left) / scale, y: (clientY - top) / scale } })
  }
  function scroll({ deltaX, deltaY }: WheelEvent, page: HeldPage) {
    const scale = scaleOf(page)
    scrolled = { x: scrolled.x + deltaX / scale, y: scrolled.y + deltaY / scale }
  }
  function add(text: string) {
    if (!words.length) words.push({ text: '' })
    words[words.length - 1].text += text
  }
  function type(event: KeyboardEvent) {
    const letter = EARLY_KEYS[event.key] ?? event.key
    if (event.ctrlKey || event.metaKey || event.isComposing || letter.length !== 1) return
    event.preventDefault()
    event.stopPropagation()
    add(letter)
    if (!cover.isConnected) keyCame()
  }
  /** Text that doesn't come from key presses: pasted, dictated or picked. */
  function input(event: InputEvent) {
    if (event.isComposing) return
    event.preventDefault()
    add(earlyPaste(event.data ?? event.dataTransfer?.getData('text/plain') ?? ''))
  }
  function composed({ data }: CompositionEvent) {
    const isAwaited = composition?.isAwaited
    composition = undefined
    add(earlyPaste(data))
    if (!isAwaited) return
    end()
    keyCame()
  }
  function end() {
    if (composition) return void (composition.isAwaited = true)
    const page = pageNow()
    const hadKeyboard = document.activeElement === cover
    cover.remove()
    if (hadKeyboard) page?.guest.element.focus({ preventScroll: true })
    if (page && (scrolled.x || scrolled.y)) scrollOnArrival(page.handle, scrolled)
    scrolled = { x: 0, y: 0 }
  }

  return {
    /** Resolves once no more input reaches the page. */
    async begin(): Promise<void> {
      const page = pageNow()
      if (!page) return
      over.abort()
      over = new AbortController()
      const { signal } = over
      const takeKeyboard = () => {
        if (cover.isConnected && (isEntering || document.activeElement === page.guest.element)) cover.focus({ preventScroll: true })
        isEntering = false
      }
      cover.replaceChildren()
      cover.addEventListener('mousedown', (event) => press(event, page), { signal })
      cover.addEventListener('wheel', (event) => scroll(event, page), { passive: true, signal })
      cover.addEventListener('beforeinput', input, { signal })
      cover.addEventListener('compositionstart', () => (composition = { isAwaited: false }), { signal })
      cover.addEventListener('compositionend', composed, { signal })
      page.container.addEventListener('keydown', type, { signal })
      // A click from before the cover was drawn moves the focus into the page, so take it back.
      addEventListener('blur', () => setTimeout(takeKeyboard), { signal })
      page.container.append(cover)
      takeKeyboard()
      const failsafe = setTimeout(end, HELD_AT_MOST_MS)
      signal.addEventListener('abort', () => clearTimeout(failsafe))
      const drawn = new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      await withinTimeout(drawn, DRAWN_WITHIN_MS)
    },
    /** Moves to the first text of the page. Focusing the page itself would lose keys. */
    enter(): void {
      isEntering = true
      add('\t')
    },
    /** Returns the input since the last call. */
    take(): EarlyWords {
      const taken = words
      words = []
      return taken
    },
    /** Clicks and the tab that moves into the page don't count, because they change nothing. */
    hasWords: () => words.some(({ text }) => text.replaceAll('\t', '') !== ''),
    /** Gives mouse and keyboard input back to the page. */
    end,
    /** Ends the capture for good. */
    stop() {
      composition = undefined
      end()
      over.abort()
    },
  }
}
