import { runExpression, takePicture, type OwnWindow } from '../app-window.ts'
import { guestElementExpression } from './guest-elements.ts'
import type { HeldGuest } from './held-guest.ts'

/** The place in its window that a guest draws on. */
export function createSurface({ session }: HeldGuest, window: OwnWindow, id: string) {
  async function size(): Promise<{ width: number; height: number }> {
    const measure = `(() => {
      const { clientWidth, clientHeight } = ${guestElementExpression(id)}
      return [clientWidth, clientHeight].map((side) => Math.floor(side * devicePixelRatio))
    })()`
    const [width, height] = (await runExpression(window.session, measure)) as number[]
    return { width, height }
  }

  /** Covers the page with its last picture meanwhile. */
  async function whileStill<Value>(work: () => Promise<Value>): Promise<Value> {
    const picture = Buffer.from(await takePicture(session, (draw) => window.whileDrawing(draw))).toString('base64')
    const cover = `(() => {
      const guest = ${guestElementExpression(id)}
      const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = guest
      const picture = new Image(width, height)
      picture.dataset.coverOf = guest.dataset.guest
      const { scale, borderRadius, zIndex, transformOrigin } = getComputedStyle(guest)
      const place = { position: 'absolute', left: left + 'px', top: top + 'px', scale, borderRadius, zIndex, transformOrigin }
      Object.assign(picture.style, place, { pointerEvents: 'none' })
      picture.src = 'data:image/png;base64,${picture}'
      guest.after(picture)
      return picture.decode().then(() => new Promise((drawn) => { requestAnimationFrame(() => drawn()); setTimeout(drawn, 100) }))
    })()`
    await runExpression(window.session, cover)
    try {
      return await work()
    } finally {
      const uncover = `document.querySelector('[data-cover-of=' + CSS.escape(${JSON.stringify(id)}) + ']')?.remove()`
      await runExpression(window.session, uncover).catch(() => {}) // The window has closed.
    }
  }
  return { size, whileStill }
}
