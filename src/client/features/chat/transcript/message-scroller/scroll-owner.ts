import { isTypingTarget } from '../../../../kit/tools/is-typing-target.ts'
import { lineIn, movedBy, type Line } from '../../../../common/tabs/places/held-line.ts'
import { RESTORED_EVENT } from '../../../../kit/tools/restored-event.ts'
import {
  endOf,
  isAtEnd,
  keptSpacer,
  pinned,
  scrollableOf,
  settle,
  type Geometry,
  type ScrollableEdges,
  type ScrollMode,
  type ScrollSettings,
} from './settle.ts'

/** After a jump to the end, the view keeps following rows that are still laying out, until they haven't moved for this long… */
const SETTLE_MS = 400
/** …but never longer than this. */
const SETTLE_MAX_MS = 3000
/** How long after a key press, a touch or a turn of the wheel a scroll counts as the reader's. */
const INPUT_SCROLL_MS = 400
/** How long an armed slide waits for the sent message to be drawn. */
const SLIDE_ARMED_MS = 1000
/** How long a message sent from here may take to be drawn. */
const OWN_MESSAGE_MS = 10_000
/** The browser scrolls what it has drawn, and may be so many frames behind the content. */
const FRAMES_BEHIND = 3
/** Content that has grown before that has been drawn. */
const DRAWN_WITHIN_MS = 1000
const SLIDE_MIN_PX = 8
const SLIDE_MS = 300
const SLIDE_EASING = 'cubic-bezier(0.2, 0.8, 0.2, 1)'

type MessageJump = { align?: 'start'; scrollMargin?: number }

/** A row that keeps its place on screen while the rows above it change their height. */
type Pin = {
  /** `asked` is the row that was requested. `element` is the one that is actually held, because the reader is looking at it. */
  asked: Element
  element: Element
  screenTop: number
  /** The reader has scrolled since, so the next scroll event reads the row's position again. */
  isRetaken: boolean
}

/** The last known scroll position, with the first visible message and the line to hold. */
type Place = {
  size: string
  isAtEnd: boolean
  line?: Line | undefined
  row?: { element: Element; above: Element | null; screenTop: number }
}

const now = () => performance.now()

/**
 * Controls the scroll position of one transcript. It works on the elements directly, so that streaming text causes no React renders.
 * Rectangles are measured in screen pixels and positions written in layout pixels; the window's zoom is the factor between the two.
 */
export class ScrollOwner {
  private root: HTMLElement | null = null
  private viewport: HTMLElement | null = null
  private content: HTMLElement | null = null
  private spacer: HTMLElement | null = null

  private readonly items = new Map<string, HTMLElement>()
  private readonly observed = new Set<Element>()
  private readonly anchorsSeen = new WeakSet<Element>()
  private readonly listeners = new Set<() => void>()
  private readonly viewListeners = new Set<() => void>()
  private readonly sizes = new ResizeObserver(() => (this.rowsFrame === undefined ? this.reconcile() : this.takeRows()))
  private readonly rows = new MutationObserver(() => this.awaitRows())
  private rowsFrame: number | undefined
  private endFrame: number | undefined

  private mode: ScrollMode = { kind: 'follow' }
  private settings: ScrollSettings
  private readonly opensAt: 'start' | 'end'
  private hasOpened = false
  private isTakingEnd = false
  private settleCapUntil = 0
  private settleQuietUntil = 0
  private lastContentBottom = 0
  private lastViewportHeight = 0
  private lastScrollTop = 0
  private spacerHeight = 0
  /**
   * The height of the blank space above the first row. It keeps the text in place when the rows above have become too short to fill the
   * view, until the reader scrolls.
   */
  private head = 0
  private anchorElement: Element | undefined
  private pin: Pin | undefined
  private place: Place | undefined
  /** The last sent message, while the reader has scrolled to where the view includes some of the blank space below it. */
  private aboveBlank: { element: Element; screenTop: number } | undefined
  private pendingJump: { id: string; options: MessageJump } | undefined

