import { mkdirSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Worker } from 'node:worker_threads'
import { unwrap } from '@tesselwick/shared/result.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { settingStartersAside } from '../commands/git/made-repositories.ts'
import { chat, CHAT, createChatDisk, grant, rule } from '../file-system/chat-disk.fixture.ts'
import { createRemoteBash, setBashWorkerFactory } from '../worker/remote-bash.ts'
import { startBashWorker } from '../worker/start-worker.ts'
import { promoteBackgroundProcess } from './background/background-processes.ts'
import { startBackgroundRun } from './background/background-run.ts'
import { addRun } from './background/registry.ts'
import { killSessionBackgroundProcesses } from './background/session-processes.ts'

let worker: Worker | undefined
setBashWorkerFactory((name) => (worker = startBashWorker(name)))
afterEach(() => worker?.terminate())

test.runIf(process.platform === 'linux').each([
  ['the folder', 'open/diary'],
  ['a folder around it', 'open'],
])('a program left running doesn’t read what comes to the place of a closed folder, when %s makes way', async (_name, gone) => {
  const disk = createChatDisk()
  const code = disk.at('code')
  const [diary, key] = [path.join(code, 'open/diary'), path.join(code, 'open/key')]
  for (const file of [path.join(diary, 'a'), key]) disk.write(file, 'closed')
  disk.set({ ...chat({ grants: [grant(code)] }), folders: [rule(diary, 'never'), rule(key, 'never')] })
  const sessionId = StoreId.newSessionId()
  onTestFinished(() => killSessionBackgroundProcesses(sessionId))
  const options = { chatId: CHAT, sessionId, layout: await disk.layout() }
  const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
  const shell = settingStartersAside(createRemoteBash(options, { mainCommands: [], mainShell }), options, () => true)
  const command = `sh -c 'cd ~/code; touch began; until cat ~/code/open/diary/a >>seen 2>/dev/null; do sleep 0.05; done; sleep 99'`
  const run = startBackgroundRun({
    command,
    run: async (signal) => {
      const { exitCode, stderr, stdout } = await shell.exec(command, { signal })
      return { exitCode, output: stdout + stderr }
    },
  })
  addRun(sessionId, run)
  unwrap(promoteBackgroundProcess({ chatId: CHAT, sessionId, handle: run }))
  let hasEnded = false
  void run.completion.then(() => (hasEnded = true))
  await expect.poll(() => disk.read(path.join(code, 'began')), { timeout: 20_000 }).toBe('')

  // As every program saves a file.
  disk.write(`${key}~`, 'closed')
  renameSync(`${key}~`, key)
  await wait(500)
  expect(hasEnded).toBe(false)
  if (gone === 'open') renameSync(path.join(code, gone), disk.at('aside'))
  else rmSync(diary, { recursive: true })
  await expect.poll(() => hasEnded, { timeout: 10_000 }).toBe(true)
  mkdirSync(diary, { recursive: true })
  disk.write(path.join(diary, 'a'), 'secret')
  await wait(200)
  expect(disk.read(path.join(code, 'seen'))).toBe('')
})
