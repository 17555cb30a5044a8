import type { PdfRun, Position } from '@embedpdf/models'

/**
 * Moves a point beside a line of text to the line's nearest letter. Otherwise the framework takes the nearest letter of all, which past the end
 * of a short line belongs to the line above. Points away from the text stay where they are.
 */
export function pointInLine(runs: readonly Pick<PdfRun, 'rect'>[], { x, y }: Position): Position {
  const away = ({ rect }: Pick<PdfRun, 'rect'>) => ({
    x: distance(x, rect.x, rect.width),
    y: distance(y, rect.y, rect.height),
  })
  const near = runs.filter((run) => run.rect.width > 0 && away(run).y <= run.rect.height / 2)
  const [nearest] = near.toSorted((one, other) => away(one).y - away(other).y || away(one).x - away(other).x)
  if (!nearest) return { x, y }
  const { height, width, x: left, y: top } = nearest.rect
  return { x: Math.min(Math.max(x, left), left + width), y: top + height / 2 }
}

const distance = (at: number, start: number, size: number) => Math.max(start - at, at - start - size, 0)
