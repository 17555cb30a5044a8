// The program of `createFakeProgram`: a fake Claude Code. The test decides what its model says.
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { createInterface } from 'node:readline'
import type { FakeNote, FakeReply, FakeScript } from './fake-program.fixture.ts'
import type { HistoryBlock, InputFrame } from './frames.ts'

/**
 * One line of the transcript file, and also one message of the conversation held in memory.
 */
type Entry = { type: 'user' | 'assistant'; uuid: string; message: { role: 'user' | 'assistant'; content: HistoryBlock[] | string } }
type Answer = { subtype: 'success' | 'error'; request_id: string; response?: unknown; error?: string }
/**
 * What can arrive on stdin: messages for the model, requests from the client, and the client's
 * answers to requests that this program sent.
 */
type Line =
  | InputFrame
  | { type: 'control_request'; request_id: string; request: { subtype: string } & Record<string, unknown> }
  | { type: 'control_response'; response: Answer }

const folder = process.env.FAKE_FOLDER ?? ''
const configDir = process.env.CLAUDE_CONFIG_DIR ?? folder
const args = process.argv.slice(2)

/**
 * Reads the file again at each call, so a test can change the script while the process runs. The
 * polling loops of the sign-in depend on that.
 */
const script = () => JSON.parse(readFileSync(path.join(folder, 'script.json'), 'utf8')) as FakeScript
/**
 * Writes synchronously, so a note is in the file before the next step runs, even if that step
 * kills the process.
 */
const note = (each: FakeNote) => appendFileSync(path.join(folder, 'notes.jsonl'), `${JSON.stringify(each)}\n`)
/**
 * Understands only the form `--name=value`. For `model`, the prefix `--model=` has 5 + 3 = 8
 * characters, so `--model=opus` gives `opus`.
 */
const valueOf = (name: string) => args.find((arg) => arg.startsWith(`--${name}=`))?.slice(name.length + 3)
const say = (message: unknown) => void process.stdout.write(`${JSON.stringify(message)}\n`)

const { FAKE_FOLDER: _, ...env } = process.env as Record<string, string>
note({ type: 'start', pid: process.pid, args, cwd: process.cwd(), env })
// The start is noted for this run too. The process then ends by itself, as nothing listens to
// stdin.
if (args[0] === '--version') console.log(`${script().version} (Claude Code)`)
else speak()

