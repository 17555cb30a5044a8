import { focusNothing } from '@tesselwick/desktop/page/focus-nothing.ts'
import type { GuestElement } from '@tesselwick/desktop/page/guest-element.ts'
import { windowKeys } from '@tesselwick/desktop/page/window-keys.ts'
import type { GuestState } from '@tesselwick/desktop/types/guests.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { createPublisher, type Publisher } from '@tesselwick/shared/publisher.ts'
import type { GuestEvents, GuestNews } from '../../../../main/guests/guest-news.ts'
import { guestIdOf, type BrowserTargetId, type PoolTarget, type SurfaceSize } from '../../../shared/browser/targets.ts'
import { isPersonWriting } from '../../kit/keyboard-focus/person-writes.ts'
import { notePagePress } from '../../kit/tools/question-guard.ts'
import { closeWhatIsOpen } from '../../kit/ui/closed-with-tab.tsx'
import { captureException } from '../base/capture.ts'
import { followMovedFiles, pathAfter } from '../files/live/moved-files.ts'
import { createGuestHandle, type GuestHandle } from './guest-handle.ts'
import { largestDrawableSize, frontmostClaim, parkedSize, parkedStyles, shownStyles, type PageStyles, type SlotClaim } from './layout.ts'
import { createPageFrame, dropSparePage, prepareSparePage, takeSparePage, type HoldSpare, type PageFrame } from './spare-page.ts'

/** The pool's calls to the main process. None of them fails. */
type PoolServices = {
  /** `spare` names the page that the window had prepared for this target. */
  attach: (target: Pick<PoolTarget, 'id' | 'generation'> & { spare?: string }) => void
  holdSpare: HoldSpare
  isCaretInText: (targetId: BrowserTargetId) => Promise<boolean>
  reportShown: (targetId: BrowserTargetId, isShown: boolean) => void
  reportEffectiveSurface: (targetId: BrowserTargetId, size: SurfaceSize) => void
}

export type GuestWindowEvents = GuestEvents & { 'zoom-set': object }

/** A page that this window shows. Its element never moves in the document, since that would reload the page. */
export type PooledGuest = {
  readonly targetId: BrowserTargetId
  readonly generation: number
  readonly partition: string
  readonly container: HTMLElement
  readonly guest: GuestElement
  readonly news: Publisher<GuestWindowEvents>
  readonly handle: GuestHandle
  asleep: boolean
  /** Undefined until the main process has taken over the page. */
  state?: GuestState
  /** Whether a document has arrived and takes keys. Before that, the page is only empty because it hasn't loaded its address yet. */
  hasArrived?: boolean
  /**
   * Where the page's file is, if it has moved since it was loaded. The page isn't loaded again for that, since it would lose what the person
   * entered.
   */
  moved?: { from: string; to: string } | undefined
  /** How large the viewer shows the PDF that the page is, once that is known. */
  pdfZoom?: number | undefined
  /** The address that the person, and not the page itself, has asked for, and the one that is loading because of that. */
  askedAddress?: string | undefined
  addressOnWay?: string | undefined
  /** The size that an agent wants for the page while it is hidden. */
  desiredSurface?: SurfaceSize
  /** Whether the last place that showed the page was above the pane. */
  shownAbovePane: boolean
  lastVisibleBounds?: SlotClaim['bounds']
  /** The last state that was reported to the main process. */
  told: { isShown?: boolean; surface?: string }
}

const pool = new Map<BrowserTargetId, PooledGuest>()
const slotClaims = new Map<BrowserTargetId, Map<object, SlotClaim>>()
/** The place that shows each page. A page without one is parked. */
const paintOwners = new Map<BrowserTargetId, object>()
let attached: ReadonlySet<BrowserTargetId> = new Set()
let paneSize: SurfaceSize | undefined
let services: PoolServices | undefined
const changes = createPublisher<{ attached: null; state: BrowserTargetId }>((error) => captureException(error))

export const provideGuestPool = (given: PoolServices): void => void (services = given)

