/*
 * Checks the rules of the record files: which names parse, which records are refused and where a
 * header may stand, how paths are stored and resolved, and which parts are still in progress. Most
 * tests are tables of cases that call one function directly, without touching the disk.
 */
import { expect, test } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { headerOf, message, minute, session, text } from '../chat-records.fixture.ts'
import { isArriving } from './arriving-parts.ts'
import { chatRecordFormat } from './chat-record-format.ts'
import type { NewRecord } from './record-schemas.ts'
import { logFileName, parseRecordFileName, settingsFileName } from './record-file-names.ts'
import { attachmentPathForModel, inWorkspacePath, workspaceHostPath } from './workspace-paths.ts'

const device = newDeviceId()
const id = StoreId.newSessionId()

test('the names of record files say whom they belong to', () => {
  const first = { kind: 'log', session: id, device, generation: 1, stem: device }
  // Only later generations have their number in the stem; the first log's stem is the bare device
  // id.
  const third = { ...first, generation: 3, stem: `${device}.3` }
  expect(parseRecordFileName(logFileName(id, device))).toEqual(first)
  expect(parseRecordFileName(logFileName(id, device, 3))).toEqual(third)
  expect(parseRecordFileName(settingsFileName(device))).toEqual({ kind: 'settings', device })
  const copies = [
    " (Ann's conflicted copy 2026-07-03)",
    '-ANNS-PC',
    ' 2',
    '.sync-conflict-20260703-090000-ABCDEFG',
    '.Conflict',
    '_conflict-20260703-090000',
    '_ANNS-PC_Jul-03-090000-2026_Conflict',
  ]
  // Each marker is tried after a bare device id and after a generation. With ' 2', `.3 2.jsonl`
  // must still give generation 3 and the copy ' 2', and the stem must stay that of the original.
  for (const copy of copies) {
    expect(parseRecordFileName(`${id}.${device}${copy}.jsonl`)).toEqual({ ...first, copy })
    expect(parseRecordFileName(`${id}.${device}.3${copy}.jsonl`)).toEqual({ ...third, copy })
    expect(parseRecordFileName(`settings.${device}${copy}.jsonl`)).toEqual({ kind: 'settings', device, copy })
  }
})

// The near misses include a device that isn't an id, a session that isn't one, generation 0, and
// names with something before or after the expected form.
test.each([
  'settings.laptop.jsonl',
  'settings.json',
  `${id}.laptop.jsonl`,
  `laptop.${device}.jsonl`,
  `${id}.${device}.0.jsonl`,
  `${id}.${device}.jsonl.part`,
  `.~${id}.${device}.jsonl.7.tmp`,
  `.${id}.${device}.jsonl.icloud`,
])('%s is not a record file', (name) => expect(parseRecordFileName(name)).toBeUndefined())

const set: NewRecord = { t: 'set', at: minute(1), session: id, device, field: 'unread', value: null }
// An invalid date and an undefined array entry both become null in JSON, so those records fail
// only when the line is read back. The text with a lone surrogate and line separators must survive
// the same round trip.
test.each([
  ['log', set, 'A set record does not belong in a log file'],
  ['settings', message(id), 'A message record does not belong in a settings file'],
  ['settings', set, undefined],
  ['log', text(id, StoreId.newMessageId(), 'ä \ud800 \n \u2028'), undefined],
  ['log', { ...message(id), at: new Date(NaN) }, 'This message record would not read back from here'],
  ['log', { t: 'sites', at: minute(1), visited: [undefined as unknown as string] }, 'This sites record would not read back from here'],
] as const)('in a %s file, %j is refused with %j', (kind, record, refusal) => {
  expect(chatRecordFormat(kind, 'here').refusal(record as NewRecord)).toBe(refusal)
})

test('a log begins with its header and contains no other', () => {
  const { misplaced } = chatRecordFormat('log', 'here')
  // A last number of 0 means that one record, the header, is already there.
  expect(misplaced(session(headerOf()), 0)).toBe('here already has its header')
  expect(misplaced(message(id), -1)).toBe('here has no header to come after')
  expect([misplaced(session(headerOf()), -1), misplaced(message(id), 0)]).toEqual([undefined, undefined])
  expect(chatRecordFormat('settings', 'here').misplaced(set, -1)).toBeUndefined()
})

// Sharing a prefix isn't enough, as `workshop` shows, and neither the root itself nor a path that
// climbs out is stored. Letter case counts for the POSIX root but not for the Windows one.
test.each([
  ['/home/ann/work', '/home/ann/work/a/b.md', 'workspace:/a/b.md'],
  ['/home/ann/work/', '/home/ann/work/a\\b', 'workspace:/a\\b'],
  ['/home/ann/work', '/home/ann/work', undefined],
  ['/home/ann/work', '/home/ann/workshop/a', undefined],
  ['/home/ann/work', '/home/ann/Work/a', undefined],
  ['/home/ann/work', '/home/ann/work/../keys', undefined],
  ['C:\\Users\\Ann\\', 'c:\\users\\ann\\a\\b.md', 'workspace:/a/b.md'],
])('in the workspace %s, %s is stored as %s', (root, host, kept) => expect(inWorkspacePath(host, root)).toBe(kept))

// The result takes the root's separators. `/a/../../b` ends above the root and gives null, as do
// the bare root and a path without the `workspace:` prefix.
test.each([
  ['C:\\Users\\Ann\\', 'workspace:/a/b', 'C:\\Users\\Ann\\a\\b'],
  ['/home/ann', 'workspace:/a/b', '/home/ann/a/b'],
  ['/home/ann', 'workspace:/a/../../b', null],
  ['/home/ann', 'workspace:/', null],
  ['/home/ann', '/etc/passwd', null],
  ['C:\\Users\\Ann', 'workspace:/..\\b', null],
])('in the workspace %s, %s is at %s', (root, kept, host) => expect(workspaceHostPath(kept, root)).toBe(host))

test('the model gets an attachment’s path in its shell, however it was stored', () => {
  const given = { attachmentsDir: '/sent', workspaceRoot: '/home/ann', shellPath: (path: string) => `/mnt${path}` }
  expect(attachmentPathForModel('./attachments/a.png', given)).toBe('/sent/a.png')
  expect(attachmentPathForModel('workspace:/a.png', given)).toBe('/mnt/home/ann/a.png')
  // A path outside the workspace still goes through `shellPath`, while the sent attachment above
  // doesn't.
  expect(attachmentPathForModel('/tmp/a.png', given)).toBe('/mnt/tmp/a.png')
  expect(attachmentPathForModel('./a.png')).toBe('a.png')
})

// `preliminary` keeps a call in progress even when its output is available, and text without a
// state counts as complete.
test.each([
  [{ type: 'text', text: 'a', state: 'streaming' }, true],
  [{ type: 'text', text: 'a' }, false],
  [{ type: 'tool-bash', toolCallId: 'a', state: 'input-streaming' }, true],
  [{ type: 'tool-bash', toolCallId: 'a', state: 'output-available', preliminary: true }, true],
  [{ type: 'tool-bash', toolCallId: 'a', state: 'input-available' }, false],
  [{ type: 'data-stepFacts', data: { settled: false } }, true],
  [{ type: 'data-ratingCard', data: {} }, false],
])('%j is still arriving: %s', (part, arriving) => expect(isArriving(part as unknown as SessionMessagePart)).toBe(arriving))
