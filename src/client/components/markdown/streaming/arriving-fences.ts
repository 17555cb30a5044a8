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
export type PlacedNode = { position?: { start: { offset?: number }; end: { offset?: number } } }

const FENCE_OPENER = /^[\s>]*?(`{3,}|~{3,})/

/** Whether a fence of the arriving block has not closed yet. */
export function isFenceOpen(arriving: string, fence: PlacedNode): boolean {
  const lines = sourceOf(arriving, fence)?.trimEnd().split('\n') ?? []
  const opener = FENCE_OPENER.exec(lines[0] ?? '')?.[1]
  if (!opener) return false
  if (lines.length === 1) return true
  const last = lines.at(-1)!.replace(/^[\s>]+/, '')
  return !(last.length >= opener.length && last === opener[0].repeat(last.length))
}

/** Whether a fence's first line is still being written, so that its language is not known yet. */
export function isFenceOpenerArriving(arriving: string, fence: PlacedNode): boolean {
  const start = fence.position?.start.offset
  return start !== undefined && FENCE_OPENER.test(arriving.slice(start)) && !arriving.includes('\n', start)
}

function sourceOf(text: string, { position }: PlacedNode): string | undefined {
  const [start, end] = [position?.start.offset, position?.end.offset]
  return start === undefined || end === undefined ? undefined : text.slice(start, end)
}