  private lastInputAt = -Infinity
  /**
   * Where the content ended when the reader began to scroll towards the end, until that scroll is over. A reply may have grown since, and a
   * busy window may hear of the scroll late.
   */
  private soughtEnd = Infinity
  /** Where the content ended before it last grew, the latest last. */
  private earlierEnds: { bottom: number; until: number }[] = []
  private heldPointer: AbortController | undefined
  private ownMessageUntil = 0
  private slideArmedTimer: ReturnType<typeof setTimeout> | undefined
  private slide: Animation | undefined
  private edges: ScrollableEdges = { start: false, end: false }

  constructor({ opensAt, settings }: { opensAt: 'start' | 'end'; settings: ScrollSettings }) {
    this.opensAt = opensAt
    this.settings = settings
  }

  // Elements

  setRoot = (element: HTMLElement | null): void => {
    this.root = element
  }

  setViewport = (element: HTMLElement | null): void => {
    if (element === this.viewport) return
    this.detachViewport()
    this.viewport = element
    if (!element) return
    element.addEventListener('scroll', this.onScroll, { passive: true })
    element.addEventListener('scrollend', this.onScrollEnd, { passive: true })
    element.addEventListener('wheel', this.onWheel, { passive: true })
    element.addEventListener('touchmove', this.onTouchMove, { passive: true })
    element.addEventListener('keydown', this.onKeyDown)
    element.addEventListener('pointerdown', this.onPointerDown)
    element.addEventListener(RESTORED_EVENT, this.releaseAutoScroll)
    this.watch(element)
    if (!this.hasOpened) this.onRowsChanged()
  }

  setContent = (element: HTMLElement | null): void => {
    this.rows.disconnect()
    this.content = element
    if (element) this.rows.observe(element, { childList: true })
  }

  setSpacer = (element: HTMLElement | null): void => {
    this.spacer = element
  }

  /** Restores what `dispose` released, because React may mount a component a second time. */
  connect = (): void => {
    if (this.content) this.rows.observe(this.content, { childList: true })
    for (const element of this.observed) this.sizes.observe(element)
  }

  dispose = (): void => {
    this.sizes.disconnect()
    this.rows.disconnect()
    this.heldPointer?.abort()
    clearTimeout(this.slideArmedTimer)
    if (this.rowsFrame !== undefined) cancelAnimationFrame(this.rowsFrame)
    if (this.endFrame !== undefined) cancelAnimationFrame(this.endFrame)
    this.rowsFrame = this.endFrame = undefined
    this.isTakingEnd = false
    this.stopSlide()
  }

  updateSettings = (settings: ScrollSettings): void => {
    if (settings.autoScroll === this.settings.autoScroll && settings.anchorRoom === this.settings.anchorRoom) return
    this.settings = settings
    this.reconcile()
  }

  registerItem = (id: string | undefined, element: HTMLElement | null): void => {
    if (element) this.watch(element)
    if (id === undefined) return
    if (!element) return void this.items.delete(id)
    this.items.set(id, element)
    if (this.pendingJump?.id !== id) return
    const { options } = this.pendingJump
    this.pendingJump = undefined
    this.jumpTo(element, options)
  }

  unregisterElement = (element: Element): void => {
    this.observed.delete(element)
    this.sizes.unobserve(element)
  }

  private watch(element: Element): void {
    if (this.observed.has(element)) return
    this.observed.add(element)
    this.sizes.observe(element)
  }

  private detachViewport(): void {
    const { viewport } = this
    if (!viewport) return
    viewport.removeEventListener('scroll', this.onScroll)
    viewport.removeEventListener('scrollend', this.onScrollEnd)
    viewport.removeEventListener('wheel', this.onWheel)
    viewport.removeEventListener('touchmove', this.onTouchMove)
    viewport.removeEventListener('keydown', this.onKeyDown)
    viewport.removeEventListener('pointerdown', this.onPointerDown)
    viewport.removeEventListener(RESTORED_EVENT, this.releaseAutoScroll)
    this.unregisterElement(viewport)
  }

  // Commands for the transcript's controls

