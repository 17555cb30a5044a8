import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partitions } from '@tesselwick/desktop/types/partitions.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { alarms } from '@tesselwick/shared/alarm-gate.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { guestIdOf, type BrowserTargetId, type PoolTarget, type SurfaceSize } from '../../src/shared/browser/targets.ts'
import type { BrowserViewManager, TargetHost } from '../base/browser-view-manager.ts'
import { publisher } from '../base/publisher.ts'
import { bindGuest, hostForLog } from './bind-guest.ts'
import { stopScreencast } from './captures/screencast.ts'
import { isBlocking } from './commands/page-asks.ts'
import { createCommandRoads } from './commands/send-to-guest.ts'
import { advanceEntry, nextEntryPhase } from './entry-phase.ts'
import { createEntryTable, notifyEntriesChanged } from './entry-table.ts'
import { sessionBinders } from './guest-binders.ts'
import { createEntry, type GuestEntry } from './guest-entry.ts'
import { standingOf, type GuestNews } from './guest-news.ts'
import { resyncPagesAfterFullScreen, type FullScreenPages } from './life/full-screen-resync.ts'
import { pagePlaceOf, settlePage, type PagePlace } from './life/page-place.ts'
import { createPutAwaySound } from './life/put-away-sound.ts'
import { isBusy, mayGuestSleep, wakeGuest } from './life/sleep.ts'
import { clampedLine, surfaceRefusal } from './surface.ts'
import { pageRules } from './page-rules.ts'
import { guests } from './registry.ts'

/** Longer than all the steps together, each of which has its own limit: creating the element, the first load and restoring the position. */
const ATTACH_TIMEOUT_MS = 30_000
/** A page that is still loading after this can be used anyway. */
const PAGE_LOAD_WAIT_MS = 10_000
/** An agent that is working in a page returns to it within this time. */
const AGENT_USE_MS = 60_000

export type ViewManagerServices = {
  /** The running desktop. */
  desktop: () => Pick<Desktop, 'windows' | 'capabilities'>
  /** The partition that holds the pages' cookies and storage. */
  partition: () => string
  logger: Logger
  /** What other rooms know about pages. */
  guestCost?: BrowserViewManager['guestCost']
  contentBlocking?: BrowserViewManager['contentBlocking']
  limits?: { attachMs?: number; loadMs?: number }
}

type DrawnTarget = Pick<PoolTarget, 'id' | 'generation'> & { spare?: string }

/** The manager, with the functions that windows' page pools use. */
export type GuestKeeper = BrowserViewManager & {
  /** Call when the window is ready to draw pages. */
  bindHost(windowId: string): void
  /** The pages that the window should hold. */
  targetsOf(windowId: string): PoolTarget[]
  /** The current state of the pages that the window draws. */
  standingIn(windowId: string): GuestNews[]
  /** Call when the window has created the page's element, or used its spare page for it. Rejects if the page belongs to another window. */
  attachGuest(windowId: string, target: DrawnTarget): Promise<void>
  /** Call when the window has prepared an empty page for a later target. Nobody is told of the page until it is used. */
  holdSparePage(windowId: string, name: string): Promise<{ ended: Promise<void> }>
  /** Sets the pages that the window's tabs have navigated away from. Pass all of them. */
  setPutAway(windowId: string, targetIds: readonly BrowserTargetId[]): void
  /** Records the size that the window gave a page, and the largest that it can draw. */
  recordEffectiveGuestSurface(targetId: BrowserTargetId, size: SurfaceSize): void
  recordRasterBudget(windowId: string, size: SurfaceSize): void
  entries(): readonly GuestEntry[]
}

