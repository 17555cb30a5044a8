import { appStates } from './app-states/app-states.ts'
import { chatCardsStates, chatCardsTabs } from './components/chat-cards/chat-cards-states.ts'
import { controlsStates, controlsTabs } from './components/controls/controls-states.ts'
import { iconsStates, iconsTabs } from './components/icons/icons-states.ts'
import { toolCallsStates, toolCallsTabs } from './components/tool-calls/tool-calls-states.ts'
import { typographyStates } from './components/typography-states.ts'
import { noticesStates, noticesTabs } from './notices/notices-states.ts'
import { debugAddressAt, DEBUG_PAGE_LABELS, type DebugPageAddress } from '../../common/screen-names/page-labels.ts'
import { questionStates } from './question/question-states.ts'

/** Pages for developers, with every part of the interface in every state. */
export type DebugPage = {
  id: string
  label: string
  /** The page's address, without a slash at the end. */
  to: DebugPageAddress
  group: (typeof debugGroups)[number]['id']
  /** A one-line description. */
  line: string
  /** The picture on the page's card in the index. */
  picture: 'states' | 'chat' | 'controls' | 'layers' | 'letters' | 'cards' | 'icons'
  states?: readonly DebugPageState[]
  tabs?: readonly { id: string; label: string }[]
}
export type DebugPageState = {
  id: string
  label: string
  /** The tab that shows the state. */
  tab?: string
}

export const debugGroups = [
  { id: 'state', label: 'Try a state' },
  { id: 'chat', label: 'Chat' },
  { id: 'look', label: 'Look and feel' },
] as const

/** To add a page, add its name to `page-labels.ts`, its row here and its component to `page-screens.tsx`. */
const ROWS: readonly Omit<DebugPage, 'label'>[] = [
  {
    id: 'transcript',
    to: '/debug/transcript',
    group: 'chat',
    line: 'A chat played back frame by frame: a written one, or any of yours.',
    picture: 'chat',
  },
  {
    id: 'tool-calls',
    to: '/debug/components/tool-calls',
    group: 'chat',
    line: 'Every tool’s calls as they are written, run and end.',
    picture: 'states',
    states: toolCallsStates,
    tabs: toolCallsTabs,
  },
  {
    id: 'question',
    to: '/debug/question',
    group: 'chat',
    line: 'What the agent asks the person, from the first question to the answer.',
    picture: 'cards',
    states: questionStates,
  },
  {
    id: 'chat-cards',
    to: '/debug/components/chat-cards',
    group: 'chat',
    line: 'Replies that failed, and what agents ask permission for.',
    picture: 'cards',
    states: chatCardsStates,
    tabs: chatCardsTabs,
  },
  {
    id: 'app-states',
    to: '/debug/app-states',
    group: 'state',
    line: 'A crash, the log-in, and every loud notice, on a press.',
    picture: 'states',
    states: appStates,
  },
  {
    id: 'notices',
    to: '/debug/notices',
    group: 'state',
    line: 'What is said of models, errors and accounts when something is wrong.',
    picture: 'cards',
    states: noticesStates,
    tabs: noticesTabs,
  },
  {
    id: 'controls',
    to: '/debug/components/controls',
    group: 'look',
    line: 'Every piece of the kit by size and state.',
    picture: 'controls',
    states: controlsStates,
    tabs: controlsTabs,
  },
  {
    id: 'elevation',
    to: '/debug/components/elevation',
    group: 'look',
    line: 'The shadows, and what wears each.',
    picture: 'layers',
  },
  {
    id: 'typography',
    to: '/debug/components/typography',
    group: 'look',
    line: 'Written text as chats set it.',
    picture: 'letters',
    states: typographyStates,
  },
  {
    id: 'icons',
    to: '/debug/components/icons',
    group: 'look',
    line: 'Apps, files, folders and model providers at every size.',
    picture: 'icons',
    states: iconsStates,
    tabs: iconsTabs,
  },
]

/** In the order that is used everywhere. */
export const debugPages: readonly DebugPage[] = ROWS.map((row) => ({ ...row, label: DEBUG_PAGE_LABELS[row.to] }))

export function getDebugPage(id: string): DebugPage {
  const page = debugPages.find((one) => one.id === id)
  if (!page) throw new Error(`Unknown debug page: ${id}`)
  return page
}

/** The page at a path. Undefined for the index. */
export function debugPageAt(pathname: string): DebugPage | undefined {
  const address = debugAddressAt(pathname)
  return address && debugPages.find(({ to }) => to === address)
}

type DebugNavigation = Pick<DebugPage, 'id' | 'label' | 'to'>
const navigation = (pages: readonly DebugPage[]) => pages.map(({ id, label, to }): DebugNavigation => ({ id, label, to }))

/** The pages in the command menu: those about the whole app, and those about single components. */
export const debugNavigationRoutes = navigation(debugPages.filter(({ group }) => group === 'state'))
export const componentPages = navigation(debugPages.filter(({ group }) => group !== 'state'))
