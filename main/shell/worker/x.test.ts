/*
 * Runs the commands from the variable `CMDS` in a bash worker and prints each one's output, exit
 * code and duration, without checking them.
 */
import { test } from 'vitest'
import { CHAT, createChatDisk, SESSION } from '../file-system/chat-disk.fixture.ts'
import { createRemoteBash, setBashWorkerFactory } from './remote-bash.ts'
import { startBashWorker } from './start-worker.ts'
setBashWorkerFactory(startBashWorker)
test('x', async () => {
  const disk = createChatDisk()
  disk.write(disk.work + '/ask.py', '#!/usr/bin/env python3\nimport tesselwick\nprint(tesselwick.call("echo", "hi", more=1))\n')
  const run = async (c: string) => {
    const t = performance.now()
    // A rejection, such as after the four seconds, becomes a result with exit code -1, so the
    // remaining commands still run.
    const r = await createRemoteBash({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }, { mainCommands: [], mainShell: () => Promise.reject(new Error('x')), answerScript: async (q) => ('capability' in q ? { result: q.args } : { capabilities: [{ name: 'echo', positional: ['text'] }] }) }).exec(c, { signal: AbortSignal.timeout(4000) }).catch(e => ({ stdout: '', stderr: 'REJECTED ' + e.stack, exitCode: -1, commands: [] }))
    console.log(c, '=>', JSON.stringify(r.stdout), r.stderr.slice(0, 1500), r.exitCode, Math.round(performance.now() - t))
  }
  for (const c of (process.env.CMDS ?? '').split('@@')) await run(c)
}, 60000)
