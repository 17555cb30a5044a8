/*
 * Checks the row that `chatById` gives for a chat after messages, questions and the person's
 * actions were recorded, and checks directly the functions that sort statuses, links and mentions.
 * One workspace is opened before the tests and shared by them, so they keep apart by working in
 * chats of their own. The usual path is to append messages through the records, then ask for the
 * row and compare only the fields that matter. Some tests add a second computer that writes into
 * the same chats folder. The last ones use very long texts, to measure processor time and to see
 * that reading pauses.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { chat } from '../records/chat-records.fixture.ts'
import { resolveChat } from '../chats/chat-index.ts'
import { chatAgents } from '../chats/chat-agents.ts'
import { recordChanged } from '../chats/record-changes.ts'
import { newChat, openWorkspace } from '../chats/open-workspace.fixture.ts'
import { StoreId, type SessionId } from '../ids/store-id.ts'
import type { ChatRecords } from '../records/write/chat-records.ts'
import { createComputer, metadataOf, startedSession } from '../records/write/records.fixture.ts'
import { workspaceLayout } from '../files/workspace-layout.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import type { MessageMetadata, SessionMessage } from '../session-message/message.ts'
import { DATA_PART_SAMPLES } from '../session-message/data-parts/samples.fixture.ts'
import type { SessionMessagePart } from '../session-message/part.ts'
import { markChatRead, markChatUnread, renameChat, setChatArchived, setChatProject, setChatStarred } from './chat-changes.ts'
import { chatById } from './listed-chats.ts'
import { messageFactsIn, openedHostsIn } from './message-facts.ts'
import { chatListApps } from './neighbours.ts'
import { chatStatusOf } from './rows/chat-status.ts'
import { filesNamedIn, linkTargetsIn, shownFilePaths } from './rows/reply-links.ts'

let records: ChatRecords
let workspace: Awaited<ReturnType<typeof openWorkspace>>
beforeAll(async () => {
  workspace = await openWorkspace()
  ;({ records } = workspace)
  // Without this, no app is known and no slug could appear in a row. The spread keeps
  // `subscribeApps` as it was.
  chatListApps.from({ ...chatListApps(), knownApps: () => new Set(['figma', 'mail']) }).give()
})

/**
 * The id is made first because the metadata of the parts refers to it. Both spreads come last, so
 * a part can bring its own `metadata`, and `more` can replace `createdAt`, as the tests about
 * stopped tasks need.
 */
function message(sessionId: SessionId, role: SessionMessage['role'], parts: object[], more: Partial<MessageMetadata> = {}): SessionMessage {
  const id = StoreId.newMessageId()
  const made = parts.map((part) => ({ metadata: metadataOf(sessionId, id), ...part }) as SessionMessagePart)
  return { id, role, metadata: { createdAt: new Date(), sessionId, ...more }, parts: made }
}
const text = (words: string) => ({ type: 'text', text: words, state: 'done' })
/**
 * The explanation is what a row shows as the current step while the chat works, hence "Look
 * around" in later expectations.
 */
const bash = (command: string, explanation = 'Look around') => ({
  type: 'tool-bash',
  toolCallId: 'call',
  state: 'output-available',
  input: { command, explanation },
  output: {},
})

/**
 * Appends the messages one after another, because their order decides what counts as the last ask
 * and the latest reply. `row` is a function so that a test can write more and then read the row
 * again.
 */
async function chatWith(...turn: [SessionMessage['role'], object[], Partial<MessageMetadata>?][]) {
  const { chatId, sessionId } = await newChat('Book the launch')
  for (const [role, parts, more] of turn) await records.appendMessageWithParts(chatId, message(sessionId, role, parts, more))
  return { chatId, sessionId, row: () => chatById(chatId) }
}

