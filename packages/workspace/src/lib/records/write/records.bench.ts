import { open, readFile } from 'node:fs/promises'
import path from 'node:path'
import { report } from '../../../../../../tests/bench/measure.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../workspace-config.ts'
import { newFolder, chat } from '../chat-records.fixture.ts'
import { createComputer, messageOf, startedSession } from './records.fixture.ts'

const MESSAGES = 1000
const RUNS = 9
const TEXT = 'Some words that a person would write in a chat with their agent. '.repeat(4)

const folder = newFolder()
setWorkspaceConfig({ workspaceDbFile: path.join(folder, 'workspace.db') } as WorkspaceConfig)

const timed = async (work: () => Promise<unknown>) => {
  const began = performance.now()
  await work()
  return performance.now() - began
}

/** After each message, the same bytes are written to a plain file, so that both use the disk under the same conditions. */
async function run() {
  const { device, dir, records } = createComputer({ folder })
  const session = await startedSession(records)
  const log = path.join(dir, `${session}.${device}.jsonl`)
  await records.appendMessageWithParts(chat, messageOf(session, [TEXT]))
  const [, ...lines] = (await readFile(log, 'utf8')).split('\n')
  const bytes = Buffer.from(lines.join('\n'))
  const plain = await open(path.join(folder, `${session}.plain`), 'a')
  const took = { ours: 0, floor: 0 }
  for (const message of Array.from({ length: MESSAGES }, () => messageOf(session, [TEXT]))) {
    took.ours += await timed(() => records.appendMessageWithParts(chat, message))
    took.floor += await timed(async () => {
      await plain.write(bytes)
      await plain.sync()
    })
  }
  await plain.close()
  await records.dispose()
  return took
}

// The first run is a warm-up and doesn't count.
await run()
const runs: Awaited<ReturnType<typeof run>>[] = []
while (runs.length < RUNS) runs.push(await run())
report({
  name: `appending ${MESSAGES} messages until each is acknowledged, against writing and flushing the same bytes as often`,
  ours: runs.map(({ ours }) => ours),
  floor: runs.map(({ floor }) => floor),
  // The floor never looks whether its file is still there. Each look is handed to another thread, because a dead network disk may not answer.
  atMost: 1.8,
})