/** Returns the largest size at which the window can draw a page. */
export const rasterBudget = (): SurfaceSize => largestDrawableSize(windowSize())
const windowSize = () => ({ width: innerWidth, height: innerHeight })

/** The pages that can be controlled. */
export const attachedTargets = (): ReadonlySet<BrowserTargetId> => attached
export const onAttachedChanged = (listener: () => void): (() => void) => changes.subscribe('attached', listener)
/** Calls `listener` when anything about one of the window's pages changes. */
export const onGuestChanged = (listener: (targetId: BrowserTargetId) => void): (() => void) => changes.subscribe('state', listener)

export const pooledGuest = (targetId: BrowserTargetId): PooledGuest | undefined => pool.get(targetId)
export const pooledGuests = (): Iterable<PooledGuest> => pool.values()

/** Returns the page's handle, once the main process has taken over the page. */
export function getGuest(targetId: BrowserTargetId): GuestHandle | undefined {
  const pooled = pool.get(targetId)
  return pooled?.state && pooled.handle
}

/** Updates the window's pages to match the main process's list. */
export function reconcile(targets: readonly PoolTarget[]): void {
  const wanted = new Map(targets.map((target) => [target.id, target]))
  for (const [id, { generation }] of pool) if (wanted.get(id)?.generation !== generation) disposeWebview(id)
  if (!targets.length) dropSparePage()
  for (const target of targets) {
    const pooled = ensureWebview(target)
    if (pooled.asleep === target.asleep) continue
    pooled.asleep = target.asleep
    if (!paintOwners.has(target.id)) applyPaintHost(pooled)
  }
  const next = new Set(targets.flatMap(({ attached: isAttached, id }) => (isAttached ? id : [])))
  if (next.size === attached.size && next.isSubsetOf(attached)) return
  attached = next
  changes.publish('attached', null)
}

function ensureWebview({ asleep, generation, id, opened, partition, src }: PoolTarget): PooledGuest {
  const held = pool.get(id)
  if (held) return held
  const spare = opened === undefined && src === undefined ? takeSparePage(partition) : undefined
  const { container, guest } =
    spare ?? createPageFrame({ id: guestIdOf({ id, generation }), partition, ...(opened !== undefined && { opened }) })
  const pooled: PooledGuest = {
    targetId: id,
    generation,
    partition,
    container,
    guest,
    news: createPublisher<GuestWindowEvents>((error) => captureException(error)),
    handle: createGuestHandle(id, () => (pool.get(id) === pooled ? pooled : undefined)),
    asleep,
    shownAbovePane: false,
    told: {},
  }
  // A closing menu returns the focus to the element that had it before. Ignore that if the page is hidden by now.
  const focus = guest.element.focus.bind(guest.element)
  guest.element.focus = (options) => {
    if (paintOwners.has(id)) (covers.get(id) ?? focus)(options)
  }
  pool.set(id, pooled)
  container.inert = covers.has(id)
  placeGuest(id)
  if (!spare) document.body.append(container)
  services?.attach({ id, generation, ...(spare && { spare: spare.name }) })
  return pooled
}

function disposeWebview(id: BrowserTargetId) {
  const pooled = pool.get(id)
  if (!pooled) return
  // Another page may take this one's place, for example after a crash.
  if (hasKeyboard(pooled)) inheritKeyboardOnArrival(id)
  pool.delete(id)
  paintOwners.delete(id)
  pooled.container.remove()
  changes.publish('state', id)
}

/** A place in the layout starts to show the page, or has moved. `owner` identifies the place. */
export function claimGuest(targetId: BrowserTargetId, owner: object, claim: SlotClaim): void {
  const claims = slotClaims.get(targetId) ?? new Map<object, SlotClaim>()
  slotClaims.set(targetId, claims.set(owner, claim))
  placeGuest(targetId)
}

/** The place is gone, or shows something else. */
export function releaseGuest(targetId: BrowserTargetId, owner: object): void {
  const claims = slotClaims.get(targetId)
  if (!claims?.delete(owner)) return
  if (!claims.size) slotClaims.delete(targetId)
  placeGuest(targetId)
}

