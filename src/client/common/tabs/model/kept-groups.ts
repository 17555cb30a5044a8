import { z } from 'zod'
import { draftOfGroup, isGroupScreenHref, NO_GROUP } from '../../../../shared/tab-groups.ts'
import { NO_WINDOW_TABS, type WindowTabs } from './group-model.ts'
import { newTabVisit, WindowTabSchema, type WindowTab } from './window-tab.ts'

/** One group as it is saved. Groups are saved separately, so that two windows changing different groups never undo each other's changes. */
export type KeptGroup = { tabs: WindowTab[]; active?: string }

export function splitTabGroups({ tabs, activeByGroup }: WindowTabs): Map<string, KeptGroup> {
  const groups = new Map<string, KeptGroup>()
  const groupOf = (key: string) => {
    const group = groups.get(key) ?? { tabs: [] }
    groups.set(key, group)
    return group
  }
  for (const tab of tabs) groupOf(tab.group ?? NO_GROUP).tabs.push(tab)
  for (const [group, active] of Object.entries(activeByGroup)) groupOf(group).active = active
  return groups
}

/** Joins the saved groups into one value for `normalizeWindowTabs`. */
export function joinTabGroups(members: ReadonlyMap<string, unknown>): { tabs: unknown[]; activeByGroup: Record<string, string> } {
  const joined: { tabs: unknown[]; activeByGroup: Record<string, string> } = { tabs: [], activeByGroup: {} }
  for (const [group, value] of members) {
    const member = RecordSchema.safeParse(value).data
    if (typeof member?.active === 'string') joined.activeByGroup[group] = member.active
    if (Array.isArray(member?.tabs)) joined.tabs.push(...member.tabs)
  }
  return joined
}

/**
 * Reads the saved state, including that of earlier builds. It is read again whenever another window changes something, so the result must
 * be the same each time. That includes new ids, because routers and pages depend on them.
 */
export function normalizeWindowTabs(kept: unknown): WindowTabs {
  const stored = StoredSchema.safeParse(kept).data
  if (!stored) return NO_WINDOW_TABS
  const up = new Map(Object.entries(stored.activeByGroup))
  if (stored.group && stored.activeId) up.set(stored.group, stored.activeId)

  const tabs: WindowTab[] = []
  const seen = new Set<string>()
  // The saved tabs of each group, including dropped ones, because the selected tab may be one of them.
  const groups = new Map<string, ReadTab[]>(Array.from(up.keys(), (group) => [group, []]))
  for (const value of stored.tabs) {
    const read = readTab(value)
    const isRepeated = read.tab !== undefined && seen.has(read.tab.id)
    if (read.tab && !isRepeated) tabs.push(read.tab)
    if (read.tab) seen.add(read.tab.id)
    if (read.group === undefined || isRepeated) continue
    const group = groups.get(read.group)
    if (group) group.push(read)
    else groups.set(read.group, [read])
  }

  const activeByGroup: Record<string, string> = {}
  for (const [group, members] of groups) {
    const wanted = up.get(group)
    const place = wanted === undefined ? -1 : members.findIndex(({ id }) => id === tabIdOfThisBuild(wanted))
    // If the selected tab was dropped, select a neighbour, as if it had been closed.
    const shown = members.slice(0, place + 1).findLast(({ tab }) => tab) ?? members.find(({ tab }) => tab)
    if (shown?.tab) {
      if (wanted !== undefined) activeByGroup[group] = shown.tab.id
    } else if (draftOfGroup(group) !== undefined) {
      // A draft's group always has at least one tab.
      const home = { ...newTabVisit(group, derivedTabId(`home of ${group}`)), group }
      tabs.push(home)
      activeByGroup[group] = home.id
    }
  }
  return { tabs, activeByGroup }
}

const RecordSchema = z.record(z.string(), z.unknown())
const StoredSchema = z.object({
  tabs: z.array(z.unknown()).catch([]),
  activeByGroup: z.record(z.string(), z.string()).catch({}),
  // In earlier builds: the group on screen and its selected tab.
  group: z.string().optional().catch(undefined),
  activeId: z.string().optional().catch(undefined),
})

/** A stored tab in its current form. `tab` is missing if no group can contain it any more. */
type ReadTab = { id?: string; group?: string; tab?: WindowTab }

/** Saved values are replaced and never changed, so the result for each can be cached. Unchanged tabs stay the same objects. */
const readTabs = new WeakMap<object, ReadTab>()

function readTab(value: unknown): ReadTab {
  if (typeof value !== 'object' || value === null) return {}
  const known = readTabs.get(value)
  if (known) return known
  const current = withCurrentIds(value as Record<string, unknown>)
  const tab = WindowTabSchema.safeParse(current).data
  const read: ReadTab = { id: textOf(current.id), group: textOf(current.group), ...(tab && mayStand(tab) ? { tab } : {}) }
  readTabs.set(value, read)
  return read
}

const mayStand = (visit: { kind: string; href?: string }) => visit.kind !== 'screen' || isGroupScreenHref(visit.href ?? '')

/** Converts a stored tab or visit, and the visits in it, to the current form. Drops visits that are no longer allowed. */
function withCurrentIds(stored: Record<string, unknown>): Record<string, unknown> {
  const visits = (value: unknown) => {
    if (!Array.isArray(value)) return []
    const read = value.map((visit) => RecordSchema.safeParse(visit).data).filter((visit) => visit !== undefined)
    return read
      .map(withCurrentIds)
      .filter((visit) => typeof visit.kind === 'string' && mayStand({ kind: visit.kind, href: textOf(visit.href) }))
  }
  const { trail, at, ...rest } = stored
  const next: Record<string, unknown> = { ...rest }
  for (const key of ['id', 'stripKey']) if (typeof next[key] === 'string') next[key] = tabIdOfThisBuild(next[key])
  for (const key of ['past', 'future']) if (key in next) next[key] = visits(next[key])
  if (trail !== undefined || at !== undefined) {
    const entries = Array.isArray(trail) && trail.length ? trail : [stored.href]
    next.history = { entries, index: typeof at === 'number' ? at : entries.length - 1 }
  }
  return next
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Converts a tab id from an earlier build. The result is always the same for the same id. */
function tabIdOfThisBuild(id: string): string {
  const page = /^ses_([0-7][0-9A-HJKMNP-TV-Z]{25})$/.exec(id)
  if (page) return `tab_${page[1]}`
  return id.startsWith('screen-') ? derivedTabId(id) : id
}

const ULID_DIGITS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

/** A tab id in the usual format that depends only on the given text. */
function derivedTabId(text: string): string {
  let digits = ''
  for (let place = 0; place < 26; place++) {
    // FNV-1a, started again for each digit.
    let hash = 0x811c9dc5
    for (const character of `${place}:${text}`) hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193)
    hash ^= hash >>> 15
    digits += ULID_DIGITS[(hash >>> 8) % (place ? 32 : 8)]
  }
  return `tab_${digits}`
}
