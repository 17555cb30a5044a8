import { setTimeout as wait } from 'node:timers/promises'
import type { Guest } from '../types/guests.ts'
import { runExpression, type OwnWindow } from './app-window.ts'
import { keyPressOf } from './keys.ts'
import type { Session } from './pipe.ts'

/** A pause in which the person will hardly press the next key. */
const TYPING_PAUSE_MS = 300
const LONGEST_WAIT_MS = 3000
/** A page that is busy for longer takes the rest later. */
const LENT_AT_MOST_MS = 500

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
  await withFocus(window, id, async () => {
    await page.send('Input.dispatchKeyEvent', { type: press.text ? 'keyDown' : 'rawKeyDown', ...press })
    await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press, text: undefined })
  })
}

export async function clickAt(page: Session, window: OwnWindow, id: string, place: Parameters<Guest['click']>[0]): Promise<void> {
  const { x, y, button = 'left', count = 1 } = place
  // Each waits for the one before: sent at once, they may miss a frame that has only just come up.
  await withFocus(window, id, async () => {
    await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
    for (let clickCount = 1; clickCount <= count; clickCount++) {
      await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', x, y, button, clickCount })
      await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', x, y, button, clickCount })
    }
  })
}

/** The last turn of each window: keys for two guests at once would all go to the one that got the focus later. */
const turns = new WeakMap<OwnWindow, Promise<unknown>>()
function inTurn<Value>(window: OwnWindow, work: () => Promise<Value>): Promise<Value> {
  const done = (turns.get(window) ?? Promise.resolve()).then(work)
  turns.set(
    window,
    done.catch(() => {}), // Told to whoever asked.
  )
  return done
}

/** Gives the guest the window's focus for a moment in which the person does not type, and then gives it back. */
async function withFocus(window: OwnWindow, id: string, work: () => Promise<void>) {
  const { taken, isLate } = await inTurn(window, () => lendFocus(window, id, work))
  await taken
  // A press takes the focus once the page gets to it.
  if (isLate) await inTurn(window, () => takeFocusBack(window, id))
}

async function lendFocus(window: OwnWindow, id: string, work: () => Promise<void>) {
  const latest = Date.now() + LONGEST_WAIT_MS
  for (let left = 1; left > 0 && Date.now() < latest;) {
    left = window.lastTyped() + TYPING_PAUSE_MS - Date.now()
    if (left > 0) await wait(left)
  }
  await runExpression(
    window.session,
    `(() => {
      const guest = ${elementOf(id)}
      if (guest) guest.lender = document.activeElement === guest ? undefined : document.activeElement
      guest?.focus()
    })()`,
  )
  const taken = work()
  try {
    const isLate = await Promise.race([taken.then(() => false), wait(LENT_AT_MOST_MS, true)])
    return { taken, isLate }
  } finally {
    await takeFocusBack(window, id)
  }
}

/** Unless the person has moved on meanwhile. */
const takeFocusBack = (window: OwnWindow, id: string) =>
  runExpression(
    window.session,
    `(() => {
      const guest = ${elementOf(id)}
      if (guest && document.activeElement === guest) guest.lender?.focus({ preventScroll: true })
    })()`,
  )
