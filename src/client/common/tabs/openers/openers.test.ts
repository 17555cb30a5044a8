/*
 * Checks where a page, screen or path lands when a link, an agent or a page's script asks for it.
 * A test stands up a window with `standAt(address, tabs, overrides)`, makes requests through
 * `window.openers` or `actOn`, and then compares the strip of the window with the tabs beside the
 * chat. `strip()` lists the addresses in the strip and `group()` those in the group of `CHAT`,
 * even while another screen is up; a trailing ` *` marks the selected tab. `told` collects the
 * titles and descriptions of messages, `pages` what the browser was asked to load, and `windows`
 * what was opened in a new window.
 */
import { expect, test, vi } from 'vitest'
import type { WindowTabAction, WindowTabRequest } from '../../../../shared/browser/chat-tabs.ts'
import { chatHref, draftHref, fileHref, folderHref, taskHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf, hostGroupOf, siteGroupOf } from '../../../../shared/tab-groups.ts'
import { destinationsOf } from '../../files/open/destinations.ts'
import { gesturesOf } from '../../files/open/gestures.ts'
import { actOnTab, type Busy } from '../../../features/browser/act-on-tab.ts'
import type { OpenOptions } from '../placement.ts'
import type { WindowTab } from '../model/window-tab.ts'
import { duplicateTab } from './duplicate-tab.ts'
import { CHAT, OTHER_CHAT, standAt } from './openers.fixture.ts'

const URL_ = 'https://a.test/'
/**
 * The three tabs share the group of `CHAT`, so they stand beside that chat whatever the strip
 * shows. Their ids come back in later assertions.
 */
const file: WindowTab = { id: 'f', kind: 'screen', href: '/files?file=/a.md', group: CHAT }
const fresh: WindowTab = { id: 'n', kind: 'screen', href: '/new-tab', group: CHAT }
const page: WindowTab = { id: 'p', kind: 'page', url: 'https://old.test/', group: CHAT }
const here = chatHref(CHAT)
/**
 * A plain click without modifier keys. `preventDefault` does nothing, because there is no real
 * event behind it.
 */
const click = { altKey: false, ctrlKey: false, metaKey: false, preventDefault() {}, shiftKey: false }

type Window = ReturnType<typeof standAt>
/**
 * `keeps` belongs to the agent's request, so `actOn` doesn't read it from here; the table of what
 * an agent shows copies it into the request itself.
 */
type Around = { busy?: Busy; keeps?: readonly string[]; given?: string[]; isNarrow?: boolean; isSmall?: boolean }
/**
 * Sends an agent's request as it would arrive for `CHAT`. Without a third argument the person
 * isn't writing, has given no pages, and has neither a narrow window nor a small one.
 */
const actOn = async (
  window: Window,
  ask: WindowTabAction & Pick<WindowTabRequest, 'chatId'>,
  { busy, given = [], isNarrow = false, isSmall = false }: Around = {},
) =>
  actOnTab(
    { ...ask, id: CHAT, requestId: 'r' },
    {
      ...window,
      busyIn: async () => busy,
      givenPages: () => given,
      hasTabsOverChat: () => isNarrow,
      isInSmallWindow: () => isSmall,
      pages: window.browser,
    },
  )

/** All the ways in which a page can be opened in a chat. */
const ROADS: Record<string, (window: Window, url: string) => unknown> = {
  'a link in a reply'(window, url) {
    // The openers are closures that don't use `this`, so they can be taken out of the object and
    // handed on one by one.
    const { openPage, openPath, openScreen } = window.openers
    const destinations = destinationsOf({ kind: 'page', url }, undefined, {
      window: { openPage: (to, options) => void openPage(to, options), openPath: (to, options) => void openPath(to, options), openScreen },
      openOutside() {},
      reveal() {},
      copy() {},
    })
    gesturesOf(destinations, () => {}).onClick(click)
  },
  'an agent’s ask': async (window, url) => actOn(window, { action: 'open', chatId: CHAT, show: true, target: { kind: 'page', url } }),
  'a page’s pop-up'(window, url) {
    // `openAskedPage` finds the group through the asking tab in `windowTabs.state()`, so that tab
    // must exist during the call. It is closed only afterwards, which leaves the same tabs to
    // compare as on the other roads.
    const targetId = window.browser.openBehind('https://asking.test/', CHAT)
    window.openers.openAskedPage({ url, targetId, background: false })
    window.windowTabs.close(targetId)
  },
}

