type Edit = {
  path: string
  /** The row's name as editing began. */ name: string
  draft: string
  /** How many saves have failed. */ attempt: number
}

export type RenameState = { phase: 'idle' } | { phase: 'waiting'; path: string } | ({ phase: 'editing' | 'saving' } & Edit)

export type RenameEvent =
  /** `name` is null for a row that isn't listed yet, such as a new folder. */
  | { type: 'start'; path: string; name: string | null }
  | { type: 'listed'; nameOf: (path: string) => string | null }
  | { type: 'accept'; text: string }
  | { type: 'cancel' | 'interrupt' | 'saved' | 'save-failed' }

type RenameEffect = { type: 'save'; path: string; name: string } | { type: 'ended' }
type Step = { state: RenameState; effects: readonly RenameEffect[] }

export const RENAME_IDLE: RenameState = { phase: 'idle' }
const ENDED: Step = { state: RENAME_IDLE, effects: [{ type: 'ended' }] }

/** A text field drops line breaks from a name, even if nobody has touched it. */
const inField = (name: string) => name.replace(/[\r\n]/g, '')

/** Renaming a row in place. Returns the same state for an event that it doesn't handle. */
export function renameStep(state: RenameState, event: RenameEvent): Step {
  const unchanged: Step = { state, effects: [] }
  const to = (next: RenameState): Step => ({ state: next, effects: [] })
  const edit = (path: string, name: string) => to({ phase: 'editing', path, name, draft: name, attempt: 0 })
  if (event.type === 'start') {
    if (state.phase === 'saving') return unchanged
    return event.name === null ? to({ phase: 'waiting', path: event.path }) : edit(event.path, event.name)
  }
  switch (state.phase) {
    case 'idle':
      return unchanged
    case 'waiting': {
      if (event.type === 'cancel' || event.type === 'interrupt') return to(RENAME_IDLE)
      const name = event.type === 'listed' ? event.nameOf(state.path) : null
      return name === null ? unchanged : edit(state.path, name)
    }
    case 'editing': {
      if (event.type === 'cancel') return ENDED
      if (event.type === 'listed') return event.nameOf(state.path) === null ? ENDED : unchanged
      if (event.type !== 'accept') return unchanged
      const name = event.text.trim()
      if (!name || name === state.name || event.text === inField(state.name)) return ENDED
      return { state: { ...state, phase: 'saving', draft: event.text }, effects: [{ type: 'save', path: state.path, name }] }
    }
    case 'saving':
      if (event.type === 'saved') return ENDED
      return event.type === 'save-failed' ? to({ ...state, phase: 'editing', attempt: state.attempt + 1 }) : unchanged
  }
}
