/*
 * Runs as a child process: it prints what it reads of the chat as one JSON line, then starts four
 * endless loops of writes that share one counter. A number is printed only after its write has
 * resolved, so whoever starts the next process can demand to read it. A write that fails rejects
 * unhandled and ends the process with an exit code, which the parent can tell from a kill.
 */
import { writeSync } from 'node:fs'
import { flushCompileCache } from 'node:module'
import path from 'node:path'
import type { DeviceId } from '../../ids/device-id.ts'
import type { SessionId } from '../../ids/store-id.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../workspace-config.ts'
import { chat } from '../chat-records.fixture.ts'
import { createComputer, idsOf, messageOf } from './records.fixture.ts'

// Reads the chat, prints it, and writes to it until the process is killed. Prints each write once it has been acknowledged.

const [folder, device, session, from] = process.argv.slice(2) as [string, DeviceId, SessionId, string]
setWorkspaceConfig({ workspaceDbFile: path.join(folder, 'workspace.db') } as WorkspaceConfig)
const { errors, records } = createComputer({ folder, device })
/**
 * Writing synchronously hands the line to the pipe before the next step, so a kill can't lose
 * lines that are still buffered in the process.
 */
const say = (line: unknown) => writeSync(1, `${JSON.stringify(line)}\n`)
const textOf = (part: SessionMessagePart) => (part.type === 'text' ? part.text : part.type)

await records.startSession(chat, { id: session, createdAt: new Date() })
const read = await records.read(chat)
const [{ answers = [], messages, settings }] = read.chat.sessions
say({
  messages: messages.map(({ parts }) => parts.map(textOf)),
  answers: answers.map(({ ask }) => Number(ask)),
  title: Number(settings.title?.value.text ?? 0),
  errors: errors.map(String),
})

// Writes one part of the first message again and again.
const first = messageOf(session, ['0'])
if (!messages.length) await records.appendMessageWithParts(chat, first)
const part = idsOf(messages[0]?.parts[0] ?? first.parts[0])

let count = Number(from)
// A killed process doesn't save its compile cache, so save it now.
if (!count) flushCompileCache()
const writes = {
  // Both parts carry the same number, so a message that was only half saved can be recognized.
  message: (number: number) => records.appendMessageWithParts(chat, messageOf(session, [`${number}`, `${number}`])),
  part: (number: number) => records.updatePart(chat, part, (now) => ({ ...now, text: `${number}` }) as SessionMessagePart),
  answer: (number: number) => records.answer(chat, session, { ask: `${number}`, given: { kind: 'sign-in', decision: 'declined' } }),
  title: (number: number) => records.setting(chat, session, { field: 'title', value: { text: `${number}`, auto: false } }),
}
for (const [kind, write] of Object.entries(writes)) void goOn(kind, write)

async function goOn(kind: string, write: (number: number) => Promise<unknown>) {
  for (;;) {
    // Taken before the await, so no two loops get the same number. Starting from 100, the message
    // loop takes 101, the part 102, the answer 103 and the title 104. Within one kind, numbers
    // only rise.
    const number = ++count
    await write(number)
    say({ kind, number })
  }
}