function speak() {
  const isKept = !args.includes('--no-session-persistence')
  const sessionId = valueOf('session-id') ?? randomUUID()
  // Each character of the working directory other than an ASCII letter or digit becomes a dash:
  // `/tmp/a.b` gives `-tmp-a-b`. A session is therefore found again only from the same directory
  // and config folder.
  const transcriptOf = (id: string) => path.join(configDir, 'projects', process.cwd().replaceAll(/[^a-zA-Z0-9]/g, '-'), `${id}.jsonl`)
  const entries = resumed(transcriptOf)
  // The requests that `ask` has sent, by id. `take` looks up the matching one when an answer
  // arrives.
  const asked = new Map<string, (answer: Answer) => void>()
  const queue: InputFrame[] = []
  let isAtWork = false
  // True from the arrival of a user message until its turn is about to report its result. A user
  // message that arrives in between is noted as out of order.
  let isHearing = false
  let tools: Promise<void> | undefined
  // The promise runs its function at once, so `signedIn` already resolves `signIn` before any
  // request can call it.
  let signedIn = () => {}
  const signIn = new Promise<void>((resolve) => (signedIn = resolve))

  // A listener for SIGTERM replaces Node's default, which is to exit.
  if (script().isStubborn) process.on('SIGTERM', () => {})
  // Copies the resumed part into this session's own transcript, so a later process can resume this
  // session by its own id.
  for (const entry of entries) keep(entry)

  // Lines are taken without waiting for the one before. A turn at work waits for answers that
  // arrive through this same reader, so waiting here would block it for good.
  createInterface({ input: process.stdin })
    .on('line', (line) => void take(JSON.parse(line) as Line))
    .on('close', () => {
      note({ type: 'end' })
      // The timer keeps the event loop alive after stdin has closed, so only a signal such as
      // SIGKILL ends a stubborn process.
      if (script().isStubborn) setInterval(() => {}, 1000)
      else process.exit()
    })

  function keep(entry: Entry) {
    if (!isKept) return
    mkdirSync(path.dirname(transcriptOf(sessionId)), { recursive: true })
    appendFileSync(transcriptOf(sessionId), `${JSON.stringify({ ...entry, sessionId })}\n`)
  }
  // Returns the entry's uuid so that the message sent to the client can carry the same one. The
  // client can then name it in `--resume-session-at`.
  function add(type: Entry['type'], content: HistoryBlock[] | string, uuid: string = randomUUID()): string {
    const entry: Entry = { type, uuid, message: { role: type, content } }
    entries.push(entry)
    keep(entry)
    return uuid
  }

  async function take(line: Line) {
    if (line.type === 'control_response') return asked.get(line.response.request_id)?.(line.response)
    if (line.type === 'control_request') {
      const answer = (more: object) => say({ type: 'control_response', response: { request_id: line.request_id, ...more } })
      try {
        // A `response` of undefined disappears in `JSON.stringify`, so the answer then has no such
        // key.
        answer({ subtype: 'success', response: await control(line.request) })
      } catch (error) {
        answer({ subtype: 'error', error: (error as Error).message })
      }
      return
    }
    note({ type: 'frame', frame: line })
    // If the next message doesn't wait, Claude Code may handle the two in the wrong order.
    if (line.type === 'user' && isHearing) note({ type: 'out-of-order' })
    if (line.type === 'user') isHearing = true
    queue.push(line)
    // Only the first call works through the queue; later calls just leave their frame there. No
    // `await` stands between finding the queue empty and clearing `isAtWork`, so no frame is left
    // behind.
    if (isAtWork) return
    isAtWork = true
    for (let frame = queue.shift(); frame; frame = queue.shift()) await work(frame)
    isAtWork = false
  }

  async function control(request: { subtype: string } & Record<string, unknown>): Promise<unknown> {
    if (request.subtype === 'initialize') {
      note({ type: 'initialize', request })
      // Not awaited, as the listing needs answers from the client first. `work` waits for it
      // before the first user turn.
      tools = listTools()
      return { models: script().models }
    }
    note({ type: 'control', request })
    switch (request.subtype) {
      case 'set_model':
        model = String(request.model)
        // This request has an answer without a `response`.
        return undefined
      case 'get_context_usage':
        return { rawMaxTokens: script().windows[model] }
      case 'get_usage':
        return script().usage
      case 'claude_authenticate': {
        // Holds the answer back until the script offers a link, looking every 10 ms.
        while (script().hasNoLink) await new Promise((next) => setTimeout(next, 10))
        const state = randomUUID()
        return { manualUrl: `https://claude.test/code?state=${state}`, automaticUrl: `https://claude.test/login?state=${state}` }
      }
      case 'claude_oauth_callback':
        // `take` turns the thrown error into an answer with the subtype `error`. `signIn` stays
        // pending, so another code can still be tried.
        if (request.authorizationCode !== 'good-code') throw new Error('Invalid code')
        signedIn()
        return undefined
      case 'claude_oauth_wait_for_completion': {
        const look = setInterval(() => {
          if (script().isApproved) signedIn()
        }, 10)
        // Continues after either way of signing in: the script's approval, seen by the timer, or a
        // good code from another request.
        await signIn
        clearInterval(look)
        mkdirSync(configDir, { recursive: true })
        writeFileSync(path.join(configDir, 'fake-account.json'), JSON.stringify(script().account))
        return {}
      }
      default:
        throw new Error(`Unsupported: ${request.subtype}`)
    }
  }
  // The functions above may use this although it is declared after them, because no line is read
  // until `speak` has returned.
  let model = valueOf('model') ?? 'default'

  function ask(request: object): Promise<unknown> {
    const id = randomUUID()
    say({ type: 'control_request', request_id: id, request })
    return new Promise((resolve, reject) =>
      asked.set(id, ({ error, response, subtype }) => (subtype === 'success' ? resolve(response) : reject(new Error(error)))),
    )
  }
  // Wraps a JSON-RPC message for the client's tool server in a control request. A notice has no
  // JSON-RPC id, but its control request is still answered and awaited.
  async function askServer(method: string, params?: object, isNotice = false) {
    const message = { jsonrpc: '2.0', method, ...(params && { params }), ...(!isNotice && { id: randomUUID() }) }
    const server_name = Object.keys((JSON.parse(valueOf('mcp-config') ?? '{}') as { mcpServers: object }).mcpServers)[0]
    const answer = (await ask({ subtype: 'mcp_message', server_name, message })) as { mcp_response: { result: unknown; error?: unknown } }
    if (answer.mcp_response.error) throw new Error(JSON.stringify(answer.mcp_response.error))
    return answer.mcp_response.result
  }
  async function listTools() {
    await askServer('initialize', { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'claude-code', version: '1' } })
    await askServer('notifications/initialized', undefined, true)
    note({ type: 'tools', ...((await askServer('tools/list')) as { tools: [] }) })
  }

  async function work(frame: InputFrame) {
    // An assistant message from the client is history: it joins the conversation and gets no
    // result.
    if (frame.type === 'assistant') return void add('assistant', frame.message.content)
    await tools
    say({ type: 'system', subtype: 'init', claude_code_version: script().version, session_id: sessionId })
    add('user', frame.message.content, frame.uuid)
    // A user message that is only history still gets a result, with zero turns. During the short
    // wait `isHearing` stays true, so a client that sends on without waiting for the result is
    // noticed.
    if (frame.shouldQuery === false) {
      await new Promise((resolve) => setTimeout(resolve, 5))
      isHearing = false
      return say({ type: 'result', subtype: 'success', is_error: false, num_turns: 0, result: '' })
    }
    // Each pass is one request to the model. A reply with a tool call, followed by one with text
    // only, ends with `num_turns` 2.
    for (let turns = 1; ; turns++) {
      note({ type: 'asked', conversation: entries.map(({ message }) => message) })
      const isGoingOn = await replyOnce()
      if (isGoingOn) continue
      // Cleared before the result goes out, so a message sent in response to that result counts as
      // in order.
      isHearing = false
      if (isGoingOn === undefined) return
      return say({ type: 'result', subtype: 'success', is_error: false, num_turns: turns, result: '', stop_reason: 'end_turn' })
    }
  }

  /** Returns true if the model has to be asked again, and undefined if the turn failed. */
  async function replyOnce(): Promise<boolean | undefined> {
    // After tool calls the last entry holds their results, so `when` can also match what a tool
    // returned.
    const said = wordsOf(entries.at(-1)?.message.content ?? '')
    // The first match wins, and a reply without `when` matches everything, so replies listed after
    // it are not reached. With no match, `Hello` gets `You said: Hello`.
    const reply: FakeReply = script().replies.find(({ when }) => when === undefined || said.includes(when)) ?? { text: `You said: ${said}` }
    const blocks: HistoryBlock[] = [
      ...(reply.thinking ? [{ type: 'thinking' as const, thinking: reply.thinking, signature: `signed-${reply.thinking.length}` }] : []),
      ...(reply.text ? [{ type: 'text' as const, text: reply.text }] : []),
      ...(reply.search
        ? [{ type: 'tool_use' as const, id: reply.search.id, name: 'WebSearch', input: { query: reply.search.query } }]
        : []),
      ...(reply.calls ?? []).map(({ id, input, name }) => ({ type: 'tool_use' as const, id, name: `mcp__tesselwick__${name}`, input })),
    ]
    const { rateLimit } = script()
    if (rateLimit) say({ type: 'rate_limit_event', rate_limit_info: rateLimit })
    const id = `msg_${randomUUID()}`
    const event = (each: object) => say({ type: 'stream_event', event: each, parent_tool_use_id: null, uuid: randomUUID() })
    const usage = { input_tokens: 10, cache_read_input_tokens: 20, cache_creation_input_tokens: 5, output_tokens: 7 }
    event({ type: 'message_start', message: { id, model, role: 'assistant', content: [], usage } })
    // Each block becomes an entry and an assistant message of its own, all with the same message
    // id. A text and two calls make three entries.
    for (const [index, block] of blocks.entries()) {
      for (const each of eventsOf(block, index)) event(each)
      const uuid = add('assistant', [block])
      say({
        type: 'assistant',
        message: { id, model, role: 'assistant', content: [block], stop_reason: null, usage },
        parent_tool_use_id: null,
        uuid,
      })
    }
    // Comes after the blocks but before `message_stop`, so the client is left with an unfinished
    // message.
    if (reply.trouble) return trouble(reply.trouble)
    if (reply.failure) {
      const { kind, message, status } = reply.failure
      const content = [{ type: 'text', text: message }]
      say({ type: 'assistant', error: kind, message: { id, model: '<synthetic>', role: 'assistant', content }, uuid: randomUUID() })
      // The failure shows in `is_error`, while the subtype remains `success`. `work` sends no
      // second result after this one.
      say({ type: 'result', subtype: 'success', is_error: true, num_turns: 1, result: message, api_error_status: status })
      return undefined
    }
    const called = blocks.some(({ type }) => type === 'tool_use')
    event({ type: 'message_delta', delta: { stop_reason: called ? 'tool_use' : 'end_turn' }, usage })
    event({ type: 'message_stop' })
    return called ? runTools(reply) : false
  }

  async function runTools({ calls = [], search }: FakeReply): Promise<boolean> {
    // The search is answered from the script, without a call to the client's tool server.
    if (search) {
      const { id, query, sources, summary } = search
      const content: HistoryBlock[] = [{ type: 'tool_result', tool_use_id: id, content: [{ type: 'text', text: summary }] }]
      const tool_use_result = { query, durationSeconds: 1.5, results: [summary, { tool_use_id: 'srvtoolu_1', content: sources }] }
      say({ type: 'user', message: { role: 'user', content }, tool_use_result, parent_tool_use_id: null, uuid: add('user', content) })
    }
    // The calls run at the same time, but their results keep the order of the calls and form one
    // user message.
    const results = await Promise.all(
      calls.map(async ({ id, input, name }): Promise<HistoryBlock> => {
        const result = (await askServer('tools/call', { name, arguments: input, _meta: { 'claudecode/toolUseId': id } })) as Extract<
          FakeNote,
          { type: 'tool-result' }
        >['result']
        note({ type: 'tool-result', id, result })
        // An item without text appears as its type in brackets, such as `[image]`.
        const text = result.content.map((item) => item.text ?? `[${item.type}]`).join('\n')
        return { type: 'tool_result', tool_use_id: id, content: [{ type: 'text', text }], is_error: result.isError }
      }),
    )
    if (results.length) {
      say({ type: 'user', message: { role: 'user', content: results }, parent_tool_use_id: null, uuid: add('user', results) })
    }
    // Asked once after all the results. Only an explicit `continue: false` ends the turn; an
    // answer without that key lets the model go on.
    const hook = (await ask({ subtype: 'hook_callback', callback_id: 'after-tools', input: { hook_event_name: 'PostToolBatch' } })) as {
      continue?: boolean
    }
    return hook.continue !== false
  }
}

