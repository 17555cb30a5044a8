/*
 * Runs the search and thread capabilities against a scripted provider and checks both what they
 * send and what they return. A test first connects accounts, then queues the provider's answers,
 * runs a capability through search or thread, and reads the prompt and tool filters back with
 * askedWith. The provider and the recorded activity rows start afresh for each test, so request
 * numbers count from 0 within a test. The last test calls the small parsing helpers directly,
 * without a provider.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import type { CallContext, CallScope, ShellCommandContext } from '../../shell/contracts.ts'
import { CHAT, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { programCommands } from '../command-program/program-commands.ts'
import { createConnectedChat } from '../connected-chat.fixture.ts'
import { nextDay, statusId } from './posts.ts'
import { firstObject } from './search-once.ts'
import { X_CAPABILITIES, xSearch, xThread } from './x-search.ts'

/**
 * Vitest moves vi.mock above the imports, but the mock touches this array only when an activity is
 * recorded, by which time it exists.
 */
const rows: object[] = []
vi.mock('@tesselwick/workspace/lib/activity/requests/record-activity.ts', () => ({
  recordActivity: (call: object, entry: object) => rows.push({ ...call, ...entry }),
}))

let provider: Provider
beforeEach(async () => {
  rows.length = 0
  provider = await startProvider()
})
afterEach(() => provider.stop())

const linkOf = (id: number) => `https://x.com/ada/status/${id}`
/**
 * The brace in the text is never closed. If firstObject counted braces inside strings, it would
 * miss the end of the JSON, and each test that reads posts would fail.
 */
const post = (id: number, date: string) => ({ url: linkOf(id), date, author: 'ada', text: `Post ${id} {with a brace` })
/** xAI's answer: the model's text, and the posts that its search returned. */
const answer = (posts: object[], cited: number[]) => ({
  status: 200,
  body: {
    id: 'r',
    created_at: 1,
    model: 'grok',
    object: 'response',
    status: 'completed',
    output: [
      {
        type: 'message',
        role: 'assistant',
        id: 'm',
        status: 'completed',
        content: [
          {
            type: 'output_text',
            text: `Here they are: ${JSON.stringify({ posts })} Anything else?`,
            annotations: cited.map((id) => ({ type: 'url_citation', url: `https://x.com/i/status/${id}` })),
          },
        ],
      },
    ],
    usage: { input_tokens: 1, output_tokens: 1 },
  },
})

/**
 * Holds only the two ids, so these searches run without an abort signal.
 */
const context = { chatId: CHAT, sessionId: SESSION } as unknown as CallContext
const search = (input: Record<string, unknown>) => Promise.resolve(xSearch.run?.(xSearch.input.parse(input), context))
const thread = (input: Record<string, unknown>) => Promise.resolve(xThread.run?.(xThread.input.parse(input), context))
/**
 * The last input message is the prompt. Stringifying it turns line breaks into a backslash and an
 * n, which is why an expectation below uses String.raw.
 */
const askedWith = (index: number) => {
  const { input, tools } = provider.requests[index].body as { input: { content: unknown; role: string }[]; tools: object[] }
  return { prompt: JSON.stringify(input.at(-1)?.content), tool: tools[0] }
}

test('a search goes further back until it has enough, and only returns posts that were found', async () => {
  await createConnectedChat(provider.address, ['openai', 'grok-account'])
  // The limit is 5. The first page gives 3 and 2, since 99 isn't cited; the second adds 1; the
  // third brings nothing new. So the search ends with three posts after three requests, although a
  // fourth page was allowed.
  provider.answer(
    answer([post(3, '2026-03-03'), post(2, '2026-03-02T10:00:00Z'), post(99, '2026-03-01')], [3, 2]),
    answer([post(2, '2026-03-02T10:00:00Z'), post(1, '2026-03-01')], [2, 1]),
    answer([post(1, '2026-03-01')], [1]),
  )
  const posts = await search({ by: ['@ada'], limit: 5, media: true, query: 'choirs', since: '2026-01-01' })
  expect(posts?.map(({ url }) => url)).toEqual([3, 2, 1].map(linkOf))
  expect(provider.requests).toHaveLength(3)
  expect(askedWith(0)).toMatchObject({
    prompt: expect.stringContaining(
      String.raw`Posts about: choirs\nOnly posts by @ada.\nPosted on or after 2026-01-01.\nNewest first, at most 5 posts.`,
    ),
    tool: { allowed_x_handles: ['ada'], enable_image_understanding: true, from_date: '2026-01-01', type: 'x_search' },
  })
  // The oldest post so far is from 2026-03-02 at 10:00, so the second page includes that day
  // again: the prompt names the day itself and the tool filter the day after.
  expect(askedWith(1)).toMatchObject({ prompt: expect.stringContaining('before 2026-03-02.'), tool: { to_date: '2026-03-03' } })
  expect(rows).toMatchObject(
    Array(3).fill({ connection: { type: 'grok-account' }, kind: 'search', purpose: 'x-search', sessionId: SESSION }),
  )
  // The older post comes first in this answer. Getting post 2 with a limit of 1 shows that posts
  // are sorted before they are cut.
  provider.answer(answer([post(1, '2026-03-01'), post(2, '2026-03-02')], [1, 2]))
  expect(await search({ by: ['ada', 'bo'], limit: 1 })).toMatchObject([{ url: linkOf(2) }])
  expect(askedWith(3).prompt).toContain('The latest posts by @ada, @bo.')
  // A date in words gives no day to continue from, so one request is made although the limit of 20
  // isn't reached: 3 + 1 + 1 makes five in all.
  provider.answer(answer([post(1, 'March 1, 2026')], [1]))
  expect(await search({ by: ['ada'] })).toMatchObject([{ url: linkOf(1) }])
  expect(provider.requests).toHaveLength(5)
})