test('a row says what was asked, what the result was and what the chat contains', async () => {
  const { row } = await chatWith(
    ['user', [text('Draw it with [Figma](tesselwick://app/figma)\nplease')]],
    [
      'assistant',
      [
        bash('tesselwick app mail send; tesselwick app other x\n tesselwick window show https://a.example/x; echo https://b.example'),
        text('**Done.**'),
      ],
      { finishedAt: new Date() },
    ],
  )
  // Only the first line of the ask is kept, so "please" is missing. Up to two words after
  // `tesselwick app` are taken as slugs, which gives mail, send, other and x, but only mail is a
  // known app. It comes before figma because what the agent used precedes what the person
  // mentioned. The address after `echo` was never shown to the person, so b.example is left out.
  expect(await row()).toMatchObject({
    status: 'idle',
    working: false,
    lastAsk: 'Draw it with [Figma](tesselwick://app/figma)',
    latest: { kind: 'reply', text: 'Done.' },
    holds: { apps: ['mail', 'figma'], files: [], sites: ['a.example'] },
    runningTasks: [],
  })
})

const USAGE_LIMIT = { kind: 'api-call', message: 'No', classification: 'usage-limit' } as const
// An abort by the person in the message's error leaves the chat idle with its own text. To be
// "stopped", it also needs the stop in its records, as the next test shows.
test.each([
  ['failed', { finishReason: 'error' }, 'Something went wrong'],
  ['limited', { error: USAGE_LIMIT }, 'Your account is out of usage for now'],
  ['failed', { error: { kind: 'aborted', message: '', reason: 'timeout' } }, 'The model stopped answering'],
  ['idle', { error: { kind: 'aborted', message: '', reason: 'person' } }, 'I look.'],
] as const)('a chat is %s after a turn that ended with %o, and says: %s', async (status, end, line) => {
  const { row } = await chatWith(['user', [text('Go')]], ['assistant', [text('I look.')], { ...end, finishedAt: new Date() }])
  expect(await row()).toMatchObject({ status, latest: { text: line } })
})

test('a chat is stopped until it says something again, even if that is only about its tasks', async () => {
  const aborted = { error: { kind: 'aborted', message: '', reason: 'person' }, finishedAt: new Date() } as const
  const { chatId, row, sessionId } = await chatWith(['user', [text('A poem')]], ['assistant', [text('The cat')], aborted])
  await records.stopped(chatId, sessionId, 'person')
  expect((await row())?.status).toBe('stopped')
  const add = (...given: [SessionMessage['role'], object[]]) =>
    records.appendMessageWithParts(chatId, message(sessionId, ...given, { createdAt: new Date(), finishedAt: new Date() }))
  // Task news is stored with the role "user" although the person wrote nothing. It must not end
  // the stopped state; only the assistant's next text does.
  await add('user', [{ type: 'data-taskEvent', data: { events: [] } }])
  expect((await row())?.status).toBe('stopped')
  await add('assistant', [text('The letters are written.')])
  expect(await row()).toMatchObject({ status: 'idle', latest: { text: 'The letters are written.' } })
})

test('a chat whose tasks the person stopped is stopped, too, unless it was still replying', async () => {
  const ended = new Date()
  const { chatId, row, sessionId } = await chatWith(['user', [text('Go')]], ['assistant', [text('All under way.')], { finishedAt: ended }])
  // `after` is in milliseconds from the end of the reply. With -1 the tasks were stopped while the
  // reply was still going on, so its end counts and the chat is idle. With 1 the stop is the later
  // event and decides the status.
  const stopTask = (after: number) => {
    const events = DATA_PART_SAMPLES.taskEvent.events.map((event) => ({ ...event, stoppedBy: 'person' }))
    const createdAt = new Date(ended.getTime() + after)
    return records.appendMessageWithParts(chatId, message(sessionId, 'user', [{ type: 'data-taskEvent', data: { events } }], { createdAt }))
  }
  await stopTask(-1)
  expect((await row())?.status).toBe('idle')
  await stopTask(1)
  expect(await row()).toMatchObject({ status: 'stopped', latest: { text: 'All under way.' } })
})

