import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'

// When an agent leaves a page to the person, such as a sign-in, nothing that they enter there may reach the agent. So it has to be a page in
// whose tab no script of an agent ever ran, and it is closed to agents until the person is done.

/** Tabs that opened one another. A script in one of them can reach into the others, and go on there once its own tab has closed. */
type Family = { hasScript: boolean }

/** Only tabs in which agents ran scripts of their own, and those that belong with others. */
const families = new Map<BrowserTargetId, Family>()
/** Tells of each page that was left to the person whether they are still busy there. */
const left = new Map<BrowserTargetId, () => Promise<boolean>>()

function familyOf(targetId: BrowserTargetId): Family {
  const family = families.get(targetId) ?? { hasScript: false }
  families.set(targetId, family)
  return family
}

export const personsPages = {
  /** Call before an agent's own script runs in the tab, or is set up to run in its next pages. */
  noteScript(targetId: BrowserTargetId): void {
    familyOf(targetId).hasScript = true
  },
  /** Call before a page that another one opens exists, if the two can reach each other. */
  noteOpened(targetId: BrowserTargetId, opener: BrowserTargetId): void {
    families.set(targetId, familyOf(opener))
  },
  hasScript: (targetId: BrowserTargetId): boolean => families.get(targetId)?.hasScript === true,
  leave: (targetId: BrowserTargetId, isBusy: () => Promise<boolean>): void => void left.set(targetId, isBusy),
  takeBack: (targetId: BrowserTargetId): void => void left.delete(targetId),
  /** Call when the tab has closed. */
  forget(targetId: BrowserTargetId): void {
    families.delete(targetId)
    left.delete(targetId)
  },
  /** Whether the page was left to the person when somebody last asked whether they are done. */
  isLeft: (targetId: BrowserTargetId): boolean => left.has(targetId),
  /** The pages left to the person that a script in this tab can reach. */
  leftFrom(targetId: BrowserTargetId): BrowserTargetId[] {
    const family = families.get(targetId)
    return Array.from(left.keys()).filter((id) => id === targetId || (family !== undefined && families.get(id) === family))
  },
  /** Whether the person is still busy there. If not, the page is open to agents again. */
  async isInUse(targetId: BrowserTargetId): Promise<boolean> {
    const isBusy = left.get(targetId)
    if (!isBusy) return false
    if (await isBusy()) return true
    if (left.get(targetId) === isBusy) left.delete(targetId)
    return left.has(targetId)
  },
}
