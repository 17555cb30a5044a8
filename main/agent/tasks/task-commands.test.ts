/*
 * Runs `tesselwick task` commands through BashTool as an agent would, and checks what the agent
 * reads, which tasks exist and what the chat is told. The provider's scripted answers go out in
 * the order of the requests, whether a task or the chat asks, so each list of answers also states
 * which turn is expected next. Turns run on their own after a command returns, so the tests wait
 * for a request, a reply or an idle chat before they go on. `chat` is shared by the helpers and
 * replaced before each test.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import type { DrawnAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { BashTool } from '../../agent-tools/bash-call/bash-tool.ts'
import { answerAsk } from '../../agent-tools/asks/answer-asks.ts'
import { startAskDriver } from '../../agent-tools/asks/ask-driver.ts'
import { openAsksOf } from '../../agent-tools/asks/open-asks.ts'
import { callTool } from '../../agent-tools/model-tools/call-tool.fixture.ts'
import { killChatBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'
import { chatEnds, trashChat } from '../../projects/chats/trash-chat.ts'
import { createBackgroundProcessesPart } from '../context/processes.ts'
import { newMessage } from '../messages/new-message.ts'
import { stopAgents } from '../stop.ts'
import { askWakes } from '../wakes/start-wakes.ts'
import { WAKE_DEBOUNCE_MS } from './reports/chat-wake.ts'
import { reportMissedTaskEnds } from './reports/untold-ends.ts'
import { endTasksOf } from './start-tasks.ts'
import { taskStatus } from './status/task-status.ts'
import { openTasks, shell } from './tasks.fixture.ts'

/**
 * This account may change the folder, and so may an agent if the person allows it. On Linux, each chat has its own `/tmp`, so the folder
 * can't be there.
 */
const folder = mkdtempSync(path.join(existsSync('/dev/shm') ? '/dev/shm' : tmpdir(), 'asked-'))
afterAll(() => rmSync(folder, { recursive: true }))

let chat: Awaited<ReturnType<typeof openTasks<Provider>>>
beforeEach(async () => {
  chat = await openTasks(await startProvider())
})
// Background commands such as the `sleep 50` below can outlive the turn that started them, so they
// are killed while the chat is still there.
afterEach(async () => {
  await killChatBackgroundProcesses(chat.chatId)
  await chat.close()
})

/**
 * Never settles. As the last part of an answer, it keeps a turn open until something stops or
 * interrupts it.
 */
const endless = new Promise(() => {})
/** Returns what the agent reads from a command, run by the chat's own session or another one. */
async function run(command: string, sessionId = chat.sessionId): Promise<string> {
  const { chatId, model } = chat
  const { text = '' } = await callTool(
    BashTool,
    { command, explanation: 'Tries it' },
    { chatId, model, partId: StoreId.newPartId(), sessionId },
  )
  // Dropping the note on success lets tests compare the whole output with `toBe`. Any other exit
  // code stays visible in the text.
  return text.replace('\n\n[exit code 0]', '')
}
/**
 * `more` holds extra flags. The quoted EOF keeps the shell from expanding anything in `words`.
 */
const startTask = (words: string, more = '') => run(`tesselwick task new ${more} <<'EOF'\n${words}\nEOF`)
/**
 * A session counts here as long as the actor lists it, so an empty list means that neither the
 * chat nor a task of it is live.
 */
const atRest = () => vi.waitFor(() => expect(chat.actor.sessionsOf(chat.chatId)).toEqual([]))

