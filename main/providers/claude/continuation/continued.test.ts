/*
 * Runs chats through the whole continuation path against a fake program: a request is planned, a
 * process is started or reused, and its reply is read back. What one step leaves behind decides
 * how the next begins: the session in `live`, with the fingerprints put on it, and the resume
 * record on disk. Each step therefore has to finish before the next one in its slot starts, and
 * its reply has to be added to the messages, or the fingerprints no longer fit. The tests then
 * kill a process, edit history and damage a transcript, and check both how the step began and what
 * the model was asked.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { createFakeProgram } from '../driver/fake-program.fixture.ts'
import { ClaudeCodeSession } from '../session/claude-code-session.ts'
import type { PromptMessage } from '../session/prompt.ts'
import { nextMessage } from '../session/read-messages.ts'
import type { ClaudeCodeTranscript } from '../session/shape.ts'
import { replyPrintOf } from './continuation-of.ts'
import { planStep, withResumeFrames } from './plan-step.ts'
import { replayFrames } from './replay-frames.ts'
import { requestView } from './request-view.ts'
import { readResumeRecord, writeResumeRecord } from './resume-record.ts'
import { noteTranscriptWriter, transcriptFile, transcriptSettled } from './transcripts.ts'

/**
 * Sessions stay in this set after they have ended, so `close()` is also called on ones that were
 * killed or closed during a test.
 */
const open = new Set<ClaudeCodeSession>()
afterEach(() => open.forEach((session) => session.close()))

const user = (text: string): PromptMessage => ({ role: 'user', content: [{ type: 'text', text }] })
const call = { type: 'tool-call' as const, toolCallId: 'call-1', toolName: 'look', input: {} }
const result = (value: string): PromptMessage => ({
  role: 'tool',
  content: [{ type: 'tool-result', toolCallId: call.toolCallId, toolName: call.toolName, output: { type: 'text', value } }],
})

/** Opens chats whose steps run in processes like in the app, and logs how each process started. */
function openChats() {
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  // A prompt with “Look” is answered by a tool call, which leaves the process waiting for a
  // result. The tests expect other prompts to be echoed as “You said: …”.
  const program = createFakeProgram(path.join(folder, 'program'), {
    replies: [{ when: 'Look', text: 'Looking', calls: [{ id: call.toolCallId, name: call.toolName, input: {} }] }],
  })
  const configDir = path.join(folder, 'config')
  const live = new Map<string, ClaudeCodeSession>()
  const shape = { configDir, executablePath: program.executablePath, modelId: 'opus', systemPrompt: '', builtInTools: [] }

  function begin(slot: string, start: ClaudeCodeTranscript['start']) {
    // Each process gets a new session id, even when it resumes. The slot's next record therefore
    // names another transcript than the one it was started from.
    const transcript = { claudeSessionId: crypto.randomUUID(), start }
    const tools = [{ name: call.toolName, inputSchema: {} }]
    const session = new ClaudeCodeSession(slot, { ...shape, tools }, () => live.delete(slot), transcript)
    noteTranscriptWriter(transcript.claudeSessionId, session)
    open.add(session)
    live.set(slot, session)
    return session
  }
  const read = (slot: string, readFor: 'resume' | 'fork') => readResumeRecord({ configDir, slot, readFor, settled: transcriptSettled })

  /** Returns how the step began, and its reply. */
  async function step(slot: string, messages: PromptMessage[], parent?: string) {
    const view = requestView(messages)
    const from = {
      live: live.get(slot),
      readRecord: () => read(slot, 'resume'),
      // Without a parent this resolves to undefined, so that a missing record is reported as the
      // chat's own and not as a failed fork.
      readParentRecord: () => (parent === undefined ? Promise.resolve(undefined) : read(parent, 'fork')),
    }
    const plan = withResumeFrames(await planStep(from, view))
    let session: ClaudeCodeSession
    if (plan.type === 'live') {
      session = plan.process
      await session.continueWith(plan.continuation)
    } else {
      // Resuming is also started as a fork, from the slot's own recorded session at its leaf. A
      // task instead forks from its parent's session at the point where the parent's step began.
      if (plan.type === 'resume') session = begin(slot, { type: 'fork', from: plan.claudeSessionId, at: plan.at })
      else if (plan.type === 'fork') session = begin(slot, { type: 'fork', from: plan.from, at: plan.at })
      else session = begin(slot, { type: 'new' })
      // A cold start has no transcript to build on, so all messages are replayed. The other plans
      // only carry frames for what their transcript lacks.
      const frames = plan.type === 'cold' ? replayFrames(messages, { toolPrefix: 'mcp__tesselwick__' }) : plan.frames
      if (frames) await session.replay(frames)
      else if (plan.type === 'fork') await session.continueWith({ type: 'turn', messages: plan.messages })
    }
    const reply = await readReply(slot, session, view.keptPrints)
    return { began: plan.type === 'cold' ? `${plan.why.tag}: ${plan.why.detail}` : plan.type, reply }
  }

  async function readReply(slot: string, session: ClaudeCodeSession, seen: readonly string[]): Promise<PromptMessage> {
    const texts: string[] = []
    const calls: string[] = []
    let leaf = ''
    for (;;) {
      const message = await nextMessage(session)
      if (message.type === 'assistant') {
        // Overwritten by each assistant message, so that the record ends up naming the last one,
        // which is where a resume continues.
        leaf = message.uuid ?? ''
        for (const block of message.message.content) {
          if (typeof block.text === 'string') texts.push(block.text)
          if (block.type === 'tool_use') calls.push(String(block.id))
        }
      }
      // A reply with tool calls gets no result message until the calls are answered, so waiting
      // for one would hang. It ends at `message_stop` instead, once a call has been collected.
      if (message.type === 'result' || (calls.length && message.type === 'stream_event' && message.event.type === 'message_stop')) break
    }
    // Makes the session comparable with the next request. `seen` covers the messages before this
    // reply, and the reply itself is only recognized by its texts and call ids.
    Object.assign(session, { seen, awaitingToolCallIds: calls, replyPrint: replyPrintOf(texts) })
    await writeResumeRecord(configDir, slot, {
      claudeSessionId: session.transcript?.claudeSessionId ?? '',
      leaf,
      forkPoint: session.stepBeganAt,
      seen: [...seen],
      awaitingToolCallIds: calls,
      replyPrint: session.replyPrint,
    })
    // The shared `call` can be returned for any tool use because the fake program only makes that
    // one, with the same id.
    return { role: 'assistant', content: [...texts.map((text) => ({ type: 'text' as const, text })), ...(calls.length ? [call] : [])] }
  }
  const transcriptOf = async (slot: string) => transcriptFile(configDir, (await read(slot, 'resume')).record?.claudeSessionId ?? '') ?? ''
  /** The texts in the last request to the model. */
  const asked = () =>
    (program.notesOf('asked').at(-1)?.conversation ?? []).flatMap(({ content }) =>
      typeof content === 'string' ? content : content.flatMap((block) => (block.type === 'text' ? block.text : [])),
    )
  return { asked, live, program, step, transcriptOf }
}

