/*
 * Shows the chat pane in a page of its own, with a scripted server that runs in the same page. The
 * server answers from the array `rows`; a change replaces a row there and is then sent to the list
 * through the live stream, like a change from elsewhere. Requests can be held back or made to fail
 * through functions on the global object, which is also where the tests read what was opened and
 * saved. The server has to be set up before the pane is imported, and a scene fills `rows` before
 * it draws the pane.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import type { ChatListEvent, ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { LucideProvider } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { z } from 'zod'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import type { WindowContextValue } from '../../../common/tabs/context.ts'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/** The tests set a fixed time, so that "Today" stays right. */
const now = Date.now()

/**
 * The state of the scripted server, shared by the whole page. `rev` grows by one with every
 * change.
 */
let rev = 0
let rows: ChatListRow[] = []
let isFailing = false
/**
 * Does nothing until the list subscribes. A change made before that isn't lost, because the stream
 * starts with a snapshot of the current rows.
 */
let tell: (event: ChatListEvent) => void = () => {}
/**
 * The functions that let waiting requests go on, filled while `isSlow` is set.
 */
const held: (() => void)[] = []
let isSlow = false

/**
 * Ids come from the number of rows so far, so a chat has to be added to `rows` before the next one
 * is made, or two would share an id. The first gets `chat-1` and `session-000001`. `more` comes
 * last and therefore replaces any default.
 */
function chatOf(title: string, minutesAgo: number, more: Partial<ChatListRow> = {}): ChatListRow {
  const at = now - minutesAgo * MINUTE
  const number = rows.length + 1
  return {
    id: `chat-${number}` as ChatId,
    sessionId: `session-${String(number).padStart(6, '0')}` as SessionId,
    title,
    titled: true,
    titleByApp: true,
    archived: false,
    starred: false,
    unread: false,
    unreadByUser: false,
    createdAt: at,
    updatedAt: at,
    lastUserMessageAt: at,
    firstAsk: title,
    latest: { at, kind: 'reply', text: `Here is what I found about ${title.toLowerCase()}.` },
    status: 'idle',
    working: false,
    ownWorking: false,
    runningTasks: [],
    holds: { apps: [], files: [], sites: [] },
    ...more,
  }
}
/**
 * Meant to be spread into the fields of a chat. The reply's time is `now` whatever the age of the
 * chat, which depends on `lastUserMessageAt`.
 */
const reply = (text: string) => ({ latest: { at: now, kind: 'reply' as const, text } })

/** Changes rows like the main process does, and returns the position that includes the change. */
function change(id: string, fields: Partial<ChatListRow>) {
  // Makes a new array and a new row, so a snapshot that was handed out earlier doesn't change
  // afterwards. The event covers the step from `from` to `rev`, for example 0 to 1 for the first
  // change. An unknown id still counts as a step, but with no rows in it.
  rows = rows.map((row) => (row.id === id ? { ...row, ...fields } : row))
  const from = rev
  rev += 1
  tell({ kind: 'change', epoch: 'one', from, rev, removed: [], upserts: rows.filter((row) => row.id === id) })
  return { at: { epoch: 'one', rev } }
}
/**
 * Builds the handler for one kind of change. It waits first and checks for failure afterwards, so
 * what counts is whether requests fail at the moment when they are let go. A failed one leaves the
 * row as it was.
 */
const changing = (fieldsOf: (input: { starred?: boolean; title?: string }) => Partial<ChatListRow>) =>
  os.input(z.object({ id: z.string(), starred: z.boolean().optional(), title: z.string().optional() })).handler(async ({ input }) => {
    if (isSlow) await new Promise<void>((resolve) => held.push(resolve))
    if (isFailing) throw new Error('The disk is full')
    return change(input.id, fieldsOf(input))
  })

/** The titles that the app suggests for a chat, in order. */
const names = ['Soup for eleven people', 'Leek soup']
const saved: unknown[] = []

/** The topics that a model would recognise, each with a word from the chat's title. */
const MEANT: Readonly<Record<string, string>> = { kitchen: 'Soup', savings: 'boiler' }
const meanings: string[] = []
/**
 * Answers 1 for a question that fits the search and 0 for the others; the key `meaningful` gets 1
 * for every search. For "kitchen" the word is "Soup", so a question that names "Soup for eleven
 * people" gets 1. A search that isn't in `MEANT` looks for "no chat" instead, which is there to
 * fit nothing. The search is noted before the wait, so a test can tell that it was asked while the
 * answer is held back.
 */
