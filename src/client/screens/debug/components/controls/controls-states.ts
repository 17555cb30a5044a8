/**
 * Lists the tabs and states of the controls page and gives each section its title by id.
 */
export const controlsTabs = [
  { id: 'pieces', label: 'Form elements' },
  { id: 'spinner', label: 'Spinner' },
] as const

const PIECES = {
  text: 'Text and surfaces',
  buttons: 'Buttons',
  fields: 'Fields and choices',
  waiting: 'Waiting',
  floating: 'Menus, popovers and toasts',
  lists: 'Lists and sections',
  dialogs: 'Dialogs and answers',
  layout: 'Layout',
  'cards-in-text': 'Cards in text',
} as const
export type PieceId = keyof typeof PIECES

export const pieceTitle = (id: PieceId): string => PIECES[id]

/**
 * Nine pieces under 'pieces' plus the spinner sizes make ten states; each tab must match an id
 * above.
 */
export const controlsStates = [
  ...Object.entries(PIECES).map(([id, label]) => ({ id, label, tab: 'pieces' })),
  { id: 'spinner-sizes', label: 'Spinner sizes', tab: 'spinner' },
]
