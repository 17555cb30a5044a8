/*
 * Feeds small lists of entries to activityLines and checks the lines that come back. Entries run
 * from newest to oldest, as merging only looks at the line just before. The counts are then read
 * from the merged lines, through `repeats`, `timesOf` and `standsFor`.
 */
import { expect, test } from 'vitest'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { Entry } from '../timeline/timeline.ts'
import { activityLines, standsFor, timesOf } from './lines.ts'

test('neighbouring equal entries become one line with a count, but only from the same day and place', () => {
  const opened = (path: string, at: number): Entry => ({
    kind: 'action',
    id: String(at),
    at,
    action: { kind: 'file', path, at: new Date(at).toISOString() } as PersonAction,
  })
  const noon = new Date(2026, 4, 4, 12).getTime()
  const entries = [
    opened('/tour/plan.md', noon),
    opened('/tour/plan.md', noon - 1),
    opened('/tour/plan.md', noon - 2),
    opened('/old/plan.md', noon - 3),
    opened('/old/plan.md', noon - 24 * 3_600_000),
  ]
  const lines = activityLines(entries, () => '')
  // The third /tour entry closes a run of 3. The /old one is of the same day but reads
  // differently, so it stands alone. The last has the same path as its neighbour but falls on the
  // day before, where a new head breaks the run.
  expect(lines.map((line) => (line.kind === 'day' ? 'day' : (line.repeats?.length ?? 0) + 1))).toEqual(['day', 3, 1, 'day', 1])
  const [, first] = lines
  expect(first?.kind === 'action' && entries.map((entry) => standsFor(first, entry))).toEqual([true, true, true, false, false])
})

test('a file that was opened as a page has one line, that of the file, and counts once', () => {
  const noon = new Date(2026, 4, 4, 12).getTime()
  const [path, url] = ['/tour/Spring tour.html', 'file:///tour/Spring%20tour.html']
  const entries = (['page', 'file', 'page', 'file', 'page'] as const).map((kind, index): Entry => {
    const at = noon - index
    const action = { kind, at: new Date(at).toISOString(), ...(kind === 'file' ? { path } : { title: 'Spring tour', url }) }
    return { kind: 'action', id: String(at), at, action: action as PersonAction }
  })
  const told = (some: Entry[]) =>
    activityLines(some, () => '').flatMap((line) => (line.kind === 'action' ? [[line.action.kind, timesOf(line)]] : []))
  // The first file takes over the row from the page above it, and the other entries become its
  // repeats. Only entries of the row's own kind count, so two files and three pages give 2.
  expect(told(entries)).toEqual([['file', 2]])
  expect(told(entries.filter(({ id }) => id === String(noon)))).toEqual([['page', 1]])
})
