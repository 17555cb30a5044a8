import { osConventions } from '../../../../shared/os-conventions.ts'
import { actionHaystack, fileOfPage } from '../row-words.ts'
import type { Entry, ListedEntry } from '../timeline/timeline.ts'
import { dayAround } from '../timeline/times.ts'
import { leadOf, turnText, type ModelName } from '../timeline/turn-row.ts'

/** A line of the list: an entry, or the head of its day. */
export type Line = ListedEntry | { kind: 'day'; id: string; at: number }

export const standsFor = (line: ListedEntry, entry: Entry) =>
  line.id === entry.id || line.repeats?.some(({ id }) => id === entry.id) === true

/** How often the person did what the line says. */
export const timesOf = ({ repeats = [], ...first }: ListedEntry): number =>
  1 + repeats.filter((entry) => isPage(entry) === isPage(first)).length

const isPage = (entry: Entry) => entry.kind === 'action' && entry.action.kind === 'page'

/**
 * Everything that a row says, including the paths and addresses behind its words. Rows with equal readings are merged. A page on this
 * computer reads like its file, because opening that is logged as both.
 */
function readingOf(entry: Entry, modelName: ModelName): string {
  const path = entry.kind === 'action' ? fileOfPage(entry.action) : undefined
  if (path !== undefined) return ['file', ...actionHaystack({ kind: 'file', path, at: '' }, osConventions())].join('\n')
  const texts =
    entry.kind === 'action'
      ? [entry.action.kind, ...actionHaystack(entry.action, osConventions())]
      : [turnText(entry.turn, modelName), leadOf(entry.turn)?.chatId ?? '', leadOf(entry.turn)?.sessionId ?? '']
  return texts.join('\n')
}

/** Groups the entries by day and merges neighbours that read the same. Only the first entry of a day needs a calendar lookup. */
export function activityLines(entries: readonly Entry[], modelName: ModelName): Line[] {
  const lines: Line[] = []
  let day = { start: Infinity, end: -Infinity }
  let before: string | undefined
  for (const entry of entries) {
    if (entry.at < day.start || entry.at >= day.end) {
      day = dayAround(entry.at)
      lines.push({ kind: 'day', id: `day ${day.start}`, at: entry.at })
      before = undefined
    }
    const reading = readingOf(entry, modelName)
    const last = lines.at(-1)
    if (reading === before && last && last.kind !== 'day') lines[lines.length - 1] = joined(last, entry)
    else lines.push(entry)
    before = reading
  }
  return lines
}

/** The row of a file also stands for its page. */
function joined({ repeats = [], ...first }: ListedEntry, entry: Entry): ListedEntry {
  return isPage(first) && !isPage(entry) ? { ...entry, repeats: [...repeats, first] } : { ...first, repeats: [...repeats, entry] }
}
