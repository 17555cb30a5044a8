/*
 * Scripts a chat that starts two tasks and keeps talking while they work. The frames of the coach
 * task are played from a script of its own as soon as the module loads, whereas the chat itself
 * stays a script until somebody plays it. The hostel task has no frames and appears only through
 * its start and the event that reports its end.
 */
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { note, type Act } from './acts.ts'
import { playScript } from './playback.ts'
import type { WrittenScenario } from './frame.ts'
import { fetched, read, searched } from './tool-fixtures.ts'

/**
 * Created up front, because the start call, the key in `tasks` and the event must name the same
 * session.
 */
const [coaches, hostels] = [StoreId.newSessionId(), StoreId.newSessionId()]

const start = (name: string, sessionId: SessionId): Act => {
  const command = `tesselwick task new --name "${name}"`
  // The command doesn't contain the session's id. Only `handOffs` connects this call to the task.
  return {
    kind: 'call',
    type: 'tool-bash',
    input: { explanation: `Start a task: ${name}`, command },
    output: { command, commands: ['tesselwick'], exitCode: 0, output: '', durationMs: 120, handOffs: [{ kind: 'created', sessionId }] },
  }
}

/**
 * Ends with prose and without a `stop`, so the agent is still running in the last frame. The
 * assignment arrives as a note in a user message that has no text.
 */
const COMPARING: readonly Act[] = [
  { kind: 'user', text: '', parts: [note('fromChat', { kind: 'assignment', text: 'Compare the three coach companies.' })] },
  searched({ explanation: 'Find the companies’ prices', query: 'coach hire 49 seats Ghent' }),
  fetched({ explanation: 'Read the first offer', text: '€ 3,218 for four days', url: 'https://coaches.example.org/49' }),
  read({ explanation: 'Compare it with last year’s', filePath: 'Coaches 2025.csv' }),
  { kind: 'prose', text: 'Van Damme has the larger coach for less.' },
]

/** One task is shown working. For the other one, the chat only learns how it ended. */
export const TASKS: WrittenScenario = {
  id: 'tasks',
  name: 'A chat and its tasks',
  tasks: {
    [coaches]: {
      ended: 'Van Damme has the larger coach for less.',
      frames: playScript(COMPARING, { sessionId: coaches }),
      title: 'Compare coaches',
    },
  },
  script: [
    { kind: 'user', text: 'Compare coaches and hostels for the tour at the same time.' },
    start('Compare coaches', coaches),
    start('Find a hostel', hostels),
    { kind: 'prose', text: 'I have started on both.' },
    {
      kind: 'user',
      text: '',
      parts: [
        note('taskEvent', {
          events: [
            {
              activeMs: 42_000,
              handle: 't2',
              sessionId: hostels,
              status: 'done',
              summary: 'The hostel by the canal has 40 beds.\n```files\nHostels.md\n```',
              title: 'Find a hostel',
              tokens: 9000,
            },
          ],
        }),
      ],
    },
    { kind: 'prose', text: 'The hostel by the canal has room for all of you. The coaches are still being compared.' },
    { kind: 'pause' },
    { kind: 'pause' },
    { kind: 'prose', text: 'Take the coach of Van Damme: it has 49 seats, and costs less than the smaller one.' },
    { kind: 'stop' },
  ],
}
