/*
 * Checks the words and targets of activity rows, together with the labels of days, the reading of
 * error messages and the message after clearing. Most of it is tables: each line gives an input
 * and the exact text expected. The largest table sends one action through `actionText`,
 * `placeOfAction` and `moreFromOf`, so that a row's words, its link and its search are checked
 * side by side.
 */
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { expect, test } from 'vitest'
import { activityClearedMessage } from './clearing/activity-cleared-message.ts'
import { readableError } from '../../common/errors/readable-error.ts'
import { moreFromOf, placeOfAction } from './row-places.ts'
import { actionText } from './row-words.ts'
import { dayLabel, whenOf } from './timeline/times.ts'

/**
 * Inferring `Action` makes the inner condition run for each member of the union. A plain `Omit` on
 * the whole union would keep only the keys that all kinds share, and `path` or `names` would be
 * lost.
 */
type Told = [
  action: PersonAction extends infer Action ? (Action extends unknown ? Omit<Action, 'at'> : never) : never,
  row: string,
  place?: string,
  more?: string,
]
/**
 * Must have the form of a real chat id, or the chat's row would lead nowhere.
 */
const CHAT = '2026-10-14-plans-x1'

// A line that ends early expects undefined for what it leaves out, so a missing place is a check
// too. Three names are written out at most: five names give "and 2 more", while for the Trash the
// logged `more` supplies the 9.
test.each<Told>([
  [{ kind: 'folder', path: '/a/Choir' }, 'Choir | ', '/files?root=%2Fa%2FChoir', '/a/Choir'],
  [{ kind: 'open-with', path: '/a/b.pdf' }, 'b.pdf | Opened in another app', '/files?file=%2Fa%2Fb.pdf', '/a'],
  [
    { kind: 'move', from: '/a', names: ['1', '2', '3', '4', '5'], to: '/b' },
    '1, 2, 3, and 2 more | Moved to b',
    '/files?root=%2Fb&select=1',
    '/b',
  ],
  [{ kind: 'copy', from: '/a', names: [], to: '/b' }, ' | Copied to b', '/files?root=%2Fb', '/b'],
  [{ kind: 'rename', from: '/a/1', to: '/a/2' }, '2 | Renamed from 1', '/files?root=%2Fa&select=2', '/a'],
  [{ kind: 'trash', paths: ['/a/1'] }, '1 | Moved to the Trash'],
  [{ kind: 'trash', paths: ['/a/1', '/a/2', '/a/3'], more: 9 }, '1, 2, 3, and 9 more | Moved to the Trash'],
  [{ kind: 'chat', id: CHAT, title: 'Plans' }, 'Plans | Chat', `/chats/${CHAT}`, 'Plans'],
  [
    { kind: 'permission', id: '../x', title: 'Plans', did: 'refused', app: 'Mail' },
    'Mail | Didn’t allow Plans to use it',
    undefined,
    'Plans',
  ],
  [{ kind: 'page', url: 'https://www.dew.test/a?b=1' }, 'www.dew.test/a?b=1 | dew.test', 'https://www.dew.test/a?b=1', 'dew.test'],
  [{ kind: 'page', url: 'javascript:alert(1)', title: 'X' }, 'X | javascript:alert(1)', undefined, 'javascript:alert(1)'],
  [{ kind: 'page', url: 'file:///a/Our%20tour.html' }, 'Our tour.html | ', '/files?file=%2Fa%2FOur+tour.html', '/a'],
  [{ kind: 'error', message: 'Couldn’t save..' }, 'Couldn’t save. | Error'],
  [{ kind: 'update', from: '1', to: '2' }, 'Tesselwick 2 | Updated', '/release-notes'],
  [{ kind: 'setting', name: 'Default model', value: 'm/x' }, 'Default model | Changed to m/x'],
  [{ kind: 'screen', name: 'Settings' }, 'Settings | ', '/settings/General'],
  [{ kind: 'screen', name: 'Settings › Memory' }, 'Settings › Memory | ', '/settings/Memory'],
  [{ kind: 'screen', name: 'Apps › Mail' }, 'Apps › Mail | ', '/apps'],
  [{ kind: 'screen', name: 'Tasks' }, 'Tasks | '],
  // In the form that feedback shows.
  [{ kind: 'download', path: 'a .pdf file', url: 'dew.test' }, 'a .pdf file | Downloaded from dew.test', '/files?file=a+.pdf+file', ''],
  [{ kind: 'page', url: 'a page' }, 'a page | ', undefined, 'a page'],
])('a row says what was done, and opens it: %j', (given, row, place, more) => {
  // The rows depend on no time, so the table omits `at` and every action gets the same one. The
  // cast is needed because the spread no longer matches one member of the union.
  const action = { ...given, at: new Date(0).toISOString() } as PersonAction
  // The Trash's name is passed in, so the expected words don't depend on the system that runs the
  // test.
  const { context, title } = actionText(action, { trash: 'Trash' })
  expect(`${title} | ${context}`).toBe(row)
  const target = placeOfAction(action)
  // A web page is compared by its address and a screen by its path within the app.
  expect(target && (target.kind === 'page' ? target.url : target.href)).toBe(place)
  expect(moreFromOf({ kind: 'action', id: '', at: 0, action })?.q).toBe(more)
})

test('a day starts at the person’s own midnight', () => {
  // These constructors use local time, so the test holds in whichever time zone it runs.
  const now = new Date(2027, 0, 8, 10).getTime()
  const midnight = new Date(2027, 0, 8).getTime()
  // Midnight itself belongs to the new day and the millisecond before it to the old one. The year
  // appears only in the last label, since that day lies in 2026 and `now` in 2027.
  expect(
    [midnight, midnight - 1, new Date(2027, 0, 6).getTime(), new Date(2026, 11, 24).getTime()].map((at) => dayLabel(at, now, 'en-US')),
  ).toEqual(['Today · Friday, January 8', 'Yesterday · Thursday, January 7', 'Wednesday, January 6', 'Thursday, December 24, 2026'])
  // No locale is given here, so only the word before the clock time is compared.
  expect([midnight, midnight - 1].map((at) => whenOf(at, now).split(' at ')[0])).toEqual(['Today', 'Yesterday'])
})

// Text may stand before the JSON but not after it, and `message` must be a string. Undefined means
// that no reason is found.
test.each([
  ['429 {"error":{"message":"Slow down"}}', 'Slow down'],
  ['{"message":"No"}', 'No'],
  ['{"error":"No"}', undefined],
  ['{"message":5}', undefined],
  ['{"message":"No"} after', undefined],
  ['Timed out', undefined],
])('an error is shown with its reason: %s', (error, message) => {
  // `raw` is expected only if a reason was taken out of the error. Otherwise the error itself is
  // the message.
  expect(readableError(error)).toEqual(message === undefined ? { message: error } : { message, raw: error })
})

// The unknown range "?" is expected to read like "all", with no mention of a period.
test.each([
  [{ actions: false, requests: true, range: 'hour' }, 'Cleared your AI requests from the last hour.'],
  [{ actions: true, requests: true, range: 'all' }, 'Cleared all your activity and AI requests.'],
  [{ actions: true, requests: false, range: '?' }, 'Cleared all your activity.'],
])('the person is told what was deleted: %o', (cleared, message) => {
  expect(activityClearedMessage(cleared)).toBe(message)
})
