import { GUEST_ADDRESS } from './guest-address.ts'
import { CHORD_LINE, GUEST_NEWS, type ElementNews } from './guest-news.ts'

export type GuestElement = {
  /** Put it into the page to make the guest, take it out to end it. Moving it loads it again. */
  element: HTMLElement
  back(): void
  forward(): void
  reload(): void
  stop(): void
  setZoom(factor: number): void
  /** Stops the guest's sound without telling its page. */
  mute(isMuted: boolean): void
}

export type GuestElementOptions = {
  id: string
  /** `persist:<name>` keeps its cookies beyond this run. */
  partition: string
  /** The request of the event "opens" that this page answers. It has the partition of the page that asked. */
  opened?: string
}

type ControlledFrame = HTMLElement & {
  partition: string
  src: string
  contextMenus: EventTarget
  back(): Promise<boolean>
  forward(): Promise<boolean>
  reload(): void
  stop(): void
  setZoom(factor: number): Promise<void>
  setAudioMuted(isMuted: boolean): void
  /** The main process answers what the element has asked. */
  settle?: (request: string, isAllowed: boolean) => void
  mute?: (isMuted: boolean) => void
  /** Shows the window that another guest's page opened, once the main process is ready for it. */
  adopt?: () => void
}
type FrameEvents = {
  audiostatechanged: { audible: boolean }
  close: object
  consolemessage: { message: string }
  dialog: object
  loadabort: { url: string; isTopLevel: boolean; code: number; reason: string }
  newwindow: { targetUrl: string; windowOpenDisposition: string; initialWidth: number; initialHeight: number; window: OpenedWindow }
  permissionrequest: { permission: string; url?: string; request: { allow(): void; deny(): void; url?: string } }
}
type OpenedWindow = { attach(frame: HTMLElement): void; discard(): void }

/** The windows that pages have asked for, until an element shows them. */
const opened = new Map<string, OpenedWindow>()
let lastRequest = 0

/**
 * A page of the web inside this window. The main process claims it under the same id and loads its first address; until then
 * nothing loads in it.
 */
export function createGuestElement({ id, partition, opened: request }: GuestElementOptions): GuestElement {
  const frame = document.createElement('controlledframe') as ControlledFrame
  frame.dataset.guest = id
  frame.partition = partition
  const from = request === undefined ? undefined : opened.get(request)
  if (!from) frame.src = `${GUEST_ADDRESS}${encodeURIComponent(id)}/${encodeURIComponent(partition)}`
  listen(frame, id)
  if (from && request !== undefined) {
    opened.delete(request)
    frame.adopt = () => from.attach(frame)
    tell({ kind: 'adopted', id, request })
  }
  return {
    element: frame,
    back: () => void frame.back(),
    forward: () => void frame.forward(),
    reload: () => frame.reload(),
    stop: () => frame.stop(),
    setZoom: (factor) => void frame.setZoom(factor),
    mute: (isMuted) => frame.mute?.(isMuted),
  }
}

const tell = (news: ElementNews) => void dispatchEvent(new CustomEvent(GUEST_NEWS, { detail: JSON.stringify(news) }))

function listen(frame: ControlledFrame, id: string) {
  const on = <Name extends keyof FrameEvents>(name: Name, listener: (event: FrameEvents[Name] & Event) => void) =>
    frame.addEventListener(name, listener as unknown as EventListener)
  const asked = new Map<string, (isAllowed: boolean) => void>()
  frame.settle = (request, isAllowed) => {
    asked.get(request)?.(isAllowed)
    asked.delete(request)
  }
  frame.mute = (isMuted) => {
    frame.setAudioMuted(isMuted)
    tell({ kind: 'sound', id, isMuted })
  }
  on('loadabort', ({ url, isTopLevel, code, reason }) =>
    tell({ kind: 'failed', id, address: url, code, name: reason, isMainFrame: isTopLevel }),
  )
  on('audiostatechanged', ({ audible }) => tell({ kind: 'sound', id, isAudible: audible }))
  on('consolemessage', ({ message: line }) => line.startsWith(CHORD_LINE) && tell({ kind: 'chord', id, line }))
  on('close', () => tell({ kind: 'closes', id }))
  // While others of its site come up and keep it busy, the browser may give the window the clicks into the page.
  const passOn = (event: MouseEvent) => {
    const { altKey, button, clientX, clientY, ctrlKey, detail: count, metaKey, shiftKey } = event
    const { left, top, width } = frame.getBoundingClientRect()
    const scale = width / frame.offsetWidth
    const modifiers = (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0)
    tell({ kind: 'click', id, x: (clientX - left) / scale, y: (clientY - top) / scale, button, count, modifiers })
  }
  frame.addEventListener('click', passOn)
  frame.addEventListener('auxclick', passOn)
  // The main process answers it. Left to the element, it is turned down at once.
  on('dialog', (event) => event.preventDefault())
  // The browser's own menu would come up; the page's frames tell what lies under the pointer.
  frame.contextMenus.addEventListener('show', (event) => event.preventDefault())
  on('permissionrequest', (event) => {
    event.preventDefault()
    const request = String(++lastRequest)
    asked.set(request, (isAllowed) => (isAllowed ? event.request.allow() : event.request.deny()))
    tell({ kind: 'permission', id, request, permission: event.permission, address: event.request.url ?? event.url ?? '' })
  })
  on('newwindow', (event) => {
    event.preventDefault()
    const request = String(++lastRequest)
    opened.set(request, event.window)
    asked.set(request, (isAllowed) => {
      if (!isAllowed && opened.delete(request)) event.window.discard()
    })
    const { targetUrl: address, windowOpenDisposition: placement, initialWidth: width, initialHeight: height } = event
    tell({ kind: 'opens', id, request, address, placement, ...(width && { width }), ...(height && { height }) })
  })
}
