import type { FeedbackItem } from '../../../../shared/problem-reports/reports.ts'
import { recordRows, type RecordRow } from './record-rows.ts'

export type GroupItem = { kind: 'row'; row: RecordRow } | { kind: 'steps'; rows: readonly RecordRow[] }
export type ReviewGroup = { title: string; open: boolean; items: readonly GroupItem[] }

const SETTINGS_TITLE = 'Chat settings'

/** Groups a chat's files by title. Files from several computers for the same session are combined. */
export function chatGroups(files: FeedbackItem['files']): ReviewGroup[] {
  const byTitle = new Map<string, RecordRow[]>()
  for (const { content, label, path } of files) {
    if (!path.endsWith('.jsonl')) continue
    const title = label ?? path.slice(path.lastIndexOf('/') + 1)
    const rows = byTitle.get(title) ?? []
    byTitle.set(title, rows)
    let last = ''
    for (const row of recordRows(content)) rows.push({ ...row, at: (last = row.at ?? last) })
  }
  const inTime = (rows: readonly RecordRow[]) =>
    rows.toSorted(({ at: one = '' }, { at: other = '' }) => (one < other ? -1 : one > other ? 1 : 0))
  const settings = byTitle.get(SETTINGS_TITLE)
  byTitle.delete(SETTINGS_TITLE)
  return [
    ...(settings ? [{ title: SETTINGS_TITLE, open: false, items: latestOfEach(inTime(settings)) }] : []),
    ...Array.from(byTitle, ([title, rows], index) => ({ title, open: index === 0, items: foldSteps(inTime(rows)) })),
  ]
}

/** Removes duplicate texts. Each keeps its first position, but shows the data of its last row. */
const latestOfEach = (rows: readonly RecordRow[]): GroupItem[] =>
  Array.from(new Map(rows.map((row) => [row.text, row])).values(), (row) => ({ kind: 'row', row }))

/** Keeps the messages of the conversation, and combines the steps between them. */
function foldSteps(rows: readonly RecordRow[]): GroupItem[] {
  const items: GroupItem[] = []
  let steps: RecordRow[] = []
  for (const row of rows) {
    if (row.isText) {
      items.push({ kind: 'row', row })
      steps = []
    } else {
      if (!steps.length) items.push({ kind: 'steps', rows: steps })
      steps.push(row)
    }
  }
  return items
}