/** Shows the page in the frontmost place that claims it, or parks it. */
function placeGuest(targetId: BrowserTargetId): void {
  const pooled = pool.get(targetId)
  if (!pooled) return
  const winner = frontmostClaim(slotClaims.get(targetId) ?? [])
  if (pooled.told.isShown !== Boolean(winner)) services?.reportShown(targetId, (pooled.told.isShown = Boolean(winner)))
  if (!winner) {
    paintOwners.delete(targetId)
    if (hasKeyboard(pooled) || isLeftByPress(pooled)) {
      takeKeyboardFrom(pooled)
      // The place may only be rendering again.
      inheritKeyboardOnArrival(targetId)
      // Whoever was writing in the page goes on there whenever they come back. Otherwise, they come back for what is beside it.
      void services?.isCaretInText(targetId).then((isWriting) => {
        if (keyboardHeirs.has(targetId)) keyboardHeirs.set(targetId, isWriting ? Infinity : 0)
      })
    }
    applyPaintHost(pooled)
    if (pooled.state?.isFullScreen) void document.exitFullscreen().catch(() => {}) // The window has already left full screen.
    return
  }
  const [owner, claim] = winner
  const { width, height } = claim.bounds
  paintOwners.set(targetId, owner)
  pooled.lastVisibleBounds = claim.bounds
  pooled.shownAbovePane = claim.layer > 0
  if (claim.layer === 0) paneSize = { width, height }
  queueMicrotask(() => passKeyboardTo(targetId))
  reportSurface(pooled, { width, height })
  paint(pooled, shownStyles(claim))
}

/** Lays out a page that no place shows. */
function applyPaintHost(pooled: PooledGuest): void {
  const wanted = pooled.desiredSurface ?? (pooled.shownAbovePane ? pooled.lastVisibleBounds : paneSize)
  const size = parkedSize(wanted, rasterBudget())
  reportSurface(pooled, size)
  paint(pooled, parkedStyles(size, pooled.asleep, windowSize()))
}

function paint({ container, guest }: PageFrame, styles: PageStyles) {
  Object.assign(container.style, styles.container)
  Object.assign(guest.element.style, styles.element)
  // Without a tab index, Tab leads right into the page. With one, the element would take the focus before that.
  if (styles.isReached) guest.element.removeAttribute('tabindex')
  else guest.element.tabIndex = -1
}
function reportSurface({ targetId, told }: PooledGuest, size: SurfaceSize) {
  const surface = `${size.width}x${size.height}`
  if (told.surface === surface) return
  told.surface = surface
  services?.reportEffectiveSurface(targetId, size)
}

/** Sets the size at which an agent wants the page to be laid out while it is hidden. */
export function setGuestSurface(targetId: BrowserTargetId, size: SurfaceSize): void {
  const pooled = pool.get(targetId)
  if (!pooled) return
  pooled.desiredSurface = size
  if (!paintOwners.has(targetId)) applyPaintHost(pooled)
}

/** The window's size has changed. Visible pages follow their places. */
export function layParkedGuestsOut(): void {
  for (const pooled of pool.values()) if (!paintOwners.has(pooled.targetId)) applyPaintHost(pooled)
}

