// The state of the address field.

type FieldState = {
  /** Whether the rest of an address may be completed after the caret. */
  canComplete: boolean
  /** The index of the row that Return runs. */
  highlight: number
  isEditing: boolean
  isFocused: boolean
  /** The text for what the tab shows, as last set. */
  place: string
  query: string
}

export type FieldEvent =
  /** With a place, the field starts from that text. Without one, it keeps its state. */
  | { type: 'focus' | 'blur'; place?: string }
  | { type: 'input'; query: string; canComplete: boolean }
  | { type: 'highlight'; index: number }
  /** Puts the text of a row or of the completion into the field. */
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

/** What the person typed. Empty while the field only shows the tab's place. */
export const typedTextIn = ({ place, query }: FieldState): string => (query === place ? '' : query)