// Columns: how it opens, the tabs at the start, and the tabs expected beside the chat. With the
// new tab at the start, one tab is left, because the page takes its place. With a tab that already
// has the address, the order stays and that tab is selected.
test.each([
  ['beside a file', [file], ['/files?file=/a.md', `${URL_} *`]],
  ['beside a page that is being read', [page], ['https://old.test/', `${URL_} *`]],
  ['in the place of a new tab', [fresh], [`${URL_} *`]],
  ['in the tab that has it', [{ ...page, url: URL_ }, file], [`${URL_} *`, '/files?file=/a.md']],
  ['as the first tab', [], [`${URL_} *`]],
])('a link in a reply, an agent’s request and a page’s pop-up all open %s', async (_, tabs, landed) => {
  for (const [road, open] of Object.entries(ROADS)) {
    // Every road starts from a window of its own, so tabs opened by one can't change the result of
    // the next.
    const window = standAt(here, tabs)
    await open(window, URL_)
    // The name of the road is part of both sides, so that a failing comparison shows which one
    // went astray.
    expect([road, window.group(), window.isPaneOpen(), window.strip()]).toEqual([road, landed, true, [`${here} *`]])
  }
})

const inTab: Busy = { isInTab: true }
const inMessage: Busy = { isInTab: false }
const hasSent: Busy = { isInTab: false, hasSent: true }
// Columns: what the person is doing, the chat on screen, the circumstances, and the way the tab
// should appear. `waits` and `shown` expect the same tabs and pane; they differ in the chat on
// screen, which is another one for `waits` and the agent's own for `shown`.
test.each([
  ['writes in a tab elsewhere', OTHER_CHAT, { busy: inTab }, 'waits'],
  ['writes a message elsewhere', OTHER_CHAT, { busy: inMessage }, 'waits'],
  ['writes in the tab beside the chat', CHAT, { busy: inTab }, 'behind'],
  ['writes a message beside it', CHAT, { busy: inMessage }, 'shown'],
  ['was led to the page by a card', CHAT, { keeps: [page.id] }, 'behind'],
  ['was led to another page', CHAT, { keeps: ['other'] }, 'shown'],
  ['writes a message that it would cover', CHAT, { busy: inMessage, isNarrow: true }, 'once opened'],
  ['has just sent one that it covers', CHAT, { busy: hasSent, isNarrow: true }, 'shown'],
  ['has just sent one elsewhere', OTHER_CHAT, { busy: hasSent }, 'waits'],
  ['writes below the chat’s small window', OTHER_CHAT, { busy: inMessage, isSmall: true }, 'once opened'],
  ['writes in the chat’s small window', OTHER_CHAT, { busy: { ...inMessage, smallWindow: CHAT }, isSmall: true }, 'waits'],
  ['reads below the chat’s small window', OTHER_CHAT, { isSmall: true }, 'waits'],
] as const)('what an agent shows takes nobody away who %s', async (_, chat, around, way) => {
  for (const target of [
    { kind: 'page', url: URL_ },
    { kind: 'path', path: '/costs.csv' },
  ] as const) {
    const window = standAt(chatHref(chat), [page])
    const address = target.kind === 'page' ? URL_ : fileHref(target.path)
    const expected = [
      [`${chatHref(chat)} *`],
      way === 'behind' ? [`${page.url} *`, address] : [page.url, `${address} *`],
      way !== 'behind' && way !== 'once opened',
    ]
    // The rows are `as const`, and not all of them have `keeps`. The wider type allows reading it
    // with a default.
    const { keeps = [] }: Around = around
    await actOn(window, { action: 'open', chatId: CHAT, show: true, target, keeps }, around)
    expect([window.strip(), window.group(), window.isPaneOpen()]).toEqual(expected)
    const shown = window.windowTabs.state().tabs.find(({ id }) => id !== page.id)!
    // Puts the first page up again, so that `show` has to select the tab anew. Both actions must
    // follow the same rule, which is why `expected` is used twice.
    window.windowTabs.select(page.id)
    await actOn(window, { action: 'show', chatId: CHAT, tabId: shown.id, keeps }, around)
    expect([window.strip(), window.group(), window.isPaneOpen()]).toEqual(expected)
  }
})

