/*
 * Checks the logic of the address field without rendering it: the texts and links for a place, the
 * field's reducer, its keys, the rows it offers and the look-up of typed paths. Most tests compare
 * plain return values, often as a table of inputs and expected results. Opening something is
 * observed through `open`, whose functions append a line to the shared `opened` array. That array
 * outlives each test, so a test that reads it has to empty it first. For the rows, `offered` turns
 * typed text into sources and `ids` reduces the result to a list that is easy to compare.
 */
import { expect, test } from 'vitest'
import { webSearchUrl } from '../../../../shared/browser/web-search.ts'
import { pageConnection } from '../../../common/base/page-connection.ts'
import type { LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import { typedPathOf } from '../../../common/files/typed-path/typed-path.ts'
import type { TabLocation } from '../../../common/tabs/tab-surface.ts'
import { keyStep } from './field-keys.ts'
import { fieldAtRest, omnibarField, typedTextIn, type FieldEvent } from './field-state.ts'
import { folderHrefFrom, hereOf, locationText, openInAppTargetOf } from './location-words.ts'
import { createPathLooks, type PathLook } from './look-for-path.ts'
import { missedRows, addressRows, type RowSources } from './rows.tsx'
import { splitUrl } from './split-url.ts'

/**
 * Passed explicitly to the location functions, which otherwise take the home folder from the
 * bridge API, so the expected paths don't depend on where the tests run.
 */
const HOME = '/home/ann'
const opened: string[] = []
const open = {
  openFile: (path: string) => void opened.push(`file ${path}`),
  openApp: (slug: string) => void opened.push(`app ${slug}`),
  openFolder: (path: string) => void opened.push(`folder ${path}`),
  openSearch: (words: string) => void opened.push(`own search ${words}`),
  openSite: (url: string) => void opened.push(url),
}

// The folder of a file is cut at its last slash, but keeps at least one character: `/a.txt` has
// its slash at index 0 and gives `/`, while `a.txt` has none and falls back to the home folder. A
// folder's target is expanded from `~`, whereas a file's target keeps the path as it was given.
test('a place by name, in its folder, and as another program opens it', () => {
  const folder = (path: string, more = {}): TabLocation => ({ kind: 'folder', path, ...more })
  const file = (path: string): TabLocation => ({ kind: 'file', name: 'a', path })
  const cases: [TabLocation, text: string, here: string, target: unknown][] = [
    [
      folder('~/Tour 2027', { selected: 'a.md' }),
      `${HOME}/Tour 2027`,
      `${HOME}/Tour 2027`,
      { hostPath: `${HOME}/Tour 2027`, reveal: 'a.md' },
    ],
    [folder('~/link', { hostPath: '/srv/real' }), `${HOME}/link`, `${HOME}/link`, { hostPath: '/srv/real' }],
    [folder('computer:'), '', HOME, undefined],
    [folder('recents:'), '', HOME, undefined],
    [file('~/Tour 2027/a b.md'), `file://${HOME}/Tour%202027/a%20b.md`, `${HOME}/Tour 2027`, { hostPath: '~/Tour 2027/a b.md' }],
    [file('/a.txt'), 'file:///a.txt', '/', { hostPath: '/a.txt' }],
    [file('a.txt'), 'file:///a.txt', HOME, { hostPath: 'a.txt' }],
    [{ kind: 'page', url: 'https://choir.test/' }, 'https://choir.test/', HOME, { url: 'https://choir.test/' }],
    [{ kind: 'page', url: 'file:///srv/a%20b.html' }, 'file:///srv/a%20b.html', HOME, { hostPath: '/srv/a b.html' }],
    [{ kind: 'page', url: 'data:text/plain,x' }, 'data:text/plain,x', HOME, undefined],
    [{ kind: 'task', title: 'Plan' }, 'Plan', HOME, undefined],
    [{ kind: 'newTab' }, '', HOME, undefined],
  ]
  // The rest element collects the three expected values, so their order in a case must match the
  // order of the three calls below.
  for (const [location, ...expected] of cases) {
    expect([locationText(location, HOME), hereOf(location, HOME), openInAppTargetOf(location, HOME)]).toEqual(expected)
  }
})

test('a folder opens below the one that the tab came from', () => {
  // Each pair is the tab's root and the folder to open. The root stays in the address if the
  // folder is the root itself or lies below it: `/srv/a/b` under `/srv` becomes `path=a%2Fb%2F`.
  // For the root itself the relative path is empty, and `path` is left out. In the other cases the
  // folder becomes its own root, with the home folder written as `~`.
  const hrefs = [
    ['~', `${HOME}/Tour`],
    ['~', HOME],
    ['/srv', '/srv/a/b'],
    ['/srv', '/other'],
    ['recents:', HOME],
    [undefined, '/srv'],
  ] as const
  expect(hrefs.map(([root, path]) => folderHrefFrom(root, path, HOME))).toEqual([
    '/files?root=%7E&path=Tour%2F',
    '/files?root=%7E',
    '/files?root=%2Fsrv&path=a%2Fb%2F',
    '/files?root=%2Fother',
    '/files?root=%7E',
    '/files?root=%2Fsrv',
  ])
})

test('an address shows its site, its page and how it was loaded', () => {
  // The port belongs to the host, and a path that is just a slash counts as nothing.
  expect(splitUrl('https://choir.test:8080/')).toEqual({ host: 'choir.test:8080', rest: '' })
  // The slash stays here because a query follows it, while the fragment is dropped.
  expect(splitUrl('https://choir.test/?q=1#top', { withScheme: true })).toEqual({ host: 'https://choir.test', rest: '/?q=1' })
  expect(splitUrl('no address')).toEqual({ host: 'no address', rest: '' })
  // `localhost` counts as local when it is the whole host name or its last label, so
  // `app.localhost` is local but `localhost.a.test` isn't.
  const kinds = {
    'https://a.test:444/x': 'certificate',
    'https://a.test/x': 'secure',
    'http://a.test/': 'insecure',
    'http://localhost.a.test/': 'insecure',
    'http://localhost:3000/': 'local',
    'http://app.localhost/': 'local',
    'http://127.0.0.1/': 'local',
    'http://[::1]:80/': 'local',
    'file:///a': 'secure',
    nonsense: 'secure',
  }
  // The exception names a host with its port, so it marks `a.test:444` and leaves `a.test` on the
  // default port secure.
  expect(Object.fromEntries(Object.keys(kinds).map((url) => [url, pageConnection(url, ['a.test:444'])]))).toEqual(kinds)
})

test('editing starts with the current place, and continues when the window is focused again', () => {
  // Runs the events through the reducer in order, starting from a field at rest that shows `old`.
  const after = (...events: FieldEvent[]) => events.reduce(omnibarField, fieldAtRest('old'))
  // The highlight has to come last, because an input event sets it back to 0.
  const typing = after({ type: 'focus', place: 'here' }, { type: 'input', query: 'ch', canComplete: true }, { type: 'highlight', index: 2 })
  expect(typing).toEqual({ canComplete: true, highlight: 2, isEditing: true, isFocused: true, place: 'here', query: 'ch' })
  expect(typedTextIn(typing)).toBe('ch')
  // Focusing with a place sets `place` and `query` to the same text, and equal texts mean that
  // nothing has been typed.
  expect(typedTextIn(after({ type: 'focus', place: 'here' }))).toBe('')
  expect(omnibarField(typing, { type: 'revert' })).toMatchObject({ canComplete: false, highlight: 0, query: 'ch' })
  // A blur without a place stands for the whole window losing the focus. `place` stays `here` and
  // `query` stays `ch`, so the difference that marks typed text survives until the next focus.
  const away = omnibarField(typing, { type: 'blur' })
  expect(away).toMatchObject({ isEditing: false, query: 'ch' })
  expect(typedTextIn(omnibarField(away, { type: 'focus' }))).toBe('ch')
  expect(omnibarField(typing, { type: 'blur', place: 'there' })).toEqual(fieldAtRest('there'))
})

test('each key does one thing in the field', () => {
  const row = (id: string, fill?: string) => ({ id, name: id, icon: null, run() {}, ...(fill !== undefined && { fill }) })
  const rows = [row('first'), row('second', 'filled')]
  // A focused field in which nothing has been typed: `query` holds the place's own text, and
  // `typed` is empty.
  const idle = {
    completion: '',
    highlight: 0,
    isAtEnd: true,
    isPath: (words: string) => words.startsWith('/'),
    query: '/srv',
    rests: true,
    rows: [],
    typed: '',
  }
  const typing = { ...idle, query: 'fi', rows, typed: 'fi' }
  // Any highlight above 0 counts as a row that the person picked, which changes what Escape, End
  // and the right arrow do.
  const picked = { ...typing, highlight: 1 }
  const completing = { ...typing, completion: 'lled' }
  // The highlight is clamped at both ends. With two rows, down from 1 gives min(2, 1) = 1. Without
  // rows, the upper bound is -1, and the outer maximum brings it back to 0.
  const cases: [key: string, now: typeof typing | typeof idle, step: unknown][] = [
    ['ArrowDown', typing, { type: 'highlight', index: 1 }],
    ['ArrowDown', picked, { type: 'highlight', index: 1 }],
    ['ArrowDown', idle, { type: 'highlight', index: 0 }],
    ['ArrowUp', typing, { type: 'highlight', index: 0 }],
    ['End', completing, { type: 'take', query: 'filled' }],
    ['ArrowRight', { ...completing, highlight: 1 }, undefined],
    ['ArrowRight', typing, undefined],
    ['Backspace', { ...completing, isAtEnd: false }, undefined],
    ['Delete', typing, undefined],
    ['Enter', picked, { type: 'run', row: rows[1] }],
    ['Enter', { ...typing, rows: [], typed: '/a' }, { type: 'openPath', words: '/a' }],
    ['Enter', idle, { type: 'openPath', words: '/srv' }],
    ['Enter', { ...idle, query: 'https://a.test/' }, { type: 'leave' }],
    ['Enter', { ...idle, query: '', rests: false }, { type: 'nothing' }],
    ['Escape', picked, { type: 'revert' }],
    ['Escape', completing, { type: 'revert' }],
    ['Escape', typing, { type: 'leave' }],
    ['Escape', { ...typing, rests: false }, { type: 'clear' }],
    ['Tab', picked, { type: 'take', query: 'filled' }],
    ['Tab', { ...picked, query: 'filled' }, undefined],
    ['Tab', typing, undefined],
    ['a', typing, undefined],
  ]
  // The key is part of the compared value so that a failure shows which case it belongs to.
  for (const [key, now, step] of cases) expect([key, keyStep(key, false, now)]).toEqual([key, step])
  // Shift+Tab stays with the browser even on a row that has a text to fill in, so the focus can
  // still move backwards.
  expect(keyStep('Tab', true, picked)).toBeUndefined()
})

const page = (url: string, title?: string) => ({ url, visitedAt: 0, ...(title && { title }) })
const pages = [page('http://www.choir.test/tour', 'Tour'), page('https://rail.test/', 'Trains'), page('https://choir.test/')]
const entry = (name: string, kind: 'file' | 'folder' = 'folder') => ({ name, kind, path: `/srv/${name}`, createdAt: 0, modifiedAt: 0 })
const entries = [entry('Letters'), entry('Tour 2027'), entry('tour.md', 'file')]
const offered = (typed: string, more: Partial<RowSources> = {}) => {
  const sources = { typed, canComplete: true, pages, visited: pages, suggestions: [], ...more }
  // The platform is fixed, so the same text is recognised as a path on every machine. Text that
  // isn't a path gets no `path` source at all.
  const path = typedPathOf(typed, 'linux')
  return addressRows(path ? { ...sources, path: { path, open: () => void opened.push(`look ${path.typed}`) } } : sources, open)
}
/**
 * The completion comes first, so in the expected lists the first item is the rest of the text and
 * the row ids start at the second.
 */
const ids = ({ completion, rows }: ReturnType<typeof offered>) => [completion, ...rows.map(({ id }) => id)]

test('typed text first offers what Return opens, then pages, and finally what others search for', () => {
  expect(ids(offered(' '))).toEqual([''])
  // `cho` and `ir.test` make `choir.test`. A page that completes the text moves ahead of the web
  // search, so Return opens it.
  expect(ids(offered('cho'))).toEqual(['ir.test', 'page:https://choir.test/', 'page:http://www.choir.test/tour', 'search', 'own-search'])
  expect(ids(offered('www.choir.test/t'))).toEqual(['our', 'page:http://www.choir.test/tour', 'search', 'own-search'])
  // A removed completion doesn't come back.
  expect(ids(offered('rail', { canComplete: false }))).toEqual(['', 'search', 'page:https://rail.test/', 'own-search'])
  // An address that was never visited still gets a page row, with `https` put before it, but has
  // nothing to complete.
  expect(ids(offered('new.test/a'))).toEqual(['', 'page:https://new.test/a', 'search', 'own-search'])
  // Of these six, `tour` repeats the typed text and `c` is beyond the number shown, which leaves
  // four rows.
  const suggestions = ['tour', 'tour bus', 'tours', 'a', 'b', 'c']
  const listed = { entries, lead: '', prefix: 'tour' }
  const apps = ['Tourbook', 'Detour', 'The Tour'].map((name) => ({ name, slug: name.toLowerCase() }))
  const rows = offered('tour', { apps, listed, suggestions })
  expect(ids(rows).slice(1)).toEqual([
    'search',
    'page:http://www.choir.test/tour',
    'app:tourbook',
    'app:the tour',
    'entry:/srv/Tour 2027',
    'entry:/srv/tour.md',
    'own-search',
    // A click on a row above must not reach one of these as they arrive, and send the words to others.
    ...['tour bus', 'tours', 'a', 'b'].map((text) => `suggestion:${text}`),
  ])
  // `Detour` has the typed text in the middle of a word. It gives way to two apps with a word that
  // starts with it, and appears once one of them is gone.
  expect(ids(offered('tour', { apps: apps.slice(1) }))).toContain('app:detour')
  opened.length = 0
  // The indexes follow the list above. Index 3 is the second app and is skipped, since `app
  // tourbook` already covers that kind of row.
  for (const index of [0, 1, 2, 4, 5, 6, 7]) rows.rows[index].run()
  expect(opened).toEqual([
    webSearchUrl('tour'),
    'http://www.choir.test/tour',
    'app tourbook',
    'folder /srv/Tour 2027',
    'file /srv/tour.md',
    'own search tour',
    webSearchUrl('tour bus'),
  ])
})

test('a path offers its content, with exact matches first', () => {
  const listed = (prefix: string) => ({ listed: { entries, lead: '/srv/', prefix } })
  const begun = offered('/srv/to', listed('to'))
  // `/srv/to` and `ur 2027` make the folder's path regardless of case. The row for the path
  // exactly as typed comes second, because Return should open what the completion shows.
  expect(ids(begun)).toEqual(['ur 2027', 'entry:/srv/Tour 2027', 'path', 'entry:/srv/tour.md'])
  // The text to fill in has the entry's own capitals and ends with a slash, so typing can go on
  // inside the folder.
  expect(begun.rows[0].fill).toBe('/srv/Tour 2027/')
  // An empty prefix matches each entry, but completes none of them, so the typed folder itself
  // stays first.
  expect(ids(offered('/srv/', listed('')))).toEqual(['', 'path', 'entry:/srv/Letters', 'entry:/srv/Tour 2027', 'entry:/srv/tour.md'])
  expect(ids(offered('/srv/tour.md', listed('tour.md')))).toEqual(['', 'path', 'entry:/srv/tour.md'])
  expect(ids(offered('/report'))).toEqual(['', 'path', 'search', 'own-search'])
})

test('a missing path offers the closest folder and a search', async () => {
  const told: (PathLook | undefined)[] = []
  // Keeps the resolver of each look-up, so the test decides when and in which order the answers
  // arrive.
  const answers: ((answer: LocatedTypedPath) => void)[] = []
  const looks = createPathLooks({
    locate: (_path, { onSlow } = {}) => {
      // Reports slowness at once, without a timer. This already reaches `tell`, because `look`
      // notes the text as current before it calls `locate`.
      onSlow?.()
      return new Promise((resolve) => answers.push(resolve))
    },
    tell: (look) => void told.push(look),
  })
  const look = (typed: string) => looks.look(typedPathOf(typed, 'linux')!, open)
  const gone = look('/srv/gone')
  // The first look-up is still pending, so this call returns without asking again. Otherwise the
  // await would never end, as nothing has answered yet.
  await look('/srv/gone')
  expect(answers).toHaveLength(1)
  const missed: LocatedTypedPath = { kind: 'missing', path: '/srv/gone', nearest: '/srv' }
  answers[0](missed)
  await gone
  expect(told).toEqual([{ typed: '/srv/gone' }, { typed: '/srv/gone', missed }])
  expect(missedRows(missed, '/srv/gone', open).rows.map(({ detail, name }) => [name, detail])).toEqual([
    ['/srv', 'Closest folder'],
    ['Search the web for “/srv/gone”', undefined],
  ])
  // Without a nearest folder, the search is the single row left.
  expect(missedRows({ kind: 'missing', path: '/x' }, '/x', open).rows.map(({ id }) => id)).toEqual(['search'])

  // If the person has left the field, nothing opens.
  opened.length = 0
  const left = look('/srv/a')
  // The field does the same when it loses the focus. The answer for `/srv/a` then no longer
  // matches the current text and is dropped, although its promise still resolves.
  looks.forget()
  const there = look('/srv/b.md')
  answers[1]({ kind: 'folder', path: '/srv/a' })
  answers[2]({ kind: 'file', path: '/srv/b.md' })
  await Promise.all([left, there])
  expect(opened).toEqual(['file /srv/b.md'])
})
