import { open, rm } from 'node:fs/promises'
import path from 'node:path'
import { measure } from '../../../../../../tests/bench/measure.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../workspace-config.ts'
import { chat, newFolder } from '../chat-records.fixture.ts'
import { createComputer, messageOf, startedSession } from './records.fixture.ts'

const MESSAGES = 1000
const TEXT = 'Some words that a person would write in a chat with their agent. '.repeat(4)

const folder = newFolder()
setWorkspaceConfig({ workspaceDbFile: path.join(folder, 'workspace.db') } as WorkspaceConfig)

/** What one message with its words comes to in the log. */
let bytes = 0

await measure({
  name: `appending ${MESSAGES} messages until each is acknowledged, against writing and flushing the same bytes as often`,
  async ours() {
    const { dir, records } = createComputer({ folder })
    const session = await startedSession(records)
    const messages = Array.from({ length: MESSAGES }, () => messageOf(session, [TEXT]))
    const began = performance.now()
    for (const message of messages) await records.appendMessageWithParts(chat, message)
    const took = performance.now() - began
    await records.dispose()
    const log = await open(path.join(dir, `${session}.${records.device}.jsonl`))
    bytes = Math.round((await log.stat()).size / MESSAGES)
    await log.close()
    await rm(dir, { recursive: true })
    return took
  },
  async floor() {
    const line = Buffer.alloc(bytes, 'a')
    const file = await open(path.join(folder, 'floor'), 'w')
    const began = performance.now()
    for (let count = 0; count < MESSAGES; count++) {
      await file.write(line)
      await file.sync()
    }
    const took = performance.now() - began
    await file.close()
    return took
  },
  atMost: 1.5,
})