/** Handles news of a page from the main process. */
export function handleGuestNews({ targetId, generation, name, event, state }: GuestNews): void {
  const pooled = pool.get(targetId)
  if (pooled?.generation !== generation) return
  const isNew = !pooled.state
  if (name === 'did-navigate') pooled.moved = pooled.pdfZoom = undefined
  pooled.state = atNewPlace(state, pooled.moved)
  pooled.hasArrived ||= state.takesKeys && !/^about:blank(?:#|$)/.test(state.address)
  if (name === 'did-start-loading') {
    const { url } = event as GuestEvents['did-start-loading']
    pooled.addressOnWay = URL.parse(pooled.askedAddress ?? '')?.href === url ? url : undefined
    pooled.askedAddress = undefined
  }
  changes.publish('state', targetId)
  pooled.news.publish(name, event as never)
  if (isNew) passKeyboardTo(targetId)
  else enterPage(pooled)
  if (name === 'zoom') pooled.handle.stepZoom((event as GuestEvents['zoom']).direction)
  if (name === 'press') {
    keepKeyboardIn(pooled)
    closeWhatIsOpen()
    notePagePress()
  }
  if (name === 'did-stop-loading' && services) prepareSparePage(pooled.partition, services.holdSpare, laySparePageOut)
}

/** The state with the address that the page's file has now. The page itself doesn't notice that it has moved. */
function atNewPlace(state: GuestState, moved: PooledGuest['moved']): GuestState {
  const { address } = state
  if (!moved || hostPathOfFileUrl(address) !== moved.from) return state
  return { ...state, address: fileUrlOf(moved.to) + (/[?#].*$/s.exec(address)?.[0] ?? '') }
}

followMovedFiles((move) => {
  for (const pooled of pool.values()) {
    const from = hostPathOfFileUrl(pooled.state?.address ?? '')
    const to = from === undefined ? undefined : pathAfter(move, from)
    if (!pooled.state || from === undefined || to === undefined) continue
    pooled.state = atNewPlace(pooled.state, { from, to })
    pooled.moved = { from: pooled.moved?.from ?? from, to }
    // The page's tab gets its new address in the same turn.
    queueMicrotask(() => changes.publish('state', pooled.targetId))
  }
})

const laySparePageOut = (frame: PageFrame) => paint(frame, parkedStyles(parkedSize(paneSize, rasterBudget()), true, windowSize()))

/** The report of a press in a page may arrive when the person has already moved on. */
const FOCUS_MOVES_MS = 500
let focusMovedAt = -Infinity
export const noteFocusMoved = (): void => void (focusMovedAt = performance.now())

/**
 * On a busy computer, the browser may leave the focus where it was although the person has clicked on a page. And a click right after the
 * person went on to another page may still reach the one before, which then takes the focus unseen.
 */
function keepKeyboardIn(pooled: PooledGuest) {
  if (paintOwners.has(pooled.targetId)) {
    if (!hasKeyboard(pooled) && performance.now() - focusMovedAt >= FOCUS_MOVES_MS) focusPage(pooled)
    return
  }
  // This document isn't told, so the page in sight still counts as focused here.
  const inSight = pool.values().find(hasKeyboard)
  if (!inSight) return
  focusNothing()
  focusPage(inSight)
}

/** If a page takes longer than this to appear, the person has moved on to something else. */
const KEYBOARD_WAITS_MS = 10_000
/** Until when a page takes the focus as it appears: always, or only if nothing else has the focus by then. */
const keyboardSends = new Map<BrowserTargetId, number>()
const keyboardHeirs = new Map<BrowserTargetId, number>()

/** Gives the focus to a page that is about to be shown, once it is visible. */
export const takeKeyboardOnArrival = (targetId: BrowserTargetId): void => void keyboardSends.set(targetId, Date.now() + KEYBOARD_WAITS_MS)

/** Gives the focus to a page that is about to come back, unless the person has moved it somewhere else. */
const inheritKeyboardOnArrival = (targetId: BrowserTargetId): void => void keyboardHeirs.set(targetId, Date.now() + KEYBOARD_WAITS_MS)

/** Gives the focus to a page, at once if it is visible. */
export function sendKeyboardTo(targetId: BrowserTargetId): void {
  takeKeyboardOnArrival(targetId)
  passKeyboardTo(targetId)
  if (!paintOwners.has(targetId)) standIns.get(targetId)?.()
}

/** Gives a page the focus if nothing else needs it. A page that hasn't appeared yet gets it then, unless the person has moved on. */
export function leaveKeyboardTo(targetId: BrowserTargetId): void {
  if (pool.get(targetId)?.state && paintOwners.has(targetId)) return sendKeyboardTo(targetId)
  inheritKeyboardOnArrival(targetId)
  standIns.get(targetId)?.()
}

/** What is shown instead of a page that can't be shown. It takes the focus in the page's place. */
const standIns = new Map<BrowserTargetId, () => void>()

/**
 * Registers something that takes the focus in a page's place. Call the returned function to end that. Tell it whether the stand-in had the
 * focus, which the page then gets.
 */
export function registerFocusStandIn(targetId: BrowserTargetId, takeKeyboard: () => void): (hadKeyboard: boolean) => void {
  standIns.set(targetId, takeKeyboard)
  if (isKeyboardOffScreen()) takeKeyboard()
  return (hadKeyboard) => {
    if (standIns.get(targetId) === takeKeyboard) standIns.delete(targetId)
    if (hadKeyboard) inheritKeyboardOnArrival(targetId)
  }
}

function passKeyboardTo(targetId: BrowserTargetId) {
  const pooled = pool.get(targetId)
  if (!pooled?.state || !paintOwners.has(targetId)) return
  const now = Date.now()
  const isSent = (keyboardSends.get(targetId) ?? 0) > now
  const isHeir = (keyboardHeirs.get(targetId) ?? 0) > now
  keyboardSends.delete(targetId)
  keyboardHeirs.delete(targetId)
  if ((isSent && !isPersonWriting()) || (isHeir && isKeyboardOffScreen())) focusPage(pooled)
}

/** What covers a page. It takes the focus in the page's place. */
const covers = new Map<BrowserTargetId, () => void>()

/** Keeps the person's keys and clicks from a page, whatever its scripts do. Call the returned function to end that. */
export function coverGuest(targetId: BrowserTargetId, takeKeyboard: () => void): () => void {
  const apply = () => {
    const pooled = pool.get(targetId)
    if (!pooled) return
    pooled.container.inert = covers.has(targetId)
    // An inert page keeps the keyboard that it has.
    if (covers.has(targetId) && hasKeyboard(pooled)) focusNothing()
  }
  covers.set(targetId, takeKeyboard)
  apply()
  return () => {
    if (covers.get(targetId) === takeKeyboard) covers.delete(targetId)
    apply()
  }
}

/**
 * Before its first document, a page would lose the person's shortcuts. So its container takes the focus instead, which leaves them to the
 * window.
 */
function focusPage(pooled: PooledGuest) {
  const takeKeyboard = covers.get(pooled.targetId)
  if (takeKeyboard) return takeKeyboard()
  const holder = pooled.hasArrived ? pooled.guest.element : pooled.container
  return holder.focus({ preventScroll: true })
}

/** Makes the page inert for a moment. Otherwise React would return the focus to the element that had it when rendering began. */
function takeKeyboardFrom({ container, targetId }: PooledGuest) {
  container.inert = true
  focusNothing()
  queueMicrotask(() => (container.inert = covers.has(targetId)))
}

/**
 * Once a page has begun, it gets the focus from its container. If the person has just pressed a shortcut, what they type next belongs to what
 * that opens. A page that had the focus meanwhile could take it back from there.
 */
function enterPage(pooled: PooledGuest) {
  if (document.activeElement !== pooled.container) return
  if (windowKeys().isHolding()) requestAnimationFrame(() => enterPage(pooled))
  else focusPage(pooled)
}

/** Whether the person's keys go to a page. While one of its chords is being answered, nothing in the window has the focus. */
export function isKeyboardInPage(targetId: BrowserTargetId): boolean {
  const pooled = pool.get(targetId)
  if (!pooled || !paintOwners.has(targetId)) return false
  return hasKeyboard(pooled) || isLeftByPress(pooled) || (document.activeElement === document.body && pooled.state?.hasFocus === true)
}

const hasKeyboard = ({ container }: PooledGuest) => container.contains(document.activeElement)
/** Whether the person is in the page, although the browser has taken the keyboard from it for their press on a button of the window. */
const isLeftByPress = ({ guest }: PooledGuest) => document.activeElement === document.body && windowKeys().guest() === guest.element

/** Whether the focus is on nothing that the person can see. */
function isKeyboardOffScreen() {
  const { activeElement } = document
  return !activeElement || activeElement === document.body || !activeElement.checkVisibility({ visibilityProperty: true })
}
