import type { Bounds, WindowState } from '@tesselwick/desktop/types/windows.ts'
import type { CarryEnd, CarryView, MovingTab, Point, TabDestination } from '../../../../src/shared/tab-carry.ts'
import type { OpenAppWindow } from '../open-app-windows.ts'
import { boundsAtRelease, boundsUnderPointer, DOCKED_REACH_PX, phaseAt, placeOnWindow, stripBandHeight, type Phase } from './geometry.ts'
import { createRelease, type ReleaseServices } from './release.ts'

export type CarryServices = ReleaseServices & {
  /** The interface's zoom, which the height of a strip goes by. */
  zoom: () => number
  placement: {
    canPlaceWindows: boolean
    cascadedBounds: (front: OpenAppWindow['window']) => Promise<Bounds | undefined>
    /** What of the nearest screen windows may use. */
    workAreaAt: (point: Point) => Promise<Bounds | undefined>
  }
}

export type CarryStart = {
  /** Where in the window and in the tab the pointer holds it. */
  grab: Point
  pointInTab: number
  isOffRow: boolean
  isOnlyTab: boolean
  moving: MovingTab
  point: Point
}

/** The tab that is being carried. Nothing changes hands before it is let go. */
export type Carry = Pick<CarryStart, 'grab' | 'isOnlyTab' | 'moving' | 'pointInTab'> & {
  from: OpenAppWindow
  /** Where the window stood, and how, when the drag began. */
  origin: Bounds
  state: WindowState
  others: { window: OpenAppWindow; bounds: Bounds }[]
  /** For an only tab: a strip that lay under the pointer from the start counts once the pointer has left it. */
  overAtStart?: OpenAppWindow
  phase: Phase<OpenAppWindow>
  point?: Point
  isOffRow: boolean
}

/**
 * Carries tabs from window to window. While a tab is dragged, the window whose strip it lies over shows it there; where the app cannot
 * tell where its windows stand, a tab can only be let go in the open. The system has no unseen windows: a tab gets its window at the release.
 */
