import { GUEST_ADDRESS } from './guest-address.ts'
import { CHORD_LINE, GUEST_NEWS, type ElementNews } from './guest-news.ts'
import { windowKeys } from './window-keys.ts'

export type GuestElement = {
  /** Add it to the page to start the guest, remove it to end the guest. Moving it reloads the guest. */
  element: HTMLElement
  back(): void
  forward(): void
  reload(): void
  stop(): void
  /** How large the page is shown. The browser keeps that for each site, also from one run to the next. */
  zoom(): number
  setZoom(factor: number): void
  /** Mutes the guest without its page noticing. */
  mute(isMuted: boolean): void
}

export type GuestElementOptions = {
  id: string
  /** `persist:<name>` keeps cookies and other data beyond this run. */
  partition: string
  /** The request of the "opens" event to which this page belongs. The page gets the partition of the one that asked. */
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
  /** Gives the element the main process's answer to a permission request. */
  settle?: (request: string, isAllowed: boolean) => void
  mute?: (isMuted: boolean) => void
  /** Shows the window that another guest's page opened, once the main process is ready for it. */
  adopt?: () => void
  /** While files of the app are dragged, the main process passes them on to the page. */
  passFiles?: (isDragged: boolean) => void
  /** The page's last dialog. The browser refuses it as soon as nothing in this window refers to it any more. */
  lastDialog?: object
  /** The page has told whether it takes the files where they are now. */
  welcomeFiles?: (isWelcome: boolean) => void
}
type FrameEvents = {
  audiostatechanged: { audible: boolean }
  close: object
  consolemessage: { message: string }
  dialog: { dialog: object }
  loadabort: { url: string; isTopLevel: boolean; code: number; reason: string }
  newwindow: { targetUrl: string; windowOpenDisposition: string; initialWidth: number; initialHeight: number; window: OpenedWindow }
  permissionrequest: { permission: string; url?: string; request: { allow(): void; deny(): void; url?: string } }
  zoomchange: { newZoomFactor: number }
}
type OpenedWindow = { attach(frame: HTMLElement): void; discard(): void }

/** The windows that pages have asked to open, until an element shows them. */
const opened = new Map<string, OpenedWindow>()
let lastRequest = 0

/**
 * Creates an element that shows a web page inside this window. It belongs into a positioned element that it fills. The main process claims it under the same id and loads its first address.
 * Until then, nothing loads in it.
 */
export function createGuestElement({ id, partition, opened: request }: GuestElementOptions): GuestElement {
  windowKeys()
  const frame = document.createElement('controlledframe') as ControlledFrame
  frame.dataset.guest = id
  frame.focus = () => windowKeys().lead(frame)
  frame.partition = partition
  const from = request === undefined ? undefined : opened.get(request)
  if (!from) frame.src = `${GUEST_ADDRESS}${encodeURIComponent(id)}/${encodeURIComponent(partition)}`
  listen(frame, id)
  const zoom = followZoom(frame)
  passFilesOn(frame, id)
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
    ...zoom,
    mute: (isMuted) => frame.mute?.(isMuted),
  }
}

const tell = (news: ElementNews) => void dispatchEvent(new CustomEvent(GUEST_NEWS, { detail: JSON.stringify(news) }))

/**
 * The browser itself would bring the page only the files' names as text. So something transparent takes the drag, and the main process repeats
 * it in the page. Without pointer events on the guest instead, its frames of other sites would get nothing.
 */
function passFilesOn(frame: ControlledFrame, id: string) {
  const cover = document.createElement('div')
  // The browser overlooks elements that draw nothing.
  Object.assign(cover.style, { position: 'absolute', inset: '0', background: '#00000001' })
  let isWelcome = true
  let last: { x: number; y: number } | undefined
  frame.welcomeFiles = (next) => void (isWelcome = next)
  frame.passFiles = (isDragged) => {
    if (isDragged) frame.after(cover)
    else cover.remove()
  }
  const over = (event: DragEvent) => {
    if (!event.isTrusted) return
    event.preventDefault()
    event.stopPropagation()
    const place = placeIn(frame, event)
    // The page's answer comes later than the drop may, so it only counts while the pointer rests.
    if (place.x !== last?.x || place.y !== last.y) isWelcome = true
    last = place
    if (event.dataTransfer) event.dataTransfer.dropEffect = isWelcome ? 'copy' : 'none'
    tell({ kind: 'files', id, place, isDropped: event.type === 'drop' })
  }
  for (const name of ['dragenter', 'dragover', 'drop'] as const) cover.addEventListener(name, over)
  cover.addEventListener('dragleave', () => tell({ kind: 'files', id }))
  // If the row that was dragged is gone from the window, nothing else tells the end.
  cover.addEventListener('pointermove', ({ buttons }) => buttons === 0 && cover.remove())
}

/** The position in the guest's own pixels. */
function placeIn(frame: HTMLElement, { clientX, clientY }: MouseEvent) {
  const { left, top, width } = frame.getBoundingClientRect()
  const scale = width / frame.offsetWidth
  return { x: (clientX - left) / scale, y: (clientY - top) / scale }
}

function followZoom(frame: ControlledFrame): Pick<GuestElement, 'setZoom' | 'zoom'> {
  let zoom = 1
  let changing = 0
  // Also comes with each new document. While steps follow each other quickly, it tells of those before the last one.
  frame.addEventListener('zoomchange', (event) => {
    if (!changing) zoom = (event as Event & FrameEvents['zoomchange']).newZoomFactor
  })
  return {
    zoom: () => zoom,
    setZoom(factor) {
      zoom = factor
      changing++
      const over = () => {
        changing--
      }
      frame.setZoom(factor).then(over, over)
    },
  }
}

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
  // While other pages of the site start and keep it busy, the browser may send clicks on the page to the window instead.
  const passOn = (event: MouseEvent) => {
    const { altKey, button, ctrlKey, detail: count, metaKey, shiftKey } = event
    const modifiers = (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0)
    tell({ kind: 'click', id, ...placeIn(frame, event), button, count, modifiers })
  }
  frame.addEventListener('click', passOn)
  frame.addEventListener('auxclick', passOn)
  // The main process answers the dialog. Otherwise the element would refuse it at once.
  on('dialog', (event) => {
    event.preventDefault()
    frame.lastDialog = event.dialog
  })
  // Prevent the browser's own menu. The page's frames report what is under the pointer.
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
