/*
 * Runs real programs through a bash worker to check that adding a nested repository ends whatever
 * else its session has running before that can alter the repository. One session holds a
 * background command that creates the repository and then waits, while a session of another chat
 * holds a plain sleep. Marker files set the order: the first tells the test that the repository is
 * ready, the second lets the waiting command try its change.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Worker } from 'node:worker_threads'
import { unwrap } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { openRepositories } from '../commands/git/person-repositories.fixture.ts'
import { CHAT } from '../file-system/chat-disk.fixture.ts'
import { createRemoteBash, setBashWorkerFactory } from '../worker/remote-bash.ts'
import { startBashWorker } from '../worker/start-worker.ts'
import { promoteBackgroundProcess } from './background/background-processes.ts'
import { startBackgroundRun } from './background/background-run.ts'
import { addRun, listBackgroundProcesses } from './background/registry.ts'
import { killSessionBackgroundProcesses } from './background/session-processes.ts'
import { startProgram } from './launch-program.fixture.ts'

let worker: Worker | undefined
// Keeps hold of the worker started last, so that the hook below can terminate it after the test.
setBashWorkerFactory((name) => (worker = startBashWorker(name)))
afterEach(() => worker?.terminate())

test('a program left running can’t change a repository once that is added to the person’s own', async () => {
  const { code, disk } = await openRepositories()
  const [sessionId, otherSession] = [StoreId.newSessionId(), StoreId.newSessionId()]
  onTestFinished(async () => {
    await Promise.all([sessionId, otherSession].map(killSessionBackgroundProcesses))
  })
  const start = async (command: string) => {
    // With no main commands listed and a main shell that rejects, a command that strayed from the
    // worker would fail the test.
    const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
    const shell = createRemoteBash({ chatId: CHAT, sessionId, layout: await disk.layout() }, { mainCommands: [], mainShell })
    const run = startBackgroundRun({
      command,
      // Passing the signal on lets an abort of the run reach the command inside the worker.
      run: async (signal) => {
        const { exitCode, stderr, stdout } = await shell.exec(`cd ~/code/one; ${command}`, { signal })
        return { exitCode, output: stdout + stderr }
      },
    })
    // Registers the run under its session, because programs to end are looked up by session.
    addRun(sessionId, run)
    return run
  }

  // Python commits in lib first, then the loop checks every 0.05 seconds for the file that allows
  // its write to the repository's config.
  const left = await start(
    `python3 -c 'import subprocess; subprocess.run("git init -q lib && git -C lib commit -q --allow-empty -m x", shell=True)'
     sh -c 'touch made; until [ -e go ]; do sleep 0.05; done; echo "[alias]" >>lib/.git/config; touch changed'`,
  )
  unwrap(promoteBackgroundProcess({ chatId: CHAT, sessionId, handle: left }))
  unwrap(promoteBackgroundProcess({ chatId: 'another-chat' as ChatId, sessionId: otherSession, handle: startProgram('sleep', ['99']) }))
  const one = path.join(code, 'one')
  // The file appears only after Python has returned, so lib already has its commit when it is
  // added below.
  await expect.poll(() => disk.read(path.join(one, 'made')), { timeout: 20_000 }).toBe('')

  const added = await (await start('git add lib; echo goes on')).completion
  // The text "goes on" shows that the adding command itself survived. The pattern [^]* also
  // matches line breaks.
  expect(added).toMatchObject({
    result: { exitCode: 0, output: expect.stringMatching(/goes on[^]*ended the programs that you had running/) },
  })
  // Comes after the add on purpose: a loop that was still alive would now append the alias.
  writeFileSync(path.join(one, 'go'), '')
  await left.completion
  expect(disk.read(path.join(one, 'lib/.git/config'))).not.toContain('alias')
  expect([sessionId, otherSession].map((session) => listBackgroundProcesses(session)[0].status)).toEqual(['killed', 'running'])
}, 60_000)