test('an agent that puts something in the place of a tab leaves the one in which the person writes', async () => {
  const window = standAt(here, [file])
  const ask = { action: 'replace', tabId: file.id, target: { kind: 'path', path: '/costs.csv' } } as const
  // The person is writing in the tab to be replaced, so it stays selected and the new file gets a
  // tab behind it.
  await actOn(window, ask, { busy: inTab })
  expect(window.group()).toEqual([`${file.href} *`, fileHref('/costs.csv')])
  // Nobody is writing now, so the same request changes the tab in place. The address then stands
  // there twice: replacing a tab doesn't look for another one that already has the file.
  await actOn(window, ask)
  expect(window.group()).toEqual([`${fileHref('/costs.csv')} *`, fileHref('/costs.csv')])
})

test('a folder opens beside a message that is being written, even for a new chat', () => {
  const draft = draftHref('words')
  const { openers, strip, windowTabs } = standAt(draft)
  // A draft's group isn't a site's group, so `placeScreen` treats it like a chat and opens the
  // folder beside it. Navigating the window would take the person away from the message.
  openers.openScreen(folderHref('/skills/baking'))
  expect(strip()).toEqual([`${draft} *`])
  // The tab belongs to the draft and not to `CHAT`, so it is looked up among all tabs instead of
  // with `group()`.
  expect(windowTabs.state().tabs).toMatchObject([{ group: draftGroupOf('words'), href: folderHref('/skills/baking') }])
})

test('a copy of a page’s tab in the strip loads its own page', () => {
  const { appTabs, browser, pages, strip, windowTabs } = standAt('/sites/one', [{ ...page, group: siteGroupOf('one') }])
  // The browser is there from the start, so whatever waits for it runs at once.
  const late = { now: () => browser, whenThere: (run: () => void) => run() }
  duplicateTab({ id: 'first', pathname: '/sites/one' }, { appTabs, browser: late, windowTabs })
  // `ID` stands for the generated id of a new site group, which differs from run to run; `one` was
  // given by the test and stays readable.
  expect(strip()).toEqual(['/sites/one', '/sites/ID *'])
  expect(pages.map(({ url }) => url)).toEqual(['https://old.test/'])
})

test('a window opened by a page gets its own tab in the strip if its opener is there, and loads nothing twice', () => {
  const window = standAt(here, [page])
  // With `newTab`, the opener gets a site group of its own and a tab in the strip. It has no tabs
  // beside it, so `openAskedPage` gives its pop-up a new site group too.
  const opener = window.openers.openPage('https://opener.test/', { newTab: true }) ?? ''
  const before = window.strip().length
  window.openers.openAskedPage({ background: true, isOpen: true, tabId: 'popup', targetId: opener, url: 'https://login.test/' })
  expect(window.strip()).toHaveLength(before + 1)
  expect(window.windowTabs.state().tabs.find(({ id }) => id === 'popup')).toMatchObject({ url: 'https://login.test/' })
})

test('a page that opens another in the background leaves it there, even beside the current chat', () => {
  const window = standAt(here, [page])
  const asked = { background: true, targetId: page.id, url: 'https://login.test/' }
  window.openers.openAskedPage({ ...asked, isOpen: true, tabId: 'popup' })
  // `isOpen` means that the page is already loaded, so it gets a tab but `pages` stays empty. The
  // same request without `isOpen` has to load it, which makes the count 1.
  expect([window.group(), window.pages]).toEqual([['https://old.test/ *', 'https://login.test/'], []])
  window.openers.openAskedPage(asked)
  expect([window.group()[0], window.pages.length]).toEqual(['https://old.test/ *', 1])
})

