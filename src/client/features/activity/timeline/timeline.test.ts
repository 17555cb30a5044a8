/*
 * Checks how two logs, the person's actions and the model requests, become one timeline, and how
 * its rows are searched and named. Small builders make log items from minute numbers, so a higher
 * minute means a newer item, and the lists are written newest first as timelineOf expects. The
 * merged entries then go through entriesShown for searching, while turnParts is tested directly on
 * hand-made turns.
 */
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { expect, test } from 'vitest'
import { entriesShown } from './filters.ts'
import { timelineOf, type Entry, type ListedRequest, type LoadedLog } from './timeline.ts'
import { turnParts } from './turn-row.ts'

const MINUTE = 60_000
/**
 * Actions carry their time as ISO text and requests as milliseconds, so file() goes through this
 * and request() doesn't.
 */
const at = (minute: number) => new Date(minute * MINUTE).toISOString()
const file = (minute: number, path = `/home/ann/${minute}.pdf`): PersonAction => ({ kind: 'file', path, at: at(minute) })
/**
 * `more` is spread last, so a test can also override a default with undefined, as the deleted chat
 * below does.
 */
const request = (minute: number, more: Partial<ListedRequest> = {}) =>
  ({
    id: `r${minute}`,
    startedAt: minute * MINUTE,
    chatId: 'a',
    chatTitle: 'Choir tour',
    purpose: 'chat',
    sessionId: 's',
    surface: null,
    modelRequested: 'claude-opus-4-1',
    modelServed: null,
    ...more,
  }) as ListedRequest

/**
 * A log counts as incomplete unless told otherwise, so its oldest item limits how far back rows
 * may be listed.
 */
const log = <Item>(items: Item[], complete = false): LoadedLog<Item> => ({ items, complete })
/**
 * A turn is written as its request ids, which makes the grouping visible: "r8+r5" is one row
 * holding two requests.
 */
const told = (entry: Entry) => (entry.kind === 'turn' ? entry.turn.requests.map(({ id }) => id).join('+') : entry.id)
const listed = (logs: Parameters<typeof timelineOf>[0]) => {
  const { entries, waitingOn } = timelineOf(logs)
  return { rows: entries.map(told), waitingOn }
}

test('rows wait if another log may still have entries between them', () => {
  const actions = log([file(9), file(3)])
  // An incomplete log without items reaches back to Infinity, so nothing from the other log can be
  // listed yet.
  expect(listed({ actions, requests: log([]) })).toEqual({ rows: [], waitingOn: ['requests'] })
  // The requests reach back to minute 5 and the actions to minute 3. The cut-off is the later one,
  // 5, so file(3) is held back.
  expect(listed({ actions, requests: log([request(8), request(5)]) })).toEqual({ rows: [`${at(9)}#0`, 'r8+r5'], waitingOn: ['requests'] })
  // Both logs end at minute 3, so both must be read further.
  expect(listed({ actions, requests: log([request(8), request(3)]) }).waitingOn).toEqual(['actions', 'requests'])
  expect(listed({ actions, requests: log([], true) })).toEqual({ rows: [`${at(9)}#0`, `${at(3)}#0`], waitingOn: ['actions'] })
  expect(listed({ actions, requests: log([]), view: 'yours' }).waitingOn).toEqual(['actions'])
  expect(listed({ actions, requests: log([request(8)]), view: 'ai' })).toEqual({ rows: ['r8'], waitingOn: ['requests'] })
  expect(listed({ actions: log([], true), requests: log([], true) })).toEqual({ rows: [], waitingOn: [] })
})

test('however the pages are loaded, rows keep their ids and their order', () => {
  // The capped entry gets no row, but it is numbered before it is filtered out: it takes #0 of
  // minute 40, and the four files of that minute get #1 to #4.
  const capped: PersonAction = { kind: 'capped', of: 'folder', dropped: 3, at: at(40) }
  // Many at the same time, across several pages.
  const actions = [capped, ...Array.from({ length: 40 }, (_, place) => file(40 - Math.floor(place / 4), `/${place}`))]
  const requests = Array.from({ length: 30 }, (_, place) =>
    request(39 - Math.floor(place / 3), { id: `r${place}`, chatId: `${place % 2}` }),
  )
  const whole = timelineOf({ actions: log(actions, true), requests: log(requests, true) }).entries
  const read = { actions: 0, requests: 0 }
  let shown: string[] = []
  for (;;) {
    const { entries, waitingOn } = timelineOf({
      actions: log(actions.slice(0, read.actions), read.actions >= actions.length),
      requests: log(requests.slice(0, read.requests), read.requests >= requests.length),
    })
    const rows = entries.map(({ id }) => id)
    // Rows already shown must stay the exact beginning of the longer list.
    expect(rows.slice(0, shown.length)).toEqual(shown)
    shown = rows
    if (!waitingOn.length) break
    // Four actions or three requests share a minute, so pages of seven often end in the middle of
    // one.
    for (const name of waitingOn) read[name] += 7
  }
  expect(shown).toEqual(whole.map(({ id }) => id))
  expect(new Set(shown).size).toBe(shown.length)
})

const modelName = (id: string | null) => (id === null ? '' : 'Opus')
const words = { trash: 'Trash' }

test('a search finds rows that contain all of its words, even in paths that are not shown', () => {
  const actions = [file(9, '/home/ann/Choir/Letter.docx'), { kind: 'page', url: 'https://www.coach.test/a', at: at(8) } as const]
  const { entries } = timelineOf({ actions: log<PersonAction>(actions, true), requests: log([request(7)], true) })
  const find = (q: string, show?: 'ai' | 'files' | 'pages') =>
    entriesShown(entries, { modelName, q, show, words }).map(({ at: time }) => time / MINUTE)
  expect(find('  letter   CHOIR ')).toEqual([9])
  expect(find('choir')).toEqual([9, 7])
  expect(find('choir', 'ai')).toEqual([7])
  // A blank search leaves all rows in.
  expect(find('   ')).toEqual([9, 8, 7])
  expect(find('', 'pages')).toEqual([8])
  expect(find('opus request tour')).toEqual([7])
  // No match spans two texts.
  expect(find('tourclaude')).toEqual([])
})

// The first case is named after its older request, because a next-message request is no answer and
// so can't lead the turn.
test.each<[ListedRequest[], object]>([
  [
    [request(2, { purpose: 'next-message' }), request(1)],
    { title: 'Choir tour', maker: 'anthropic', model: 'Opus', requests: '2 requests' },
  ],
  [[request(1, { chatTitle: undefined })], { title: 'Deleted chat', maker: 'anthropic', model: 'Opus', requests: '1 request' }],
  [
    [request(1, { purpose: 'title', modelRequested: null })],
    { title: 'Choir tour', did: 'Named the chat', model: '', requests: '1 request' },
  ],
  [[request(1, { chatId: null, purpose: 'new-thing', modelRequested: 'x' })], { title: 'New thing', model: 'Opus', requests: '1 request' }],
  [[], { title: '', model: '', requests: '0 requests' }],
])('a turn is named by its chat, or by what was done', (requests, parts) => {
  expect(turnParts({ id: '', requests }, modelName)).toEqual(parts)
})
