import type { CapturedElement } from '../../../../../shared/captures.ts'

// The edits of a picture as plain values. All positions are in pixels of the uncropped picture.

export type Point = { x: number; y: number }
export type Rect = Point & { w: number; h: number }
export type Mark = { kind: 'arrow'; from: Point; to: Point } | { kind: 'blur' | 'box'; rect: Rect }
export type Tool = 'crop' | Mark['kind']
export type Edit = { crop?: Rect; marks: readonly Mark[] }
export type Press = { from: Point; to: Point }

export const NO_EDIT: Edit = { marks: [] }
export const isUnsaved = ({ crop, marks }: Edit): boolean => crop !== undefined || marks.length > 0

/** A press that moves no farther than this is a click. */
const CLICK_SLOP = 6
const isDrag = ({ from, to }: Press): boolean => Math.hypot(to.x - from.x, to.y - from.y) > CLICK_SLOP

const rectBetween = (one: Point, other: Point): Rect => ({
  x: Math.min(one.x, other.x),
  y: Math.min(one.y, other.y),
  w: Math.abs(one.x - other.x),
  h: Math.abs(one.y - other.y),
})

/** The elements under a point, smallest first. Of several with the same bounds, only one is returned. */
export function elementsAt(elements: readonly CapturedElement[], { x, y }: Point): CapturedElement[] {
  const under = elements.filter((box) => x >= box.x && x <= box.x + box.w && y >= box.y && y <= box.y + box.h)
  const places = new Map<string, CapturedElement>()
  for (const element of under.toSorted((one, other) => one.w * one.h - other.w * other.h)) {
    const place = [element.x, element.y, element.w, element.h].join()
    if (!places.has(place)) places.set(place, element)
  }
  return [...places.values()]
}

/** The edit with what the press draws; a click draws nothing. */
export function withDrag({ crop, marks }: Edit, tool: Tool, press: Press): Edit {
  if (!isDrag(press)) return { crop, marks }
  if (tool === 'crop') return { crop: rectBetween(press.from, press.to), marks }
  const mark: Mark = tool === 'arrow' ? { kind: tool, ...press } : { kind: tool, rect: rectBetween(press.from, press.to) }
  return { crop, marks: [...marks, mark] }
}

/** The edit after the press is released. A click with the crop tool removes an existing crop, or else crops to `target`. */
export function afterPress(edit: Edit, tool: Tool, press: Press, target: CapturedElement | undefined): Edit {
  if (tool !== 'crop' || isDrag(press)) return withDrag(edit, tool, press)
  const { marks } = edit
  if (edit.crop || !target) return { marks }
  const { h, w, x, y } = target
  return { crop: { h, w, x, y }, marks }
}