const answerMeaning = os
  .input(z.object({ questions: z.record(z.string(), z.object({ instructions: z.string() })), state: z.object({ search: z.string() }) }))
  .handler(async ({ input: { questions, state } }) => {
    meanings.push(state.search)
    if (isSlow) await new Promise<void>((resolve) => held.push(resolve))
    const fits = ([key, { instructions }]: [string, { instructions: string }]) =>
      [key, { noul: key === 'meaningful' || instructions.includes(MEANT[state.search] ?? 'no chat') ? 1 : 0 }] as const
    return { answers: Object.fromEntries(Object.entries(questions).map(fits)), model: 'test' }
  })

serveInPage({
  utils: {
    saveTextFile: os.input(z.unknown()).handler(({ input }) => {
      saved.push(input)
      return { status: 'saved', path: '/home/ann/Downloads/Soup.md' }
    }),
  },
  workspace: {
    decision: { available: os.handler(() => true), ask: answerMeaning },
    chats: {
      archive: changing(() => ({ archived: true })),
      unarchive: changing(() => ({ archived: false })),
      rename: changing(({ title = '' }) => ({ title })),
      read: changing(() => ({ unread: false })),
      markUnread: changing(() => ({ unread: true })),
      setStarred: changing(({ starred }) => ({ starred })),
      handOff: os.handler(() => 'This is a chat'),
      markdown: os.handler(() => ({ fileName: 'Soup.md', markdown: '# Soup' })),
      retitle: os.input(z.object({ id: z.string() })).handler(async ({ input: { id } }) => {
        if (isSlow) await new Promise<void>((resolve) => held.push(resolve))
        // Takes the next suggestion, so each is given once. When none is left, the empty answer
        // stands for having nothing to name the chat from, and no row changes.
        const title = names.shift()
        return title === undefined ? {} : { title, listed: change(id, { title }).at }
      }),
      search: os.input(z.object({ words: z.string() })).handler(({ input: { words } }) => {
        // Knows a single word, and finds the chat by its current title. Every other search comes
        // back empty but complete.
        const choir = rows.find(({ title }) => title.includes('Choir'))
        return { found: new Map(choir && words === 'zucchini' ? [[choir.id, 'Bring a zucchini']] : []), isWhole: true }
      }),
      live: {
        rows: os.handler(async function* () {
          // A queue that begins with everything there is, followed by the changes as they happen.
          // When it is empty, the loop sleeps until `tell` adds an event and wakes it. Several
          // events in a row are kept and sent in order. `tell` belongs to the latest subscriber,
          // so an earlier stream gets no more changes.
          const events: ChatListEvent[] = [{ kind: 'snapshot', epoch: 'one', rev, rows }]
          let wake = () => {}
          tell = (event) => {
            events.push(event)
            wake()
          }
          for (;;) {
            const event = events.shift()
            if (event) yield event
            else await new Promise<void>((resolve) => (wake = resolve))
          }
        }),
      },
    },
  },
})
Object.assign(globalThis, {
  change,
  meanings,
  saved,
  setFailing: (fails: boolean) => (isFailing = fails),
  setSlow(slow: boolean) {
    isSlow = slow
    // Lets go of all waiting requests, whichever value is set. `splice` empties the array first,
    // so none is released twice.
    for (const go of held.splice(0)) go()
  },
})

/**
 * Imported here and not at the top, because static imports run before any code of the module, and
 * so before `serveInPage`.
 */
const { ChatPane } = await import('./chat-pane.tsx')
const { WindowContext } = await import('../../../common/tabs/context.ts')
const { ChatName } = await import('./name/chat-name.tsx')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')

/**
 * The tests empty this same array in place, so it must not be replaced by a new one.
 */
const opened: string[] = []
Object.assign(globalThis, { opened })

const client = new QueryClient()
/**
 * Notes the names of the options and not their values or the address: `{ behind: true, newTab:
 * true }` becomes "behind newTab".
 */
const openScreen: WindowContextValue['openScreen'] = (_href, options) => opened.push(Object.keys(options ?? {}).join(' '))
/**
 * Hides the browser's `window` in this module, which is why globals are set through `globalThis`.
 */
const window = { openPage() {}, openPath() {}, openScreen }
const Window = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <WindowContext value={window}>
        <TooltipProvider>
          {children}
          <Toaster />
        </TooltipProvider>
      </WindowContext>
    </LucideProvider>
  </QueryClientProvider>
)

