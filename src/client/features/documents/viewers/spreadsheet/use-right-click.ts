import type { XlsxCellRange, XlsxViewerController } from '@extend-ai/react-xlsx'
import { useEffect, useEffectEvent, useRef } from 'react'

/** Selects the cell that is right-clicked, so that the menu is for it. A cell in the selected block keeps the block. */
export function useRightClick(controller: XlsxViewerController, grid: HTMLElement | null): void {
  const before = useRef<XlsxCellRange>(undefined)
  const note = useEffectEvent(() => (before.current = controller.selection ?? undefined))
  useEffect(() => {
    if (!grid) return undefined
    const press = ({ button, clientX, clientY, isTrusted, pointerId, target }: PointerEvent) => {
      if (button !== 2 || !isTrusted) return
      note()
      // Only the component knows which cell is where, and it hears nothing but left clicks.
      const at = { bubbles: true, cancelable: true, clientX, clientY, isPrimary: true, pointerId, pointerType: 'mouse' }
      target?.dispatchEvent(new PointerEvent('pointerdown', { ...at, buttons: 1 }))
      target?.dispatchEvent(new PointerEvent('pointerup', at))
    }
    grid.addEventListener('pointerdown', press, { capture: true })
    return () => grid.removeEventListener('pointerdown', press, { capture: true })
  }, [grid])

  const { activeCell, selection } = controller
  const keepBlock = useEffectEvent(() => {
    const block = before.current
    before.current = undefined
    if (block && activeCell && isIn(block, activeCell)) controller.selectRange(block)
  })
  useEffect(() => keepBlock(), [selection])
}

function isIn({ end, start }: XlsxCellRange, { col, row }: { col: number; row: number }): boolean {
  const isBetween = (at: number, one: number, other: number) => at >= Math.min(one, other) && at <= Math.max(one, other)
  return isBetween(col, start.col, end.col) && isBetween(row, start.row, end.row)
}
