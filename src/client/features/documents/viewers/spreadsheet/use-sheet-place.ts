import type { XlsxCellRange, XlsxViewerController } from '@extend-ai/react-xlsx'
import { useEffect, useEffectEvent, useState } from 'react'
import type { SheetZoom } from './use-sheet-zoom.ts'
import type { KeptReading } from '../../../../common/tabs/places/left-place.ts'

/** Where in a workbook the person is reading: the sheet's name, the selection, the scroll position and the zoom. */
export type SheetPlace = { left: number; selection: XlsxCellRange | null; sheet: string; top: number; zoom: number }

type UseSheetPlace = Pick<SheetZoom, 'setZoom' | 'zoom'> & {
  controller: XlsxViewerController
  grid: HTMLElement | null
  place: KeptReading<SheetPlace>
}

/** Remembers where the person is reading, and opens the next version of the workbook there. Returns whether it is there. */
export function useSheetPlace({ controller, grid, place, setZoom, zoom }: UseSheetPlace): boolean {
  const { activeTabIndex, isLoading, selection, tabs } = controller
  const [isBack, setBack] = useState(false)
  const isDrawn = !isLoading && tabs.length > 0
  const sheet = tabs[activeTabIndex]?.name

  const goBack = useEffectEvent(() => {
    const before = place.get()
    const tab = tabs.findIndex(({ name }) => name === before?.sheet)
    if (!before || tab < 0) return setBack(true)
    setZoom(before.zoom)
    if (tab !== activeTabIndex) return controller.setActiveTabIndex(tab)
    if (before.selection) controller.selectRange(before.selection)
    const scroller = grid && sheetScrollerIn(grid)
    scroller?.scrollTo({ left: before.left, top: before.top })
    setBack(true)
  })
  useEffect(() => {
    if (isBack || !isDrawn) return undefined
    // A sheet that has just been opened clears its selection, and gets its size one frame later.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => goBack())
    })
    return () => cancelAnimationFrame(frame)
  }, [activeTabIndex, isBack, isDrawn])

  useEffect(() => {
    if (!isBack || !grid || sheet === undefined) return undefined
    const note = () => {
      const { scrollLeft: left = 0, scrollTop: top = 0 } = sheetScrollerIn(grid) ?? {}
      place.set({ left, selection, sheet, top, zoom })
    }
    note()
    grid.addEventListener('scroll', note, { capture: true, passive: true })
    return () => grid.removeEventListener('scroll', note, { capture: true })
  }, [grid, isBack, place, selection, sheet, zoom])
  return isBack
}

/** The element of the component that scrolls the cells. */
export const sheetScrollerIn = (grid: HTMLElement): Element | undefined =>
  Array.from(grid.querySelectorAll('*')).find((element) => /auto|scroll/.test(getComputedStyle(element).overflowY))
