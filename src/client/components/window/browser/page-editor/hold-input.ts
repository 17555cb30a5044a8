import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { EARLY_KEYS, type EarlyWords } from '../../../../../shared/page-editor/messages.ts'
import type { PooledGuest } from '../../../../lib/guest-pool/pool.ts'
import { scrollOnArrival } from '../tabs/reload-keeping-scroll.ts'

/** A window that nobody sees draws nothing. */
const DRAWN_WITHIN_MS = 1000
/** Whatever became of its editor by then, the page has its input back. */
const HELD_AT_MOST_MS = 20_000

type HeldPage = Pick<PooledGuest, 'container' | 'handle' | 'zoom'> & { guest: Pick<PooledGuest['guest'], 'element'> }
/** How many of the window's pixels one of the page's own takes. */
const scaleOf = ({ guest: { element }, zoom }: HeldPage) => (element.getBoundingClientRect().width / element.offsetWidth || 1) * zoom

/**
 * While a page makes way for another, the browser loses what the person does in it, so the window takes that in its place. `keyCame` tells of
 * keys that were on their way here when the page had just got the keyboard back.
 */
export function createHeldInput(pageNow: () => HeldPage | undefined, keyCame: () => void) {
  let words: EarlyWords = []
  let scrolled = { x: 0, y: 0 }
  let over = new AbortController()
  /** The person leads into the page, whatever has the keyboard now. */
  let isEntering = false
  /** While somebody puts a word together, the cover stays for it. */
  let composition: { isAwaited: boolean } | undefined
  // Input methods work only where text can be changed.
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
  /** Words that come at once. A tab among them is no key, which would lead elsewhere. */
  const addWords = (text: string) => add(text.replace(/\s*[\r\n]\s*|\t/g, ' '))
  function type(event: KeyboardEvent) {
    const letter = EARLY_KEYS[event.key] ?? event.key
    if (event.ctrlKey || event.metaKey || event.isComposing || letter.length !== 1) return
    event.preventDefault()
    event.stopPropagation()
    add(letter)
    if (!cover.isConnected) keyCame()
  }
  /** What comes by no key: pasted, dictated or picked words. */
  function input(event: InputEvent) {
    if (event.isComposing) return
    event.preventDefault()
    addWords(event.data ?? event.dataTransfer?.getData('text/plain') ?? '')
  }
  function composed({ data }: CompositionEvent) {
    const isAwaited = composition?.isAwaited
    composition = undefined
    addWords(data)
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
    /** Settles once nothing reaches the page any more. */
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
      // A press that came before the cover was drawn gives the page the keyboard.
      addEventListener('blur', () => setTimeout(takeKeyboard), { signal })
      page.container.append(cover)
      takeKeyboard()
      const failsafe = setTimeout(end, HELD_AT_MOST_MS)
      signal.addEventListener('abort', () => clearTimeout(failsafe))
      const drawn = new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      await withinTimeout(drawn, DRAWN_WITHIN_MS)
    },
    /** Leads to the first words of the page. By way of the page itself, the browser would lose keys. */
    enter(): void {
      isEntering = true
      add('\t')
    },
    /** What came since it was last asked for. */
    take(): EarlyWords {
      const taken = words
      words = []
      return taken
    },
    /** Presses and the way into the page change nothing. */
    hasWords: () => words.some(({ text }) => text.replaceAll('\t', '') !== ''),
    /** The page has the mouse and the keyboard again. */
    end,
    /** Nobody asks for more. */
    stop() {
      composition = undefined
      end()
      over.abort()
    },
  }
}
