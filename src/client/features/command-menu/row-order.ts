import { isItem, type CommandMenuItem, type CommandMenuRow } from './menu-row.ts'

/** How many rows below the selected one stay, too, so that a short group isn't torn apart. */
const STAY_BELOW = 4

/**
 * Keeps the rows where the person sees them, down to the selected one, while more is found for the same words. Otherwise a key or a click
 * could open something that has just arrived.
 */
export function createRowOrder() {
  let shown: { words: string; rows: readonly CommandMenuRow[]; selected?: string } = { words: '', rows: [] }
  const withNews = (row: CommandMenuRow): CommandMenuRow =>
    isItem(row) ? { ...row, onSelected: () => void (shown.selected = row.id) } : row
  return {
    arrange(words: string, found: readonly CommandMenuRow[]): readonly CommandMenuRow[] {
      const rows = words === shown.words && words.trim() ? rowsAfter(shown, found) : found
      shown = { words, rows: rows.map(withNews), ...(words === shown.words && { selected: shown.selected }) }
      return shown.rows
    },
  }
}

function rowsAfter(shown: { rows: readonly CommandMenuRow[]; selected?: string }, found: readonly CommandMenuRow[]) {
  const at = shown.rows.findIndex(({ id }) => id === shown.selected)
  if (at < 0) return found
  const heading = shown.rows.findIndex((row, index) => index > at && !isItem(row))
  const stay = shown.rows.slice(0, Math.min(at + 1 + STAY_BELOW, heading < 0 ? shown.rows.length : heading))
  const now = new Map(found.filter(isItem).map((item) => [item.id, item]))
  const rows: CommandMenuRow[] = []
  const used = new Set<string>()
  let under: string | undefined
  /** Adds an item, below the heading of its group. A group that goes on further down gets its heading again. */
  const add = (item: CommandMenuItem, label: string | undefined) => {
    if (label !== undefined && label !== under) {
      const id = `heading:${label}`
      rows.push({ type: 'heading', id: used.has(id) ? `${id}:${rows.length}` : id, label })
      used.add(id)
    }
    under = label ?? under
    used.add(item.id)
    rows.push(item)
  }
  for (const list of [stay, found]) {
    let label: string | undefined
    for (const row of list) {
      if (!isItem(row)) label = row.label
      else if (!used.has(row.id) && now.has(row.id)) add(now.get(row.id)!, label)
    }
  }
  return rows
}
