import { debugAddressAt, DEBUG_PAGE_LABELS, type DebugPageAddress } from './page-labels.ts'

/** The pages for those who build the app: every piece of the interface in every state, side by side. */
export type DebugPage = {
  id: string
  label: string
  /** Its address, without a slash at the end. */
  to: DebugPageAddress
  group: (typeof debugGroups)[number]['id']
  /** One line about it. */
  line: string
  /** What its card in the index shows. */
  picture: 'states' | 'chat' | 'controls' | 'layers' | 'letters' | 'cards' | 'icons'
  states?: readonly DebugPageState[]
  tabs?: readonly { id: string; label: string }[]
}
export type DebugPageState = {
  id: string
  label: string
  /** The tab that it is drawn under. */
  tab?: string
}

export const debugGroups = [
  { id: 'state', label: 'Try a state' },
  { id: 'chat', label: 'Chat' },
  { id: 'look', label: 'Look and feel' },
] as const

/** A page comes to be by its label in `page-labels.ts`, its row here and its screen in `page-screens.tsx`. */
const ROWS: readonly Omit<DebugPage, 'label'>[] = [
  {
    id: 'transcript',
    to: '/debug/transcript',
    group: 'chat',
    line: 'A chat played back frame by frame: a written one, or any of yours.',
    picture: 'chat',
  },
  {
    id: 'kit',
    to: '/debug/components/kit',
    group: 'look',
    line: 'Every piece of the kit by size and state.',
    picture: 'controls',
    states: [
      { id: 'text', label: 'Text and surfaces' },
      { id: 'buttons', label: 'Buttons' },
      { id: 'fields', label: 'Fields and choices' },
      { id: 'waiting', label: 'Waiting' },
      { id: 'floating', label: 'Menus, popovers and tooltips' },
      { id: 'lists', label: 'Lists' },
      { id: 'dialogs', label: 'Dialogs' },
      { id: 'layout', label: 'Layout' },
      { id: 'words', label: 'Written text' },
      { id: 'cards-in-text', label: 'Cards in written text' },
    ],
  },
]

/** In the order in which they are listed everywhere. */
export const debugPages: readonly DebugPage[] = ROWS.map((row) => ({ ...row, label: DEBUG_PAGE_LABELS[row.to] }))

export function getDebugPage(id: string): DebugPage {
  const page = debugPages.find((one) => one.id === id)
  if (!page) throw new Error(`Unknown debug page: ${id}`)
  return page
}

/** The page that a path is on; nothing for the index. */
export function debugPageAt(pathname: string): DebugPage | undefined {
  const address = debugAddressAt(pathname)
  return address && debugPages.find(({ to }) => to === address)
}

export type DebugNavigation = Pick<DebugPage, 'id' | 'label' | 'to'>
const navigation = (pages: readonly DebugPage[]) => pages.map(({ id, label, to }): DebugNavigation => ({ id, label, to }))

/** What concerns the app as a whole, and what concerns one piece of it, as the command menu offers them. */
export const debugNavigationRoutes = navigation(debugPages.filter(({ group }) => group === 'state'))
export const componentPages = navigation(debugPages.filter(({ group }) => group !== 'state'))
