import path from 'node:path'
import { measure } from '../../../../../../tests/bench/measure.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import type { SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../workspace-config.ts'
import { chat, newFolder } from '../chat-records.fixture.ts'
import type { ChatRecords } from '../write/chat-records.ts'
import { call, createComputer, messageOf, metadataOf, startedSession, words } from '../write/records.fixture.ts'
import { modelHistoryView } from './model-history.ts'

const MESSAGES = 5000
const FEW_MESSAGES = 10
const READS = 50
const folder = newFolder()
setWorkspaceConfig({ workspaceDbFile: path.join(folder, 'workspace.db') } as WorkspaceConfig)

/** A chat in which every reply contains a call. */
async function chatOf(count: number) {
  const { open, records } = createComputer({ fsync: false })
  const session = await startedSession(records)
  const written: Promise<void>[] = []
  let last: SessionMessage | undefined
  for (let index = 0; index < count; index++) {
    const message = messageOf(session, ['Some words. '.repeat(20)], index % 2 ? 'assistant' : 'user')
    if (index % 2)
      message.parts.push(call(metadataOf(session, message.id), { state: 'output-available', output: { text: 'a'.repeat(500) } }))
    written.push(records.appendMessageWithParts(chat, message))
    last = message
  }
  await Promise.all(written)
  return { last: last!, open, records, session }
}

/** How long it takes to read the model's history again after each new part. */
async function readsAfterParts({ last, records, session }: { last: SessionMessage; records: ChatRecords; session: SessionId }) {
  let took = 0
  for (let count = 0; count < READS; count++) {
    await records.live(chat, session).settle(words(metadataOf(session, last.id), 'More words.'))
    const began = performance.now()
    await modelHistoryView(await records.read(chat), session)
    took += performance.now() - began
  }
  return took / READS
}

const [long, short] = [await chatOf(MESSAGES), await chatOf(FEW_MESSAGES)]
await measure({
  name: `the model's history of ${MESSAGES} messages, read again after one new part, against that of ${FEW_MESSAGES}`,
  ours: () => readsAfterParts(long),
  floor: () => readsAfterParts(short),
})
await measure({
  name: `the same, against reading all ${MESSAGES} messages from their records`,
  ours: () => readsAfterParts(long),
  async floor() {
    const records = long.open({ device: newDeviceId() })
    const began = performance.now()
    await modelHistoryView(await records.read(chat), long.session)
    return performance.now() - began
  },
  runs: 3,
  atMost: 0.05,
})