function Inbox({ isOpen = true, width = 296 }: { isOpen?: boolean; width?: number }) {
  // Keeps the row as it was when the chat was opened. The first row is read on the first render,
  // so `rows` must be filled by then.
  const [chat, setChat] = useState<ChatListRow | undefined>(isOpen ? rows[0] : undefined)
  // Opens a chat from outside the list.
  useEffect(() => void Object.assign(globalThis, { show: (id: string) => setChat(rows.find((row) => row.id === id)) }), [])
  return (
    <div className="flex h-full bg-shell text-sm text-foreground">
      <div style={{ width }}>
        <ChatPane
          onNew={() => opened.push('new')}
          onOpen={(row) => {
            opened.push(row.title)
            setChat(row)
          }}
          onPopOut={(row) => opened.push(`${row.title} in a small window`)}
          openChat={chat?.id}
        />
      </div>
      <main className="min-w-0 flex-1 border-l border-border bg-background p-2" data-app-tab-active>
        {chat && <ChatName chat={chat} />}
        <div aria-label="Message" className="mt-80 h-8 outline-none" contentEditable data-keyboard-home="1" role="textbox" />
      </main>
    </div>
  )
}

/**
 * The order gives the chats their ids, and tests refer to `chat-1`, `chat-2`, `chat-3`, `chat-5`
 * and `chat-8`. A new chat therefore belongs at the end.
 */
function someChats() {
  const add = (...chat: Parameters<typeof chatOf>) => rows.push(chatOf(...chat))
  add('Choir tour budget', 2, {
    status: 'working',
    working: true,
    ownWorking: true,
    latest: { at: now, kind: 'step', text: 'Putting the coach and the hostel into the budget' },
  })
  add('Letter to the landlord', 30, {
    unread: true,
    ...reply('I’ve written the letter and listed the photos in the order you took them. Two of them have no date.'),
  })
  add('Sort the scanned receipts', 45, {
    status: 'waiting',
    latest: { at: now, kind: 'question', text: 'Delete 62 files from “Scans”?' },
  })
  add('Which dentist has Saturday hours', 60, reply('Three are within walking distance. Only one takes new patients before March.'))
  add('Thursday’s meeting', DAY / MINUTE, reply('You agreed on four things. Jonas sends the room plan by Tuesday.'))
  // `DAY / MINUTE` is 1440, a day in minutes. With 20 more this chat comes right after "Thursday’s
  // meeting".
  add('Soup for eleven people', DAY / MINUTE + 20, {
    status: 'failed',
    ...reply('For eleven, take 1.4 kg of leeks and leave the cream as it is.'),
  })
  add('Fahrplan nach İstanbul und zurück nach Görlitz mit dem Nachtzug', (2 * DAY) / MINUTE, reply('Der Zug um 07:28 ist direkt.'))
  add('Text for the programme', (2 * DAY) / MINUTE + 30, reply('Here are two versions. The shorter one fits the folded card.'))
  // More than a week old, so its heading is a date and not a weekday.
  add('What a boiler costs', (9 * DAY) / MINUTE, reply('Over ten years the heat pump comes out 1,900 cheaper, if prices hold.'))
  add('Tax papers of last year', (3 * DAY) / MINUTE, { archived: true })
}

/**
 * The zoom also enlarges the height, so that is divided by it first: at 1.5 the box is two thirds
 * of the window high and fills it exactly once enlarged.
 */
const Shown = ({ isOpen, width, zoom = 1 }: { isOpen?: boolean; width?: number; zoom?: number }) => (
  <AppZoomContext value={zoom}>
    <div style={{ zoom, height: `calc(100vh / ${zoom})` }}>
      <Window>
        <Inbox isOpen={isOpen} width={width} />
      </Window>
    </div>
  </AppZoomContext>
)
/**
 * Fills `rows` during the first render and leaves them alone after that, or each render would add
 * the chats again. Since the rows are shared, a page can show one kind of scene.
 */
const scene = (fill: () => void, props: Parameters<typeof Shown>[0] = {}) =>
  function Scene() {
    if (!rows.length) fill()
    return <Shown {...props} />
  }

export const Chats = scene(someChats)
export const NarrowChats = scene(someChats, { width: 224 })
export const WideChats = scene(someChats, { width: 416 })
export const ZoomedChats = scene(someChats, { width: 296, zoom: 1.5 })
export const NoChats = scene(() => {}, { isOpen: false })
/**
 * One chat for every half hour, so 48 a day and about 208 days for 10,000 chats. The word "number"
 * is only in the first question and not in the title, which lets a search show that it looks there
 * too.
 */
const numbered = (count: number) =>
  scene(
    () => {
      for (let index = 0; index < count; index++)
        rows.push(
          chatOf(`Chat ${index}`, index * 30, {
            firstAsk: `What about number ${index}? `.repeat(10),
            unread: index % 7 === 0,
            ...reply(`Something longer that was said of ${index}, so that there is text to search. `.repeat(4)),
          }),
        )
    },
    { isOpen: false },
  )
export const ManyChats = numbered(10_000)
export const FewChats = numbered(100)
