import {
  ADDRESS_SHORTCUT,
  resolveAccelerator,
  SHORTCUT_GUIDE,
  WINDOW_MENU_SHORTCUTS,
  WINDOW_SHORTCUTS,
  type Shortcut,
} from '../../../../shared/shortcuts.ts'
import type { OperatingSystem } from '../../../../shared/os-conventions.ts'
import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields } from '../../../kit/find/bounded-fuzzy.ts'
import { toSentenceCase } from '../../../common/base/menu-words.ts'

type ShortcutEntry = { label: string; group: string; accelerator: string }
export type ShortcutMatch = { entry: ShortcutEntry; labelRanges: readonly number[] | null }

/** The shortcuts of this build's windows, written as the system does. */
export function shortcutEntries(os: OperatingSystem, isDeveloperMode: boolean): ShortcutEntry[] {
  const guide: Shortcut = { ...SHORTCUT_GUIDE, group: 'App' }
  const address: Shortcut[] = [{ ...ADDRESS_SHORTCUT, accelerator: WINDOW_SHORTCUTS.search.accelerator }, ADDRESS_SHORTCUT]
  const all: Shortcut[] = [
    ...Object.values(WINDOW_SHORTCUTS),
    ...(os === 'mac' ? address.slice(0, 1) : address),
    ...Object.values(WINDOW_MENU_SHORTCUTS),
    guide,
  ]
  return all.flatMap(({ accelerator, group, label, noChordOnWindows }) => {
    const isLeftOut = (noChordOnWindows && os === 'windows') || (group === 'Developer' && !isDeveloperMode)
    return isLeftOut
      ? []
      : [{ accelerator: resolveAccelerator(accelerator, os === 'mac'), group, label: toSentenceCase(label.replace(/…$/, '')) }]
  })
}

const matcher = boundedFuzzy({ intraMode: 1 })

/** The shortcuts whose own text or group matches a search. */
export function matchShortcuts(entries: readonly ShortcutEntry[], query: string): ShortcutMatch[] {
  if (!query.trim()) return entries.map((entry) => ({ entry, labelRanges: null }))
  const fields = entries.map(({ group, label }) => joinFuzzyFields([label, group]))
  const texts = fields.map(({ haystack }) => haystack)
  return fuzzyPlaces(matcher, texts, query).map(({ place, ranges }) => ({
    entry: entries[place],
    labelRanges: fields[place].splitRanges(ranges)[0] ?? null,
  }))
}