test('a row shows the step of a chat at work, and a question as soon as one waits for the person', async () => {
  const { chatId, row, sessionId } = await chatWith(
    ['user', [text('Go')]],
    ['assistant', [text('I look.'), bash('ls')], { finishedAt: new Date() }],
  )
  expect(await row()).not.toHaveProperty('lastReply')
  // While this holds, any chat counts as working, so it must not outlast the test. Vitest calls
  // what `give` returns when the test ends.
  onTestFinished(chatAgents.from({ ...chatAgents(), isWorking: () => true }).give())
  expect(await row()).toMatchObject({
    status: 'working',
    ownStep: 'Look around',
    latest: { kind: 'step', text: 'Look around' },
    lastReply: 'I look.',
  })
  const id = StoreId.newPartId()
  const asker = { at: new Date(), sessionId }
  await records.ask(chatId, sessionId, {
    kind: 'question',
    id,
    partId: id,
    askedAt: new Date(),
    askers: [asker],
    device: records.device,
    messageId: StoreId.newMessageId(),
    questions: ['Which color?'],
    stage: { is: 'open' },
  })
  // The agent still counts as working here, so this also proves that an open question takes
  // precedence over the current step. The last reply stays available beside it.
  expect(await row()).toMatchObject({ status: 'waiting', latest: { kind: 'question', text: 'Which color?' }, lastReply: 'I look.' })
})

test.each([
  ['waiting', 'asks something while its tasks go on', { askedAt: 2, tasksAtWork: true }],
  ['waiting', 'was written to since it asked, and whose tasks go on', { askedAt: 0, failed: true, tasksAtWork: true }],
  ['waiting', 'was written to since it asked, and has answered', { askedAt: 0 }],
  ['waiting', 'asks something while it goes on by itself', { askedAt: 2, wakeOnItsWay: true }],
  ['waiting', 'asked something in a turn that failed', { askedAt: 2, failed: true }],
  ['failed', 'was written to since it asked, and then failed', { askedAt: 0, failed: true }],
] as const)('a chat is %s that %s', (status, _, facts) => {
  // `spokeAt` is 1, so `askedAt: 2` means a question newer than the last message and `askedAt: 0`
  // an older one. An older question still counts as waiting, unless the chat failed and no tasks
  // are at work. `cutOff` is true throughout, to show that it outranks none of these cases.
  const rest = {
    cutOff: true,
    failed: false,
    limited: false,
    ownTurn: false,
    spokeAt: 1,
    stopped: false,
    tasksAtWork: false,
    wakeOnItsWay: false,
  }
  expect(chatStatusOf({ ...rest, ...facts }).status).toBe(status)
})

/**
 * A call without an output yet. The later keys replace those from `bash`.
 */
const CALL = { ...bash('ls'), state: 'input-available', output: undefined }
const ENDED = { finishedAt: new Date() }
/**
 * Differs from an ordinary finished call by its `handOffs`. With the same finish reason,
 * "tool-calls", a plain call means that another step is due, whereas this one means that the reply
 * is waiting for its tasks.
 */
const HANDS_OFF = { ...bash('tesselwick task new'), output: { handOffs: [{ kind: 'created', sessionId: StoreId.newSessionId() }] } }
// The messages follow a "Go" from the person, so an empty list is a message without any reply. The
// boolean says whether the row should name the other computer as the one with unfinished work.
test.each<[string, [SessionMessage['role'], object[], Partial<MessageMetadata>?][], boolean]>([
  ['a message that is being answered', [], true],
  ['a call that is running', [['assistant', [text('I look.'), CALL]]], true],
  ['the time between two steps', [['assistant', [bash('ls')], { ...ENDED, finishReason: 'tool-calls' }]], true],
  ['a finished reply', [['assistant', [text('Done.')], { ...ENDED, finishReason: 'stop' }]], false],
  [
    'news after a finished reply',
    [
      ['assistant', [text('Done.')], ENDED],
      ['user', [{ type: 'data-taskEvent', data: { events: [] } }]],
    ],
    false,
  ],
  ['a reply that waits for its tasks', [['assistant', [HANDS_OFF], { ...ENDED, finishReason: 'tool-calls' }]], false],
  [
    'a reply in which the app was quit',
    [['assistant', [text('A')], { ...ENDED, error: { kind: 'aborted', message: '', reason: 'app' } }]],
    true,
  ],
  ['a reply that was too long for one', [['assistant', [text('A')], { ...ENDED, finishReason: 'length' }]], true],
  ['a stopped reply', [['assistant', [CALL], { error: { kind: 'aborted', message: '', reason: 'person' } }]], false],
])('a chat with %s on another computer', async (_, replies, isUnfinished) => {
  const { chatsDir, records: here } = workspace
  const other = createComputer({ folder: chatsDir })
  const { devicesDir } = workspaceLayout(getWorkspaceConfig().rootDir)
  mkdirSync(path.join(devicesDir, other.device), { recursive: true })
  // The row takes the computer's name from this file, which is why "Laptop" is expected below.
  writeFileSync(path.join(devicesDir, other.device, 'device.json'), JSON.stringify({ name: 'Laptop' }))
  const { chatId, sessionId } = await newChat()
  for (const [role, parts, more] of [['user', [text('Go')]] as const, ...replies])
    await other.records.appendMessageWithParts(chatId, message(sessionId, role, [...parts], more))
  await other.records.dispose()
  // The messages were written by the other computer's records, so this computer has to take them
  // in first. Only then is the change announced and the row read; a row read earlier could lack
  // them.
  await here.catchUp(chatId)
  recordChanged(chatId, 'session')
  const row = await chatById(chatId)
  expect(row?.elsewhere?.computer).toBe(isUnfinished ? 'Laptop' : undefined)

  // Once the person has gone on here, it is this computer's turn.
  await here.appendMessageWithParts(chatId, message(sessionId, 'user', [text('Go on')]))
  expect(await chatById(chatId)).not.toHaveProperty('elsewhere')
})

