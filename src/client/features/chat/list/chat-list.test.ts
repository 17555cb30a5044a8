/*
 * Checks the functions behind the chat list without a browser: marking search terms, naming days,
 * grouping chats under them, filtering, and the words for an empty list. Times are built from
 * local date parts around a fixed `now`, so the results don't depend on when or in which time zone
 * the tests run.
 */
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { expect, test } from 'vitest'
import { dayHeading } from './day-heading.ts'
import { elsewhereHeading, emptyLineFor, filterChats, NO_FILTERS, type ChatFilters } from './filters.ts'
import { groupChatsByDay, newestFirst } from './list-entries.ts'
import { fromFirstFind, wordRanges } from '@tesselwick/shared/word-ranges.ts'

// Ranges are a flat list of starts and ends, so `[0, 3, 8, 11]` marks 0 to 3 and 8 to 11. In
// "Abba", "ab" covers 0 to 2 and "b" reaches 3, which joins to `[0, 3]`. Positions count in the
// original text: each "İ" becomes longer in lower case, which would otherwise move "Görlitz" from
// 7 to 9.
test.each([
  ['words that overlap join', 'Abba', 'ab b', [0, 3]],
  ['words apart stay apart', 'one two one', 'ONE', [0, 3, 8, 11]],
  ['nothing found', 'Abba', 'x', undefined],
  ['only blanks', 'Abba', '  ', undefined],
  ['a letter that grows in lower case moves nothing', 'İİ und Görlitz', 'görlitz', [7, 14]],
  ['and is found by its plain form', 'nach İstanbul', 'istanbul', [5, 13]],
])('marks for search terms: %s', (_name, text, search, ranges) => {
  expect(wordRanges(text, search)).toEqual(ranges)
})

// The match is 200 characters in; three words before it are kept, and the cut falls between words.
test('a line with a late match starts shortly before it', () => {
  const text = `${'word '.repeat(40)}needle and more`
  expect(fromFirstFind(text, 'needle')).toBe('…word word word needle and more')
  expect(fromFirstFind('a needle', 'needle')).toBe('a needle')
})

/**
 * Ten past midnight, so a chat from 40 minutes ago is already from yesterday: calendar days count,
 * not hours. Months start at 0, so 2 is March. Six days back still gives a weekday, but seven give
 * a date, because the weekday would be today's own. A time in the future counts as today.
 */
const now = new Date(2026, 2, 11, 0, 10)
test.each([
  [new Date(2026, 2, 10, 23, 30), 'Yesterday'],
  [new Date(2026, 2, 11, 9), 'Today'],
  [new Date(2026, 2, 12), 'Today'],
  [new Date(2026, 2, 5, 12), 'Thursday'],
  [new Date(2026, 2, 4, 23, 59), 'March 4'],
  [new Date(2025, 2, 4), 'March 4, 2025'],
])('a chat from %s is listed under %s', (moment, heading) => {
  expect(dayHeading(moment, now)).toBe(heading)
})

test('every day has one heading, whatever order the chats arrive in', () => {
  // The chats alternate between two days, and the cast is enough because just these two fields
  // matter here.
  const chat = (id: string, day: number, hour: number) => ({ id, lastUserMessageAt: new Date(2026, 2, day, hour).getTime() }) as ChatListRow
  const entries = groupChatsByDay(newestFirst([chat('a', 9, 8), chat('b', 10, 20), chat('c', 9, 23), chat('d', 10, 1)]), now, 'x:')
  expect(entries.map((entry) => (entry.isHeading ? entry.key : entry.chat.id))).toEqual([
    'x:day:Yesterday',
    'b',
    'd',
    'x:day:Monday',
    'c',
    'a',
  ])
})

// The columns are the filters, the chats that fit, those that only the search fits, and the
// heading for the latter. Without a search there is no second group.
test.each<[Partial<ChatFilters>, string[], string[], string]>([
  [{ search: 'tour' }, ['plain', 'filed', 'new'], ['away'], 'Archived'],
  [{ search: 'tour', project: 'choir' }, ['filed'], ['plain', 'new', 'away'], 'Other chats'],
  [{ search: 'tour', tags: ['unread'] }, ['new'], ['plain', 'filed', 'away'], 'Other chats'],
  [{ project: 'choir' }, ['filed'], [], 'Other chats'],
])('a search with %o first finds what its filter allows, and then what it excludes', (filters, shown, elsewhere, heading) => {
  const chat = (id: string, more: object = {}) => ({ id, archived: false, title: 'Tour', unread: false, ...more }) as ChatListRow
  const chats = [chat('plain'), chat('filed', { project: 'choir' }), chat('new', { unread: true }), chat('away', { archived: true })]
  const found = filterChats(chats, { ...NO_FILTERS, ...filters })
  expect([found.shown.map(({ id }) => id), found.elsewhere.map(({ id }) => id)]).toEqual([shown, elsewhere])
  expect(elsewhereHeading({ ...NO_FILTERS, ...filters })).toBe(heading)
})

// The order of precedence: a search wins over the place, and the unread tag over the archive. The
// count only matters when no filter is set.
test.each<[Partial<ChatFilters>, number, string]>([
  [{ search: ' tax ', place: 'drafts' }, 3, 'No chats match “tax”'],
  [{ place: 'drafts' }, 3, 'You don’t have any drafts right now'],
  [{ tags: ['unread'], place: 'archived' }, 3, 'You’re all caught up'],
  [{ place: 'archived' }, 3, 'Chats you archive will show up here'],
  [{}, 0, 'Press New to start a chat'],
  [{}, 3, 'There’s nothing here yet'],
])('an empty list with %o of %i chats says "%s"', (filters, count, words) => {
  expect(emptyLineFor({ ...NO_FILTERS, ...filters }, count)).toBe(words)
})
