import type { RefObject } from 'react'
import { useVirtualWindow, type VirtualWindow } from '../../model/virtual-window.ts'

/** Rows of any heights under each other, in pixels: where each begins and, at the end, where the last one ends. */
export type Stack = Float64Array

export function stackOf<Row>(rows: readonly Row[], heightOf: (row: Row) => number): Stack {
  const tops = new Float64Array(rows.length + 1)
  for (let index = 0; index < rows.length; index++) tops[index + 1] = tops[index] + heightOf(rows[index])
  return tops
}

/** The row that lies at a height; the first or the last one beyond them. */
function rowAt(stack: Stack, y: number): number {
  let [low, high] = [0, Math.max(0, stack.length - 2)]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (stack[middle] <= y) low = middle
    else high = middle - 1
  }
  return low
}

/** The rows that meet a span, also those that only touch it. */
export function rowsWithin(stack: Stack, from: number, to: number): VirtualWindow {
  if (stack.length < 2 || to < 0 || from > stack[stack.length - 1]) return { start: 0, end: 0 }
  const first = rowAt(stack, from)
  return { start: first > 0 && stack[first] === from ? first - 1 : first, end: rowAt(stack, to) + 1 }
}

type Near = {
  viewportRef: RefObject<HTMLElement | null>
  /** About as high as a row. */
  step: number
  /** So many steps beyond what is on screen are drawn too. */
  overscan?: number
  leadingPx?: number
}

/** The rows near what is on screen. */
export function useStackWindow(stack: Stack, { step, ...near }: Near): VirtualWindow {
  const height = stack[stack.length - 1]
  const { end, start } = useVirtualWindow({ ...near, count: Math.ceil(height / step), itemStride: step })
  return end > start ? { start: rowAt(stack, start * step), end: rowAt(stack, end * step - 1) + 1 } : { start: 0, end: 0 }
}
