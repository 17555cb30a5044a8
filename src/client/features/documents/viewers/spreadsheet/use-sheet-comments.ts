import type { XlsxViewerController } from '@extend-ai/react-xlsx'
import { useEffect, useEffectEvent, useState } from 'react'
import type { CommentReference } from '../../../../common/comments/comment-reference.ts'
import { useCommentPlaces, useAskSelection, type SelectionOffer } from '../comments/comment-selection-context.ts'
import { markdownTable } from '../comments/markdown-cell.ts'
import { releasePoint } from '../comments/release-point.ts'
import { cellName, columnName, readRange, selectedRange, type CellRange } from './cell-range.ts'

/** The excerpt would be cut before it reached more cells. */
const MAX_QUOTED_CELLS = 1000

type UseSheetComments = {
  controller: XlsxViewerController
  grid: HTMLElement | null
  /** Whether the sheet is drawn, where the person left it. */
  isBack: boolean
}

/** Lets the person ask about a selected block of the sheet, and selects the block that an ask names. */
export function useSheetComments({ controller, grid, isBack }: UseSheetComments): void {
  const present = useAskSelection()?.present
  const sheet = controller.tabs[controller.activeTabIndex]?.name
  const offerOf = (range: CellRange | undefined, reference: CommentReference | undefined): SelectionOffer | undefined =>
    sheet && range && reference ? { location: `${sheet}!${rangeName(range)}`, quote: quoteRange(controller, range), reference } : undefined
  const show = (location: string) => {
    const place = placeOf(location)
    const tab = controller.tabs.findIndex(({ name }) => name === place?.sheet)
    if (!place || tab < 0) return
    controller.setActiveTabIndex(tab)
    // The sheet has to be open before anything in it can be selected.
    requestAnimationFrame(() => controller.selectRange(place.range))
  }
  useCommentPlaces({
    offerByKey: () => offerOf(selectedRange(controller), grid ? insideOf(grid) : undefined),
    ...(isBack && { show }),
  })
  /** Where the pointer was last released, until it is pressed again. */
  const [released, setReleased] = useState<CommentReference>()
  useEffect(() => {
    if (!grid || !present) return undefined
    const point = releasePoint(grid)
    let isPressed = false
    const onPress = () => {
      isPressed = true
      setReleased(undefined)
    }
    const onRelease = () => {
      if (isPressed) setReleased(point.reference())
      isPressed = false
    }
    grid.addEventListener('pointerdown', onPress, { capture: true })
    // The component stops this event, so capture it.
    window.addEventListener('pointerup', onRelease, { capture: true })
    return () => {
      point.stop()
      grid.removeEventListener('pointerdown', onPress, { capture: true })
      window.removeEventListener('pointerup', onRelease, { capture: true })
    }
  }, [grid, present])

  const offer = useEffectEvent(() => {
    const range = selectedRange(controller)
    const isBlock = range && (range.firstRow < range.lastRow || range.firstCol < range.lastCol)
    present?.(isBlock ? offerOf(range, released) : undefined)
  })
  // The component reports the selection a moment after the pointer has made it.
  const { selection } = controller
  useEffect(() => {
    offer()
    return () => present?.()
  }, [present, released, selection, sheet])
}

/** Makes a small table of a block, with the sheet's names for its rows and columns. */
async function quoteRange(controller: XlsxViewerController, range: CellRange): Promise<string> {
  const width = range.lastCol - range.firstCol + 1
  const lastRow = Math.min(range.lastRow, range.firstRow + Math.max(1, Math.floor(MAX_QUOTED_CELLS / width)) - 1)
  const rows = await readRange(controller, { ...range, lastRow })
  const columns = Array.from({ length: width }, (_, index) => columnName(range.firstCol + index))
  return markdownTable([['', ...columns], ...rows.map((cells, index) => [String(range.firstRow + index + 1), ...cells])])
}

/** A place inside the sheet, for when the pointer wasn't used. */
const insideOf = (grid: HTMLElement): CommentReference => ({
  contextElement: grid,
  getBoundingClientRect() {
    const { height, left, top, width } = grid.getBoundingClientRect()
    return new DOMRect(left + width / 4, top + height / 4, 0, 0)
  },
})

/** "A1:C3" */
const rangeName = ({ firstCol, firstRow, lastCol, lastRow }: CellRange) =>
  `${cellName({ col: firstCol, row: firstRow })}:${cellName({ col: lastCol, row: lastRow })}`

const columnOf = (name: string) => Array.from(name).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1

function placeOf(location: string) {
  const [, sheet, left, top, right, bottom] = /^(.*)!([A-Z]+)(\d+):([A-Z]+)(\d+)$/s.exec(location) ?? []
  if (sheet === undefined || !left || !right) return undefined
  const start = { col: columnOf(left), row: Number(top) - 1 }
  return { range: { end: { col: columnOf(right), row: Number(bottom) - 1 }, start }, sheet }
}
