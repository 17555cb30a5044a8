import type { XlsxSheetData, XlsxViewerController } from '@extend-ai/react-xlsx'
import { useEffect, useRef, useState } from 'react'
import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { ViewerFindControl } from '../toolbar/viewer-toolbar.tsx'
import { findInSheets, MAX_SHEET_MATCHES, type SheetMatch } from './find-in-sheets.ts'
import { sheetScrollerIn } from './use-sheet-place.ts'

/** Searching a long workbook takes seconds, so the search waits for a pause in typing. */
const TYPING_PAUSE_MS = 150

type Found = { isOver: boolean; matches: readonly SheetMatch[]; words: string }
const NONE: readonly SheetMatch[] = []

type SheetFindProps = {
  controller: XlsxViewerController
  /** The element that contains the grid. */
  grid: HTMLElement | null
  onWords: (words: string) => void
  words: string
}

/** Searches the cells of all sheets, and selects the current match. */
export function SheetFind({ controller, grid, onWords, words }: SheetFindProps) {
  const { activeSheet, activeTabIndex, getRowsBatchAsync, isLoading, selectCell, setActiveTabIndex, sheets, tabs, zoomScale } = controller
  const [found, setFound] = useState<Found>()
  const [step, setStep] = useState(0)
  /** Selects the current match if that hasn't happened yet. */
  const showNow = useRef<() => void>(undefined)
  const wanted = words.trim()
  const { isOver = false, matches = NONE } = found?.words === wanted ? found : {}

  useEffect(() => {
    // A workbook that is still loading has no cells yet.
    if (!wanted || isLoading) return undefined
    const search = new AbortController()
    const look = async () => {
      let latest = NONE
      const onMatches = (next: readonly SheetMatch[]) => setFound({ isOver: false, matches: (latest = next), words: wanted })
      await findInSheets({ getRowsBatchAsync, sheets, tabs }, { onMatches, signal: search.signal, words: wanted })
      if (!search.signal.aborted) setFound({ isOver: true, matches: latest, words: wanted })
    }
    const pause = setTimeout(() => void look(), TYPING_PAUSE_MS)
    return () => {
      clearTimeout(pause)
      search.abort()
    }
  }, [getRowsBatchAsync, isLoading, sheets, tabs, wanted])

  const match = matches[step]
  const { col, row, tab } = match ?? {}
  const sheet = tab === activeTabIndex ? activeSheet : null
  useEffect(() => {
    if (match) setActiveTabIndex(match.tab)
    // Only a new match switches the sheet: the person may look at another one while the search is open.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [match])
  useEffect(() => {
    if (!grid || !sheet || col === undefined || row === undefined) return undefined
    const leave = () => {
      cancelAnimationFrame(frame)
      showNow.current = undefined
    }
    const show = () => {
      leave()
      selectCell({ col, row })
      showCell({ cell: { col, row }, grid, sheet, zoom: zoomScale / 100 })
    }
    // A sheet that has just been opened clears its selection first.
    const frame = requestAnimationFrame(show)
    showNow.current = show
    return leave
    // `zoomScale` and the column widths are left out on purpose: changing them is no reason to scroll back to the match.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [col, grid, row, sheet?.workbookSheetIndex])

  const count = matches.length === MAX_SHEET_MATCHES ? `${formatNumber(MAX_SHEET_MATCHES)}+` : String(matches.length)
  return (
    <ViewerFindControl
      found={match ? `${step + 1} of ${count}` : isOver ? 'No matches' : ''}
      hasMatches={matches.length > 0}
      isStepping={wanted !== '' && !isOver}
      // Focus the cells, so that the arrow keys move between them.
      onClosed={() => {
        showNow.current?.()
        grid?.querySelector<HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true })
      }}
      onStep={(isForward) => matches.length && setStep((step + (isForward ? 1 : -1) + matches.length) % matches.length)}
      onWords={(next) => {
        setStep(0)
        onWords(next)
      }}
      words={words}
    />
  )
}

type ShownCell = { cell: { col: number; row: number }; grid: HTMLElement; sheet: XlsxSheetData; zoom: number }

/** Scrolls a cell into view. The component does so only for its own keys. */
function showCell({ cell, grid, sheet, zoom }: ShownCell): void {
  const scroller = sheetScrollerIn(grid)
  if (!scroller) return
  const line = sheet.showGridLines ? 1 / devicePixelRatio : 0
  const top = startOf(cell.row, { hidden: sheet.hiddenRows, line, own: sheet.rowHeightOverridesPx, usual: sheet.defaultRowHeightPx }) * zoom
  const left = startOf(cell.col, { hidden: sheet.hiddenCols, line, own: sheet.colWidthOverridesPx, usual: sheet.defaultColWidthPx }) * zoom
  const isSeen = (at: number, from: number, size: number) => at >= from && at < from + size * 0.75
  if (!isSeen(top, scroller.scrollTop, scroller.clientHeight)) scroller.scrollTop = top - scroller.clientHeight / 3
  if (!isSeen(left, scroller.scrollLeft, scroller.clientWidth)) scroller.scrollLeft = left - scroller.clientWidth / 3
}

type Sizes = { hidden?: readonly number[]; line: number; own: Readonly<Record<number, number>>; usual: number }

/** The position where a row or column begins, at 100 % zoom. */
function startOf(index: number, { hidden = [], line, own, usual }: Sizes): number {
  let start = index * (usual + line)
  for (const [at, size] of Object.entries(own)) if (Number(at) < index) start += size - usual
  for (const at of hidden) if (at < index) start -= (own[at] ?? usual) + line
  return start
}
