/*
 * Searches the web with one JSON-RPC call over HTTP and turns the service's text into excerpts
 * with their addresses. A request ends as found, failed or rate-limited, and only the last is
 * tried again, once, after a pause. Failures to reach or understand the service are passed on as
 * values, and `searchWithKeyless` turns them into a message for the caller. The answer is
 * unwrapped in two steps: first the JSON, which may sit in an event stream, then the blocks of
 * plain text inside it.
 */
import { z } from 'zod'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { readText } from '../../base/files/read-text.ts'
import { waited } from './platform-search.ts'
import type { SearchAnswer, SearchCall } from './search-results.ts'
import type { ExcerptSource } from './search-text.ts'

const ENDPOINT = 'https://mcp.exa.ai/mcp'
const NUM_RESULTS = 8
const RETRY_DELAY_MS = 2000
/**
 * Holds for each request, not for the whole search: with the pause and a second request, a search
 * can take about 62 seconds.
 */
const TIMEOUT_MS = 30_000
const MAX_ANSWER_BYTES = 2 * 1024 * 1024
const RATE_LIMITED = 'The free web search is at its limit for now.'

type KeylessService = { endpoint: string; retryDelayMs: number }
const PUBLIC_SERVICE: KeylessService = { endpoint: ENDPOINT, retryDelayMs: RETRY_DELAY_MS }

/**
 * `rate-limited` is kept apart from `failed` because only it leads to a second request.
 */
type Answer = { kind: 'failed'; message: string } | { kind: 'found'; sources: ExcerptSource[] } | { kind: 'rate-limited' }

/** Searches with a public service that needs neither a key nor an account. */
export async function searchWithKeyless(call: Pick<SearchCall, 'query' | 'signal'>, service = PUBLIC_SERVICE): Promise<SearchAnswer> {
  const answer = await searchKeyless(call, service)
  if (answer.kind === 'found') return { ok: true, results: { kind: 'excerpts', sources: answer.sources } }
  const sentence = answer.kind === 'rate-limited' ? RATE_LIMITED : answer.message
  // The type is the same for each failure, also for one of the network. What went wrong stands
  // only in the message.
  return {
    ok: false,
    errorMessage: `${sentence} Try again in a moment, or sign in to Tesselwick to search the web.`,
    errorType: 'not-authenticated',
  }
}

async function searchKeyless(call: Pick<SearchCall, 'query' | 'signal'>, service: KeylessService): Promise<Answer> {
  const first = await requestKeylessSearch(call, service)
  // If the wait doesn't run to its end, the first answer stands. The second answer is returned
  // whatever it is, so there are at most two requests.
  if (first.kind !== 'rate-limited' || !(await waited(service.retryDelayMs, call.signal))) return first
  return requestKeylessSearch(call, service)
}

const failed = (message: string): Answer => ({ kind: 'failed', message })