  scrollToEnd = (options: Pick<ScrollToOptions, 'behavior'> = {}): boolean => {
    if (!this.viewport) return false
    this.stopSlide()
    this.dropPin()
    this.pendingJump = undefined
    this.mode = { kind: 'follow' }
    this.anchorElement = undefined
    this.isTakingEnd = true
    this.endFrame ??= requestAnimationFrame(() => {
      this.endFrame = undefined
      this.isTakingEnd = false
    })
    this.settleCapUntil = now() + SETTLE_MAX_MS
    this.settleQuietUntil = now() + SETTLE_MS
    this.writeSpacer(0)
    this.writeHead(0)
    const geometry = this.measure()
    if (geometry) this.writeScroll(endOf(geometry), options.behavior)
    this.publish()
    return true
  }

  scrollToStart = (): void => {
    this.takeOver()
    this.pendingJump = undefined
    this.writeHead(0)
    this.writeScroll(0)
    this.afterReaderMoved()
  }

  /** Scrolls to a message. If it isn't drawn yet, scrolls once it is. */
  scrollToMessage = (id: string, options: MessageJump = {}): void => {
    const element = this.items.get(id)
    this.pendingJump = element ? undefined : { id, options }
    if (element) this.jumpTo(element, options)
  }

  private jumpTo(element: Element, { scrollMargin = 0 }: MessageJump): void {
    this.takeOver()
    this.dropPin()
    const top = this.scrollTopOf(element)
    if (top !== undefined) this.writeScroll(Math.max(0, top - scrollMargin))
    this.afterReaderMoved()
  }

  /** Stops following, so that only the reader moves the view. */
  releaseAutoScroll = (): void => {
    this.takeOver()
    this.publish()
  }

  /** Call this when the person sends a message, so that the view slides to it once it is drawn. */
  armSlide = (): void => {
    this.ownMessageUntil = now() + OWN_MESSAGE_MS
    clearTimeout(this.slideArmedTimer)
    this.slideArmedTimer = setTimeout(() => (this.slideArmedTimer = undefined), SLIDE_ARMED_MS)
  }

  holdPin = (element: Element, screenTop = this.screenTopOf(element)): void => {
    if (screenTop === undefined || !this.viewport) return
    this.pin = { asked: element, element, screenTop, isRetaken: false }
    if (this.readAbove(element, screenTop)) this.retakePin()
    // Otherwise the browser would hold a row that it chooses itself, which may be one that is folding.
    this.viewport.style.overflowAnchor = 'none'
  }

  releasePin = (element: Element): void => {
    if (this.pin?.asked === element) this.dropPin()
  }

  private dropPin(): void {
    this.pin = undefined
    if (this.viewport) this.viewport.style.overflowAnchor = ''
  }

  private retakePin(): void {
    const { pin } = this
    if (!pin) return
    pin.isRetaken = false
    pin.element = this.readAbove(pin.asked) ?? pin.asked
    pin.screenTop = this.screenTopOf(pin.element) ?? pin.screenTop
  }

  /** The row at the top of the view, if the reader has scrolled back to it and the held row begins only in the lower half. */
  private readAbove(held: Element, screenTop = this.screenTopOf(held) ?? 0): Element | undefined {
    const { content, viewport } = this
    if (this.mode.kind !== 'keep' || !content || !viewport || screenTop < viewport.clientHeight / 2) return undefined
    const { top } = viewport.getBoundingClientRect()
    const row = messageRows(content).find((each) => each.getBoundingClientRect().bottom > top)
    return row?.contains(held) ? undefined : row
  }

  screenTopOf = (element: Element): number | undefined => {
    const top = this.scrollTopOf(element)
    return top === undefined || !this.viewport ? undefined : top - this.viewport.scrollTop
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }
  scrollable = (): ScrollableEdges => this.edges

  // For code that draws rows depending on the scroll position

  elements = () => ({ content: this.content, viewport: this.viewport })

  /** Calls `listener` whenever the view or the rows in it may have moved. */
  onViewChanged = (listener: () => void): (() => void) => {
    this.viewListeners.add(listener)
    return () => void this.viewListeners.delete(listener)
  }

  /** Updates the scroll position for rows that were just added, so that the view can be measured. */
  takeWaitingRows = (): void => {
    if (this.rowsFrame !== undefined) this.takeRows()
  }

