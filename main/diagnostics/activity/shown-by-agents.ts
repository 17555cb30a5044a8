import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'

// Pages that an agent shows in a window are added to the person's history, so that they can find them again. They are hidden from agents
// that read what the person did, which would otherwise take an agent's actions for the person's.

/** How long after being shown something may count as opened. */
const OPENS_WITHIN_MS = 15_000
const KEPT_MS = 24 * 60 * 60_000
const OPENINGS: ReadonlySet<string> = new Set<PersonAction['kind']>(['file', 'folder', 'page'])

let shownAt: readonly number[] = []

export function noteShownByAgent(at = Date.now()): void {
  shownAt = [...shownAt.filter((each) => each > at - KEPT_MS), at]
}

/** Removes one opening for each time that an agent showed something. The actions must be sorted oldest first. */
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
