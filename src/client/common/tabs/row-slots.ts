import { createContext, useContext, useLayoutEffect, useMemo, useState, type ReactNode, type Ref } from 'react'

/**
 * Places in the row above a tab that its screen can fill: at the end of the address, before it, for the reload button, and at the end of
 * the row.
 */
const ROW_SLOTS = ['field', 'lead', 'reload', 'tail'] as const
type RowSlot = (typeof ROW_SLOTS)[number]
type SiteOpener = (url: string) => void
/** Decides what opens web addresses typed into the row. */
type RowSite = {
  /** Opens an address in the way of the screen below, or else with `byRow`. */
  open: (url: string, byRow: SiteOpener) => void
  /** Lets the screen open addresses itself. Returns a function that ends this. */
  takeOver: (byScreen: SiteOpener) => () => void
}
/** The element of each place, once the row is drawn. */
export type RowSlotElements = Readonly<Partial<Record<RowSlot, HTMLElement>>> & { readonly site?: RowSite }
export type RowSlotRefs = Readonly<Record<RowSlot, Ref<HTMLElement>>>

/**
 * Creates the four places: `refs` for the row that draws them, and `slots` for the screen. Every row has all of them, whatever screen it
 * belongs to.
 */
export function useRowSlots(): { refs: RowSlotRefs; slots: RowSlotElements } {
  const [slots, setSlots] = useState<RowSlotElements>(() => ({ site: createRowSite() }))
  const refs = useMemo(() => {
    const take = (slot: RowSlot) => (element: HTMLElement | null) =>
      setSlots((before) => (before[slot] === (element ?? undefined) ? before : { ...before, [slot]: element ?? undefined }))
    return { field: take('field'), lead: take('lead'), reload: take('reload'), tail: take('tail') }
  }, [])
  return { refs, slots }
}

const RowSlotsContext = createContext<RowSlotElements | undefined>(undefined)
/** The component that draws the row provides its places to the screen below. */
export const RowSlotsProvider = RowSlotsContext.Provider

/** The places in the row above the caller's screen, or undefined if there is no such row. */
export const useRowOfScreen = (): RowSlotElements | undefined => useContext(RowSlotsContext)

const RowMenuContext = createContext<ReactNode>(null)
/** Provides menu rows for buttons that are hidden in a narrow row (`WIDE_ROW_ONLY`). */
export const RowMenuProvider = RowMenuContext.Provider

/** The rows that the menu at the end of the row above the caller's screen must have while that row is narrow. */
export const useRowMenu = (): ReactNode => useContext(RowMenuContext)

/** For buttons that are menu rows, too. In a narrow row, they would leave no room for the address. */
export const WIDE_ROW_ONLY = 'hidden @lg:inline-flex'
/** For the end of the row, so that `isInWideRow` can tell whether those buttons are in sight. */
export const TELLS_WIDE_ROW = '@lg:[--is-in-wide-row:1]'
export const isInWideRow = (element: Element): boolean => getComputedStyle(element).getPropertyValue('--is-in-wide-row') === '1'

function createRowSite(): RowSite {
  let ofScreen: SiteOpener | undefined
  return {
    open: (url, byRow) => (ofScreen ?? byRow)(url),
    takeOver(byScreen) {
      ofScreen = byScreen
      return () => {
        if (ofScreen === byScreen) ofScreen = undefined
      }
    },
  }
}

/** Makes addresses typed into the row above the caller's screen open with `open`. */
export function useRowSite(open: SiteOpener): void {
  const site = useRowOfScreen()?.site
  useLayoutEffect(() => site?.takeOver(open), [open, site])
}
