import type { PdfGlyphSlim, PdfRun, Position } from '@embedpdf/models'

type Run = Pick<PdfRun, 'glyphs' | 'rect'>

/**
 * Moves a point beside a line of text to the line's nearest letter. Otherwise the framework takes the nearest letter of all, which past the end
 * of a short line belongs to the line above. Points away from the text stay where they are.
 */
export function pointInLine(runs: readonly Run[], point: Position): Position {
  const away = (run: Run) => {
    const { across, along, length, thickness } = axesOf(run)
    return {
      across: distance(point[across], run.rect[across], run.rect[thickness]),
      along: distance(point[along], run.rect[along], run.rect[length]),
    }
  }
  const near = runs.filter((run) => run.rect.width > 0 && away(run).across <= run.rect[axesOf(run).thickness] / 2)
  const [nearest] = near.toSorted((one, other) => away(one).across - away(other).across || away(one).along - away(other).along)
  if (!nearest) return point
  const { across, along, length, thickness } = axesOf(nearest)
  const { rect } = nearest
  const inLine = { ...point }
  inLine[along] = Math.min(Math.max(point[along], rect[along]), rect[along] + rect[length])
  inLine[across] = rect[across] + rect[thickness] / 2
  return inLine
}

const LEVEL = { across: 'y', along: 'x', length: 'width', thickness: 'height' } as const
const UPRIGHT = { across: 'x', along: 'y', length: 'height', thickness: 'width' } as const

/** The directions of a line, which can also run up or down the page, as beside a table that is wider than the paper. */
export function axesOf({ glyphs }: Pick<Run, 'glyphs'>): typeof LEVEL | typeof UPRIGHT {
  const [first, last] = [glyphs.find(isSeen), glyphs.findLast(isSeen)]
  return first && last && Math.abs(last.y - first.y) > Math.abs(last.x - first.x) ? UPRIGHT : LEVEL
}

/** The framework notes letters without a place on the page, such as line breaks, at its corner. */
export const isSeen = ({ flags }: Pick<PdfGlyphSlim, 'flags'>): boolean => flags !== 2

const distance = (at: number, start: number, size: number) => Math.max(start - at, at - start - size, 0)