test.each(['javascript:alert(1)', 'data:text/html,<b>', 'blob:https://a.test/1'])('%s opens nothing, whoever asks', async (url) => {
  for (const [road, open] of Object.entries(ROADS)) {
    const window = standAt(here, [page])
    await open(window, url)
    // `openPage` checks the address before it looks at the options, so asking for a new window
    // makes no difference. `openAskedPage` has the same check before it looks for a group.
    window.openers.openPage(url)
    window.openers.openPage(url, { newWindow: true })
    // `pages` is filtered by address because the road of the pop-up also opens its asking page,
    // which may be there.
    expect([road, window.group(), window.strip(), window.windows, window.pages.filter((asked) => asked.url === url)]).toEqual([
      road,
      ['https://old.test/ *'],
      [`${here} *`],
      [],
      [],
    ])
  }
})

// The last column names what differs: the strip defaults to the starting address, still selected,
// and the number of windows to 0. The three rows for another chat go from least to most intrusive:
// a tab behind, a selected tab in a chat that stays off screen, and a move of the window to that
// chat.
test.each<[string, string, WindowTab[], OpenOptions, { strip?: string[]; group?: string[]; windows?: number }]>([
  ['the page that is up goes there', here, [page], {}, { group: [`${URL_} *`] }],
  ['the screen that is up gives way', here, [file], {}, { group: [`${URL_} *`] }],
  ['a tab of the strip', here, [page], { newTab: true }, { strip: [here, '/sites/ID *'], group: ['https://old.test/ *'] }],
  ['a tab behind', here, [page], { newTab: true, behind: true }, { strip: [`${here} *`, '/sites/ID'], group: ['https://old.test/ *'] }],
  ['the strip’s tab up, outside of chats', '/apps', [], {}, { strip: ['/sites/ID *'], group: [] }],
  ['a window', here, [page], { newWindow: true }, { windows: 1, group: ['https://old.test/ *'] }],
  [
    'behind in another chat',
    chatHref(OTHER_CHAT),
    [file],
    { group: CHAT },
    { strip: [`${chatHref(OTHER_CHAT)} *`], group: ['/files?file=/a.md *', URL_] },
  ],
  [
    'up in another chat',
    chatHref(OTHER_CHAT),
    [file],
    { group: CHAT, activate: true },
    { strip: [`${chatHref(OTHER_CHAT)} *`], group: ['/files?file=/a.md', `${URL_} *`] },
  ],
  [
    'on screen with its chat',
    chatHref(OTHER_CHAT),
    [file],
    { group: CHAT, show: true },
    { strip: [`${here} *`], group: ['/files?file=/a.md', `${URL_} *`] },
  ],
])('a page opens in %s', (_, href, tabs, options, { strip = [`${href} *`], group, windows = 0 }) => {
  const window = standAt(href, tabs)
  const id = window.openers.openPage(URL_, options)
  // Holds for a new window as well: the page's tab is added to the same state, in a site group, so
  // `group()` doesn't list it.
  expect(window.windowTabs.state().tabs.find((tab) => tab.id === id)).toMatchObject({ url: URL_ })
  expect([window.strip(), window.group(), window.windows.length]).toEqual([strip, group, windows])
})

/**
 * The address contains the chat that owns the task, so `openScreen` can go to that chat from
 * anywhere.
 */
