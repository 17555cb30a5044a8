/*
 * Checks how the work of one call is counted and how its facts are collected, written and closed.
 * The table calls the counting function directly, while the other tests open a step whose
 * `savePart` appends to an array, record into it, settle it and compare what was saved.
 */
import { ok } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { expect, test, vi } from 'vitest'
import { countedAs, openStepFacts, recordAppCall, recordStepPages, settleStepFacts } from './step-facts.ts'

const row = (tool: string, calls = 3, failed = 0) => ({ app: 'app', tool, calls, failed, ms: 1 })

// In the second row, `list_rows` is ignored because it only reads, so 5 calls less 2 failed give
// 3. `getMessage` is split at its capital to be seen as reading, and its 7 - 1 = 6 beats the 3 of
// `search`.
test.each<[told: string, label: string | undefined, apps: ReturnType<typeof row>[], changedFiles: number, count: number]>([
  ['nothing without a label', undefined, [row('add_row')], 0, 0],
  ['the successful calls of the one tool that changes things', 'rows added', [row('add_row', 5, 2), row('list_rows', 9)], 0, 3],
  ['nothing where two tools change things', 'rows added', [row('add_row'), row('send_mail')], 0, 0],
  ['the busiest of tools that only read', 'mails read', [row('getMessage', 7, 1), row('search')], 0, 6],
  ['nothing where the label is not about reading', 'rows added', [row('get_message')], 0, 0],
  ['changed and deleted files', 'files fixed', [], 2, 2],
  ['not a single file', 'files fixed', [], 1, 0],
])('a call counts %s', (_told, label, apps, changedFiles, count) => {
  expect(countedAs(label, apps, changedFiles)).toEqual(count ? [{ count, label }] : [])
})

function openStep(label?: string) {
  // Ledgers and reported pages live in module-wide maps, so new ids keep the tests apart.
  const of = { chatId: 'a-chat' as ChatId, sessionId: StoreId.newSessionId(), messageId: StoreId.newMessageId(), step: StoreId.newPartId() }
  const saved: SessionMessagePart[] = []
  openStepFacts({ ...of, label, savePart: async (part) => ok(saved.push(part)) })
  return { ...of, saved }
}

// The first record starts the timer and the later ones join it. The blank label is trimmed away,
// so `counts` stays empty.
test('changes that happen together are saved once during the call, and again at its end', async () => {
  vi.useFakeTimers()
  const { saved, sessionId, step } = openStep('  ')
  for (const failed of [false, true, false]) recordAppCall(step, { app: 'mail', tool: 'send', failed, ms: 10 })
  recordStepPages(step, sessionId, ['https://a.example/x', 'about:blank', 'nonsense'])
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  await settleStepFacts(step, { files: [{ path: '/a', change: 'created', via: 'disk' }], moreFiles: 4 })
  const data = { apps: [{ app: 'mail', tool: 'send', calls: 3, failed: 1, ms: 30 }], counts: [], hosts: ['a.example'], step }
  expect(saved.map((part) => 'data' in part && part.data)).toEqual([
    { ...data, files: [], settled: false },
    { ...data, files: [expect.objectContaining({ path: '/a' })], moreFiles: 4, settled: true },
  ])
  expect(new Set(saved.map(({ metadata }) => metadata.id)).size).toBe(1)
  // Settling removed the ledger, so a late call must return without an error.
  recordAppCall(step, { app: 'mail', tool: 'send', failed: false, ms: 10 })
})

// The first look belongs to a step that was never opened, yet it still marks the page as known for
// the session.
test('only pages that a command navigated to count, and a call without facts saves none', async () => {
  const { saved, sessionId, step } = openStep()
  recordStepPages(StoreId.newPartId(), sessionId, ['https://open.example/'])
  recordStepPages(step, sessionId, ['https://open.example/'])
  await settleStepFacts(step, { files: [] })
  expect(saved).toEqual([])
})
