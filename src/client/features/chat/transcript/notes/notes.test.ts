/*
 * Checks the logic behind the notes without drawing them: which instructions changed, whether
 * unchanged results keep their identity, how a task's line is worded, and which notes take up
 * space. Chats are built with the transcript fixture from short descriptions of what each message
 * carries.
 */
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { createSession, note, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { expect, test } from 'vitest'
import { createInstructionsReader, instructionsChanges, projectLines } from './instructions-changes.ts'
import { isNoteDrawn } from './note-row.tsx'
import { taskEventLine } from './task-event-note.tsx'

const trips = { id: 'trips', name: 'Trips' }
const choir = { id: 'choir', name: 'Choir' }
/**
 * A missing key sends no part at all, while a null project or an empty workspace text is sent and
 * can count as a change.
 */
type Sent = { project?: DataParts['project']['project']; workspace?: string }

function chatOf(...sent: Sent[]) {
  const chat = createSession()
  for (const { project, workspace } of sent) {
    chat.user([
      ...(project === undefined ? [] : [note('project', { project })]),
      ...(workspace === undefined ? [] : [note('workspaceInstructions', { file: 'AGENTS.md', instructions: workspace })]),
      text('Go on'),
    ])
  }
  return chat.transcript()
}

// Each case lists what the messages carry and the lines expected for each message. In "what a
// project holds", the folders go from /a to /b and /c while instructions appear, which gives 2
// added, 1 removed and "updated". The last message has neither, so the instructions are cleared
// and 2 folders removed.
test.each<[string, Sent[], string[][]]>([
  [
    'what the first message carries is no news',
    [
      { project: trips, workspace: 'Be brief' },
      { project: trips, workspace: 'Be brief' },
    ],
    [[], []],
  ],
  ['a project that comes later', [{}, { project: trips }], [[], ['This chat moved here']]],
  ['another project', [{ project: trips }, { project: choir }, { project: null }], [[], ['This chat moved here'], ['This chat moved out']]],
  [
    'what a project holds',
    [{ project: { ...trips, folders: ['/a'] } }, { project: { ...trips, folders: ['/b', '/c'], instructions: 'x' } }, { project: trips }],
    [[], ['Instructions updated', '2 folders added', '1 folder removed'], ['Instructions cleared', '2 folders removed']],
  ],
  ['the workspace’s instructions', [{}, { workspace: 'x' }, { workspace: '' }], [[], ['updated'], ['cleared']]],
])('the agent’s instructions are shown where they change: %s', (_, sent, expected) => {
  const messages = chatOf(...sent)
  const changes = instructionsChanges(messages)
  // Messages without a change have no entry in the map and become an empty list, so the lines stay
  // aligned with the messages. A workspace change is shown by its bare word, because projectLines
  // takes only project changes.
  const lines = messages.map(({ id }) =>
    (changes.get(id) ?? []).flatMap((change) => (change.kind === 'workspace' ? [change.instructions] : projectLines(change))),
  )
  expect(lines).toEqual(expected)
})

test('unchanged notes stay the same objects while messages are added', () => {
  // The first message carries only text, so the other two each have a change: into Trips, then
  // into Choir.
  const messages = chatOf({}, { project: trips }, { project: choir })
  const read = createInstructionsReader()
  const before = read(messages.slice(0, 2))
  const after = read(messages)
  expect(after.size).toBe(2)
  // The new message makes the reader go through the whole chat again, so this identity holds only
  // because equal results are replaced by the earlier objects.
  expect(after.get(messages[1].id)).toBe(before.get(messages[1].id))
  // A copied array with the same messages isn't read again, because the reader compares the
  // messages and not the array.
  expect(read([...messages])).toBe(after)
})

type TaskEvent = DataParts['taskEvent']['events'][number]
// Each case is laid over an event with the status "done". Those with `stoppedBy` or `needs` keep
// that status, so they also show that these fields win over it.
test.each<[string, Partial<TaskEvent>]>([
  ['Interrupted when the app closed: Prices · ended 2 running', { stoppedBy: 'app', running: ['a', 'b'] as never }],
  ['You stopped: Prices · left 2 running', { stoppedBy: 'person', running: ['a', 'b'] as never }],
  ['Stopped: Prices', { status: 'error' }],
  ['Still working: Prices', { status: 'overdue' }],
  ['Waiting on you: Prices', { needs: ['a'] as never }],
  ['Finished: Prices', {}],
])('a task’s line says "%s"', (line, event) => {
  expect(taskEventLine({ sessionId: 'ses', status: 'done', title: 'Prices', ...event } as TaskEvent)).toBe(line)
})

const folder = { path: '/a', agentPath: '/a' }
const file = { filePath: 'output/a.txt', status: 'created' }
// Of the files, only the created one in the output folder counts; a deleted one there and one
// under notes don't. The last two cases are types or states that draw nothing by themselves.
test.each<[boolean, Pick<DataPart, 'type' | 'data'>]>([
  [false, { type: 'data-folderChanges', data: { added: [folder], removed: [] } }],
  [true, { type: 'data-folderChanges', data: { added: [], removed: [folder] } }],
  [
    false,
    {
      type: 'data-fileChanges',
      data: {
        files: [
          { ...file, status: 'deleted' },
          { ...file, filePath: 'notes/a.txt' },
        ],
      },
    },
  ],
  [true, { type: 'data-fileChanges', data: { files: [file] } }],
  [false, { type: 'data-taskEvent', data: { events: [{ sessionId: 'a', status: 'error', title: 'A' }] } } as never],
  [false, { type: 'data-messageGap', data: { minutes: 70 } }],
] as never)('a note only takes up space if it shows something: %s for %o', (isDrawn, part) => {
  expect(isNoteDrawn(part as DataPart)).toBe(isDrawn)
})