  // Automatic changes

  reconcile = (): void => {
    this.holdPlace()
    this.fillBlank()
    const geometry = this.measure()
    if (!geometry) return
    const { contentBottom, scrollTop, viewportHeight } = geometry
    const hasGrown = contentBottom > this.lastContentBottom
    if (hasGrown) {
      this.settleQuietUntil = now() + SETTLE_MS
      this.earlierEnds = [...this.earlierEnds, { bottom: this.lastContentBottom, until: now() }].slice(-FRAMES_BEHIND)
    }
    // The reply box grows and shrinks the view as the person types.
    const hasShrunk = viewportHeight < this.lastViewportHeight
    const viewBottom = scrollTop + Math.max(viewportHeight, this.lastViewportHeight)
    const stoodAtEnd = this.mode.kind === 'follow' && viewBottom >= this.lastContentBottom - 1
    const growsAtEnd = (hasGrown || hasShrunk) && this.lastContentBottom > 0 && stoodAtEnd
    this.lastContentBottom = contentBottom
    this.lastViewportHeight = viewportHeight

    const inForce = this.effectiveSettings()
    const settings = growsAtEnd ? { ...inForce, autoScroll: true } : inForce
    // If the input didn't scroll anything, the held row is still in place.
    if (this.pin && now() - this.lastInputAt >= INPUT_SCROLL_MS) this.pin.isRetaken = false
    const pin = this.pin?.element.isConnected && !this.pin.isRetaken ? this.pin : undefined
    const pinTop = pin && this.scrollTopOf(pin.element)
    let write = settle(this.mode, geometry, settings)
    // One device pixel in layout pixels.
    const step = 1 / (this.zoom() * devicePixelRatio)
    if (pin && pinTop !== undefined) write = pinned(write, geometry, settings, pinTop - pin.screenTop, step)

    this.mode = write.mode
    if (write.mode.kind !== 'anchor') this.anchorElement = undefined
    if (write.head !== undefined) this.writeHead(write.head)
    this.writeSpacer(write.spacer)
    if (write.scrollTop !== undefined) this.writeScroll(write.scrollTop)
    if (pin && this.mode.kind === 'follow' && settings.autoScroll) pin.screenTop = this.screenTopOf(pin.element) ?? pin.screenTop
    this.publish()
  }

  onRowsChanged = (): void => {
    const { content, viewport } = this
    if (!content) return
    for (const element of this.observed) if (!element.isConnected) this.unregisterElement(element)
    // A placeholder isn't a row, so the transcript counts as opened only once real rows arrive.
    const rows = [...content.children].filter((child) => child !== this.spacer && !child.hasAttribute('data-placeholder'))
    for (const row of rows) this.watch(row)
    const anchors = rows.filter((row) => row.getAttribute('data-scroll-anchor') === 'true')
    const fresh = anchors.filter((row) => !this.anchorsSeen.has(row))
    for (const row of fresh) this.anchorsSeen.add(row)

    if (!this.hasOpened) {
      if (!viewport || !rows.length) return
      this.hasOpened = true
      if (this.opensAt === 'start') this.scrollToStart()
      else this.scrollToEnd()
      return
    }
    // A single new message at the end was just sent. Several are an older page, or a reloaded transcript.
    const isSent = !this.isTakingEnd && fresh.length === 1 && fresh[0] === anchors.at(-1)
    // The message may come from another window. If the reader has scrolled away, go only to a message of their own.
    if (isSent && (this.mode.kind !== 'keep' || now() < this.ownMessageUntil)) this.anchorTo(fresh[0])
    else this.reconcile()
  }

  /** Measures new rows within the current frame: before it is drawn, or as soon as their sizes are known. */
  private awaitRows(): void {
    for (const row of this.content?.children ?? []) if (row !== this.spacer) this.watch(row)
    this.rowsFrame ??= requestAnimationFrame(() => this.takeRows())
  }

  private takeRows(): void {
    if (this.rowsFrame !== undefined) cancelAnimationFrame(this.rowsFrame)
    this.rowsFrame = undefined
    this.onRowsChanged()
  }

