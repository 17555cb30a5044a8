import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { createFakeProgram, type FakeProgram, type FakeScript } from '../driver/fake-program.fixture.ts'
import type { ClaudeCodeMessage } from '../driver/messages.ts'
import { ClaudeCodeSession } from './claude-code-session.ts'
import { claudeCodeEnvironment } from './environment.ts'
import type { PromptMessage, ToolResultPart } from './prompt.ts'
import { nextMessage } from './read-messages.ts'
import type { ClaudeCodeShape, ClaudeCodeTranscript } from './shape.ts'

const open: ClaudeCodeSession[] = []
afterEach(() => {
  // `splice(0)` empties the list while handing over its sessions, so the next test starts with
  // none. Closing a session that a test has already closed does nothing.
  for (const session of open.splice(0)) session.close()
})

const said = (text: string): PromptMessage => ({ role: 'user', content: [{ type: 'text', text }] })
const resultOf = (toolCallId: string, value: string): ToolResultPart => ({
  type: 'tool-result',
  toolCallId,
  toolName: 'look',
  output: { type: 'text', value },
})
/**
 * The schema leaves out `type` on purpose: the first test expects the tool server to add `type:
 * 'object'`.
 */
const look = { name: 'look', description: 'Looks', inputSchema: { properties: { at: { type: 'string' } } } }

function start(
  script: Partial<FakeScript> = {},
  more: Partial<ClaudeCodeShape> & { transcript?: ClaudeCodeTranscript; idleMs?: number } = {},
) {
  // Each call gets its own folder, so the notes and transcripts of one test can't show up in
  // another.
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  const program = createFakeProgram(folder, script)
  return { program, configDir: path.join(folder, 'config'), session: begin(program, path.join(folder, 'config'), more) }
}

/**
 * Separate from `start` so that several sessions can share one program and configuration folder,
 * as a branch and its original must.
 */
function begin(
  { executablePath }: FakeProgram,
  configDir: string,
  { idleMs, transcript, ...shape }: Partial<ClaudeCodeShape> & { transcript?: ClaudeCodeTranscript; idleMs?: number } = {},
) {
  // `shape` comes last, so a test can replace any default, such as the path of the program.
  const whole = { executablePath, configDir, modelId: 'opus', systemPrompt: 'Be kind.', builtInTools: [], tools: [look], ...shape }
  const session = new ClaudeCodeSession('slot', whole, () => {}, transcript, { idleMs })
  open.push(session)
  return session
}

/** Reads until a reply has ended, and returns its text. */
async function reply(session: ClaudeCodeSession): Promise<string> {
  let text = ''
  for (;;) {
    const message = await nextMessage(session)
    if (message.type === 'assistant') text += textOf(message)
    // Stops at the end of the model's message, not of the turn. After a reply with tool calls the
    // turn is still open, and `endOfTurn` would wait for results that nobody has given yet.
    if (message.type === 'stream_event' && message.event.type === 'message_stop') return text
  }
}
/**
 * Blocks without text, such as tool calls, count as empty.
 */
const textOf = ({ message }: Extract<ClaudeCodeMessage, { type: 'assistant' }>) =>
  message.content.map(({ text }) => (typeof text === 'string' ? text : '')).join('')

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered. It throws if there is no such process, which the `catch` turns
    // into `false`.
    process.kill(pid, 0)
    // Where nothing collects it, a killed orphan stays as a zombie.
    return process.platform !== 'linux' || !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(' Z ')
  } catch {
    return false
  }
}

/**
 * Also consumes the `result` message, so the next read belongs to the next turn. Rejects if the
 * program exits first.
 */
async function endOfTurn(session: ClaudeCodeSession) {
  while ((await nextMessage(session)).type !== 'result');
}

