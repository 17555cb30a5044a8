import type { RefObject } from 'react'
import { useVirtualWindow, type VirtualWindow } from '../../../../../common/files/listing/virtual-window.ts'

/** The top of each row in a list with rows of any height, in pixels. The last value is the bottom of the last row. */
export type Stack = Float64Array

export function stackOf<Row>(rows: readonly Row[], heightOf: (row: Row) => number): Stack {
  const tops = new Float64Array(rows.length + 1)
  for (let index = 0; index < rows.length; index++) tops[index + 1] = tops[index] + heightOf(rows[index])
  return tops
}

/** The row at a height. Beyond the ends, the first or the last row. */
function rowAt(stack: Stack, y: number): number {
  let [low, high] = [0, Math.max(0, stack.length - 2)]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (stack[middle] <= y) low = middle
    else high = middle - 1
  }
  return low
}

/** The rows that overlap or touch a range. */
export function rowsWithin(stack: Stack, from: number, to: number): VirtualWindow {
  if (stack.length < 2 || to < 0 || from > stack[stack.length - 1]) return { start: 0, end: 0 }
  const first = rowAt(stack, from)
  return { start: first > 0 && stack[first] === from ? first - 1 : first, end: rowAt(stack, to) + 1 }
}

type Near = {
  viewportRef: RefObject<HTMLElement | null>
  /** Roughly the height of a row. */
  step: number
  /** How many steps beyond the visible part are rendered too. */
  overscan?: number
  leadingPx?: number
}

/** The rows near the visible part. */
export function useStackWindow(stack: Stack, { step, ...near }: Near): VirtualWindow {
  const height = stack[stack.length - 1]
  const { end, start } = useVirtualWindow({ ...near, count: Math.ceil(height / step), itemStride: step })
  return end > start ? { start: rowAt(stack, start * step), end: rowAt(stack, end * step - 1) + 1 } : { start: 0, end: 0 }
}