  private anchorTo(element: Element): void {
    const { viewport } = this
    const geometry = this.measure(element)
    if (!viewport || !geometry) return
    const before = viewport.scrollTop
    this.ownMessageUntil = 0
    this.dropPin()
    this.anchorElement = element
    this.mode = { kind: 'anchor', key: element.getAttribute('data-message-id') ?? 'anchor', contentAtAnchor: geometry.contentBottom }
    this.reconcile()
    const distance = viewport.scrollTop - before
    this.trimHead()
    if (this.slideArmedTimer === undefined) return
    clearTimeout(this.slideArmedTimer)
    this.slideArmedTimer = undefined
    this.startSlide(distance)
  }

  // The slide: the content is first drawn at its old place, then moves to the new one

  private startSlide(distance: number): void {
    const { content, viewport } = this
    if (!content || !viewport) return
    this.stopSlide()
    const shown = Math.max(-viewport.clientHeight, Math.min(distance, viewport.clientHeight))
    if (Math.abs(shown) < SLIDE_MIN_PX || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    this.root?.setAttribute('data-sliding', '')
    const slide = content.animate([{ transform: `translateY(${shown}px)` }, { transform: 'none' }], {
      duration: SLIDE_MS,
      easing: SLIDE_EASING,
    })
    this.slide = slide
    slide.onfinish = () => {
      this.slide = undefined
      this.root?.removeAttribute('data-sliding')
      this.publish()
    }
    this.publish()
  }

  /** Ends a slide, and leaves the content where it was last drawn. */
  private stopSlide(): void {
    const { slide } = this
    if (!slide) return
    const offset = this.slideOffset()
    slide.onfinish = null
    slide.cancel()
    this.slide = undefined
    this.root?.removeAttribute('data-sliding')
    if (this.viewport) this.writeScroll(this.viewport.scrollTop - offset)
  }

  private slideOffset(): number {
    if (!this.slide || !this.content) return 0
    return new DOMMatrixReadOnly(getComputedStyle(this.content).transform).m42
  }

  // The reader's input

  private takeOver(): void {
    this.stopSlide()
    this.mode = { kind: 'keep' }
    this.anchorElement = undefined
  }

  private onScroll = (): void => {
    const { pin, viewport } = this
    if (!viewport) return
    // A row that is folding may have moved on since the last frame.
    this.fillBlank()
    const moved = viewport.scrollTop - this.lastScrollTop
    this.lastScrollTop = viewport.scrollTop
    const isReaders = this.heldPointer !== undefined || now() - this.lastInputAt < INPUT_SCROLL_MS
    const isSought = this.soughtEnd < Infinity
    // A smooth scroll sends many of these events.
    if (pin && (pin.isRetaken || isReaders)) this.retakePin()
    const geometry = this.measure()
    if (!geometry) return
    // A view that rests on a sent message has blank space below it, so there the end is still in view after a long way back.
    const hasLeft = this.mode.kind === 'anchor' || (this.mode.kind === 'follow' && !isAtEnd(geometry))
    if (hasLeft && isReaders && moved < -1) this.takeOver()
    // A first small step away from the end still counts as being at the end, so only a move towards the end resumes following.
    else if (this.mode.kind === 'keep' && (isReaders || isSought) && moved > 0 && this.hasCome(geometry) && keptSpacer(geometry) === 0) {
      this.mode = { kind: 'follow' }
      if (!isAtEnd(geometry)) return this.reconcile()
    }
    this.afterReaderMoved(geometry)
  }

  private onScrollEnd = (): void => {
    this.soughtEnd = Infinity
    this.trimHead()
  }

  /** Whether the reader has scrolled to the end, or was stopped by the end that the browser knew when they scrolled. */
  private hasCome(geometry: Geometry): boolean {
    const isStoppedAt = ({ bottom, until }: { bottom: number; until: number }) =>
      this.lastInputAt - until < DRAWN_WITHIN_MS && Math.abs(geometry.scrollTop - endOf({ ...geometry, contentBottom: bottom })) < 1
    return (
      isAtEnd({ ...geometry, contentBottom: Math.min(geometry.contentBottom, this.soughtEnd) }) ||
      (this.soughtEnd < Infinity && this.earlierEnds.some(isStoppedAt))
    )
  }

  private afterReaderMoved(geometry = this.measure()): void {
    if (geometry && this.mode.kind === 'keep') this.writeSpacer(keptSpacer(geometry))
    this.publish()
  }

  private onWheel = (event: WheelEvent): void => {
    const { viewport } = this
    // With the Control key, the wheel zooms.
    if (!viewport || event.ctrlKey || Math.abs(event.deltaX) > Math.abs(event.deltaY)) return
    if (event.target instanceof Element && scrollsInside(event.target, viewport, event.deltaY)) return
    this.readerScrolls(event.deltaY)
  }

  private onTouchMove = (): void => this.noteInput()

  private onKeyDown = (event: KeyboardEvent): void => {
    const direction = SCROLL_KEYS[event.key === ' ' && event.shiftKey ? 'Shift ' : event.key]
    // Shift with such a key extends the selection. Without a selection, it does nothing.
    const isIdle = event.shiftKey && event.key !== ' ' && getSelection()?.isCollapsed
    if (!direction || isIdle || isTypingTarget(event.target) || !this.viewport) return this.noteInput()
    if (event.target instanceof Element && scrollsInside(event.target, this.viewport, direction)) return
    const isLeap = (event.key === 'Home' || event.key === 'End') && !event.shiftKey && !event.altKey
    const hasNoOwnKeys =
      event.target === this.viewport || (event.target instanceof Element && event.target.matches('a, button:not([role])'))
    if (!isLeap || !hasNoOwnKeys) return this.readerScrolls(direction)
    // The browser would scroll to where the edge was, and rows that are drawn on the way move the edge.
    event.preventDefault()
    if (direction > 0) this.scrollToEnd()
    else this.scrollToStart()
  }

  private readerScrolls(direction: number): void {
    this.noteInput(direction > 0 ? this.lastContentBottom : Infinity)
    const geometry = this.measure()
    if (!geometry) return
    // Nothing can scroll, so the space above the first row goes in its place.
    if (this.head > 0 && geometry.scrollTop <= 0 && isAtEnd(geometry)) return this.closeHead()
    // The view is already at that edge or follows it, so nothing changes.
    if (direction > 0 ? this.mode.kind === 'follow' || isAtEnd(geometry) : geometry.scrollTop <= 0) return
    this.pendingJump = undefined
    this.takeOver()
    this.publish()
  }

  private noteInput(soughtEnd = Infinity): void {
    this.lastInputAt = now()
    this.soughtEnd = soughtEnd
    if (this.pin) this.pin.isRetaken = true
  }

  /** A held pointer drags the scroll bar or a selection, and may pause for any length of time. */
  private onPointerDown = ({ offsetX, target }: PointerEvent): void => {
    this.lastInputAt = now()
    this.soughtEnd = Infinity
    this.heldPointer?.abort()
    const held = new AbortController()
    this.heldPointer = held
    // A selection may also begin in the margin, where only the scroll bar isn't text.
    const isOnWords = target !== this.viewport || offsetX < (this.viewport?.clientWidth ?? 0)
    let hasStopped = false
    const letGo = ({ buttons }: PointerEvent) => {
      // Stop following: text that keeps moving under the pointer can't be selected.
      if (buttons && isOnWords && this.mode.kind === 'follow') {
        hasStopped = true
        this.takeOver()
      }
      if (buttons) return
      held.abort()
      if (hasStopped && getSelection()?.isCollapsed) {
        this.mode = { kind: 'follow' }
        this.reconcile()
      }
      if (this.heldPointer === held) this.heldPointer = undefined
      this.lastInputAt = now()
    }
    // Releasing the scroll bar sends no event. The next move of the pointer shows that it was released.
    for (const type of ['pointerup', 'pointercancel', 'pointermove'] as const)
      window.addEventListener(type, letGo, { capture: true, passive: true, signal: held.signal })
  }

  private notePlace(geometry: Geometry): void {
    const { content, viewport } = this
    if (!content || !viewport || (this.place && this.place.size !== this.size())) return
    const isFollowed = this.mode.kind === 'follow' && isAtEnd(geometry)
    const { bottom, top } = viewport.getBoundingClientRect()
    const rows = isFollowed ? [] : messageRows(content)
    const element = rows.find((each) => each.getBoundingClientRect().bottom > top)
    const isSeen = element && element.getBoundingClientRect().top < bottom
    this.place = {
      size: this.size(),
      isAtEnd: isFollowed,
      line: isFollowed ? undefined : lineIn(viewport),
      ...(isSeen && { row: { element, above: element.previousElementSibling, screenTop: this.screenTopOf(element) ?? 0 } }),
    }
  }

  /**
   * Keeps the text in place in the two cases where the browser doesn't: when the zoom or the width changes, and when rows are added above while the view
   * is at the very top.
   */
  private holdPlace(): void {
    const { place, viewport } = this
    if (!place || !viewport) return
    const { isAtEnd: isFollowed, line, row, size } = place
    const isResized = size !== this.size()
    const isPushed = this.mode.kind === 'keep' && viewport.scrollTop < 1 && row?.element.previousElementSibling !== row?.above
    if (!isResized && !isPushed) return
    this.place = undefined
    const geometry = this.measure()
    const top = row && this.scrollTopOf(row.element)
    const moved = isResized && line && movedBy(viewport, line)
    if (isFollowed && geometry) this.writeScroll(endOf(geometry))
    else if (typeof moved === 'number') this.writeScroll(viewport.scrollTop + moved)
    else if (row && top !== undefined) this.writeScroll(top - row.screenTop)
  }

  /** Grows the blank space below when the rows above it fold or the view gets taller, so that the text doesn't move down. */
  private fillBlank(): void {
    const { aboveBlank, viewport } = this
    const geometry = aboveBlank && this.mode.kind === 'keep' ? this.measure() : undefined
    if (!aboveBlank || !viewport || !geometry) return
    const { contentBottom, scrollTop, spacer, viewportHeight } = geometry
    const isShort = contentBottom < this.lastContentBottom || viewportHeight > this.lastViewportHeight
    const sunk = (this.screenTopOf(aboveBlank.element) ?? 0) - aboveBlank.screenTop
    if (!isShort || sunk < 0.5 || scrollTop + viewportHeight < contentBottom + spacer - 1) return
    this.writeSpacer(scrollTop + sunk + viewportHeight - contentBottom)
    this.writeScroll(scrollTop + sunk)
  }

  private noteAboveBlank(): void {
    const isHeld = this.mode.kind === 'keep' && this.spacerHeight > 0
    const element = isHeld ? [...(this.content?.querySelectorAll(':scope > [data-scroll-anchor=true]') ?? [])].at(-1) : undefined
    const screenTop = element && this.screenTopOf(element)
    this.aboveBlank = element && screenTop !== undefined ? { element, screenTop } : undefined
  }

  // Measuring and writing

  /** The transcript's own settings, except that the view follows the end while a jump to the end is settling. */
  private effectiveSettings(): ScrollSettings {
    const isSettling = now() < Math.min(this.settleCapUntil, this.settleQuietUntil)
    return isSettling && !this.settings.autoScroll ? { ...this.settings, autoScroll: true } : this.settings
  }

  private size = (): string => `${this.zoom()} ${this.viewport?.clientWidth}`

  private zoom = (): number => this.viewport?.currentCSSZoom ?? 1

  private scrollTopOf(element: Element): number | undefined {
    const { viewport } = this
    if (!viewport || !element.isConnected) return undefined
    const distance = (element.getBoundingClientRect().top - viewport.getBoundingClientRect().top) / this.zoom()
    return distance - viewport.clientTop + viewport.scrollTop - this.slideOffset()
  }

  measure = (anchor = this.anchorElement): Geometry | undefined => {
    const { content, viewport } = this
    const contentTop = content ? this.scrollTopOf(content) : undefined
    if (!viewport || !content || contentTop === undefined) return undefined
    const anchorTop = anchor && this.scrollTopOf(anchor)
    return {
      ...(anchorTop === undefined ? {} : { anchorTop }),
      contentBottom: contentTop + content.getBoundingClientRect().height / this.zoom() - this.spacerHeight,
      head: this.head,
      scrollTop: viewport.scrollTop,
      spacer: this.spacerHeight,
      topInset: parseFloat(getComputedStyle(content).paddingTop) || 0,
      viewportHeight: viewport.clientHeight,
    }
  }

  private writeScroll(top: number, behavior?: ScrollBehavior): void {
    const { viewport } = this
    if (!viewport) return
    if (behavior === 'smooth') viewport.scrollTo({ behavior, top })
    else if (Math.abs(viewport.scrollTop - top) > 0.01) viewport.scrollTop = top
    this.lastScrollTop = viewport.scrollTop
  }

  private writeHead(height: number): void {
    if (!this.content || height === this.head) return
    this.head = height
    this.content.style.marginTop = height === 0 ? '' : `${height}px`
  }

  /** Removes blank space above the first row once it is out of view, since there is nothing there to scroll back to. */
  private trimHead = (): void => {
    const { viewport } = this
    const unseen = viewport && !this.pin ? Math.floor(Math.min(this.head, viewport.scrollTop)) : 0
    if (!viewport || unseen < 1) return
    const top = viewport.scrollTop - unseen
    this.writeHead(this.head - unseen)
    this.writeScroll(top)
  }

  /** Removes the blank space above the first row, and slides the text up to where it belongs. */
  private closeHead(): void {
    const { head, viewport } = this
    if (!viewport || this.pin) return
    this.stopSlide()
    const before = viewport.scrollTop
    this.writeHead(0)
    this.writeScroll(Math.max(0, before - head))
    this.reconcile()
    this.startSlide(head + viewport.scrollTop - before)
  }

  private writeSpacer(height: number): void {
    const { content, spacer } = this
    const next = Math.max(0, Math.ceil(height))
    if (!spacer || !content || next === this.spacerHeight) return
    this.spacerHeight = next
    spacer.hidden = next === 0
    spacer.style.height = `${next}px`
    // Cancel the column's gap, which would otherwise add to the spacer's height.
    spacer.style.marginTop = next === 0 ? '' : `${-(parseFloat(getComputedStyle(content).rowGap) || 0)}px`
  }

  private publish(geometry = this.measure()): void {
    if (!geometry) return
    this.notePlace(geometry)
    this.noteAboveBlank()
    for (const listener of this.viewListeners) listener()
    const { end, start } = scrollableOf(this.mode, geometry, this.effectiveSettings())
    const edges = { start, end: end && !this.slide }
    const words = [edges.start && 'start', edges.end && 'end'].filter(Boolean).join(' ')
    for (const element of [this.root, this.viewport]) {
      if (words) element?.setAttribute('data-scrollable', words)
      else element?.removeAttribute('data-scrollable')
      element?.setAttribute('data-scroll-mode', this.mode.kind)
    }
    if (edges.start === this.edges.start && edges.end === this.edges.end) return
    this.edges = edges
    for (const listener of this.listeners) listener()
  }
}

/** The transcript's own rows, without the placeholder for older messages, which disappears once they load. */
const messageRows = (content: Element) => Array.from(content.querySelectorAll(':scope > :is([data-message-id], [data-turn-body])'))

const SCROLL_KEYS: Partial<Record<string, -1 | 1>> = {
  ArrowUp: -1,
  PageUp: -1,
  Home: -1,
  'Shift ': -1,
  ArrowDown: 1,
  PageDown: 1,
  End: 1,
  ' ': 1,
}

/** Whether an element between the target and the viewport can still scroll in that direction. If so, the wheel scrolls that element. */
function scrollsInside(target: Element, viewport: Element, direction: number): boolean {
  for (let element: Element | null = target; element && element !== viewport; element = element.parentElement) {
    const { clientHeight, scrollHeight, scrollTop } = element
    if (scrollHeight <= clientHeight + 1 || !/^(?:auto|scroll)$/.test(getComputedStyle(element).overflowY)) continue
    if (direction < 0 ? scrollTop > 0 : scrollTop + clientHeight < scrollHeight - 1) return true
  }
  return false
}