export function createTabCarry(services: CarryServices) {
  const { placement, pages } = services
  const { canPlaceWindows } = placement
  const release = createRelease(services)
  let carry: Carry | undefined
  let isReleasing = false

  const tell = ({ window }: OpenAppWindow, view: CarryView) => void pages.send(window, { type: 'carryTab', view })
  const band = () => stripBandHeight(services.zoom())

  function hitTest({ from, isOnlyTab, origin, others, overAtStart, phase }: Carry, point: Point): Phase<OpenAppWindow> {
    const dockedOn = phase.kind === 'docked' ? phase.window : undefined
    const own = { window: from, bounds: origin, reach: 0, isOwn: true }
    const landable = others
      .filter(({ window }) => window !== overAtStart && window.window.isOpen())
      .map((other) => ({ ...other, reach: other.window === dockedOn ? DOCKED_REACH_PX : 0 }))
    // An only tab's window moves with the pointer, so it is never what lies beneath.
    return phaseAt(point, isOnlyTab ? landable : [own, ...landable], band())
  }

  async function startCarry(windowId: string | undefined, start: Omit<CarryStart, 'isOffRow' | 'point'>): Promise<Carry | undefined> {
    await stopCarry()
    const open = services.windows()
    const from = open.find(({ window }) => window.id === windowId)
    if (isReleasing || !from) return undefined
    const [origin, state] = await Promise.all([from.window.bounds(), from.window.state()])
    if (start.isOnlyTab && state === 'fullscreen') return undefined
    const places = open.map(async (window) => {
      const [bounds, shown] = await Promise.all([window.window.bounds(), window.window.state()])
      return { window, bounds, isShown: shown !== 'minimized' }
    })
    const others = canPlaceWindows ? (await Promise.all(places)).filter(({ isShown, window }) => isShown && window !== from) : []
    return { ...start, from, origin, state, others, phase: { kind: 'row' }, isOffRow: false }
  }

  /** The person drags a tab off its row. Answers whether it is carried. */
  async function beginCarry(windowId: string | undefined, start: CarryStart): Promise<boolean> {
    const { isOffRow, point, ...held } = start
    const begun = await startCarry(windowId, held)
    if (!begun) return false
    carry = begun
    if (begun.isOnlyTab) {
      begun.overAtStart = begun.others.find(({ bounds }) => placeOnWindow(point, bounds, band()) === 'band')?.window
    }
    await updateCarry({ isOffRow, point })
    return true
  }

  async function updateCarry({ isOffRow, point }: Pick<CarryStart, 'isOffRow' | 'point'>): Promise<void> {
    const current = carry
    if (!current) return
    const { others, overAtStart, phase: before } = current
    const started = others.find(({ window }) => window === overAtStart)
    if (started && placeOnWindow(point, started.bounds, band()) !== 'band') delete current.overAtStart
    Object.assign(current, { isOffRow, point })
    const next: Carry['phase'] = isOffRow ? hitTest(current, point) : { kind: 'row' }
    const isSame = before.kind === next.kind && (before.kind !== 'docked' || next.kind !== 'docked' || before.window === next.window)
    if (!isSame) {
      if (before.kind === 'docked') tell(before.window, { kind: 'row' })
      current.phase = next
    }
    const { phase } = current
    if (phase.kind === 'docked') {
      const { left } = others.find(({ window }) => window === phase.window)?.bounds ?? { left: 0 }
      const { moving, pointInTab } = current
      tell(phase.window, { kind: 'incoming', tab: moving.tab, clientX: point.x - left, pointInTab })
    }
    if (current.isOnlyTab && canPlaceWindows) await moveAlong(current, point, isSame)
  }

  /** A window's only tab is carried by its window, which makes way while the tab shows in another strip. */
  async function moveAlong({ from: { window }, grab, origin, phase, state }: Carry, point: Point, isSame: boolean) {
    if (phase.kind !== 'free') {
      if (!isSame) await window.setBounds(origin)
      return
    }
    if (!isSame && state === 'maximized') await window.setState('normal')
    await window.setBounds(boundsUnderPointer(point, grab, origin))
  }

  /** Everything stands where it stood when the drag began. */
  async function stopCarry(): Promise<void> {
    const stopped = drop()
    if (!stopped) return
    const { from, isOnlyTab, origin, phase, state } = stopped
    if (phase.kind === 'docked') tell(phase.window, { kind: 'row' })
    if (!isOnlyTab || !canPlaceWindows || phase.kind === 'row' || !from.window.isOpen()) return
    await from.window.setBounds(origin)
    if (state === 'maximized') await from.window.setState(state)
  }
  function drop(): Carry | undefined {
    const dropped = carry
    carry = undefined
    return dropped
  }

  /** No other carry begins until this one has come to its end. */
  async function releasing(work: () => Promise<CarryEnd>): Promise<CarryEnd> {
    isReleasing = true
    try {
      return await work()
    } finally {
      isReleasing = false
    }
  }

  async function endTabCarry({ canceled }: { canceled: boolean }): Promise<CarryEnd> {
    if (!carry?.point) return 'none'
    const { grab, isOffRow, isOnlyTab, origin, phase: last, point } = carry
    const phase: Carry['phase'] = canceled || !isOffRow ? { kind: 'row' } : hitTest(carry, point)
    if (phase.kind === 'row') {
      await stopCarry()
      return 'none'
    }
    const held = drop()!
    if (last.kind === 'docked' && (phase.kind !== 'docked' || phase.window !== last.window)) tell(last.window, { kind: 'row' })
    return releasing(async () => {
      const workArea = canPlaceWindows ? await placement.workAreaAt(point) : undefined
      const place = isOnlyTab ? boundsUnderPointer(point, grab, origin) : workArea && boundsAtRelease(point, origin, workArea)
      if (phase.kind === 'free') return release.standAlone(held, canPlaceWindows ? place : undefined)
      const landsAt = last.kind === 'docked' && last.window === phase.window ? last.landsAt : undefined
      try {
        return await release.land(held, phase.window, landsAt)
      } finally {
        tell(phase.window, { kind: 'row' })
      }
    })
  }

  return {
    beginCarry,
    updateCarry,
    endTabCarry,
    stopCarry,
    /** A page that went lets go of nothing any more. */
    async pageGone(windowId: string): Promise<void> {
      if (carry?.from.window.id === windowId) await stopCarry()
    },
    /** The window that the tab lies over says where among its tabs it would land. */
    placeTabCarry(windowId: string | undefined, index: number): void {
      if (carry?.phase.kind === 'docked' && carry.phase.window.window.id === windowId) carry.phase.landsAt = index
    },
    /** What a tab's menu asks for: the same as a drag that is let go at once. */
    async moveTabNow(windowId: string | undefined, { to, ...asked }: Pick<CarryStart, 'isOnlyTab' | 'moving'> & { to: TabDestination }) {
      const held = await startCarry(windowId, { ...asked, grab: { x: 0, y: 0 }, pointInTab: 0 })
      if (!held) return 'none'
      return releasing(async () => {
        if ('kind' in to) return release.standAlone(held, canPlaceWindows ? await placement.cascadedBounds(held.from.window) : undefined)
        const into = services.windows().find(({ id }) => id === to.id)
        return into && into !== held.from ? release.land(held, into) : 'none'
      })
    },
  }
}
