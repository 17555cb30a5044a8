import { createGuestElement, type GuestElement, type GuestElementOptions } from '@tesselwick/desktop/page/guest-element.ts'

/** A page's element, in a container that never moves in the document: moving it would reload the page. */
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
    // What the person selects beside the page would otherwise go on into it, and from there through the whole window.
    userSelect: 'none',
    willChange: 'transform',
  })
  const guest = createGuestElement(options)
  Object.assign(guest.element.style, { border: '0', display: 'block', position: 'absolute', transformOrigin: '0 0' })
  container.append(guest.element)
  return { container, guest }
}

type SparePage = PageFrame & { name: string; partition: string }

/** Lets the main process take over an empty page. Yields once the page can be used, and ends with the page. */
export type HoldSpare = (name: string) => Promise<AsyncIterable<'ready'>>

/** If the window stays busy for longer, it creates the page anyway. */
const IDLE_WITHIN_MS = 2000

let spare: SparePage | undefined
/** The pending request to create a page when the window is idle. */
let asked: number | undefined

/**
 * Prepares an empty page for the next one that the window will show, as soon as the window has time. A new page would first have to start a
 * process.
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
    // The main process couldn't take over the page. The next page is then created from scratch.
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
