import { expect, test } from 'vitest'
import { sizeMark } from '../../../../shared/problem-reports/size-marks.ts'
import { aboutFields } from './about-fields.ts'
import { chatGroups, type GroupItem } from './chat-groups.ts'
import { FIELDS_MAX, flatten, gist } from './fields.ts'
import { recordRows } from './record-rows.ts'

const lines = (...records: unknown[]) => records.map((record) => (typeof record === 'string' ? record : JSON.stringify(record))).join('\n')
/** The app adds text before and after the person's message. */
const said = (role: string, text: string, at: string) => {
  const message = { t: 'message', at, message: { id: at, role } }
  const part = { t: 'part', at, part: { type: 'text', text, metadata: { messageId: at } } }
  return role === 'assistant' ? [message, part] : [part, message]
}
const bash = (exitCode: number, at: string) => ({
  t: 'part',
  at,
  part: { type: 'tool-bash', state: 'output-available', input: { command: 'ls\n-la' }, output: { exitCode } },
})

test('a record’s values are listed by path, and removed ones are marked', () => {
  expect(
    flatten({ a: { b: ['x', 2, true, null] }, none: [], nothing: {}, only: sizeMark(120), within: `see ${sizeMark(120, 'message')} here` }),
  ).toEqual([
    { name: 'a.b[0]', value: 'x', redacted: false },
    { name: 'a.b[1]', value: '2', redacted: false },
    { name: 'a.b[2]', value: 'true', redacted: false },
    { name: 'a.b[3]', value: 'null', redacted: false },
    { name: 'none', value: 'none', redacted: false },
    { name: 'only', value: '', redacted: true },
    { name: 'within', value: 'see \uFFFC here', redacted: true },
  ])
  expect(flatten(Array.from({ length: 2 * FIELDS_MAX }, (_, index) => index)).at(-1)?.name).toBe(`[${FIELDS_MAX - 1}]`)
})

test('a summary is the outermost informative text that was not removed', () => {
  expect(gist({ deep: { title: 'Inner' }, title: sizeMark(3) })).toBe('Inner')
  expect(gist([{ x: 1 }, { name: 'First' }])).toBe('First')
  expect(gist({ a: { b: { c: { d: { title: 'Too deep' } } } } })).toBe('')
})

test('lines of a chat show who spoke, what was done and what failed', () => {
  const rows = recordRows(
    lines(...said('user', 'How\nmuch?', '1'), bash(0, '2'), bash(1, '3'), 'half a li', '5', '', ...said('assistant', '81,600', '4'), {
      t: 'sites',
      visited: ['a.example', 'b.example'],
    }),
  )
  expect(rows.map(({ failed, label, mono, text }) => [label, text, mono, failed])).toEqual([
    ['You', 'How much?', false, false],
    ['Ran a command', 'ls -la', true, false],
    ['Failed', 'ls -la', true, true],
    ['Unreadable', 'half a li', true, true],
    ['Tesselwick', '81,600', false, false],
    ['Sites', 'a.example, b.example', false, false],
  ])
})

test('logs of one session from several computers are shown as one, by time, with the work between messages folded', () => {
  const set = (field: string, value: unknown, at: string) => ({ t: 'set', at, field, value })
  const groups = chatGroups([
    { path: 'chat/a.jsonl', label: '“Tour”', content: lines(...said('user', 'How much?', '1'), bash(0, '3')) },
    { path: 'chat/b.jsonl', label: '“Tour”', content: lines(bash(1, '2'), ...said('assistant', '81,600', '4')) },
    { path: 'chat/task.jsonl', content: lines(bash(0, '1')) },
    { path: 'chat/s1.jsonl', label: 'Chat settings', content: lines(set('title', 'Tour', '1'), set('model', 'Large', '2')) },
    { path: 'chat/s2.jsonl', label: 'Chat settings', content: lines(set('title', 'Tour', '3')) },
    { path: 'chat/note.txt', content: 'x' },
  ])
  const told = (item: GroupItem) => (item.kind === 'row' ? item.row.text : item.rows.map(({ label }) => label))
  expect(groups.map(({ items, open, title }) => [title, open, items.map(told)])).toEqual([
    ['Chat settings', false, ['title: Tour', 'model: Large']],
    ['“Tour”', true, ['How much?', ['Failed', 'Ran a command'], '81,600']],
    ['task.jsonl', false, [['Ran a command']]],
  ])
  expect(groups[0].items[0]).toMatchObject({ row: { at: '3' } })
})

test('the computer and the app are described in words', () => {
  const about = JSON.stringify({ app: { packaged: true, version: '1.2.3' }, os: { platform: 'darwin', version: '15.1' } })
  expect(aboutFields(about).map(({ name, value }) => `${name}: ${value}`)).toEqual([
    'Installed: Yes',
    'Tesselwick: 1.2.3',
    'System: macOS 15.1',
    'System version: 15.1',
  ])
  expect(aboutFields('half')).toEqual([{ name: 'about.json', value: 'half', redacted: false }])
})
