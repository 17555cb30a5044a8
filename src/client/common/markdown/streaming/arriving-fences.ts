import { endsFence, fenceMarksOf } from '@tesselwick/shared/code-fences.ts'
import { createContext } from 'react'

/** The source of the last block while a text is streaming in, for the fences in it. Undefined for completed blocks. */
export const ArrivingBlockContext = createContext<string | undefined>(undefined)
declare module 'hast' {
  interface ElementData {
    /** The source that a streaming fence was parsed from. */
    arriving?: string
  }
}

/** The part of an element that tells its position in the source. */
type PlacedNode = { position?: { start: { offset?: number }; end: { offset?: number } } }

/** Whether a fence of the streaming block isn't closed yet. */
export function isFenceOpen(arriving: string, fence: PlacedNode): boolean {
  const lines = sourceOf(arriving, fence)?.trimEnd().split('\n') ?? []
  const marks = fenceMarksOf(lines[0] ?? '')
  if (!marks) return false
  return lines.length === 1 || !endsFence(lines.at(-1)!.replace(/^[\s>]+/, ''), marks)
}

/** Whether a fence's first line is still incomplete, so that its language isn't known yet. */
export function isFenceOpenerArriving(arriving: string, fence: PlacedNode): boolean {
  const start = fence.position?.start.offset
  return start !== undefined && fenceMarksOf(arriving.slice(start)) !== undefined && !arriving.includes('\n', start)
}

function sourceOf(text: string, { position }: PlacedNode): string | undefined {
  const [start, end] = [position?.start.offset, position?.end.offset]
  return start === undefined || end === undefined ? undefined : text.slice(start, end)
}