/** Create one per process. Entries are looked up again after every `await`, since another may have replaced them. */
export function createBrowserViewManager(services: ViewManagerServices): GuestKeeper {
  const { desktop, logger } = services
  const { attachMs = ATTACH_TIMEOUT_MS, loadMs } = services.limits ?? {}
  const entries = createEntryTable(logger)
  const { isCurrent, remove } = entries
  const { loadPage, openSession, sendToGuest } = createCommandRoads({
    drawing: () => desktop().capabilities.drawing,
    entries,
    loadMs,
    logger,
  })
  /** The windows that are ready to draw pages, with the largest size that each can draw. */
  const hosts = new Map<string, { window: AppWindow; budget?: SurfaceSize; fullScreen?: FullScreenPages | undefined }>()

  const windowOf = (id: string) =>
    desktop()
      .windows.list()
      .find((window) => window.id === id)
  const frontHost = () =>
    desktop()
      .windows.list()
      .find((window) => hosts.get(window.id)?.window === window)?.id
  const guestOf = (targetId: BrowserTargetId) => entries.get(targetId)?.guestContents ?? undefined
  const drawnIn = (windowId: string) => entries.all().filter(({ hostId }) => hostId === windowId)

  const waitForAttach = (entry: GuestEntry): Promise<void> =>
    withinTimeout(entry.attach.promise, attachMs, () => {
      const late = new Error(`browser attach timed out: ${entry.targetId}`)
      if (isCurrent(entry) && nextEntryPhase(entry.phase, 'attachTimedOut')) {
        entry.attach.reject(late)
        remove(entry)
      }
      return late
    })

  /**
   * A page can't leave the window that has its element. So another window gets a new page with the same address, history and scroll
   * position.
   */
  function moveTarget(old: GuestEntry, windowId: string, place: PagePlace): GuestEntry {
    const at = old.guestContents?.state().address ?? old.src
    const entry = createEntry(old.targetId, windowId, isBlank(at) ? {} : { src: at, place })
    // The target continues to exist, so whoever waits for its page, or for its end, now waits for the new entry's.
    if (!old.attach.settled) [entry.attach, old.attach] = [old.attach, entry.attach]
    entry.destructionListeners = old.destructionListeners
    old.destructionListeners = new Set()
    remove(old)
    entry.shown = true
    return entries.add(entry)
  }
  async function handOffGuest(old: GuestEntry, windowId: string, mayMove = (_old: GuestEntry) => true): Promise<GuestEntry | undefined> {
    const place = old.guestContents ? await pagePlaceOf(old.guestContents) : (old.place ?? {})
    return isCurrent(old) && old.hostId !== windowId && mayMove(old) ? moveTarget(old, windowId, place) : entries.get(old.targetId)
  }
  /** A page that an agent is working in, or that is on screen, stays in its window. */
  const canTakeParked = (entry: GuestEntry) => !entry.shown && Date.now() - entry.lastAgentCommandAt > AGENT_USE_MS
  /** What the person entered would be gone in another window's new page. */
  const holdsEntries = async ({ guestContents }: GuestEntry) => (await guestContents?.holdsEntries().catch(() => false)) ?? false

  async function createTarget(targetId: BrowserTargetId, host?: TargetHost) {
    let entry = entries.get(targetId)
    const mayMove = (old: GuestEntry) => host?.take === 'always' || (host?.take === 'parked' && canTakeParked(old))
    if (entry && host && entry.hostId !== host.windowId && mayMove(entry) && !(await holdsEntries(entry)))
      entry = await handOffGuest(entry, host.windowId, mayMove)
    entry ??= entries.add(createEntry(targetId, host?.windowId, host?.opened === undefined ? {} : { opened: host.opened }))
    if (!entry.guestContents) await waitForAttach(entry)
  }

  let bound: Partitions | undefined
  /** Sets up the rules for the pages' requests before the first page loads. */
  function bindSession() {
    const { partitions } = desktop().capabilities
    if (!partitions || bound === partitions) return
    bound = partitions
    const session = partitions.open(services.partition())
    for (const binder of sessionBinders()) binder(session)
  }

  async function claimGuest(window: AppWindow, name: string): Promise<Guest> {
    const { guests: port } = desktop().capabilities
    bindSession()
    if (!port) throw new Error('This browser has no page tabs')
    return port.claim(window, name)
  }
  async function holdSparePage(windowId: string, name: string) {
    const window = windowOf(windowId)
    if (!window) throw new Error('The window is gone')
    const guest = await claimGuest(window, name)
    const ended = new Promise<void>((resolve) => {
      guest.on('gone', resolve)
      guest.on('crashed', () => resolve())
    })
    return { ended }
  }

  async function attachGuest(windowId: string, target: DrawnTarget) {
    const entry = entries.get(target.id)
    const window = windowOf(windowId)
    const refuse = (why: string) => {
      logger.warn(`rejected browser webview attach (${why}) targetId=${target.id}`)
      return new Error(`No page is wanted here: ${why}`)
    }
    if (!entry || entry.generation !== target.generation) throw refuse('no entry')
    if (!window || (entry.hostId !== null && entry.hostId !== windowId)) throw refuse('another window')
    if (!advanceEntry(entry, 'willAttach')) throw refuse('already bound')
    entry.hostId = windowId
    let guest: Guest
    try {
      guest = await claimGuest(window, target.spare ?? guestIdOf(target))
    } catch (error) {
      remove(entry)
      throw error
    }
    if (!isCurrent(entry) || !advanceEntry(entry, 'didAttach')) return guest.close()
    guest.on('gone', () => remove(entry))
    guest.on('crashed', () => remove(entry))
    let isFullScreen = false
    guest.on('changed', (state) => {
      closeStraySound(entry.targetId)
      if (state.isFullScreen === isFullScreen) return
      ;({ isFullScreen } = state)
      hosts.get(windowId)?.fullScreen?.[isFullScreen ? 'entered' : 'left']()
    })
    bindGuest(entry, guest, logger)
    notifyEntriesChanged()
    void settle(entry, guest)
  }
  async function settle(entry: GuestEntry, guest: Guest) {
    if (entry.src !== undefined) {
      entry.restoring?.(entry.src)
      await withinTimeout(firstLoad(guest, entry.src, entry.place), PAGE_LOAD_WAIT_MS, () => {})
      if (entry.place) await settlePage(guest, entry.place)
    }
    if (!advanceEntry(entry, 'loadSettled')) return
    entry.attach.resolve()
    notifyEntriesChanged()
  }

  const closeStraySound = createPutAwaySound({
    alarms,
    close: (targetId) => {
      const entry = entries.get(targetId)
      if (entry) remove(entry)
    },
    describe: (targetId) => hostForLog(guestOf(targetId)?.state().address ?? ''),
    info: (line) => logger.info(line),
    isAudible(targetId) {
      const state = guestOf(targetId)?.state()
      return state !== undefined && state.isAudible && !state.isMuted
    },
    isPutAway: (targetId) => entries.get(targetId)?.putAway ?? false,
    later: (run, milliseconds) => void setTimeout(run, milliseconds).unref(),
    warn: (line) => logger.warn(line),
  })

  return {
    hasNoWindow: false,
    createTarget,
    closeTarget(targetId, windowId) {
      const entry = entries.get(targetId)
      if (!entry || (windowId !== undefined && entry.hostId !== null && entry.hostId !== windowId)) return
      remove(entry)
    },
    listTargets: async () =>
      entries.all().flatMap(({ targetId, guestContents }) => {
        if (!guestContents) return []
        const { address, title } = guestContents.state()
        return [{ id: targetId, title: title || 'about:blank', type: 'page' as const, url: address || 'about:blank' }]
      }),
    getTargetMeta(targetId) {
      const entry = entries.get(targetId)
      return entry ? { generation: entry.generation } : null
    },
    getTargetUrl: (targetId) => guestOf(targetId)?.state().address,

    sendCommand: (targetId, method, params = {}, frame) => sendToGuest(targetId, { method, params, frame }),
    openSession,
    loadPage,
    noteRestore(targetId, address) {
      pageRules.restore(targetId, address)
      entries.get(targetId)?.restoring?.(address)
    },
    subscribeEvents(targetId, onGone, onEvent) {
      const entry = entries.get(targetId)
      if (!entry) {
        onGone()
        return () => {}
      }
      // Wrapped, because the same functions may be registered twice.
      const gone = () => onGone()
      const heard: typeof onEvent = (...event) => onEvent(...event)
      entry.detachListeners.add(gone)
      entry.eventListeners.add(heard)
      return () => {
        entry.detachListeners.delete(gone)
        entry.eventListeners.delete(heard)
      }
    },
    lastLoadOf: (targetId) => entries.get(targetId)?.lastLoad,
    stopScreencast(targetId) {
      const entry = entries.get(targetId)
      if (entry) stopScreencast(entry)
    },
    personInputAt(targetId) {
      const guest = guestOf(targetId)
      return guest && guests.get(guest.targetId)?.userInputAt
    },
    guestCost: services.guestCost ?? (async () => undefined),
    contentBlocking: services.contentBlocking ?? (async () => ({ task: false, workspace: false })),

    isGuestAsleep: (targetId) => entries.get(targetId)?.asleep ?? false,
    isGuestBusy(targetId) {
      const entry = entries.get(targetId)
      return entry !== undefined && isBusy(entry)
    },
    sleepGuest(targetId) {
      const entry = entries.get(targetId)
      if (!entry?.guestContents || !mayGuestSleep(entry)) return
      const { dialog } = entry.guestContents.state()
      // As long as a site's question is open, the browser lets no page of the window fill the screen.
      if (dialog && isBlocking(dialog)) void entry.guestContents.answerDialog(false).catch(() => {}) // The page has closed.
      if (entry.asleep) return
      entry.asleep = true
      notifyEntriesChanged()
    },
    setGuestShown(targetId, shown) {
      const entry = entries.get(targetId)
      if (!entry) return
      if (shown) void wakeGuest(entry, notifyEntriesChanged, logger)
      if (entry.shown === shown) return
      entry.shown = shown
      if (shown) entry.tellShown?.()
      else entry.hiddenAt = Date.now()
      notifyEntriesChanged()
    },
    requestGuestSurface(targetId, size) {
      const entry = entries.get(targetId)
      const windowId = entry?.hostId ?? frontHost()
      const error = surfaceRefusal(size, windowId === undefined ? undefined : hosts.get(windowId)?.budget)
      if (error !== undefined) return { ok: false, error }
      if (entry) entry.desiredSurface = size
      publisher.publish('browser.set-guest-surface', { size, targetId })
      logger.info(`guest surface set targetId=${targetId} size=${size.width}x${size.height}`)
      return { ok: true }
    },
    isHostOf: (windowId, targetId) => entries.get(targetId)?.hostId === windowId,
    async handOffGuestsOf(fromWindowId, toWindowId, isMeant = () => true) {
      const meant = drawnIn(fromWindowId).filter(({ targetId }) => isMeant(targetId))
      await Promise.all(meant.map((entry) => handOffGuest(entry, toWindowId)))
    },

    bindHost(windowId) {
      const window = windowOf(windowId)
      if (!window || hosts.get(windowId)?.window === window) return
      hosts.set(windowId, { window, fullScreen: resyncPagesAfterFullScreen(window, { logger }) })
      // Pages that have no window yet are opened in the front one.
      const stop = window.on('focus', () => {
        if (entries.all().some(({ hostId }) => hostId === null)) notifyEntriesChanged()
      })
      window.on('closed', () => {
        stop()
        hosts.delete(windowId)
        for (const entry of drawnIn(windowId)) if (!entry.guestContents && entry.phase === 'pending') entry.hostId = null
        notifyEntriesChanged()
      })
      notifyEntriesChanged()
    },
    targetsOf(windowId) {
      const isFront = frontHost() === windowId
      return entries
        .all()
        .filter(({ hostId }) => hostId === windowId || (hostId === null && isFront))
        .map(({ targetId, generation, opened, src, asleep, phase }) => ({
          id: targetId,
          generation,
          partition: services.partition(),
          ...(src !== undefined && { src }),
          ...(opened !== undefined && { opened }),
          asleep,
          attached: phase === 'settled',
        }))
    },
    standingIn: (windowId) => drawnIn(windowId).flatMap((entry) => (entry.guestContents ? standingOf(entry, entry.guestContents) : [])),
    attachGuest,
    holdSparePage,
    setPutAway(windowId, targetIds) {
      for (const entry of drawnIn(windowId)) {
        entry.putAway = targetIds.includes(entry.targetId)
        closeStraySound(entry.targetId)
      }
    },
    recordEffectiveGuestSurface(targetId, size) {
      const entry = entries.get(targetId)
      if (!entry) return
      const line = clampedLine(targetId, { desired: entry.desiredSurface, before: entry.effectiveSurface, applied: size })
      if (line) logger.info(line)
      entry.effectiveSurface = size
    },
    recordRasterBudget(windowId, size) {
      const host = hosts.get(windowId)
      if (host) host.budget = size
    },
    entries: entries.all,
  }
}

const isBlank = (address: string | undefined) => !address || address.startsWith('about:blank')

/** Loads the page's first address. Settles once nothing is loading any more, whatever the result. */
async function firstLoad(guest: Guest, address: string, { history, scroll }: PagePlace = {}) {
  const ended = new Promise<void>((resolve) => {
    guest.on('finished', resolve)
    guest.on('gone', resolve)
    guest.on('crashed', () => resolve())
  })
  await (history ? guest.restore({ ...history, ...(scroll && { scroll }) }) : guest.load(address)).then(
    () => ended,
    () => {}, // The browser then shows an error page, which counts as loaded.
  )
}
