import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { headerOf, linesOf, message, minute, partRecord, session, text } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { logFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { openKeysForTest } from '../../../base/keys/key-protector.fixture.ts'
import { saveConnection } from '../../../providers/configurations/provider-configs-store.ts'
import { openActionLog } from '../../activity/action-log.ts'
import { buildMainExceptionEvent } from '../../exceptions/capture.ts'
import { setCaptureEnvironment } from '../../exceptions/environment.ts'
import { recordExceptionEvent } from '../../exceptions/exception-store.ts'
import { feedbackReportInput } from '../feedback-report.ts'
import { describeFeedback } from './describe-feedback.ts'

const KEY = 'sk-ant-api03-AbCdEfGhIjKl0123456789'
// No pattern would find these, but the app has stored them.
const [appKey, ownKey] = ['tulip garden', 'quiet-harbour']
const [otto, memory] = ['Otto Lind', 'Owes the bank ninety thousand']

test('a long chat is sent without its author, its computer and other chats, while the app stays responsive', async () => {
  const { machineDir } = openKeysForTest()
  const { chatsDir } = await openWorkspace()
  const account = { subject: 'a', account: 'otto.lind@example.org', status: 'connected', updatedAt: 1 }
  setWorkspaceConfig({
    ...getWorkspaceConfig(),
    apps: { connections: { list: () => ({ mail: account }) }, getCredential: () => ({ origin: 'https://mail.example', value: appKey }) },
    userDataDir: machineDir,
    workspaceMachineDir: machineDir,
  } as never)
  saveConnection({ id: AIProviderConfigIdSchema.parse('mine'), type: 'anthropic', apiKey: ownKey, cacheIdentifier: 'mine' })
  const { rootDir } = getWorkspaceConfig()
  const [others, attic] = [
    Array.from({ length: 1000 }, (_, index) => ChatIdSchema.parse(`2026-07-03-about-debts-${index}x`)),
    newDeviceId(),
  ]
  for (const id of others) {
    const header = { ...headerOf(attic), chat: id }
    mkdirSync(path.join(chatsDir, id), { recursive: true })
    writeFileSync(path.join(chatsDir, id, logFileName(header.id, attic)), linesOf([session(header)]))
  }
  const device = path.join(rootDir, '.tesselwick', 'devices', attic)
  mkdirSync(device, { recursive: true })
  writeFileSync(path.join(device, 'device.json'), '{"name":"Otto’s attic"}')
  mkdirSync(path.join(rootDir, 'Memory'))
  writeFileSync(path.join(rootDir, 'Memory', 'the-debts.md'), memory)

  const { chatId, sessionId } = await newChat()
  const messageId = StoreId.newMessageId()
  const header = { ...headerOf(newDeviceId(), sessionId), chat: chatId }
  const told = [userInfo().username, 'Otto’s attic', 'otto.lind', 'OTTO.LIND@example.org', otto, memory, 'the-debts', KEY, appKey, ownKey]
  const metadata = { id: StoreId.newPartId(), createdAt: minute(1), messageId, sessionId }
  const ran = partRecord({
    type: 'tool-bash',
    toolCallId: 'a',
    state: 'output-available',
    input: { command: `cat ${homedir()}/debts <<EOF\n${otto}\nEOF` },
    output: { output: 'private '.repeat(2200), stderr: `${homedir()}/debts of ${otto}: gone` },
    metadata,
  })
  const words = Array.from({ length: 520 }, (_, index) =>
    text(
      sessionId,
      StoreId.newMessageId(),
      `${told.join(', ')} in ${homedir()}/${others[index % others.length]}, or “both”. ${'And so on. '.repeat(150)}`,
    ),
  )
  const records = [session(header), message(sessionId), text(sessionId, messageId, `${otto} <otto.lind@example.org>`)]
  const log = linesOf([...records, ...words.flatMap((each) => [each, ran])])
  expect(log.length).toBeGreaterThan(10_000_000)
  writeFileSync(path.join(chatsDir, chatId, logFileName(sessionId, header.device)), log)
  await loadChatIndex()

  openActionLog(machineDir).record({ kind: 'error', message: `${otto} has no “debts.pdf”` })
  setCaptureEnvironment({ userDataDir: machineDir, app: { channel: 'test', flavor: 'test', packaged: false, version: '2.0.0' } })
  recordExceptionEvent(buildMainExceptionEvent(new Error(`${otto}: no ${homedir()}/debts`)))

  const began = performance.now()
  const pauses = monitorEventLoopDelay({ resolution: 5 })
  pauses.enable()
  const feedback = await describeFeedback(chatId)
  pauses.disable()
  expect(pauses.max / 1e6).toBeLessThan((performance.now() - began) / 2)

  const items = [feedback.actions, feedback.chat?.item, feedback.diagnostics].filter((item) => item !== undefined)
  expect(items.map(({ id }) => id)).toEqual(['actions', 'chat', 'diagnostics'])
  const report = feedbackReportInput({ title: 'Feedback', surface: 'rail', items })
  expect(report.files).toEqual(items.flatMap(({ files }) => files.map(({ content, path }) => ({ content, path }))))
  expect(report.events).toEqual(feedback.diagnostics.events)
  const sent = JSON.stringify(report)
  expect(sent.length).toBeGreaterThan(500_000)
  const left = [...told, ...others, homedir(), 'private'].filter((each) => sent.includes(each))
  expect(left).toEqual([])
})
