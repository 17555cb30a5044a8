import { useEffect, useRef } from 'react'
import { DataGrid } from './data-grid.tsx'
import type { GridRow } from './types.ts'

const COLUMNS = 40
const ROWS: GridRow[] = Array.from({ length: 100_000 }, (_, row) =>
  Array.from({ length: COLUMNS }, (_cell, column) => `${(row * 7919) % 100_003}.${column}`),
)
const columns = Array.from({ length: COLUMNS }, (_, column) => ({ name: `Column ${column}`, align: 'right' as const }))

const STEPS = 60
const STEP = { left: 90, top: 1700 }

/** Returns the total time in milliseconds from each scroll step to the frame that shows its cells. */
async function scrollThrough(): Promise<number> {
  const scroller = document.querySelector<HTMLElement>('[role=grid]')
  if (!scroller) throw new Error('There is no table')
  scroller.scrollTo(0, 0)
  let spent = 0
  for (let step = 1; step <= STEPS; step++) {
    await new Promise((resolve) => setTimeout(resolve, 20))
    const began = performance.now()
    scroller.scrollTo(step * STEP.left, step * STEP.top)
    // The first frame handles the scrolling, and the second shows its result.
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
    spent += performance.now() - began
  }
  return spent
}
Object.assign(globalThis, { scrollThrough })

export const WholeGrid = () => (
  <div className="relative h-150 w-300">
    <DataGrid columns={columns} rows={ROWS} title="Large" />
  </div>
)

const CELL = { height: 30, width: 100 }

/** Only the texts of the visible cells. */
export function BareCells() {
  const scroller = useRef<HTMLDivElement>(null)
  const cells = useRef<HTMLDivElement>(null)
  const draw = () => {
    if (!scroller.current || !cells.current) return
    const { clientHeight, clientWidth, scrollLeft, scrollTop } = scroller.current
    const [firstRow, firstColumn] = [Math.floor(scrollTop / CELL.height), Math.floor(scrollLeft / CELL.width)]
    const [lastRow, lastColumn] = [firstRow + clientHeight / CELL.height + 1, firstColumn + clientWidth / CELL.width + 1]
    const drawn: HTMLElement[] = []
    for (let row = firstRow; row < lastRow; row++)
      for (let column = firstColumn; column < Math.min(lastColumn, COLUMNS); column++) {
        const cell = document.createElement('div')
        cell.style.cssText = `position: absolute; left: ${column * CELL.width}px; top: ${row * CELL.height}px`
        cell.textContent = ROWS[row]?.[column] ?? ''
        drawn.push(cell)
      }
    cells.current.replaceChildren(...drawn)
  }
  useEffect(draw, [])
  return (
    <div className="relative h-150 w-300 overflow-auto" onScroll={draw} ref={scroller} role="grid">
      <div ref={cells} style={{ height: ROWS.length * CELL.height, width: COLUMNS * CELL.width }} />
    </div>
  )
}
