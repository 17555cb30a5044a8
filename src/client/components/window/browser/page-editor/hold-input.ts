import { EARLY_KEYS, type EarlyWords } from '../../../../../shared/page-editor/messages.ts'
import type { PooledGuest } from '../../../../lib/guest-pool/pool.ts'

/** A window that nobody sees draws nothing. */
const DRAWN_WITHIN_MS = 1000
/** Whatever became of its editor by then, the page has its input back. */
const HELD_AT_MOST_MS = 20_000

type HeldPage = Pick<PooledGuest, 'container' | 'zoom'> & { guest: Pick<PooledGuest['guest'], 'element'> }

/**
 * While a page makes way for another, the browser loses what the person does in it, so the window takes that in its place. `keyCame` tells of
 * keys that were on their way here when the page had just got the keyboard back.
 */
export function createHeldInput(pageNow: () => HeldPage | undefined, keyCame: () => void) {
  let words: EarlyWords = []
  let over = new AbortController()
  const cover = document.createElement('div')
  cover.tabIndex = -1
  Object.assign(cover.style, { position: 'absolute', inset: '0', outline: 'none', cursor: 'text' })

  function press({ button, clientX, clientY }: MouseEvent, { guest: { element }, zoom }: HeldPage) {
    if (button !== 0) return
    const { left, top, width } = element.getBoundingClientRect()
    const scale = (width / element.offsetWidth || 1) * zoom
    words.push({ text: '', pressed: { x: (clientX - left) / scale, y: (clientY - top) / scale } })
  }
  function type(event: KeyboardEvent) {
    const letter = EARLY_KEYS[event.key] ?? event.key
    if (event.ctrlKey || event.metaKey || letter.length !== 1) return
    event.preventDefault()
    event.stopPropagation()
    if (!words.length) words.push({ text: '' })
    words[words.length - 1].text += letter
    if (!cover.isConnected) keyCame()
  }
  function end() {
    const page = pageNow()
    const hadKeyboard = document.activeElement === cover
    cover.remove()
    if (hadKeyboard) page?.guest.element.focus({ preventScroll: true })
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
        if (cover.isConnected && document.activeElement === page.guest.element) cover.focus({ preventScroll: true })
      }
      cover.addEventListener('mousedown', (event) => press(event, page), { signal })
      page.container.addEventListener('keydown', type, { signal })
      // A press that came before the cover was drawn gives the page the keyboard.
      addEventListener('blur', () => setTimeout(takeKeyboard), { signal })
      page.container.append(cover)
      takeKeyboard()
      const failsafe = setTimeout(end, HELD_AT_MOST_MS)
      signal.addEventListener('abort', () => clearTimeout(failsafe))
      const drawn = new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      await Promise.race([drawn, new Promise((resolve) => setTimeout(resolve, DRAWN_WITHIN_MS))])
    },
    /** What came since it was last asked for. */
    take(): EarlyWords {
      const taken = words
      words = []
      return taken
    },
    /** The page has the mouse and the keyboard again. */
    end,
    /** Nobody asks for more. */
    stop() {
      end()
      over.abort()
    },
  }
}