test('a chat that a newer version began on another computer is listed', async () => {
  const other = createComputer({ folder: workspace.chatsDir })
  await startedSession(other.records)
  await other.records.dispose()
  // Done after `dispose`, when the other computer has finished writing. Raising the format number
  // in its files makes them look as if a newer version had written them.
  for (const name of readdirSync(other.dir)) {
    const file = path.join(other.dir, name)
    writeFileSync(file, readFileSync(file, 'utf8').replace('"format":1', '"format":2'))
  }
  expect(resolveChat(chat)).toBe(chat)
  expect(await chatById(chat)).toMatchObject({ id: chat })
  expect(await chatById(chat)).not.toHaveProperty('isBlank')
  // The chat can be listed without its contents being readable. The records say whose part is
  // lacking and why, and the row must not pass for that of a blank chat.
  expect(await workspace.records.lacking(chat)).toEqual([{ device: other.device, why: 'newer' }])
})

test('the person’s actions on a chat are shown in its row, and each change keeps the others', async () => {
  const { chatId, row } = await chatWith(['user', [text('Go')]])
  // The changes are started together on purpose: if one saved a whole state that it had read
  // before the others, their values would be lost.
  await Promise.all([
    setChatStarred(chatId, true),
    setChatArchived(chatId, true),
    renameChat(chatId, 'Launch'),
    setChatProject(chatId, 'p1'),
  ])
  expect(await row()).toMatchObject({ archived: true, project: 'p1', starred: true, title: 'Launch', titleByApp: false, titled: true })
  // A project of `null` removes the property from the row instead of leaving an empty value.
  await Promise.all([setChatArchived(chatId, false), setChatProject(chatId, null), markChatRead(chatId)])
  expect(await row()).toMatchObject({ archived: false, starred: true, unread: false })
  expect(await row()).not.toHaveProperty('project')

  // News in a chat doesn't change the person's own mark.
  await markChatUnread(chatId, { byUser: true })
  await markChatUnread(chatId)
  expect(await row()).toMatchObject({ unread: true, unreadByUser: true })
  // A title of only a no-break space counts as none, so the title falls back to what the person
  // asked.
  await renameChat(chatId, '\u00a0')
  expect(await row()).toMatchObject({ title: 'Go' })
})

test('links in a reply are distinguished from mentions in code and text', async () => {
  const reply =
    '![chart][c] `[no](no.md)` [100%](work/100%.png)\n\n```files\nout/a.md\n```\n\n[x](https://x.example) in notes.md\n\n[c]: ./c.png'
  // The image's target is defined only in the last line but is listed first, where the image
  // stands. The lone percent sign in `100%.png` is no valid escape, so decoding it strictly would
  // throw; the path has to come through unchanged.
  expect(await linkTargetsIn(reply)).toEqual(['./c.png', 'work/100%.png', 'https://x.example'])
  const parts = [text(reply)] as unknown as SessionMessagePart[]
  // Files from the `files` block come before linked ones, `./c.png` loses its leading dot, and web
  // addresses are dropped.
  expect(Array.from(await shownFilePaths({ parts }))).toEqual(['out/a.md', 'c.png', 'work/100%.png'])
})

