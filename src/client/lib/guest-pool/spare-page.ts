import { createGuestElement, type GuestElement, type GuestElementOptions } from '@tesselwick/desktop/page/guest-element.ts'

/** A page's element, in a container that keeps its place in the document: moved, the page would load again. */
export type PageFrame = { container: HTMLElement; guest: GuestElement }

export function createPageFrame(options: GuestElementOptions): PageFrame {
  const container = document.createElement('div')
  container.tabIndex = -1
  Object.assign(container.style, {
    contain: 'strict',
    outline: 'none',
    overflow: 'hidden',
    position: 'fixed',
    transform: 'translate3d(0, 0, 0)',
    willChange: 'transform',
  })
  const guest = createGuestElement(options)
  Object.assign(guest.element.style, { border: '0', display: 'block', position: 'absolute', transformOrigin: '0 0' })
  container.append(guest.element)
  return { container, guest }
}

type SparePage = PageFrame & { name: string; partition: string }

/** Has the main process take an empty page over. Tells once it may be used, and ends with the page. */
export type HoldSpare = (name: string) => Promise<AsyncIterable<'ready'>>

/** Busy for longer, the window makes it all the same. */
const IDLE_WITHIN_MS = 2000

let spare: SparePage | undefined
/** The window is to make one once it is idle. */
let asked: number | undefined

/**
 * Makes an empty page for the next one that the window is to draw, as soon as the window has time for it: a page of its own would first
 * have to start a process.
 */
export function prepareSparePage(partition: string, hold: HoldSpare, lay: (frame: PageFrame) => void): void {
  if (spare || asked !== undefined) return
  const make = () => {
    asked = undefined
    const name = `spare-${crypto.randomUUID()}`
    const own: SparePage = { ...createPageFrame({ id: name, partition }), name, partition }
    own.container.dataset.spare = 'coming'
    lay(own)
    document.body.append(own.container)
    spare = own
    void follow(own, hold)
  }
  asked = requestIdleCallback(make, { timeout: IDLE_WITHIN_MS })
}

async function follow(own: SparePage, hold: HoldSpare) {
  try {
    for await (const state of await hold(own.name)) if (spare === own) own.container.dataset.spare = state
  } catch {
    // The main process could not take it over: the next page is made as the first one was.
  }
  if (spare === own) dropSparePage()
}

export function takeSparePage(partition: string): (PageFrame & { name: string }) | undefined {
  if (spare?.container.dataset.spare !== 'ready' || spare.partition !== partition) return undefined
  const taken = spare
  spare = undefined
  delete taken.container.dataset.spare
  return taken
}

export function dropSparePage(): void {
  if (asked !== undefined) cancelIdleCallback(asked)
  asked = undefined
  spare?.container.remove()
  spare = undefined
}
