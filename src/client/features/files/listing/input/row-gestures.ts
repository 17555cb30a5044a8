/** How the held keys change a selection: Shift extends it, the command key adds or removes a row. */
export type SelectionMode = 'extend' | 'toggle'

/** A state machine without timers for what the pointer does to a row: presses, clicks, double clicks, and what may follow a while later. */
type GestureState =
  | { phase: 'idle'; after: null }
  | {
      phase: 'pressed'
      after: null
      path: string
      /** The press selected the row already. */
      hasSelected: boolean
      /** The click may be the second of two slow clicks on the name of the only selected row, which starts renaming. */
      mayRename: boolean
    }
  | { phase: 'waiting'; after: 'rename'; path: string }

export type GestureEvent =
  | {
      type: 'press'
      path: string
      button: number
      pointerType: string
      mode: SelectionMode | null
      isContextClick: boolean
      /** The press landed on the row's name. */
      isOnName: boolean
      /** Renaming is allowed, and the listing had the focus before the press. A press that only brings the focus back never renames. */
      renames: boolean
      selection: { has: boolean; size: number }
    }
  | {
      type: 'click'
      path: string
      detail: number
      mode: SelectionMode | null
      isContextClick: boolean
      /** A single click opens this row. */
      walks: boolean
    }
  | { type: 'double-click' | 'interrupt' }
  | { type: 'timeout'; lead: string | null; selectionSize: number }

export type GestureEffect =
  | { type: 'select'; path: string; mode?: SelectionMode }
  | { type: 'walk'; path: string }
  | { type: 'rename'; path: string }
type Step = { state: GestureState; effects: readonly GestureEffect[] }

export const GESTURE_IDLE: GestureState = { phase: 'idle', after: null }
/** Longer than any double click takes. */
const RENAME_AFTER_MS = 550

/** How long a state waits before its "timeout" event. Undefined if it doesn't wait. */
export const waitFor = ({ after }: GestureState): number | undefined => (after === 'rename' ? RENAME_AFTER_MS : undefined)

/**
 * A press selects a row at once, so that it can be dragged. If the row is already selected, or for touch, only the click selects: this way
 * a drag can move the whole group, and a finger can scroll.
 */
export function step(state: GestureState, event: GestureEvent): Step {
  switch (event.type) {
    case 'press': {
      const { button, isContextClick, isOnName, mode, path, pointerType, renames, selection } = event
      if (button !== 0 || isContextClick) return to(GESTURE_IDLE)
      const hasSelected = !selection.has && pointerType !== 'touch'
      const mayRename = renames && isOnName && mode === null && selection.has && selection.size === 1
      return to({ phase: 'pressed', after: null, path, hasSelected, mayRename }, hasSelected ? [select(path, mode)] : [])
    }
    case 'click': {
      const { detail, isContextClick, mode, path, walks } = event
      if (isContextClick) return to(GESTURE_IDLE)
      if (walks && mode === null) return to(GESTURE_IDLE, [{ type: 'walk', path }])
      const pressed = state.phase === 'pressed' && state.path === path ? state : undefined
      if (pressed?.mayRename && detail === 1) return to({ phase: 'waiting', after: 'rename', path })
      return to(GESTURE_IDLE, pressed?.hasSelected ? [] : [select(path, mode)])
    }
    case 'timeout': {
      const isStillAlone = state.phase === 'waiting' && event.lead === state.path && event.selectionSize === 1
      return to(GESTURE_IDLE, isStillAlone ? [{ type: 'rename', path: state.path }] : [])
    }
    case 'double-click':
      return to(GESTURE_IDLE)
    case 'interrupt':
      return state.phase === 'waiting' ? to(GESTURE_IDLE) : { state, effects: [] }
  }
}

const to = (state: GestureState, effects: readonly GestureEffect[] = []): Step => ({ state, effects })
const select = (path: string, mode: SelectionMode | null): GestureEffect => ({ type: 'select', path, ...(mode && { mode }) })