test('a long chat’s contents are sorted by their last mention, even after one message changed', () => {
  const sessionId = StoreId.newSessionId()
  const visit = (host: number) =>
    message(sessionId, 'user', [{ type: 'data-viewContext', data: { screen: 'browser', url: `https://s${host}.example` } }])
  // Hosts 0 to 149 appear twice, then 0 to 99 once more. Hosts 100 to 149 were therefore last seen
  // at messages 250 to 299, and 0 to 99 at 300 to 399, which gives the order in `before`.
  const messages = Array.from({ length: 400 }, (_, index) => visit(index % 150))
  const expected = (hosts: number[]) => hosts.map((host) => `s${host}.example`)
  const before = [...Array.from({ length: 50 }, (_, index) => 100 + index), ...Array.from({ length: 100 }, (_, index) => index)]
  expect(messageFactsIn(messages).sent.sites).toEqual(expected(before))
  // Message 200 held host 50, which appears again at 350, so no host is lost. Host 999 is last
  // seen at 200, before all others, and comes first. Facts are cached in groups of 128, so only
  // the group from 128 to 255 is read again.
  expect(messageFactsIn(messages.with(200, visit(999))).sent.sites).toEqual(expected([999, ...before]))
  // The second group now has 22 messages instead of 128. A cached group of another length must not
  // be used, even though its first message is the same.
  expect(messageFactsIn(messages.slice(0, 150)).sent.sites).toHaveLength(150)
})

test('pages that a person visited count once for each host', () => {
  const view = {
    type: 'data-viewContext',
    data: { screen: 'browser', url: 'https://a.example/1', folder: { display: 'F', mount: '/f', selected: ['x'] } },
  }
  const sessionId = StoreId.newSessionId()
  // The folder `/f` gets its slash and then the selected name, and the two equal messages yield
  // each value once.
  expect(messageFactsIn([message(sessionId, 'user', [view]), message(sessionId, 'user', [view])]).sent).toEqual({
    apps: [],
    files: ['/f/x'],
    sites: ['a.example'],
  })
  // A command counts only at the start of a line or after a separator, so words passed to `echo`
  // open nothing.
  expect(openedHostsIn('echo tesselwick window show https://no.example')).toEqual([])
})

test('the files that a reply hands over are found at its end, however long it is', async () => {
  const began = process.cpuUsage()
  for (const line of ['A line, and what it says.\n', '- a\n  - [b](c.md)\n']) {
    // The first line makes a text of about 5 million characters, the second a list with 200,000
    // links. Those links must not show up, because only the block at the end hands files over.
    const text = `${line.repeat(200_000)}\n\`\`\`files\nlast.md\n\`\`\``
    expect(await filesNamedIn(text)).toEqual(['last.md'])
  }
  expect((await linkTargetsIn(`${'write to a@b.example '.repeat(50_000)}[last](last.md)`)).at(-1)).toBe('last.md')
  // Reading all of it used to block the app for minutes.
  expect(process.cpuUsage(began).user).toBeLessThan(10_000_000)
})

test('a long reply is read in steps, with the same links and code as in one', async () => {
  const words = `${'Words of a day. '.repeat(20)}\n\n`.repeat(15)
  const code = `- A list\n\n  \`\`\`\n  [no](no.md)\n  \`\`\`\n\n~~~\n${words}[no](no.md)\n~~~\n\n`
  const text = `[first][f]\n\n${words}${code}${words}[last](last.md)\n\n${words}[f]: first.md\n\n\`\`\`files\nmade.md\n\`\`\``
  let turns = 0
  // Runs once each time the reading lets the event loop go on, and schedules itself again.
  // `counting` has to hold the newest handle, or `clearImmediate` would cancel one that has
  // already run.
  const count = () => void (turns++, (counting = setImmediate(count)))
  let counting = setImmediate(count)
  // The text puts both kinds of code block and a distant link definition between long stretches of
  // words. Wherever the reading pauses, it must still know that it is inside code, and `[f]` must
  // still find its target near the end.
  expect(await linkTargetsIn(text)).toEqual(['first.md', 'last.md'])
  clearImmediate(counting)
  expect(turns).toBeGreaterThan(2)
  expect(await filesNamedIn(text)).toEqual(['made.md'])
})
