import { endsFence, fenceMarksOf } from '@tesselwick/shared/code-fences.ts'
import { createContext } from 'react'

/** While a text streams, the source of its last block, for the fences drawn from it; nothing for those that have settled. */
export const ArrivingBlockContext = createContext<string | undefined>(undefined)
declare module 'hast' {
  interface ElementData {
    /** The source that an arriving fence was read from. */
    arriving?: string
  }
}

/** As much of an element as tells where it stands in the source. */
type PlacedNode = { position?: { start: { offset?: number }; end: { offset?: number } } }

/** Whether a fence of the arriving block has not closed yet. */
export function isFenceOpen(arriving: string, fence: PlacedNode): boolean {
  const lines = sourceOf(arriving, fence)?.trimEnd().split('\n') ?? []
  const marks = fenceMarksOf(lines[0] ?? '')
  if (!marks) return false
  return lines.length === 1 || !endsFence(lines.at(-1)!.replace(/^[\s>]+/, ''), marks)
}

/** Whether a fence's first line is still being written, so that its language is not known yet. */
export function isFenceOpenerArriving(arriving: string, fence: PlacedNode): boolean {
  const start = fence.position?.start.offset
  return start !== undefined && fenceMarksOf(arriving.slice(start)) !== undefined && !arriving.includes('\n', start)
}

function sourceOf(text: string, { position }: PlacedNode): string | undefined {
  const [start, end] = [position?.start.offset, position?.end.offset]
  return start === undefined || end === undefined ? undefined : text.slice(start, end)
}
