import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'

// What an agent has a window show goes into the person's history, so that they find it again. Agents that read what the
// person did are not told of it: they would take their own doing for the person's.

/** How long what is shown may take until it counts as opened. */
const OPENS_WITHIN_MS = 15_000
const KEPT_MS = 24 * 60 * 60_000
const OPENINGS: ReadonlySet<string> = new Set<PersonAction['kind']>(['file', 'folder', 'page'])

let shownAt: readonly number[] = []

export function noteShownByAgent(at = Date.now()): void {
  shownAt = [...shownAt.filter((each) => each > at - KEPT_MS), at]
}

/** The person's actions without one opening for each time that an agent had something shown. They come oldest first. */
export function withoutShownByAgents(actions: readonly PersonAction[]): PersonAction[] {
  const shows = shownAt.slice()
  return actions.filter(({ at, kind }) => {
    const opened = Date.parse(at)
    const show = OPENINGS.has(kind) ? shows.findIndex((each) => each <= opened && opened <= each + OPENS_WITHIN_MS) : -1
    if (show < 0) return true
    shows.splice(show, 1)
    return false
  })
}
