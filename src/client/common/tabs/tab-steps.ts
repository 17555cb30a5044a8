import { historyOf, type WindowTab } from './model/window-tab.ts'

export type Direction = 'back' | 'forward'
type Steps = Readonly<Record<Direction, boolean>>

/** A page's own history. */
export type GuestHistory = { canGoBack: boolean; canGoForward: boolean; go: (direction: Direction) => void }
/** The history around a site in a strip tab of its own: what the tab showed before the site and after it. */
export type OuterHistory = GuestHistory

/** The histories that back and forward can step through, from innermost to outermost. */
const STEP_LAYERS = ['guest', 'screen', 'visits', 'outer'] as const
type StepLayer = (typeof STEP_LAYERS)[number]
type StepStack = Readonly<Record<StepLayer, Steps>>

const NOWHERE: Steps = { back: false, forward: false }

type Ways = Pick<GuestHistory, 'canGoBack' | 'canGoForward'>
const stepsOf = (ways: Ways | undefined): Steps => (ways ? { back: ways.canGoBack, forward: ways.canGoForward } : NOWHERE)

export function stepStackOf(tab: WindowTab | undefined, { guest, outer }: { guest?: Ways; outer?: Ways } = {}): StepStack {
  if (!tab) return { guest: NOWHERE, screen: NOWHERE, visits: NOWHERE, outer: stepsOf(outer) }
  const history = tab.kind === 'screen' ? historyOf(tab) : undefined
  return {
    guest: stepsOf(guest),
    screen: history ? { back: history.index > 0, forward: history.index < history.entries.length - 1 } : NOWHERE,
    // A site starts with its first page. The new tab before it doesn't count.
    visits: { back: !outer && Boolean(tab.past?.length), forward: Boolean(tab.future?.length) },
    outer: stepsOf(outer),
  }
}

/** The history that a step in a direction belongs to, or undefined if no step is possible. */
export const stepOf = (stack: StepStack, direction: Direction): StepLayer | undefined =>
  STEP_LAYERS.find((layer) => stack[layer][direction])
