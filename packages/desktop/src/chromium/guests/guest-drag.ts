import type { ElementNews } from '../../page/guest-news.ts'
import type { OwnWindow } from '../app-window.ts'
import { callElementMethod } from './guest-elements.ts'
import type { GuestPart, HeldGuest } from './held-guest.ts'

type Place = { x: number; y: number }

/** The files are only ever copied, but a page may call that copying, linking or moving. */
const ANY_OPERATION = 1 | 2 | 16
/** There is no command for a drag that leaves the page. This position has the same effect. */
const OUTSIDE: Place = { x: -10, y: -10 }

/**
 * Repeats a drag of the app's files in a guest. `files` returns those that the person is dragging at this moment. The page gets no others.
 */
export function createGuestDrag(one: HeldGuest, window: OwnWindow, id: string, files: () => readonly string[]) {
  /** The part of the page that the files are over. */
  let over: GuestPart | undefined
  let turn = Promise.resolve()
  /** A page that is slower than the pointer only gets the latest position. */
  let next: Place | undefined

  const send = ({ session }: Pick<GuestPart, 'session'>, type: string, { x, y }: Place, dragged: readonly string[]) =>
    session.sendAny('Input.dispatchDragEvent', { type, x, y, data: { items: [], files: dragged, dragOperationsMask: ANY_OPERATION } })

  /** A page that the person has enlarged has larger pixels of its own, in which the browser expects the position. */
  async function inPage({ x, y }: Place): Promise<Place> {
    const { cssVisualViewport } = await one.session.send('Page.getLayoutMetrics')
    const zoom = cssVisualViewport.zoom ?? 1
    return { x: x / zoom, y: y / zoom }
  }

  const inTurn = (work: () => Promise<unknown>) =>
    void (turn = turn.then(work).then(
      () => {},
      () => {}, // The page or its frame is gone.
    ))
  async function leave() {
    const left = over
    over = undefined
    if (left) await send(left, 'dragOver', OUTSIDE, [])
  }

  return {
    hearElement({ isDropped, place }: ElementNews & { kind: 'files' }) {
      const dragged = files()
      const isWaiting = next !== undefined
      next = place && !isDropped ? place : undefined
      if (!place) return inTurn(leave)
      if (!dragged.length || (isWaiting && next)) return
      inTurn(async () => {
        const shown = isDropped ? place : next
        if (!shown) return
        next = undefined
        const at = await inPage(shown)
        // The first event lets the files into a frame that they weren't over yet.
        await send(one, 'dragEnter', at, dragged)
        await send(one, isDropped ? 'drop' : 'dragOver', at, dragged)
        if (isDropped) over = undefined
      })
    },
    hearPage(part: GuestPart, isWelcome: boolean) {
      if (!files().length) return
      const left = over
      over = part
      if (left && left !== part) inTurn(() => send(left, 'dragOver', OUTSIDE, []))
      callElementMethod(window, id, `welcomeFiles(${isWelcome})`)
    },
  }
}
