import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { structuredPatch, type StructuredPatchHunk } from 'diff'
import type { Found } from './replace.ts'

const CONTEXT_LINES = 3
/** A region that takes longer to compare is shown as one removed and one added block. */
const COMPARE_MS = 100
/** Nobody reads more than this of a change that runs through a whole file. */
const MAX_DIFF_LENGTH = 200_000
/** People don't write lines this long. */
const MAX_DIFF_LINE = 5000

/** Returns an edit as a unified diff. Only the lines around the changed places are compared, so the cost doesn't grow with the file. */
export function editDiff(filePath: string, content: string, { places, search }: Found, newString: string): string {
  const parts = [`Index: ${filePath}`, '='.repeat(67), `--- ${filePath}`, `+++ ${filePath}`]
  let length = 0
  let linesBefore = 0
  let shift = 0
  let counted = 0
  for (const region of regionsOf(content, places, search.length)) {
    linesBefore += newlinesIn(content, counted, region.start)
    counted = region.start
    const before = content.slice(region.start, region.end)
    const after = replacedIn(content, region, search.length, newString)
    for (const hunk of hunksOf(before, after).map(shortened)) {
      const lines = [
        `@@ -${startOf(hunk.oldStart, hunk.oldLines) + linesBefore},${hunk.oldLines} +${startOf(hunk.newStart, hunk.newLines) + linesBefore + shift},${hunk.newLines} @@`,
        ...hunk.lines,
      ]
      length += lines.reduce((sum, line) => sum + line.length + 1, 0)
      if (length > MAX_DIFF_LENGTH && parts.length > 4) return `${parts.join('\n')}\n`
      for (const line of lines) parts.push(line)
    }
    shift += newlinesIn(after) - newlinesIn(before)
  }
  return `${parts.join('\n')}\n`
}

/** Returns what differs between two texts as the hunks of a unified diff, or undefined if that is longer than `maxLength`. */
export function changedLines(before: string, after: string, maxLength: number): string | undefined {
  const text = hunksOf(before, after)
    .flatMap(({ lines, newLines, newStart, oldLines, oldStart }) => [`@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`, ...lines])
    .join('\n')
  return text.length <= maxLength ? text : undefined
}

/** Shortens a hunk to the allowed length. If it has to be cut, it keeps the start of what was removed and of what was added. */
function shortened(hunk: StructuredPatchHunk): StructuredPatchHunk {
  const whole = linesWithin(hunk.lines, MAX_DIFF_LENGTH)
  if (whole.length === hunk.lines.length) return { ...hunk, lines: whole }
  const lines = linesWithin(hunk.lines, MAX_DIFF_LENGTH / 2)
  let next = lines.length
  while (/^[-\\]/.test(hunk.lines[next] ?? '')) next++
  const afterCame = hunk.lines.findIndex((line, index) => index >= next && !line.startsWith('+'))
  lines.push(...linesWithin(hunk.lines.slice(next, afterCame < 0 ? undefined : afterCame), MAX_DIFF_LENGTH / 2))
  const without = (sign: string) => lines.filter((line) => !line.startsWith(sign) && !line.startsWith('\\')).length
  return { ...hunk, lines, oldLines: without('+'), newLines: without('-') }
}

function linesWithin(lines: readonly string[], length: number): string[] {
  const within: string[] = []
  let room = length
  for (const line of lines) {
    if (room <= 0) break
    const shown = line.length > MAX_DIFF_LINE ? `${startOfText(line, MAX_DIFF_LINE)}…` : line
    within.push(shown)
    room -= shown.length + 1
  }
  return within
}

/** In a unified diff, a side without lines is given the number of the line before. */
const startOf = (start: number, lines: number) => (lines ? start : start - 1)

/** `lineEnd` is the end of the line with the last place. */
type Region = { start: number; end: number; lineEnd: number; places: number[] }

/** Returns the changed places with the lines around them. Places whose surrounding lines touch share a region. */
function* regionsOf(content: string, places: readonly number[], length: number): Generator<Region> {
  let region: Region | undefined
  for (const at of places) {
    // Measure each line once, however many changes it has.
    if (region && at + length < region.lineEnd) {
      region.places.push(at)
      continue
    }
    const start = linesBack(content, at)
    const lineEnd = linesOn(content, at + length, 1)
    const end = linesOn(content, lineEnd, CONTEXT_LINES)
    if (region && start <= region.end) {
      if (region.end - region.start > MAX_DIFF_LENGTH && at >= region.lineEnd) {
        yield { ...region, end: region.lineEnd }
        return
      }
      Object.assign(region, { end, lineEnd })
      region.places.push(at)
      continue
    }
    if (region) yield region
    region = { start, end, lineEnd, places: [at] }
  }
  if (region) yield region
}

function linesBack(content: string, at: number): number {
  let start = at && content.lastIndexOf('\n', at - 1) + 1
  for (let line = 0; line < CONTEXT_LINES && start > 0; line++) start = start < 2 ? 0 : content.lastIndexOf('\n', start - 2) + 1
  return start
}

function linesOn(content: string, at: number, lines: number): number {
  let end = at
  for (let line = 0; line < lines; line++) {
    const next = content.indexOf('\n', end)
    if (next < 0) return content.length
    end = next + 1
  }
  return end
}

function replacedIn(content: string, { end, places, start }: Region, length: number, newString: string): string {
  let text = ''
  let from = start
  for (const at of places) {
    text += content.slice(from, at) + newString
    from = at + length
  }
  return text + content.slice(from, end)
}

function hunksOf(before: string, after: string): StructuredPatchHunk[] {
  const patch = structuredPatch('', '', before, after, undefined, undefined, { context: CONTEXT_LINES, timeout: COMPARE_MS })
  if (patch) return patch.hunks
  const [gone, come] = [before, after].map((text) => text.replace(/\n$/, '').split('\n'))
  const lines = [...(gone ?? []).map((line) => `-${line}`), ...(come ?? []).map((line) => `+${line}`)]
  return [{ oldStart: 1, oldLines: gone?.length ?? 0, newStart: 1, newLines: come?.length ?? 0, lines }]
}

function newlinesIn(text: string, from = 0, to = text.length): number {
  let count = 0
  for (let at = text.indexOf('\n', from); at >= 0 && at < to; at = text.indexOf('\n', at + 1)) count++
  return count
}

/** Removes the indentation that all lines of a diff share. */
export function trimDiff(diff: string): string {
  const lines = diff.split('\n')
  // After the first hunk, a line that looks like a header is really a changed line that begins with dashes or pluses.
  const firstHunk = lines.findIndex((line) => line.startsWith('@@'))
  const isContent = (line: string, index: number) =>
    /^[-+ ]/.test(line) && ((firstHunk >= 0 && index > firstHunk) || !/^(?:---|\+\+\+)/.test(line))
  const depths = lines
    .filter((line, index) => isContent(line, index) && line.slice(1).trim())
    .map((line) => line.length - 1 - line.slice(1).trimStart().length)
  if (!depths.length) return diff
  const depth = depths.reduce((least, each) => Math.min(least, each))
  return lines.map((line, index) => (isContent(line, index) ? line.slice(0, 1) + line.slice(1 + depth) : line)).join('\n')
}
