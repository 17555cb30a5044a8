import { historyOf, type WindowTab } from './tab-model/window-tab.ts'

export type Direction = 'back' | 'forward'
type Steps = Readonly<Record<Direction, boolean>>

/** A page's own history, as its guest reports it. */
export type GuestHistory = { canGoBack: boolean; canGoForward: boolean; go: (direction: Direction) => void }
/** What lies around a site that stands in the strip by itself: the way by which its tab came to it, and where it went from there. */
export type OuterHistory = GuestHistory

/** The histories that back and forward can mean, from the innermost to the outermost. */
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
    // A site begins with its page: the new tab before it was no stop.
    visits: { back: !outer && Boolean(tab.past?.length), forward: Boolean(tab.future?.length) },
    outer: stepsOf(outer),
  }
}

/** Which history a step in a direction belongs to; none where there is no way on. */
export const stepOf = (stack: StepStack, direction: Direction): StepLayer | undefined =>
  STEP_LAYERS.find((layer) => stack[layer][direction])