test('an invalid command explains why, and starts and stops nothing', async () => {
  expect(await run('tesselwick task new')).toContain(
    "tesselwick task: what to do is required, on stdin through a quoted heredoc: tesselwick task new --name '<title>' <<'EOF'.",
  )
  expect(await startTask('Wait', '--job bg_7')).toContain('--job bg_7 is not a command of yours still running; `jobs` lists them.')
  expect(await run("tesselwick task new more <<'EOF'\nwords\nEOF")).toContain('unexpected argument "more"')
  expect(await run('tesselwick task log')).toContain('a task id (t1) is required. See `tesselwick task list`.')
  expect(await run('tesselwick task list')).toBe('No tasks match.')
  expect(await chat.tasks()).toEqual([])

  // The open turn keeps t1 running, so a stop that was wrongly carried out would show in the count
  // of sessions at the end.
  chat.provider.answer({ parts: [endless] })
  await startTask('Read it', "--name 'Sales report'")
  // t1 exists and t2 doesn't. One unknown id refuses the whole command, so t1 keeps running too.
  expect(await run('tesselwick task stop t1 t2')).toContain('no task "t2" of yours. See `tesselwick task list`.')
  expect(await run('tesselwick task log "the sales reports"')).toContain('no task "the sales reports" of yours. See')
  // Words that nearly match a title bring a suggestion, but don't select the task.
  expect(await run('tesselwick task log "report, sales"')).toContain('Did you mean t1 ("Sales report")?')
  expect(await run('tesselwick task stop t1 bg_1 --all')).toContain('stop: a process id or --all, not both.')
  expect(chat.actor.sessionsOf(chat.chatId)).toHaveLength(1)
})

test('a loop starts a task for each line that it reads', async () => {
  // Four tasks start close together, so one rule answers whichever request comes first.
  chat.provider.answerWhen(({ method }) => method === 'POST', { parts: [endless] })
  // The command stands inside a loop that reads the same stdin. If it read stdin although it has
  // its words as an argument, it would swallow "two" and the loop would end after one task.
  await run(`printf 'one\\ntwo\\n' | while read x; do tesselwick task new "$x"; done`)
  // Both forms in one pass: "three" comes from the argument, and "three words" from the command's
  // own pipe.
  await run(`while read x; do if true; then tesselwick task new "$x"; echo "$x words" | tesselwick task new; fi; done <<< three`)
  expect((await chat.tasks()).map(({ title }) => title).toSorted()).toEqual(['one', 'three', 'three words', 'two'])
})

test('a task takes over the commands that it is given, and leaves them running when it is stopped', async () => {
  const [served] = /bg_\d+/.exec(await run('sleep 50 &')) ?? []
  const { chatId, model, sessionId } = chat
  // Returns what a new message of the chat would say about background processes. It is saved like
  // a sent one, so the second call below follows a chat that already knows of the process.
  const toldOfProcesses = async () => {
    const contextParts = [createBackgroundProcessesPart]
    const message = unwrap(await newMessage({ chatId, contextParts, modelURI: model.uri, prompt: 'Go on', sessionId }))
    unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
    return message.parts.flatMap((part) => (part.type === 'data-backgroundProcesses' ? part.data : []))
  }
  expect(await toldOfProcesses()).toMatchObject([{ ended: [], running: [{ id: served }] }])
  // The first answer holds the task at work until it is stopped. The second is for the turn that
  // the later message starts.
  chat.provider.answer({ parts: [endless] }, 'I read it.')
  expect(await startTask('Wait for it', `--job ${served}`)).toContain('Started task t1 ("Wait for it"). It is running now')
  expect((await chat.provider.request(0)).text).toContain(`Still running in the background, and yours now under the same ids: ${served}.`)
  expect(await run('jobs')).not.toContain('sleep 50')
  // The process now belongs to the task, so the chat hears of it neither as running nor as ended.
  expect(await toldOfProcesses()).toEqual([])
  const [{ id }] = await chat.tasks()
  expect(await run('jobs', id)).toContain('sleep 50')

  // Ids are matched without regard to case, and so are titles, as the message to 'wait for it'
  // shows further down.
  const stopped = await run('tesselwick task stop T1')
  expect(stopped).toContain('Stopped t1. Its turn ended where it was;')
  expect(stopped).toContain(`It left running in the background: ${served} (\`sleep 50`)
  // The task left neither words nor a step, so its line is the bare "Stopped". A stop counts as
  // done; failed is kept for errors, timeouts and the app closing.
  expect(await run('tesselwick task list')).toMatch(/^t1 {2}done {2}1 in background {2}.*Wait for it · Stopped$/)
  expect(await run('tesselwick task stop t1 bg_9')).toContain(`no bg_9 running in t1. In the background: ${served} (`)
  expect(await run(`tesselwick task stop t1 ${served}`)).toMatch(new RegExp(`^Stopped ${served} \\(`))
  expect(await run('tesselwick task stop t1 --all')).toBe('t1 is not running.\nt1 has nothing running in the background.')

  expect(await run("tesselwick task send 'wait for it' <<'EOF'\nRead it.\nEOF")).toContain('Sent to t1, which was at rest')
  await vi.waitFor(async () => expect(await chat.said(id)).toEqual(['I read it.']))
  const [{ stoppedBy }] = await chat.tasks()
  // A new message clears the mark of the earlier stop. Otherwise the task would still pass for
  // stopped, and `reportMissedTaskEnds` would skip it.
  expect(stoppedBy).toBeUndefined()
  chat.provider.answer('Noted.')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['Noted.']))
})

