import type { Logger } from '@tesselwick/shared/logger.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { withinGuestProbeTimeout } from './guest-probes.ts'
import type { CommandRoad } from './send-command.ts'

type Point = { x: number; y: number }
/** The four corners in order, each as x and y. */
type Quad = readonly number[]
/** Identifies an element for the page's own browser. */
type ElementRef = { objectId?: string; backendNodeId?: number; nodeId?: number }
type AimedElement = {
  at: number
  by: 'pointer' | 'agent-browser'
  frame: string | undefined
  element: ElementRef
  point: Point
  quads: readonly Quad[]
}
type Pointed = { entry: GuestEntry; params: object; frame: string | undefined; road: CommandRoad }

/** A click follows its measurement at once. After a longer time, anything may have happened in between. */
const MEASUREMENT_FRESH_MS = 3000
const NEAR_PX = 2
const AIMED_GROUP = 'tesselwick-aimed'

/** The element under the agent's pointer, at most one per page. */
const aimed = new WeakMap<GuestEntry, AimedElement>()

function pointOf(params: object): Point | undefined {
  const { x, y } = params as Partial<Point>
  return Number.isFinite(x) && Number.isFinite(y) ? { x: Number(x), y: Number(y) } : undefined
}
const isNear = (one: Point, other: Point) => Math.abs(one.x - other.x) <= NEAR_PX && Math.abs(one.y - other.y) <= NEAR_PX
const isFresh = ({ at }: AimedElement) => Date.now() - at <= MEASUREMENT_FRESH_MS
const sameQuads = (some: readonly Quad[], others: readonly Quad[]) => JSON.stringify(some) === JSON.stringify(others)

/** Points on the edge count. */
export const isOnQuads = ({ x, y }: Point, quads: readonly Quad[]): boolean =>
  quads.some((quad) => {
    const corner = (index: number) => ({ x: quad[index * 2] ?? 0, y: quad[index * 2 + 1] ?? 0 })
    const sides = [0, 1, 2, 3].map((index) => {
      const [from, to] = [corner(index), corner((index + 1) % 4)]
      return Math.sign((to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x))
    })
    return !(sides.includes(1) && sides.includes(-1))
  })

type BoxModel = { model: { border: Quad; content: Quad } }
/** Measures an element. Undefined if the page doesn't say; without quads if the element is gone. */
async function measureElement(
  { frame, road }: Omit<Pointed, 'params' | 'entry'>,
  element: ElementRef,
): Promise<readonly Quad[] | undefined> {
  const asked = road('DOM.getBoxModel', element, frame).then(
    (result) => [(result as BoxModel).model.border],
    (error: unknown) => (/could not (?:find|compute)|no node/i.test(String(error)) ? [] : undefined),
  )
  return withinGuestProbeTimeout(asked, () => undefined)
}

/** Remembers the element that the agent's program has just measured, since it usually moves the pointer there next. */
export function noteMeasuredElement({ entry, frame, params }: Omit<Pointed, 'road'>, result: unknown): void {
  const { content, border } = (result as Partial<BoxModel> | undefined)?.model ?? {}
  if (!content || !border) return
  const mean = (from: number) => (content[from] + content[from + 2] + content[from + 4] + content[from + 6]) / 4
  aimed.set(entry, {
    at: Date.now(),
    by: 'agent-browser',
    frame,
    element: params,
    point: { x: mean(0), y: mean(1) },
    quads: [border],
  })
}

export async function noteElementUnderPointer({ entry, frame, params, road }: Pointed): Promise<void> {
  const point = pointOf(params)
  if (!entry.guestContents || !point) return
  const known = aimed.get(entry)
  if (known?.by === 'agent-browser' && known.frame === frame && isFresh(known) && isNear(known.point, point)) return
  aimed.delete(entry)
  road('Runtime.releaseObjectGroup', { objectGroup: AIMED_GROUP }, frame).catch(() => {}) // The page has closed, and the object with it.
  const expression = `document.elementFromPoint(${point.x}, ${point.y})`
  const asked = road('Runtime.evaluate', { expression, objectGroup: AIMED_GROUP, silent: true }, frame).then(
    (answer) => (answer as { result?: { objectId?: string } } | undefined)?.result?.objectId,
    () => undefined,
  )
  const objectId = await withinGuestProbeTimeout(asked, () => undefined)
  if (objectId === undefined) return
  const quads = await measureElement({ frame, road }, { objectId })
  if (quads?.length) aimed.set(entry, { at: Date.now(), by: 'pointer', frame, element: { objectId }, point, quads })
}

/**
 * Throws if the measured element is no longer under the pointer, since the click would hit whatever took its place. If the element can't be
 * measured again, the click goes ahead.
 */
export async function refusePressOnMovedElement({ entry, frame, logger, params, road }: Pointed & { logger: Logger }): Promise<void> {
  const point = pointOf(params)
  const known = aimed.get(entry)
  // The second press of a double click goes to the same place, whatever the first one changed.
  aimed.delete(entry)
  if (!entry.guestContents || !point || !known || known.frame !== frame || !isFresh(known) || !isNear(known.point, point)) return
  const quads = await measureElement({ frame, road }, known.element)
  if (!quads || (isOnQuads(point, known.quads) ? isOnQuads(point, quads) : sameQuads(quads, known.quads))) return
  const isThere = quads.length > 0
  const what = isThere ? 'moved' : 'is gone'
  logger.warn(`refused press targetId=${entry.targetId}: the element pressed at ${point.x},${point.y} ${what}`)
  throw new Error(
    isThere
      ? 'The click was not sent: the element moved after it was measured, so the press could have landed on whatever moved into its place. Click it again.'
      : 'The click was not sent: the element changed after it was measured and can no longer be found on the page. Take a snapshot to see the page as it is now, then click the element by its new ref.',
  )
}