function resumed(transcriptOf: (id: string) => string): Entry[] {
  const from = valueOf('resume')
  if (!from) return []
  if (!existsSync(transcriptOf(from))) {
    process.stderr.write(`No conversation found with session ID: ${from}\n`)
    process.exit(1)
  }
  try {
    const entries = readFileSync(transcriptOf(from), 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line) as Entry)
    // Keeps the entries up to and including the named one: found at index 2, it leaves three. If
    // the uuid is unknown or not given, the index is -1 and the history is empty.
    return entries.slice(0, entries.findIndex(({ uuid }) => uuid === valueOf('resume-session-at')) + 1)
  } catch {
    // Like Claude Code, treats an unreadable transcript as an empty one.
    return []
  }
}

/**
 * Yields the stream events for one block, between a start that holds no content yet and a stop.
 */
function* eventsOf(block: HistoryBlock, index: number) {
  const delta = (each: object) => ({ type: 'content_block_delta', index, delta: each })
  if (block.type === 'text') {
    yield { type: 'content_block_start', index, content_block: { type: 'text', text: '' } }
    // Sends the text in two pieces, so the client has to join them: `Hello` arrives as `Hel` and
    // `lo`.
    const half = Math.ceil(block.text.length / 2)
    for (const text of [block.text.slice(0, half), block.text.slice(half)]) yield delta({ type: 'text_delta', text })
  } else if (block.type === 'thinking') {
    yield { type: 'content_block_start', index, content_block: { type: 'thinking', thinking: '', signature: '' } }
    yield delta({ type: 'thinking_delta', thinking: block.thinking })
    yield delta({ type: 'signature_delta', signature: block.signature })
  } else if (block.type === 'tool_use') {
    yield { type: 'content_block_start', index, content_block: { ...block, input: {} } }
    yield delta({ type: 'input_json_delta', partial_json: JSON.stringify(block.input) })
  }
  yield { type: 'content_block_stop', index }
}

