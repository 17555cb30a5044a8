/*
 * Renders the activity page over two made-up logs that are answered within the browser page
 * itself. A test steers and watches it through `window.activity`: it sets `fails`, reads `asked`
 * and `removed`, and calls `clear`. The handlers are registered before the page's modules are
 * imported, and both logs run from newest to oldest, which the paging relies on.
 */
import { os } from '@orpc/server'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { useEffect, useState } from 'react'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'
import type { ListedRequest } from './timeline/timeline.ts'

const MINUTE = 60_000
const now = Date.now()

declare global {
  interface Window {
    activity: { fails: boolean; asked: number; removed: unknown[]; clear: () => void }
  }
}
window.activity = { fails: false, asked: 0, removed: [], clear: () => {} }
/**
 * The same object as on the window, so the handlers see what a test sets on it. A test must change
 * its fields and not put another object in its place.
 */
const given = window.activity

/** One action every ten minutes for months and, between them, two requests of a chat. */
const COUNT = 60 * 144
/**
 * Places 249, 499 and so on are the 'Needle' errors, 34 among 8640 actions. The first lies 2490
 * minutes back, so a search has to read well past the first page.
 */
const actionAt = (place: number): PersonAction => {
  const at = new Date(now - place * 10 * MINUTE).toISOString()
  return place % 250 === 249 ? { kind: 'error', message: 'Needle', at } : { kind: 'trash', paths: [`/home/ann/${place}.txt`], at }
}
/**
 * Places 0 and 1 are 4 and 5 minutes old and share chat-0; places 2 and 3 are 14 and 15 minutes
 * old. Ids fall with age, from r10000000 to r09999999, and the padding lets them be compared as
 * strings.
 */
const requestAt = (place: number) =>
  ({
    id: `r${String(1e7 - place).padStart(8, '0')}`,
    startedAt: now - (Math.floor(place / 2) * 10 + 4 + (place % 2)) * MINUTE,
    durationMs: 2000,
    status: 'finished',
    chatId: `chat-${place >> 1}`,
    chatTitle: `Chat ${place >> 1}`,
    purpose: 'chat',
    sessionId: null,
    surface: null,
    connectionName: 'Mine',
    connectionType: 'openai',
    error: null,
    imageQuality: null,
    modelRequested: 'gpt-5',
    modelServed: null,
    totalTokens: 18_200,
  }) as ListedRequest

type Asked = { limit: number; skip?: number; since?: number; until?: number; before?: { id: string; startedAt: number } }
const procedure = <Answer,>(answer: (input: never) => Answer) =>
  os.errors({ STORAGE_ERROR: {} }).handler(({ errors, input }) => {
    // Counted before the failure, so `asked` includes the calls that failed.
    given.asked++
    if (given.fails) throw errors.STORAGE_ERROR({ message: 'The disk sleeps.' })
    return answer(input as never)
  })
/** Starts with the first item that is at least this old. */
const pageOf = <Item,>(
  all: readonly Item[],
  isOlder: (item: Item) => boolean,
  { limit, since = 0, skip = 0 }: Asked,
  timeOf: (item: Item) => number,
) => {
  // As the list runs from new to old, everything after the first match is old enough too. Without
  // a match this is -1, which must not reach `slice`, where it would count from the end.
  const start = all.findIndex(isOlder)
  const page = start < 0 ? [] : all.slice(start + skip, start + skip + limit)
  // `since` is applied after the page is cut, so a page that crosses it comes back shorter than
  // `limit`.
  return page.filter((item) => timeOf(item) >= since)
}
const ACTIONS = Array.from({ length: COUNT }, (_, place) => actionAt(place))
const REQUESTS = Array.from({ length: 2 * COUNT }, (_, place) => requestAt(place))

serveInPage({
  activity: {
    actions: procedure((asked: Asked) => {
      const timeOf = ({ at }: PersonAction) => Date.parse(at)
      const actions = pageOf(ACTIONS, (action) => timeOf(action) <= (asked.until ?? Infinity), asked, timeOf)
      const last = actions.length < asked.limit ? undefined : actions.at(-1)
      // `until` includes its own moment, so the next page would start with the last action again,
      // and `skip: 1` steps over it. A page shorter than `limit` ends the log. If the last page is
      // exactly full, one empty page follows.
      return { actions, more: last !== undefined, ...(last && { next: { until: timeOf(last), skip: 1 } }) }
    }),
    requests: procedure((asked: Asked) => {
      const { before } = asked
      // Two requests may start at the same moment, so the id decides between them.
      const isOlder = ({ id, startedAt }: ListedRequest) =>
        !before || startedAt < before.startedAt || (startedAt === before.startedAt && id < before.id)
      return pageOf(REQUESTS, isOlder, asked, ({ startedAt }) => startedAt)
    }),
    live: {
      cleared: os.handler(async function* () {
        yield 0
        // The stream waits here until a test calls `clear`.
        await new Promise<void>((resolve) => (given.clear = resolve))
        // Emptied in place, as the handlers read these same arrays, and before the 1 is sent, so
        // that a read made in answer to it finds nothing.
        for (const log of [ACTIONS, REQUESTS]) log.length = 0
        yield 1
      }),
    },
    remove: procedure((asked: unknown) => {
      // Only notes what was asked. The logs still hold the entry afterwards.
      given.removed.push(asked)
      return { requestsKept: 0 }
    }),
  },
})
/**
 * Imported only now because static imports would be evaluated before `serveInPage` has run.
 */
const { QueryClientProvider } = await import('@tanstack/react-query')
const { sharedQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { installKeyboardHome } = await import('../../kit/keyboard-focus/install-keyboard-home.ts')
const { FileSystemIconSpriteSheet } = await import('../../common/file-visuals/sprite-sheet.tsx')
const { ThemeProvider } = await import('../../common/base/theme-provider.tsx')
const { ActivityPage } = await import('./activity-page.tsx')

/** The whole screen as in a window, with its address in a separate box. */
export function Screen() {
  const [search, setSearch] = useState<Partial<Parameters<typeof ActivityPage>[0]>>({})
  // `JSON.stringify` leaves out undefined values, so with no open row the box has no `item` at
  // all.
  const { item, q = '', show } = search
  useEffect(installKeyboardHome, [])
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <ThemeProvider>
        <FileSystemIconSpriteSheet />
        <div className="h-150 w-250" data-app-tab-active>
          <ActivityPage
            item={item}
            onSearch={(change) => setSearch((before) => ({ ...before, ...change }) as typeof search)}
            q={q}
            show={show}
          />
        </div>
        <output>{JSON.stringify({ item, q, show })}</output>
      </ThemeProvider>
    </QueryClientProvider>
  )
}
