import { createContext, useContext, useLayoutEffect, useMemo, useState, type Ref } from 'react'

/** Places in the row over a tab that the screen below it fills: at the end of the address, before it, for reloading, and at the row's end. */
const ROW_SLOTS = ['field', 'lead', 'reload', 'tail'] as const
type RowSlot = (typeof ROW_SLOTS)[number]
type SiteOpener = (url: string) => void
/** Who opens the pages whose addresses are typed in a row. */
type RowSite = {
  /** By the way of the screen below, else by the row's own. */
  open: (url: string, byRow: SiteOpener) => void
  /** For the screen. Answers how to take it back. */
  takeOver: (byScreen: SiteOpener) => () => void
}
/** Each place's element, once the row is drawn. */
export type RowSlotElements = Readonly<Partial<Record<RowSlot, HTMLElement>>> & { readonly site?: RowSite }
export type RowSlotRefs = Readonly<Record<RowSlot, Ref<HTMLElement>>>

/** The four places, for the screen, and what has a row draw them. Every row has all of them, whichever screen is up. */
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
/** Whoever draws the row hands its places to the screen below. */
export const RowSlotsProvider = RowSlotsContext.Provider

/** The places of the row over the caller's screen; nothing where there is no such row. */
export const useRowOfScreen = (): RowSlotElements | undefined => useContext(RowSlotsContext)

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

/** Has the pages that are typed in the row over the caller's screen open by the screen's own way. */
export function useRowSite(open: SiteOpener): void {
  const site = useRowOfScreen()?.site
  useLayoutEffect(() => site?.takeOver(open), [open, site])
}
