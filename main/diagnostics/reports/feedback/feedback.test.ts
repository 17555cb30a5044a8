import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { logFileName, settingsFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { expect, test } from 'vitest'
import { actionsFeedback, redactedAction } from './actions-feedback.ts'
import { chatFeedback } from './chat-feedback.ts'

const device = newDeviceId()
const [chat, older, newer, foreign] = Array.from({ length: 4 }, () => StoreId.newSessionId())
const sessions = [
  { id: chat, title: 'Taxes', isTask: false },
  { id: newer, title: 'Sums', isTask: true },
  { id: older, title: 'Forms', isTask: true },
]
const records = (count: number) => Array.from({ length: count }, (_, seq) => `{"seq":${seq}}`).join('\n')
const log = (session: typeof chat, count = 3) => ({ name: logFileName(session, device), content: records(count) })
const settings = { name: settingsFileName(device), content: '{"t":"set"}' }
const files = [settings, log(newer), log(foreign), log(older), log(chat), { name: 'notes.md', content: 'private' }]

test('a chat is sent as its own log, its tasks and its settings', () => {
  const described = chatFeedback(files, sessions)
  expect(described?.title).toBe('“Taxes”')
  expect(described?.item.files.map(({ label, path }) => [label, path])).toEqual([
    ['“Taxes”', `chat/${logFileName(chat, device)}`],
    ['Task: Sums', `chat/${logFileName(newer, device)}`],
    ['Task: Forms', `chat/${logFileName(older, device)}`],
    [`Task: ${foreign}`, `chat/${logFileName(foreign, device)}`],
    ['Chat settings', `chat/${settingsFileName(device)}`],
  ])
  expect(chatFeedback([settings], sessions)).toBeUndefined()
})

test('if a chat is too large, the oldest task is dropped first, and the beginning of its own log last', () => {
  const kept = (limits: Parameters<typeof chatFeedback>[2]) => {
    const described = chatFeedback(files, sessions, limits)
    return { trimmed: described?.trimmed, records: described?.item.files.map(({ content }) => content.split('\n').filter(Boolean).length) }
  }
  expect(kept({ maxFiles: 4 })).toEqual({ trimmed: { droppedLogs: 1, droppedRecords: 3 }, records: [3, 3, 3, 1] })
  const all = chatFeedback(files, sessions)?.item.files.reduce((sum, { content }) => sum + JSON.stringify(content).length - 2, 0) ?? 0
  expect(kept({ maxBytes: all })).toEqual({ trimmed: undefined, records: [3, 3, 3, 3, 1] })
  expect(kept({ maxBytes: all - 1 })).toEqual({ trimmed: { droppedLogs: 0, droppedRecords: 1 }, records: [3, 3, 2, 3, 1] })
  expect(kept({ maxBytes: 0 })).toEqual({ trimmed: { droppedLogs: 0, droppedRecords: 8 }, records: [1, 1, 1, 1, 1] })
})

const at = '2026-12-27T10:00:00.000Z'
type Untimed<Action> = Action extends unknown ? Omit<Action, 'at'> : never
const ACTIONS: [did: Untimed<PersonAction>, sent: object][] = [
  [
    { kind: 'folder', path: '/home/nora/Debts', selected: ['bank.pdf'] },
    { kind: 'folder', path: 'a folder' },
  ],
  [
    { kind: 'edit', path: '/home/nora/debts.PDF' },
    { kind: 'edit', path: 'a .pdf file' },
  ],
  [
    { kind: 'rename', from: '/a/debts.pdf', to: '/a/gone.pdf' },
    { kind: 'rename', from: 'a .pdf file', to: 'a .pdf file' },
  ],
  [
    { kind: 'move', from: '/a', names: ['debts.xlsx', 'Bank'], to: '/b' },
    { kind: 'move', from: 'a folder', names: ['a .xlsx file', 'a folder'], to: 'a folder' },
  ],
  [
    { kind: 'page', url: 'https://www.bank.example/debts?of=nora', title: 'Debts' },
    { kind: 'page', url: 'bank.example' },
  ],
  [
    { kind: 'chat', id: 'debts', title: 'Debts' },
    { kind: 'chat', id: '', title: 'another chat' },
  ],
  [
    { kind: 'error', message: 'Can’t open “debts.pdf” or "debts"' },
    { kind: 'error', message: 'Can’t open “…” or “…”' },
  ],
  [
    { kind: 'error', message: "It stopped: EPERM: not permitted, rename '/a/Nora's debts.pdf' -> '/b/debts.pdf'" },
    { kind: 'error', message: 'It stopped: EPERM: not permitted, rename “…”' },
  ],
  [
    { kind: 'error', message: 'C:\\My debts\\of nora.pdf: locked, and/or https://bank.example/debts is down / away' },
    { kind: 'error', message: '“…”: locked, and/or “…” is down / away' },
  ],
  [
    { kind: 'screen', name: 'Tasks › Debts' },
    { kind: 'screen', name: 'Tasks' },
  ],
  [
    { kind: 'permission', id: 'debts', title: 'Debts', did: 'allowed', path: '/debts' },
    { kind: 'permission', id: '', title: 'a chat', did: 'allowed', path: 'a folder' },
  ],
]

test('activity says what was done but not to what, with the newest entries if not all fit', () => {
  const actions = ACTIONS.map(([did]) => ({ ...did, at }) as PersonAction)
  expect(actions.map(redactedAction)).toEqual(ACTIONS.map(([, sent]) => ({ ...sent, at })))
  const redactor = { deep: (value: unknown) => value }
  const item = actionsFeedback(actions, redactor, 150)
  const lines = item?.files[0].content.trimEnd().split('\n') ?? []
  expect(lines.map((line) => (JSON.parse(line) as PersonAction).kind)).toEqual(['permission'])
  expect(item?.bytes).toBeLessThanOrEqual(150)
  expect(actionsFeedback([], redactor)).toBeUndefined()
})
