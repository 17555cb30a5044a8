import { lineKeyOf } from './context-lines.ts'
import { linesOfItem, type ContextItem } from './context-item.ts'

/** What a row of chips remembers about each one between renders. */
export type DrawnChip = { identity: string; key: string; lines: readonly string[] }

/**
 * Assigns keys to the chips. If something that already has a chip is opened in a tab, the chip keeps its key, so that it moves instead of
 * disappearing beside a new one.
 */
export function drawnChipsOf(items: readonly ContextItem[], before: readonly DrawnChip[]): DrawnChip[] {
  const now = items.map((item) => ({
    identity: item.kind === 'tab' ? `tab:${item.tab.id}` : item.key,
    lines: linesOfItem(item).map(lineKeyOf),
  }))
  const here = new Set(now.map(({ identity }) => identity))
  const left = before.filter(({ identity }) => !here.has(identity))
  const used = new Set<string>()
  return now.map(({ identity, lines }) => {
    const known = before.find((chip) => chip.identity === identity)
    const heir = known ? -1 : left.findIndex((chip) => chip.lines.some((line) => lines.includes(line)))
    const wanted = known?.key ?? (heir < 0 ? identity : left.splice(heir, 1)[0].key)
    const key = used.has(wanted) ? identity : wanted
    used.add(key)
    return { identity, key, lines }
  })
}
