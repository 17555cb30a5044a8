// What the address field is doing while a person writes in it.

type FieldState = {
  /** The rest of an address may be written ahead of the caret. */
  canComplete: boolean
  /** The row that Return runs. 0 is the first. */
  highlight: number
  isEditing: boolean
  isFocused: boolean
  /** Where the tab stands, in words, as the field was last told. */
  place: string
  query: string
}

export type FieldEvent =
  /** With a place, the field begins from it; without one it goes on where it was. */
  | { type: 'focus' | 'blur'; place?: string }
  | { type: 'input'; query: string; canComplete: boolean }
  | { type: 'highlight'; index: number }
  /** Writes what a row or the completion offers. */
  | { type: 'take'; query: string }
  | { type: 'revert' | 'clear' }

export const fieldAtRest = (place: string): FieldState => ({
  canComplete: false,
  highlight: 0,
  isEditing: false,
  isFocused: false,
  place,
  query: place,
})

const UNPICKED = { canComplete: false, highlight: 0 } as const

export function omnibarField(state: FieldState, event: FieldEvent): FieldState {
  switch (event.type) {
    case 'focus':
      return { ...state, ...standingAt(event.place), isEditing: true, isFocused: true }
    case 'blur':
      return { ...state, ...standingAt(event.place), ...UNPICKED, isEditing: false, isFocused: false }
    case 'input':
      return { ...state, query: event.query, canComplete: event.canComplete, highlight: 0 }
    case 'highlight':
      return { ...state, highlight: event.index }
    case 'take':
      return { ...state, ...UNPICKED, query: event.query }
    case 'revert':
      return { ...state, ...UNPICKED }
    case 'clear':
      return { ...state, query: '' }
  }
}

const standingAt = (place: string | undefined) => (place === undefined ? {} : { place, query: place })

/** What the person wrote themselves; nothing while the field holds only where the tab stands. */
export const typedIn = ({ place, query }: FieldState): string => (query === place ? '' : query)
