import { isPageWork } from '../commands/page-work.ts'

/** What the agent's pointer does in the page. `here` only shows that the agent is working. */
export type PointerAct =
  | { kind: 'move' | 'press' | 'release'; x: number; y: number }
  | { kind: 'scroll'; dy: number; x?: number; y?: number }
  | { kind: 'type' | 'here' | 'leave' | 'hide' | 'unhide' }

const AT_A_PLACE: Record<string, 'move' | 'press' | 'release'> = {
  mouseMoved: 'move',
  mousePressed: 'press',
  mouseReleased: 'release',
}
type InputParams = { type?: unknown; x?: unknown; y?: unknown; deltaY?: unknown }

/** The pointer's action for a command. Undefined if the command does nothing in the page. */
export function actOf(method: string, params: object, frame?: string): PointerAct | undefined {
  if (!isPageWork(method, params)) return undefined
  // In a frame, coordinates start at the frame's own corner, so the pointer can't be placed.
  if (frame !== undefined) return { kind: 'here' }
  const { deltaY, type, x, y } = params as InputParams
  if (method === 'Input.insertText') return { kind: 'type' }
  if (method === 'Input.dispatchKeyEvent') return { kind: type === 'keyDown' || type === 'rawKeyDown' ? 'type' : 'here' }
  if (method !== 'Input.dispatchMouseEvent' || !isFinite(x) || !isFinite(y)) return { kind: 'here' }
  if (type === 'mouseWheel') return { kind: 'scroll', dy: isFinite(deltaY) ? deltaY : 0, ...((x !== 0 || y !== 0) && { x, y }) }
  const kind = typeof type === 'string' && Object.hasOwn(AT_A_PLACE, type) ? AT_A_PLACE[type] : undefined
  return kind ? { kind, x, y } : { kind: 'here' }
}
const isFinite = (value: unknown): value is number => Number.isFinite(value)