test('a working task gets its chat’s messages at once if requested, and may not start or control tasks itself', async () => {
  const { provider } = chat
  // In order: the task's first reply, cut off by the message; its attempt to start a task; its
  // last words after the refusal; and the chat's reply to the report.
  provider.answer({ parts: ['Let me ', endless] }, { parts: [shell('tesselwick task new go')] }, 'Blue it is.', 'Noted.')
  await startTask('Compare them')
  // The message can only interrupt a turn that has begun, so this waits until the task's request
  // has arrived.
  await provider.request(0)
  expect(await run("tesselwick task send t1 --interrupt <<'EOF'\nOnly the blue ones.\nEOF")).toContain('which is at work and reads it now')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['Noted.']))
  expect((await provider.request(1)).text).toContain('Only the blue ones.')
  expect((await provider.request(2)).text).toContain('only the conversation that started you starts and steers tasks')
  expect(await chat.told()).toEqual([[expect.objectContaining({ refused: ['tesselwick task new'], summary: 'Blue it is.' })]])
  expect(await chat.tasks()).toHaveLength(1)
  await atRest()
})

test('a task that waits on a card says so, and if it is stopped there, neither the task nor the chat starts a turn', async () => {
  const { actor, chatId, provider } = chat
  // The task makes a single request, since its turn ends on the card. The second answer therefore
  // goes to the chat, which is told that the task waits.
  provider.answer(
    { parts: [{ tool: 'ask_permission', input: { kind: 'folder', reason: 'To read it', target: folder } }] },
    'It waits for you.',
  )
  await startTask('Read the folder')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['It waits for you.']))
  const needs = [`folder: ${folder}, on the card in this chat waiting for the person's answer, which wakes it`]
  expect(await chat.told()).toEqual([[expect.objectContaining({ needs, status: 'done' })]])
  // The request's text is raw JSON, in which a line break appears as a backslash and an n.
  expect((await provider.request(1)).text).toContain('waits for the user.\\n  Needs: folder')
  expect(await run('tesselwick task list')).toContain('t1  waiting  ')

  // The stop has to meet a task that is only waiting, not one whose turn is still ending.
  await atRest()
  const [{ id }] = await chat.tasks()
  await stopAgents({ id: chatId, sessionId: id }, actor)
  await vi.waitFor(async () => expect(await chat.told()).toHaveLength(2))
  expect((await chat.told())[1]).toEqual([expect.objectContaining({ stoppedBy: 'person' })])
  expect(await openAsksOf(chatId, id)).toEqual([])
  expect((await chat.tasks())[0].stoppedBy).toBe('person')
  // One request came from the task and one from the chat when it was told of the card. The stop is
  // noted in the chat without a third.
  expect(provider.requests.filter(({ method }) => method === 'POST')).toHaveLength(2)
})