const TASK = taskHref('ses_01JAAAAAAAAAAAAAAAAAAAAAAA', CHAT)
// Columns: title, address to open, address on screen, tabs at the start, options, then the
// expected strip and group. A task doesn't replace the file that is up, while a folder without
// `ownTab` does.
test.each<[string, string, string, WindowTab[], OpenOptions, string[], string[]]>([
  ['an app moves the strip', '/apps/mail', here, [file], { group: CHAT }, ['/apps/mail *'], ['/files?file=/a.md *']],
  ['a folder goes where the tab up is', '/files?root=/x', here, [file], {}, [`${here} *`], ['/files?root=/x *']],
  ['a folder of its own', '/files?root=/x', here, [file], { ownTab: true }, [`${here} *`], ['/files?file=/a.md', '/files?root=/x *']],
  ['a folder outside of chats', '/files?root=/x', '/apps', [], {}, ['/files?root=/x *'], []],
  ['a chat moves the strip', here, '/apps', [], {}, [`${here} *`], []],
  ['a chat in a tab behind', here, '/apps', [], { newTab: true, behind: true }, ['/apps *', here], []],
  ['a task stands with its chat', TASK, '/apps', [file], {}, [`${here} *`], ['/files?file=/a.md', `${TASK} *`]],
  ['a task in a chat’s own tab', TASK, here, [file], {}, [`${here} *`], ['/files?file=/a.md', `${TASK} *`]],
])('%s', (_, href, at, tabs, options, strip, group) => {
  const window = standAt(at, tabs)
  window.openers.openScreen(href, options)
  expect([window.strip(), window.group()]).toEqual([strip, group])
})

test('a chat that has a tab in the strip is selected, not opened again', () => {
  const window = standAt('/apps')
  window.openers.openScreen(here, { newTab: true })
  window.openers.openScreen('/activity', { newTab: true })
  // Without `newTab`, an existing tab is selected where it stands, so `/activity` remains behind
  // it. No waiting is needed, because `openScreen` acts at once when `hasChat` answers with a
  // plain boolean.
  window.openers.openScreen(here)
  expect(window.strip()).toEqual(['/apps', `${here} *`, '/activity'])
})

test('a screen that exists only once has one tab, however often it is requested', () => {
  const window = standAt('/apps')
  // The third request selects the first tab again, although it asks for a new one.
  for (const href of ['/release-notes', '/activity', '/release-notes']) window.openers.openScreen(href, { newTab: true })
  expect(window.strip()).toEqual(['/apps', '/release-notes *', '/activity'])
})

test('a link to a deleted chat does not navigate, and says so', async () => {
  // The answer is a promise here, so the screens open or the messages appear only after the call
  // has returned. That is why the checks wait.
  const window = standAt('/apps', [], { hasChat: async ({ kind }) => kind === 'chatOfSession' })
  for (const options of [{}, { newTab: true }, { newWindow: true }]) window.openers.openScreen(here, options)
  window.openers.openScreen('/chats/No chat')
  // Four links fail, and each adds a title and a description: 4 × 2 = 8. Index 1 is therefore the
  // first description.
  await vi.waitFor(() => expect(window.told).toHaveLength(8))
  expect([window.strip(), window.windows, window.told[1]]).toEqual([['/apps *'], [], 'The chat it points to no longer exists.'])
  window.openers.openScreen('/chats/ses_01JAAAAAAAAAAAAAAAAAAAAAAA')
  await vi.waitFor(() => expect(window.strip()).toEqual(['/chats/ses_01JAAAAAAAAAAAAAAAAAAAAAAA *']))
})

test('a folder named "C#" opens, the root keeps its separator, and a missing path is shown as it was written', async () => {
  const window = standAt()
  const { addressOfPath } = window.openers
  expect(await addressOfPath('/home/me/C#/')).toBe(folderHref('/home/me/C#'))
  expect(await addressOfPath('/home/me/C#/a?.md')).toBe(fileHref('/home/me/C#/a?.md'))
  // A root consists of its separator. Cutting it would turn `/` into an empty path and `C:\` into
  // `C:`, so both are kept whole.
  expect([await addressOfPath('/'), await addressOfPath('C:\\')]).toEqual([folderHref('/'), folderHref('C:\\')])
  await window.openers.openPath('/home/me/C#/')
  expect(window.group()).toEqual([`${folderHref('/home/me/C#')} *`])
  expect(await addressOfPath('/gone/')).toBeUndefined()
  // The lookup uses `/gone`, but the message repeats `/gone/` as it was written. The separator at
  // its end also selects the wording for a folder.
  expect(window.told).toEqual(['Nothing at “/gone/”', 'Not a folder Tesselwick can reach.'])
})