test('a chat continues in its process, is resumed after that was killed, and is branched off by a task', async () => {
  const { asked, live, program, step } = openChats()
  const messages = [user('Hello')]
  const first = await step('chat', messages)
  expect(first).toEqual({
    began: 'no-record: no live process and no resume record',
    reply: { role: 'assistant', content: [{ type: 'text', text: 'You said: Hello' }] },
  })

  messages.push(first.reply, user('Look at it'))
  const second = await step('chat', messages)
  expect(second.began).toBe('live')

  // The process dies before it receives the results that it waits for.
  const killed = live.get('chat')
  // The second step ran in the first process, so the first start noted is still the one to kill.
  process.kill(program.notesOf('start')[0].pid, 'SIGKILL')
  await killed?.exited
  // Otherwise the next step could be planned for the dead process instead of from the record.
  live.delete('chat')
  messages.push(second.reply, result('a cat'))
  const third = await step('chat', messages)
  expect(third).toMatchObject({ began: 'resume', reply: { content: [{ text: 'You said: a cat' }] } })
  // The new process never made the call itself, but its transcript ends on it, so the result can
  // still be delivered under the same id.
  expect(program.notesOf('frame').at(-1)?.frame.message.content).toMatchObject([{ type: 'tool_result', tool_use_id: 'call-1' }])

  // The third reply isn't in these messages. The parent's record has seen five messages, the
  // task's request has six, and only the sixth is new to the fork.
  const task = await step('task', [...messages, user('Do the half of it')], 'chat')
  expect(task).toMatchObject({ began: 'fork', reply: { content: [{ text: 'You said: Do the half of it' }] } })
  // The tool call and its result are missing here because `asked` only collects text blocks.
  expect(asked()).toEqual(['Hello', 'You said: Hello', 'Look at it', 'Looking', 'Do the half of it'])
  // One start each for the first step, the resume and the fork. The second step started none.
  expect(program.notesOf('start')).toHaveLength(3)
})

test('an edited message and a damaged transcript start over from the app’s own history', async () => {
  const { asked, live, step, transcriptOf } = openChats()
  const first = await step('chat', [user('One')])
  const second = await step('chat', [user('One'), first.reply, user('Two')])
  const edited = [user('ONE'), first.reply, user('Two'), second.reply, user('Three')]
  // Both checks fail on the same message: process and record have each seen three messages, and
  // the first is now “ONE”. The reason names both.
  expect((await step('chat', edited)).began).toBe(
    'restart: message 0 of 3 (user) changed since the process saw it; its transcript: message 0 of 3 (user) changed since its record saw it',
  )
  // The old reply “You said: One” after “ONE” shows that the history comes from the request and
  // not from a transcript.
  expect(asked()).toEqual(['ONE', 'You said: One', 'Two', 'You said: Two', 'Three'])

  live.get('chat')?.close()
  const file = await transcriptOf('chat')
  const lines = readFileSync(file, 'utf8').split('\n')
  // Cuts a line in the middle of the file. Half a line at the very end would be tolerated, as a
  // write that was interrupted.
  writeFileSync(file, lines.with(1, lines[1].slice(0, 20)).join('\n'))
  const later = [...edited, { role: 'assistant' as const, content: [{ type: 'text' as const, text: 'You said: Three' }] }, user('Four')]
  expect((await step('chat', later)).began).toMatch(
    /^no-record: no live process and transcript .*, which is not a conversation this build reads$/,
  )
  // Four user messages and the three replies between them, all replayed from the request.
  expect(asked()).toHaveLength(7)
})