async function requestKeylessSearch(
  { query, signal }: Pick<SearchCall, 'query' | 'signal'>,
  { endpoint }: KeylessService,
): Promise<Answer> {
  let body: string
  try {
    // A redirect makes `fetch` reject, so it ends in the `catch` like a lost connection. The
    // signal covers the reading of the body too, and fires on the caller's abort or the timeout,
    // whichever comes first.
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: {
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        'user-agent': `Tesselwick/${getWorkspaceConfig().appVersion}`,
      },
      body: JSON.stringify({
        id: 1,
        jsonrpc: '2.0',
        method: 'tools/call',
        params: { arguments: { numResults: NUM_RESULTS, query }, name: 'web_search_exa' },
      }),
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    })
    if (!response.ok) {
      // The body is not needed, but left unread it could keep the connection occupied.
      await response.body?.cancel()
      return response.status === 429 ? { kind: 'rate-limited' } : failed(`The free web search failed with status ${response.status}.`)
    }
    body = await readText(response, MAX_ANSWER_BYTES)
  } catch (error) {
    return failed(`The free web search could not be reached: ${error instanceof Error ? error.message : 'unknown error'}.`)
  }
  const answer = readAnswer(body)
  if (!answer) return failed('The free web search returned an unexpected response.')
  // JSON-RPC reports its errors in the body, so one can arrive with a successful HTTP status.
  if ('error' in answer) return failed(answer.error.message)
  const { _meta, content, isError } = answer.result
  // The limit can also be reported inside a successful response. This has to be checked before
  // `isError`, or a limited answer marked as an error would count as failed and not be tried
  // again.
  if (_meta?.['ai.exa/rateLimited'] === true) return { kind: 'rate-limited' }
  const text = content.flatMap((part) => part.text ?? []).join('\n')
  if (isError) return failed(text)
  const sources = parseResults(text)
  // No sources is a valid result if the text is blank or says that nothing was found. Any other
  // text without a readable page means that the format is not the expected one.
  if (!sources.length && text.trim() && !text.startsWith('No search results found'))
    return failed("The free web search answered in a form this build can't read.")
  return { kind: 'found', sources }
}

const AnswerSchema = z.union([
  z.object({ error: z.object({ message: z.string() }) }),
  z.object({
    result: z.object({
      _meta: z.record(z.string(), z.unknown()).optional(),
      content: z.array(z.looseObject({ text: z.string().optional() })),
      isError: z.boolean().optional(),
    }),
  }),
])

/** Reads the service's answer. It may come as plain JSON or as an event in a stream, after events that report progress. */
function readAnswer(body: string): z.infer<typeof AnswerSchema> | undefined {
  // Blank lines separate events, and the `data:` lines of one event belong together. The space
  // that usually follows `data:` is kept, since `JSON.parse` ignores it.
  const events = body.split(/\r?\n\r?\n/).map((event) =>
    event
      .split(/\r?\n/)
      .flatMap((line) => (line.startsWith('data:') ? line.slice(5) : []))
      .join('\n'),
  )
  // The whole body comes first, for an answer in plain JSON. A stream fails to parse there, and
  // then its events are tried in order; those about progress have neither `error` nor `result` and
  // are passed over.
  for (const text of [body, ...events]) {
    try {
      const answer = AnswerSchema.safeParse(JSON.parse(text))
      if (answer.success) return answer.data
    } catch {
      // This event isn't the answer.
    }
  }
  return undefined
}

/** Returns the pages in the service's text, without those that have no address. */
export function parseResults(text: string): ExcerptSource[] {
  // A rule of dashes only separates pages if a title follows, so one within a page's text doesn't
  // split it. The lookahead leaves `Title: ` in the next block.
  return text.split(/\n+---\n+(?=Title: )/).flatMap((block) => {
    const lines = block.split('\n')
    const from = lines.findIndex((line) => line.trim() === 'Highlights:' || line.startsWith('Text: '))
    const head = from < 0 ? lines : lines.slice(0, from)
    // Looks only above the passages, so a line of the page's text that begins with `URL:` isn't
    // mistaken for its address. A blank value counts as missing.
    const valueOf = (name: string) =>
      head
        .find((line) => line.startsWith(`${name}:`))
        ?.slice(name.length + 1)
        .trim() || undefined
    const url = valueOf('URL')
    if (!url) return []
    // `Text: Hello` followed by `world` becomes `Hello` and `world` on two lines. After
    // `Highlights:` the passages begin on the next line.
    const passages = from < 0 ? [] : [lines[from].startsWith('Text: ') ? lines[from].slice('Text: '.length) : '', ...lines.slice(from + 1)]
    const [author, publishedDate, title] = [valueOf('Author'), valueOf('Published'), valueOf('Title')]
    return {
      ...(author !== undefined && { author }),
      ...(publishedDate !== undefined && { publishedDate }),
      text: passages.join('\n').trim(),
      ...(title !== undefined && { title }),
      url,
    }
  })
}