test('a process continues from turn to turn, and gets nothing that others on the computer can read', async () => {
  const { configDir, program, session } = start({}, { builtInTools: ['WebSearch'], effort: 'high' })
  await session.continueWith({ type: 'turn', messages: [said('Hello')] })
  expect(await reply(session)).toBe('You said: Hello')
  await endOfTurn(session)
  await session.continueWith({ type: 'turn', messages: [said('And now?'), { role: 'system', content: 'It rains.' }] })
  expect(await reply(session)).toBe('You said: And now?\nIt rains.')

  const [{ args, cwd, env }, ...others] = program.notesOf('start')
  // A second start would appear here, so this shows that both turns used the same process.
  expect(others).toEqual([])
  // Other users of a computer can list the arguments of its processes. The system prompt therefore
  // travels in the `initialize` request, which is checked below.
  expect(args.join(' ')).not.toMatch(/Be kind|Hello|key|token/i)
  expect(args).toEqual(expect.arrayContaining(['--tools=WebSearch', '--allowedTools=mcp__tesselwick,WebSearch', '--effort=high']))
  expect(env).toMatchObject({ CLAUDE_CONFIG_DIR: configDir, DISABLE_AUTO_COMPACT: '1' })
  expect(readdirSync(cwd)).toEqual([])
  expect(program.notesOf('initialize')[0].request).toMatchObject({
    systemPrompt: 'Be kind.',
    toolAliases: { look: 'mcp__tesselwick__look' },
  })
  expect(program.notesOf('tools')[0].tools).toMatchObject([{ ...look, inputSchema: { ...look.inputSchema, type: 'object' } }])
})

test('the person’s own Claude Code settings have no effect here', () => {
  const own = { ANTHROPIC_API_KEY: 'theirs', HTTPS_PROXY: 'http://proxy.test', MCP_TOOL_TIMEOUT: '60000' }
  const environment = claudeCodeEnvironment('/config', own)
  expect(environment).toMatchObject({ CLAUDE_CONFIG_DIR: '/config', HTTPS_PROXY: own.HTTPS_PROXY })
  for (const name of ['ANTHROPIC_API_KEY', 'MCP_TOOL_TIMEOUT']) expect(environment).not.toHaveProperty(name)
})

test('tool calls stay open until the next request contains their results, and new messages follow directly after them', async () => {
  const calls = ['one', 'two'].map((id) => ({ id, name: 'look', input: { at: id } }))
  const { program, session } = start({ replies: [{ when: 'Look', calls }] })
  await session.continueWith({ type: 'turn', messages: [said('Look')] })
  await reply(session)
  // With nothing following, the results just resolve the waiting calls and the same turn goes on
  // to its next reply.
  await session.continueWith({ type: 'tool-results', results: [resultOf('one', 'a cat'), resultOf('two', 'a dog')], followedBy: [] })
  expect(await reply(session)).toBe('You said: a cat\na dog')
  await endOfTurn(session)

  await session.continueWith({ type: 'turn', messages: [said('Look again')] })
  await reply(session)
  // The ids `one` and `two` can be used again because a result is removed from the session once it
  // has been handed over.
  const results = [resultOf('one', 'a cow'), resultOf('two', 'a hen')]
  await session.continueWith({ type: 'tool-results', results, followedBy: [said('Stop there')] })
  expect(await reply(session)).toBe('You said: Stop there')
  const asked = program
    .notesOf('asked')
    .at(-1)
    ?.conversation.map(({ role }) => role)
  // The two `user` entries at the end have no `assistant` entry between them: the turn ended after
  // the tools, and the model was not asked about the results alone.
  expect(asked?.slice(-4)).toEqual(['assistant', 'assistant', 'user', 'user'])
  // If this stayed set, the next turn would also end after its first tools.
  expect(session.endTurnAfterTools).toBe(false)
})

