import { lineKeyOf } from './context-lines.ts'
import { linesOfItem, type ContextItem } from './context-item.ts'

/** What a row of chips remembers of one from drawing to drawing. */
export type DrawnChip = { identity: string; key: string; lines: readonly string[] }

/** The chips in their places: one whose thing opens in a tab changes where it stands, and does not leave beside one that arrives. */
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