test('a thread is read from its beginning', async () => {
  await createConnectedChat(provider.address, ['grok-account'])
  // Answered newest first, so the order expected below can only come from the sorting in xThread.
  provider.answer(answer([post(2, '2026-03-02'), post(1, '2026-03-01')], [1, 2]))
  const posts = await thread({ url: linkOf(2) })
  expect(posts?.map(({ url }) => url)).toEqual([1, 2].map(linkOf))
  expect(askedWith(0).prompt).toContain(`The thread of this post: ${linkOf(2)}`)
})

test('an invalid search is refused before any request', async () => {
  // An account is connected, so these refusals come from the checks on the input and not from a
  // missing account.
  await createConnectedChat(provider.address, ['grok-account'])
  await expect(search({ query: ' ' })).rejects.toThrow('search: what to search for? Give words, --from <handle>, or both.')
  await expect(search({ by: ['a'], exclude: ['b'] })).rejects.toThrow("--from and --exclude can't be used together.")
  await expect(thread({ url: 'https://x.com/ada' })).rejects.toThrow(
    'thread: which post? Give its link, https://x.com/<handle>/status/<id>.',
  )
  expect(provider.requests).toEqual([])
})

// Four cases are HTTP errors. The last is a successful answer whose only post has a number as its
// link and lacks the other fields, so it fails the schema and gets the sentence without a status.
test.each([
  [
    { status: 429, body: { error: 'Your team has no Grok subscription.' } },
    /^the Grok account has no Grok subscription, so xAI allows it no/,
  ],
  [{ status: 429, body: { error: 'Slow down.' } }, /^the Grok account hit its usage limit; try again later\. xAI said: .*Slow down\./],
  [
    { status: 403, body: { error: 'Forbidden.' } },
    /^xAI refused the Grok account \(403\)\. .*tesselwick:\/\/settings\/grok-account.*Forbidden/,
  ],
  [{ status: 500, body: 'Oops' }, /^X search failed \(500\): Oops$/],
  [answer([{ url: 1 }], []), /^X search failed: /],
])('xAI’s errors are explained in a sentence for the person (%#)', async (refusal, sentence) => {
  await createConnectedChat(provider.address, ['grok-account'])
  provider.answer(refusal)
  await expect(search({ query: 'choirs' })).rejects.toThrow(sentence)
  // The AI SDK would by default repeat a request after a 429 or 500; a single request shows that
  // this is turned off.
  expect(provider.requests).toHaveLength(1)
})

test('without a Grok account, help leaves the command out, and the command says how to get one', async () => {
  // A function, because the answer has to be worked out again after the second account is
  // connected.
  const isListed = () => programCommands({ role: 'chat' } as CallScope, X_CAPABILITIES).find(({ word }) => word === 'x')?.listed
  // An xAI connection of another type doesn't count: only grok-account makes the command listed.
  await createConnectedChat(provider.address, ['x-ai', 'openai'])
  expect(isListed()).toBe(false)
  await expect(search({ query: 'choirs' })).rejects.toThrow('there is no Grok account to search X with')
  await createConnectedChat(provider.address, ['grok-account'])
  expect(isListed()).toBe(true)
})

test('the command accepts words and handles as agents type them', async () => {
  await createConnectedChat(provider.address, ['grok-account'])
  provider.answer(answer([post(1, '2026-03-01')], [1]))
  const scope = { chatId: CHAT, role: 'chat', sessionId: SESSION } as CallScope
  const x = programCommands(scope, X_CAPABILITIES).find(({ word }) => word === 'x')
  // The words of the query are separate arguments without quotes and must be joined again, while
  // each repeated --from adds a handle to the list.
  const typed = ['search', 'choirs', 'in', 'Ghent', '--from', '@ada', '--from', 'bo', '--limit', '1']
  const said = await x?.command.execute(typed, { cwd: '/', env: new Map(), stdin: new Uint8Array() } as unknown as ShellCommandContext)
  expect(said).toMatchObject({ exitCode: 0, stdout: expect.stringContaining(`@ada  2026-03-01  ${linkOf(1)}\nPost 1`) })
  expect(askedWith(0)).toMatchObject({ prompt: expect.stringContaining('choirs in Ghent'), tool: { allowed_x_handles: ['ada', 'bo'] } })
})

test('links, days and data are read in the form in which they arrive', () => {
  // A query string and a path after the number don't matter; another host, or text that isn't a
  // link, gives undefined.
  const links = ['https://twitter.com/ada/status/12?s=20', 'https://x.com/i/web/status/12/photo/1', 'https://evil.test/a/status/12', 'x']
  expect(links.map(statusId)).toEqual(['12', '12', undefined, undefined])
  // The three cases cross the end of a month, cross the end of a year with a time attached, and
  // pass through text that isn't a date.
  expect(['2026-02-28', '2026-12-31T23:00:00Z', 'soon'].map(nextDay)).toEqual(['2026-03-01', '2027-01-01', 'soon'])
  // The first text has a closing brace and an escaped quote inside a string, and a second object
  // that must be left out. The other two have no complete object, so they come back whole.
  const texts = ['a {"b": "}\\"", "c": {}} {}', 'none', '{"open": {}']
  expect(texts.map(firstObject)).toEqual(['{"b": "}\\"", "c": {}}', 'none', '{"open": {}'])
})