test('a history is accepted frame by frame, in order', async () => {
  const { program, session } = start()
  const user = (text: string) => ({ role: 'user' as const, content: [{ type: 'text' as const, text }] })
  const assistant = (text: string) => ({ role: 'assistant' as const, content: [{ type: 'text' as const, text }] })
  // The first five frames are history and must not start a reply. Only `Six` starts the turn, so
  // the first request already holds all six texts.
  await session.replay([user('One'), user('Two'), assistant('Three'), user('Four'), assistant('Five'), user('Six')])
  expect(await reply(session)).toBe('You said: Six')
  const texts = program
    .notesOf('asked')[0]
    .conversation.flatMap(({ content }) =>
      typeof content === 'string' ? content : content.map((block) => (block.type === 'text' ? block.text : '')),
    )
  expect(texts).toEqual(['One', 'Two', 'Three', 'Four', 'Five', 'Six'])
  expect(program.notesOf('out-of-order')).toEqual([])

  const old = start({ version: '2.1.9' }).session
  await expect(old.replay([user('One'), assistant('Two'), user('Three')])).rejects.toThrow('Claude Code 2.1.9 is older than')
})

test('when a session ends, its waiting calls are answered, and its process ends', async () => {
  const { program, session } = start({ replies: [{ calls: [{ id: 'one', name: 'look', input: {} }] }] })
  session.send([{ type: 'text', text: 'Look' }])
  await reply(session)
  // The call reaches the tool server separately from the messages, so it may arrive after the
  // reply has been read.
  await expect.poll(() => session.results.size).toBe(1)
  session.close()
  await session.exited
  expect(program.notesOf('tool-result')).toMatchObject([
    { id: 'one', result: { content: [{ text: 'The session ended.' }], isError: true } },
  ])
  await expect(nextMessage(session)).rejects.toThrow('Claude Code exited.')
})

test.each<[string, NonNullable<FakeScript['replies'][number]['trouble']>, string]>([
  ['dies', 'dies', 'Out of luck'],
  ['ends in the middle of a line', 'half-line', ''],
  ['writes a damaged line', 'damaged-line', 'Claude Code wrote a damaged message.'],
  ['writes a line without end', 'long-line', 'Claude Code wrote a line of more than 64 MB.'],
])('a program that %s ends the turn with its last output', async (_name, trouble, words) => {
  const { session } = start({ replies: [{ text: 'Well', trouble }] })
  session.send([{ type: 'text', text: 'Hello' }])
  // Turns the rejection into a value. If the turn ended normally, `failure` would be undefined and
  // the next check would fail.
  const failure = await endOfTurn(session).catch((error: unknown) => error)
  expect(failure).toMatchObject({ url: 'claude-account://', statusCode: 500, isRetryable: false })
  expect(String(failure)).toContain(`Claude Code exited.\n${words}`)
  await session.exited
})

test('a program that hangs is ended after a long silence, even if it ignores signals', async () => {
  // The idle time restarts with each message, so the 1.5 seconds count from the program's last
  // output.
  const { program, session } = start({ isStubborn: true, replies: [{ text: 'Well', trouble: 'hangs' }] }, { idleMs: 1500 })
  session.send([{ type: 'text', text: 'Hello' }])
  await expect(endOfTurn(session)).rejects.toThrow('Claude Code exited.')
  await session.exited
  expect(isRunning(program.notesOf('start')[0].pid)).toBe(false)
})

test('a program that hangs ends when the app is killed', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  const program = createFakeProgram(folder, { isStubborn: true, replies: [{ trouble: 'hangs' }] })
  const app = spawnSync(process.execPath, [path.join(import.meta.dirname, 'killed-app.fixture.ts'), program.executablePath, folder])
  // A process ended by SIGKILL can't run any cleanup, so the program must end without the app's
  // help.
  expect(app.signal).toBe('SIGKILL')
  // The program may end a moment after the app, hence the polling.
  await expect.poll(() => isRunning(program.notesOf('start')[0].pid)).toBe(false)
})

