import type { Bounds, WindowState } from '@tesselwick/desktop/types/windows.ts'
import type { CarryEnd, CarryView, MovingTab, Point, TabDestination } from '../../../../src/shared/tab-carry.ts'
import type { OpenAppWindow } from '../open-app-windows.ts'
import { boundsAtRelease, boundsUnderPointer, DOCKED_REACH_PX, phaseAt, placeOnWindow, stripBandHeight, type Phase } from './geometry.ts'
import { createRelease, type ReleaseServices } from './release.ts'

export type CarryServices = ReleaseServices & {
  /** Returns the interface's zoom, which determines the height of a strip. */
  zoom: () => number
  placement: {
    canPlaceWindows: boolean
    cascadedBounds: (front: OpenAppWindow['window']) => Promise<Bounds | undefined>
    /** Returns the usable part of the nearest screen. */
    workAreaAt: (point: Point) => Promise<Bounds | undefined>
  }
}

export type CarryStart = {
  /** Where the pointer holds the tab, relative to the window and to the tab. */
  grab: Point
  pointInTab: number
  isOffRow: boolean
  isOnlyTab: boolean
  moving: MovingTab
  point: Point
}

/** The tab that is being dragged. Nothing moves between windows until it is dropped. */
export type Carry = Pick<CarryStart, 'grab' | 'isOnlyTab' | 'moving' | 'pointInTab'> & {
  from: OpenAppWindow
  /** The position and state of the window when the drag began. */
  origin: Bounds
  state: WindowState
  others: { window: OpenAppWindow; bounds: Bounds }[]
  /**
   * When dragging a window's only tab, a strip that was under the pointer from the start counts only after the pointer has left it once.
   */
  overAtStart?: OpenAppWindow
  phase: Phase<OpenAppWindow>
  point?: Point
  isOffRow: boolean
}

/**
 * Moves tabs between windows. While a tab is dragged, the window whose strip is under it shows it there. If the app can't tell where its
 * windows are, a tab can only be dropped outside them. Browsers have no hidden windows, so a tab gets its new window when it is dropped.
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
    // The window of an only tab moves with the pointer, so the tab can't be dropped on it.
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

  /** Starts when the person drags a tab off its row. Returns whether the drag began. */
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

  /** Moves a window along with its only tab. While the tab shows in another strip, the window returns to its place. */
  async function moveAlong({ from: { window }, grab, origin, phase, state }: Carry, point: Point, isSame: boolean) {
    if (phase.kind !== 'free') {
      if (!isSame) await window.setBounds(origin)
      return
    }
    if (!isSame && state === 'maximized') await window.setState('normal')
    await window.setBounds(boundsUnderPointer(point, grab, origin))
  }

  /** Cancels the drag and puts everything back in place. */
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

  /** Prevents another drag until this one has ended. */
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
    /** Cancels the drag if the page of its window is gone, because it can't drop the tab any more. */
    async pageGone(windowId: string): Promise<void> {
      if (carry?.from.window.id === windowId) await stopCarry()
    },
    /** Called by the window under the tab, to say at which position the tab would be inserted. */
    placeTabCarry(windowId: string | undefined, index: number): void {
      if (carry?.phase.kind === 'docked' && carry.phase.window.window.id === windowId) carry.phase.landsAt = index
    },
    /** Moves a tab at once from its menu, like a drag that is dropped immediately. */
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
