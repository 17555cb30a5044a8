import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields } from '../../kit/find/bounded-fuzzy.ts'
import { SETTINGS_INDEX, type SettingsEntry } from './settings-index.ts'
import { SETTINGS_TABS, type SettingsTab } from './settings-tabs.ts'

export type SettingsTarget =
  | { kind: 'page'; tab: SettingsTab }
  | { kind: 'row'; mark: string; tab: SettingsTab }
  | { kind: 'search'; search: string }

/** Returns where a link to a setting leads. If Settings doesn't have a setting of that name, searches for its words. */
export function settingsTargetOf(name: string, index: readonly SettingsEntry[] = SETTINGS_INDEX): SettingsTarget {
  const tab = SETTINGS_TABS.find((page) => page.toLowerCase() === name.toLowerCase())
  if (tab) return { kind: 'page', tab }
  const entry = index.find(({ id }) => id === name)
  if (entry) return { kind: 'row', mark: entry.mark ?? entry.id, tab: entry.tab }
  // Rows that depend on data: a configured provider, a feature flag, a memory.
  if (name.startsWith('provider:')) return { kind: 'row', mark: name, tab: 'Providers' }
  if (name.startsWith('memory:')) return { kind: 'row', mark: name, tab: 'Memory' }
  if (name.startsWith('feature:')) return { kind: 'row', mark: name, tab: 'Developer' }
  return { kind: 'search', search: name.replace(/[-_:]+/g, ' ').trim() }
}

export type SettingsMatch = { entry: SettingsEntry; titleRanges?: number[]; pageRanges?: number[] }

const matcher = boundedFuzzy({ intraMode: 1 })

/** Returns the entries that a search finds, best first. Matches in the title come before those only in the page's name. */
export function matchSettings(entries: readonly SettingsEntry[], query: string): SettingsMatch[] {
  const wanted = query.trim()
  if (!wanted) return []
  const fields = entries.map(({ page, tab, title }) => joinFuzzyFields(page ? [title] : [title, tab]))
  const texts = fields.map(({ haystack }) => haystack)
  const matches = fuzzyPlaces(matcher, texts, wanted).map(({ place, ranges }): SettingsMatch => {
    const [titleRanges, pageRanges] = fields[place].splitRanges(ranges)
    return { entry: entries[place], ...(titleRanges && { titleRanges }), ...(pageRanges && { pageRanges }) }
  })
  return [...matches.filter(({ titleRanges }) => titleRanges), ...matches.filter(({ titleRanges }) => !titleRanges)]
}