test('a chat that was never told how a task ended is told about the card on which it waits', async () => {
  const { chatId, provider, sessionId } = chat
  provider.answer({ parts: [{ tool: 'ask_permission', input: { kind: 'folder', reason: 'To read it', target: folder } }] })
  await startTask('Read the folder')
  // From here on nobody reports the task's end, which leaves the chat as a killed process would.
  chat.stopFollowing()
  await atRest()
  // The hook takes its launch time when it is created and reports only ends before that, so it
  // must be created after the task has come to rest.
  await reportMissedTaskEnds().begins?.({ chatId, sessionId })
  expect(await chat.told()).toEqual([[expect.objectContaining({ needs: [expect.stringContaining(`folder: ${folder}, on the card`)] })]])
})

test('a task that needs something says so, whatever its result, and waits for the person while its chat asks them', () => {
  const { chatId, sessionId } = chat
  const atRest = { kind: 'done' as const, line: 'I need more.', needs: ['the size of the room'], summary: 'Measured the tables' }
  // The task gets a new session id, which is neither at work nor among the askers. The result then
  // depends only on whether the chat's own session asks.
  const statusWith = (...askers: SessionId[]) =>
    taskStatus({ atRest, slices: [] }, { chatId, sessionId: StoreId.newSessionId() }, [
      { askers: askers.map((asker) => ({ sessionId: asker })) } as DrawnAsk,
    ])
  expect(statusWith(sessionId)).toEqual({ kind: 'waiting', line: 'Paused for the size of the room' })
  expect(statusWith()).toEqual({ kind: 'done', line: 'Paused for the size of the room', isPaused: true })
})

test('answering a task’s card wakes the task, and the chat is told the result', async () => {
  const { actor, chatId, provider } = chat
  const driver = startAskDriver(actor, { wakes: askWakes })
  provider.answer(
    { parts: [{ tool: 'ask_permission', input: { kind: 'folder', reason: 'To read it', target: folder } }] },
    'It waits for you.',
  )
  await startTask('Read the folder')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['It waits for you.']))
  // The task must have ended its turn on the card before the answer can wake it for a new one.
  await atRest()
  const [{ id }] = await chat.tasks()
  const [card] = await openAsksOf(chatId, id)
  // The woken task takes the first answer and the chat, told of the result, takes the second.
  provider.answer('The folder is empty.', 'Nothing is in it.')
  await answerAsk(driver, chatId, card.id, 'allowed')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['It waits for you.', 'Nothing is in it.']))
  expect((await chat.told())[1]).toEqual([expect.objectContaining({ status: 'done', summary: 'The folder is empty.' })])
  driver.stop()
})

test('a deleted chat takes its tasks with it, and gets no news from them', async () => {
  const { actor, chatId, provider } = chat
  // Registers the cleanup of tasks for deleted chats, and takes it back when this test finishes.
  onTestFinished(chatEnds.from([endTasksOf]).give())
  provider.answer('Did it.', { parts: [endless] })
  await startTask('One')
  // One has ended and its report may still be on its way, while Two is in the middle of a turn.
  // The deletion has to deal with both.
  await atRest()
  await startTask('Two')
  await provider.request(1)
  const trash = newFolder()
  // Stands in for the system's trash. The parent's name goes in front, so that items with the same
  // name from different folders don't collide.
  const trashItem = ({ at, real }: Place) => rename(at, path.join(trash, path.basename(path.dirname(real)) + path.basename(real)))
  const trashed = await trashChat({ id: chatId, workspaceConfig: { trashItem }, workspaceRef: actor })
  expect(trashed).toEqual({ ok: true, value: { staying: [] } })
  expect(actor.sessionsOf(chatId)).toEqual([])
  // Waits longer than the delay before a wake, so that a late report would have had time to bring
  // back the folder or to start a third request.
  await pause(WAKE_DEBOUNCE_MS + 200)
  expect(existsSync(chatDir(chatId))).toBe(false)
  expect(provider.requests.filter(({ method }) => method === 'POST')).toHaveLength(2)
})
