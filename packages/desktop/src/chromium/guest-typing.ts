import { setTimeout as wait } from 'node:timers/promises'
import type { Guest } from '../types/guests.ts'
import { runExpression, type OwnWindow } from './app-window.ts'
import { keyPressOf } from './keys.ts'
import type { Session } from './pipe.ts'

/** A pause in which the person will hardly press the next key. */
const TYPING_PAUSE_MS = 300
const LONGEST_WAIT_MS = 3000
/** A page that is busy for longer takes what it was sent later. */
const BORROWED_AT_MOST_MS = 500

/** The guest's element, as an expression in its window's page. */
export const elementOf = (id: string) => `document.querySelector('[data-guest=' + CSS.escape(${JSON.stringify(id)}) + ']')`

/**
 * Puts text into the focused field by the page's own means. Text sent over DevTools would go to whatever holds the
 * window's focus, such as the field in which the person is writing.
 */
export async function typeText(page: Session, text: string, frameOf: (frameId: string) => Session | undefined): Promise<void> {
  const { result } = await page.send('Runtime.evaluate', {
    expression: `(() => {
      let at = document
      while (at.activeElement?.contentDocument) at = at.activeElement.contentDocument
      if (at.activeElement?.tagName === 'IFRAME') return at.activeElement
      return at.execCommand('insertText', false, ${JSON.stringify(text)})
    })()`,
    userGesture: true,
  })
  if (result.value === true) return
  const { node } = result.objectId ? await page.send('DOM.describeNode', { objectId: result.objectId }) : { node: undefined }
  const frame = node?.frameId && frameOf(node.frameId)
  if (!frame) throw new Error('No field of the page takes text')
  await typeText(frame, text, frameOf)
}

export async function pressKey(page: Session, window: OwnWindow, id: string, chord: string): Promise<void> {
  const press = keyPressOf(chord)
  await withFocus(window, id, () => [
    page.send('Input.dispatchKeyEvent', { type: press.text ? 'keyDown' : 'rawKeyDown', ...press }),
    page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press, text: undefined }),
  ])
}

export async function clickAt(page: Session, window: OwnWindow, id: string, place: Parameters<Guest['click']>[0]): Promise<void> {
  const { x, y, button = 'left', count = 1 } = place
  const clicks = Array.from({ length: count }, (_, index) => index + 1)
  await withFocus(window, id, () => [
    page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }),
    ...clicks.flatMap((clickCount) =>
      (['mousePressed', 'mouseReleased'] as const).map((type) => page.send('Input.dispatchMouseEvent', { type, x, y, button, clickCount })),
    ),
  ])
}

/** The last one to borrow each window's focus: what two guests get at once would all go to the later one. */
const borrowing = new WeakMap<OwnWindow, Promise<unknown>>()

/** Gives the guest the window's focus for a moment in which the person does not type, and then gives it back. */
async function withFocus(window: OwnWindow, id: string, send: () => Promise<unknown>[]) {
  const before = borrowing.get(window) ?? Promise.resolve()
  const borrowed = before.then(() => borrowFocus(window, id, send))
  borrowing.set(
    window,
    borrowed.catch(() => {}), // Told to whoever asked.
  )
  const { taken } = await borrowed
  await taken
}

/** Answers what the page has yet to take: one that is busy has it all, and needs the focus no more. */
async function borrowFocus(window: OwnWindow, id: string, send: () => Promise<unknown>[]) {
  const latest = Date.now() + LONGEST_WAIT_MS
  for (let left = 1; left > 0 && Date.now() < latest;) {
    left = window.lastTyped() + TYPING_PAUSE_MS - Date.now()
    if (left > 0) await wait(left)
  }
  await runExpression(
    window.session,
    `(() => {
      const guest = ${elementOf(id)}
      globalThis.tesselwickFocus = document.activeElement === guest ? undefined : document.activeElement
      guest?.focus()
    })()`,
  )
  const taken = Promise.all(send())
  try {
    await Promise.race([taken, wait(BORROWED_AT_MOST_MS)])
  } finally {
    await runExpression(window.session, `globalThis.tesselwickFocus?.focus({ preventScroll: true })`)
  }
  return { taken }
}