/**
 * Acts out one kind of breakdown. No kind returns to the turn, so the queue stays blocked until
 * the process ends.
 */
async function trouble(kind: NonNullable<FakeReply['trouble']>): Promise<undefined> {
  if (kind === 'dies') {
    process.stderr.write('Out of luck\n')
    process.kill(process.pid, 'SIGKILL')
  }
  // Exits only once the write has finished, so the half line isn't lost with the process.
  if (kind === 'half-line') process.stdout.write('{"type":"assistant","mess', () => process.exit(1))
  if (kind === 'damaged-line') process.stdout.write('{"type":"assistant","mess\n')
  // Writes 100 MiB without a line break, so a reader that waits for the end of the line has to
  // hold it all.
  if (kind === 'long-line') for (let count = 0; count < 100; count++) await written('x'.repeat(1024 * 1024))
  if (kind === 'floods') {
    const event = { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'x'.repeat(100_000) } }
    // Waits for each write, so the flood follows the reader's pace and doesn't pile up in this
    // process.
    for (;;) await written(`${JSON.stringify({ type: 'stream_event', event })}\n`)
  }
  // Hangs without an answer, and the timer keeps the process alive.
  return new Promise(() => setInterval(() => {}, 1000))
}

const written = (text: string) => new Promise((resolve) => process.stdout.write(text, resolve))

/**
 * Joins the text of a message, including text inside tool results. Other blocks add an empty line.
 */
function wordsOf(content: HistoryBlock[] | string): string {
  if (typeof content === 'string') return content
  return content
    .map((block) => (block.type === 'text' ? block.text : block.type === 'tool_result' ? wordsOf(block.content) : ''))
    .join('\n')
}
