/*
 * Runs the debug shell's procedure against a real bash worker and a chat on disk, first with
 * developer mode off and then with it on.
 */
import { call } from '@orpc/server'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, test } from 'vitest'
import { workspacePreferences } from '../../base/preferences.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { CHAT, createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { debugShell } from './procedures.ts'

setBashWorkerFactory(startBashWorker)

test('in developer mode, a command has the access of the chat’s agent, and otherwise none runs', async () => {
  const disk = createChatDisk()
  await loadChatIndex()
  const sessionId = StoreId.newSessionId()
  disk.write(`${disk.work}/notes.md`, 'Milk\n')
  const run = (command: string) =>
    call(debugShell.runBash, { chatId: CHAT, command, sessionId, timeoutMs: 20_000 }, { context: {} as ProcedureContext })
  // This must come before the preference is set, because it checks the state in which the
  // procedure refuses.
  await expect(run('echo here')).rejects.toMatchObject({ code: 'UNAUTHORIZED' })
  workspacePreferences().set('developerMode', true)
  // The relative path shows that the command starts in the chat's work folder. The exit code is
  // that of the last command, so Python's 3 is the answer.
  expect(await run('cat notes.md; python3 -c "exit(3)"')).toMatchObject({ exitCode: 3, stdout: 'Milk\n', truncated: false })
  // A path outside the chat's folders must stay closed to the developer too.
  expect((await run('echo words > /etc/tesselwick-was-here')).exitCode).not.toBe(0)
})