test('a file that the chat may not read is not said to be missing', async () => {
  // The chat's lookup finds neither path. `kindAt` then tells them apart: the first is a file on
  // this computer, so it is called closed, and the second isn't there.
  const window = standAt(here, [], {
    hostPathOf: async () => null,
    kindAt: async (path) => (path === '/home/me/Hall.docx' ? 'file' : 'missing'),
  })
  for (const path of ['/home/me/Hall.docx', '/home/me/Hall.pdf']) expect(await window.openers.addressOfPath(path)).toBeUndefined()
  // Titles have even indexes, because each message adds a title and then a description.
  expect(window.told.filter((_, index) => index % 2 === 0)).toEqual(['“Hall.docx” is closed to agents', 'Nothing at “/home/me/Hall.pdf”'])
})

// The expected entries are file, first line and last line. A single line is both, so `#L12` gives
// 12 to 12, and the column in `:12:5` is dropped. A heading names no line, and in `/order:12` the
// number is part of the file's own name.
test.each([
  ['/a.py#L12', [['/a.py', 12, 12]]],
  ['/a.py#L12-L20', [['/a.py', 12, 20]]],
  ['/a.py:12:5', [['/a.py', 12, 12]]],
  ['/a.md#costs', []],
  ['/order:12', []],
])('a link to a line opens the file there: %s', async (path, expected) => {
  const shown: unknown[] = []
  const window = standAt(here, [], {
    // Cuts the ending after a file extension, so `/a.py#L12-L20` is found as `/a.py`.
    hostPathOf: async (asked) => (asked === '/order:12' ? asked : asked.replace(/(?<=\.\w+)[#:].*/, '')),
    showLines: (file, { first, last }) => void shown.push([file, first, last]),
  })
  await window.openers.openPath(path)
  // `/a.py` and `/a.md` are both five characters long, so the slice leaves the file without its
  // ending.
  expect([shown, window.group()]).toEqual([expected, [`${fileHref(path === '/order:12' ? path : path.slice(0, 5))} *`]])
})

test('a page requested before pages can be shown opens later, and screens for developers stay closed to others', () => {
  // While this is empty, `now` returns no browser. The first request adds its retry here, and from
  // then on the browser is there. If it still weren't, each retry would add another one and the
  // loop below wouldn't end.
  const waiting: (() => void)[] = []
  const window = standAt(here, [file], {
    browser: { now: () => (waiting.length ? window.browser : undefined), whenThere: (run) => void waiting.push(run) },
    isDeveloperMode: () => false,
  })
  window.openers.openPage(URL_)
  expect(window.group()).toEqual(['/files?file=/a.md *'])
  for (const run of waiting) run()
  // The place is chosen when the retry runs, by what the window shows then: the page takes the
  // place of the file.
  expect(window.group()).toEqual([`${URL_} *`])
  window.openers.openScreen('/debug')
  // Screens for developers are refused before `newWindow` is considered, so both requests end in
  // the same message.
  window.openers.openScreen('/debug', { newWindow: true })
  expect([window.strip(), window.told.filter((words) => words === 'Couldn’t open this link').length]).toEqual([[`${here} *`], 2])
})

test('an agent sees its chat’s tabs, and is told about closed ones', async () => {
  const window = standAt('/apps', [page, file])
  const act = async (ask: WindowTabAction) => actOn(window, { ...ask, chatId: CHAT })
  expect((await act({ action: 'list' })).tabs).toEqual([
    { id: 'p', kind: 'page', title: '', url: 'https://old.test/' },
    { id: 'f', kind: 'screen', title: 'a.md', url: file.kind === 'screen' && file.href },
  ])
  // With `show: false`, the window stays on `/apps` and the new tab stands behind the selected
  // one. Showing it afterwards brings up both the chat and the tab.
  const { tabId } = await act({ action: 'open', show: false, target: { kind: 'page', url: URL_ } })
  expect([window.strip(), window.group()]).toEqual([['/apps *'], ['https://old.test/', '/files?file=/a.md *', URL_]])
  await act({ action: 'show', tabId: tabId! })
  expect([window.strip(), window.group().at(-1)]).toEqual([[`${here} *`], `${URL_} *`])
  // Replaces a tab in the background, which stays there.
  const other = await act({ action: 'replace', tabId: 'p', target: { kind: 'page', url: 'https://new.test/' } })
  await act({ action: 'replace', tabId: 'f', target: { kind: 'path', path: '/b.md' } })
  // `fileHref` encodes the slash as `%2F`, unlike the addresses written by hand at the top.
  expect(window.group()).toEqual(['https://new.test/', '/files?file=%2Fb.md', `${URL_} *`])
  expect(await act({ action: 'restore', tabId: other.tabId! })).toEqual(other)
  await act({ action: 'close', tabId: tabId! })
  // An id that is gone gives a result with `error` rather than a rejected promise, so the agent
  // can be told.
  expect(await act({ action: 'show', tabId: tabId! })).toHaveProperty('error')
  expect(await act({ action: 'restore', tabId: tabId! })).toHaveProperty('error')
})

test('an agent sees a page file’s tab as its page, and can show and close it that way', async () => {
  const pageFile: WindowTab = { id: 'report', kind: 'screen', href: '/files?file=/report.html', group: CHAT }
  // The page belongs to the file's tab through a group made from that tab's id, `report`, and not
  // to the chat's group.
  const hosted: WindowTab = { id: 'hosted', kind: 'page', title: 'Report', url: 'file:///report.html', group: hostGroupOf('report') }
  const window = standAt(here, [file, pageFile, hosted])
  const { tabs } = await actOn(window, { action: 'list', chatId: CHAT })
  expect(tabs?.map(({ id }) => id)).toEqual(['f', 'hosted'])
  expect(await actOn(window, { action: 'show', chatId: CHAT, tabId: 'hosted' })).toEqual({ tabId: 'hosted' })
  // The agent asked for `hosted` and is answered with that id, while the tab selected in the chat
  // is the file's. Closing works across the same link and removes `report`.
  expect(window.windowTabs.selectedTabIn(CHAT)?.id).toBe('report')
  await actOn(window, { action: 'close', chatId: CHAT, tabId: 'hosted' })
  expect(window.windowTabs.state().tabs.map(({ id }) => id)).not.toContain('report')
})

test('an agent that shows an HTML file can continue in its page', async () => {
  const window = standAt(here, [file])
  const shown = await actOn(window, { action: 'open', chatId: CHAT, show: true, target: { kind: 'path', path: '/site/tour.html' } })
  // The agent gets the id of the page inside the file's tab, so its next request can address the
  // page. `group()` still lists only the file's tab.
  expect(shown).toEqual({ tabId: window.pages[0]?.targetId })
  expect([window.group(), window.pages]).toEqual([
    ['/files?file=/a.md', '/files?file=%2Fsite%2Ftour.html *'],
    [{ targetId: shown.tabId, url: 'file:///site/tour.html' }],
  ])
  expect((await actOn(window, { action: 'list', chatId: CHAT })).tabs).toContainEqual(
    expect.objectContaining({ id: shown.tabId, kind: 'page' }),
  )
})

test('a page of the person’s own that they gave to a chat is among its tabs, stays where it is, and no agent closes it', async () => {
  // Has no group, so it is the person's own; only the list of given pages connects it to the chat.
  const own: WindowTab = { id: 'own', kind: 'page', url: 'https://form.test/' }
  const window = standAt(here, [page, own])
  const listed = async (given: string[]) => (await actOn(window, { action: 'list', chatId: CHAT }, { given })).tabs?.map(({ id }) => id)
  // Without a gift the chat sees just its own tab. The id `closed` matches no tab and is left out
  // instead of causing an error.
  expect([await listed([]), await listed(['own', 'closed'])]).toEqual([['p'], ['p', 'own']])
  expect(await actOn(window, { action: 'close', chatId: CHAT, tabId: 'own' }, { given: ['own'] })).toHaveProperty('error')
  expect(window.windowTabs.state().tabs.find(({ id }) => id === 'own')).toEqual(own)
})