test('a program that writes too much has to wait until its output is read', async () => {
  const { session } = start({ replies: [{ text: 'Well', trouble: 'floods' }] })
  session.send([{ type: 'text', text: 'Hello' }])
  await nextMessage(session)
  const before = process.memoryUsage().rss
  // Nothing is read during this time. Without a limit on what is buffered, the flood would pile up
  // in this process's memory.
  await new Promise((resolve) => setTimeout(resolve, 1500))
  expect(process.memoryUsage().rss - before).toBeLessThan(400 * 1024 * 1024)
  // The program was only held back, not ended: its messages keep coming once they are read again.
  for (let count = 0; count < 1000; count++) await nextMessage(session)
})

test('a missing program fails the turn with an explanation', async () => {
  const { session } = start({}, { executablePath: '/no/such/program' })
  session.send([{ type: 'text', text: 'Hello' }])
  await expect(nextMessage(session)).rejects.toThrow(/Claude Code exited\.\n.*ENOENT/s)
})

test('an app with too many open files survives a program that cannot start', () => {
  const fixture = path.join(import.meta.dirname, 'too-many-files.fixture.ts')
  // The limit of 64 open files holds for the shell and for Node, which replaces it through `exec`.
  // `$0` is Node's path and `$1` the fixture.
  const app = spawnSync('/bin/sh', ['-c', 'ulimit -n 64; exec "$0" "$1"', process.execPath, fixture], { encoding: 'utf8' })
  expect(app).toMatchObject({ status: 0, stdout: expect.stringContaining('EMFILE') })
})

test('requests about the account call no model', async () => {
  const { session } = start({ windows: { opus: 1_000_000 }, usage: { rate_limits: { five_hour: { utilization: 12 } } } })
  expect(await session.supportedModels()).toMatchObject([{ value: 'default' }, {}])
  await session.useModel('opus')
  expect(await session.contextUsage()).toEqual({ rawMaxTokens: 1_000_000 })
  expect(await session.usage()).toMatchObject({ rate_limits: { five_hour: { utilization: 12 } } })
  await expect(session.control('claudeOAuthCallback', 'bad-code', 'state')).rejects.toThrow('Invalid code')
})

test('a conversation can be branched at an entry, and read without leaving a trace', async () => {
  const ids = ['2f1c2bd0-6d64-4d1c-9f57-3d2f6f6c5a01', '2f1c2bd0-6d64-4d1c-9f57-3d2f6f6c5a02']
  const { configDir, program, session } = start({}, { transcript: { claudeSessionId: ids[0], start: { type: 'new' } } })
  session.send([{ type: 'text', text: 'One' }])
  await endOfTurn(session)
  session.send([{ type: 'text', text: 'Two' }])
  await endOfTurn(session)
  session.close()
  // The transcript is read from disk below, so the process that writes it must have ended.
  await session.exited
  const projects = path.join(configDir, 'projects')
  const transcripts = () => readdirSync(path.join(projects, readdirSync(projects)[0]))
  const file = path.join(projects, readdirSync(projects)[0], `${ids[0]}.jsonl`)
  const entries = readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as { uuid: string })
  const at = entries[1].uuid

  const fork = begin(program, configDir, { transcript: { claudeSessionId: ids[1], start: { type: 'fork', from: ids[0], at } } })
  fork.send([{ type: 'text', text: 'Three' }])
  await endOfTurn(fork)
  // Two entries up to the branching point, the first question and its answer, plus `Three`. The
  // second turn, `Two`, is left out.
  expect(program.notesOf('asked').at(-1)?.conversation).toHaveLength(3)
  const aside = begin(program, configDir, { transcript: { claudeSessionId: ids[1], start: { type: 'read', from: ids[0], at } } })
  aside.send([{ type: 'text', text: 'Four' }])
  await endOfTurn(aside)
  // Again two entries plus the new question: `Three` was said in the branch and doesn't appear
  // here.
  expect(program.notesOf('asked').at(-1)?.conversation).toHaveLength(3)
  // One file for the original and one for the branch. The session that only read has added none.
  expect(transcripts().toSorted()).toEqual(ids.map((id) => `${id}.jsonl`))
})
