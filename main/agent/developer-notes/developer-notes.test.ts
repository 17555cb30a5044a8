/*
 * Checks the notes that developer mode lists for a session against the messages that a request
 * would send. `chatWith` opens a workspace in a new temporary folder, saves the given messages,
 * and returns readers for the list of notes, the body of one note, and the texts of a prepared
 * request. The first test compares bodies with the request; the second checks which rows have
 * notes and that nothing is left without developer mode.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { DATA_PART_SAMPLES } from '@tesselwick/workspace/lib/session-message/data-parts/samples.fixture.ts'
import type { DataPartName } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { STOPPED_CALL_TEXTS } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import { call as calling, createSession, note, text, thought } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { expect, test } from 'vitest'
import { workspacePreferences } from '../../base/preferences.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { createAgent } from '../request/agent.ts'
import { createPrepareMessages } from '../request/prepare-messages.ts'
import { notesOfSessions } from './procedures.ts'

const context = {} as ProcedureContext
const model = { ...listedModel('claude-opus-4.1', { provider: 'openrouter' }), author: 'anthropic' }

/** Opens a workspace with one chat that contains these messages. */
async function chatWith(write: (chat: ReturnType<typeof createSession>) => void) {
  const root = mkdtempSync(path.join(tmpdir(), 'notes-'))
  await openWorkspace({ rootDir: root })
  const at = (name: string) => path.join(root, name)
  const folders = { runtimeDir: at('runtime'), systemSkillsDir: at('skills'), userDataDir: at('user'), workFoldersDir: at('work') }
  // The current config is spread first, so only these five folders change. All of them lie below
  // this test's own `root`.
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...folders, workspaceMachineDir: at('machine') } as WorkspaceConfig)
  // Without this, `list` gives an empty array and `bodyOf` gives null.
  workspacePreferences().set('developerMode', true)
  const { chatId, sessionId } = await newChat()
  const chat = createSession(sessionId)
  write(chat)
  const save = async (message: SessionMessage) => unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
  // Each save is awaited before the next one starts, so the messages are written in the order of
  // the transcript.
  for (const message of chat.messages) await save(message)
  const of = { id: chatId, sessionId }
  const list = async () => {
    // The procedure is a live stream. Returning from the loop takes its first value and closes the
    // generator.
    for await (const notes of await call(notesOfSessions.live.developerNotes, of, { context })) return notes
    throw new Error('The list ended')
  }
  return {
    list,
    bodyOf: (part: string) => call(notesOfSessions.developerNoteBody, { ...of, note: StoreId.PartSchema.parse(part) }, { context }),
    async request() {
      const given = { agent: createAgent(), model, notes: [], readOnly: true, signal: new AbortController().signal }
      const { messages } = unwrap(await createPrepareMessages()({ ...given, chatId, sessionId }))
      // Every text becomes an element of its own. `toContain` on this array therefore asks for an
      // element equal to the whole note, not for one that merely includes it.
      return messages.flatMap(({ content }) =>
        typeof content === 'string' ? [content] : content.map((part) => ('text' in part ? part.text : JSON.stringify(part))),
      )
    },
  }
}

test('each sent note is shown exactly as the model read it', async () => {
  const names = Object.keys(DATA_PART_SAMPLES) as DataPartName[]
  const chat = await chatWith(({ agent, user }) => {
    user([text('Go'), ...names.filter((name) => name !== 'requestNote').map((name) => note(name, DATA_PART_SAMPLES[name]))])
    // For a `requestNote`, `wasSent` also looks at the message that holds it, so the note sits in
    // a reply that has content.
    agent([note('requestNote', { kind: 'turn', text: 'A new turn.' }), thought('Well'), text('Done.')])
    // No reply comes after this message, so the stopped call here and the date change below both
    // count as not sent.
    agent([calling('bash', {}, { state: 'output-error', output: undefined, errorText: STOPPED_CALL_TEXTS.person })])
    user([text('And now?'), note('dateChange', { date: '2026-05-05' })])
  })
  const [notes, request] = await Promise.all([chat.list(), chat.request()])
  const bodies = await Promise.all(notes.map(async ({ id, label }) => ({ label, ...(await chat.bodyOf(id)) })))
  const sent = bodies.filter(({ wasSent }) => wasSent)
  // Keeps the loop below from passing merely because few or no notes were listed as sent.
  expect(sent.length).toBeGreaterThan(25)
  for (const { text: words = '' } of sent) {
    // One part can lead to several notes.
    for (const told of words.split(/\n\n(?=<system_note>)/)) expect(request).toContain(told)
  }
  // The first four come from `detailOf`, whose notes are never marked as sent. The last two do
  // have words for the model, but no reply follows them.
  expect(bodies.filter(({ wasSent }) => !wasSent).map(({ label }) => label)).toEqual([
    'Request failure',
    'Context rollover',
    'Tool results cleared',
    'Unknown',
    'Stopped call',
    'Date change',
  ])
})

test('a state is only shown where it changed, and only in developer mode', async () => {
  const screen = note('viewContext', { screen: 'home' })
  const chat = await chatWith(({ agent, user }) => {
    user([text('One'), screen, note('project', { project: null })])
    agent('Yes.')
    // The same screen as in the first message, so this row must get no note.
    user([text('Two'), screen])
    user([text('Three'), note('viewContext', { screen: 'apps' })])
  })
  const notes = await chat.list()
  expect(notes.map(({ rowLabel }) => rowLabel)).toEqual(['One', 'Three'])
  workspacePreferences().set('developerMode', false)
  // The id was valid a moment ago, so only the preference can explain the empty results.
  expect([await chat.list(), await chat.bodyOf(notes[0].id)]).toEqual([[], null])
})
