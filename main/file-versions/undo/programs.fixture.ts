import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { vi } from 'vitest'
import { moveToLinuxTrash } from '../../../packages/desktop/src/system/linux-trash.ts'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { openTurns } from '../../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { type NotingProgram, programOfTurn } from '../noting-program.fixture.ts'
import { fileVersionsOfTurns } from '../of-turns.ts'
import { giveVersionPaths } from '../version-paths.fixture.ts'
import { undoableReplies, undoReplyFiles } from './undo-replies.ts'

type Call = (program: NotingProgram) => unknown

/** The turns of an agent whose calls run programs in one of the person's folders. */
export async function openPrograms() {
  let calls: Call[] = []
  const run = async () => {
    await calls.shift()?.(programOfTurn(turns, folder))
    return ok({ done: true })
  }
  const turns = await openTurns(await startProvider(), {
    tools: { run: { readOnly: false, execute: run } },
    stages: { hooks: [fileVersionsOfTurns] },
  })
  const folder = path.join(turns.root, 'person')
  giveVersionPaths(folder)
  const dataHome = path.join(turns.root, 'data')
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  const trashItem = async ({ at }: Place) => {
    await moveToLinuxTrash(at, { dataHome, userId: process.getuid?.() ?? 0 })
  }
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem, tempFolders: [] }))
  mkdirSync(folder)
  await addGrant(turns.chatId, { path: folder, source: 'card' })
  return {
    turns,
    folder,
    at: (name: string) => path.join(folder, name),
    /** The names of what is in the trash. */
    trashed: () => readdirSync(path.join(dataHome, 'Trash/files')).toSorted(),
    all: () => stateOf(folder),
    /** Runs one turn with these calls. */
    async turn(...ofTurn: Call[]) {
      calls = ofTurn
      turns.provider.answer(...ofTurn.map(() => ({ parts: [{ tool: 'run', input: { name: '' } }] })), 'Done.')
      await turns.say('Do it')
      await turns.rest()
      const messageId = (await turns.transcript()).findLast(({ role }) => role === 'assistant')!.id
      return {
        offer: async () => (await undoableReplies(turns.chatId)).find((reply) => reply.messageId === messageId),
        undo: () => undoReplyFiles({ chatId: turns.chatId, messageId }),
      }
    },
    async close() {
      vi.unstubAllEnvs()
      await turns.close()
    },
  }
}
export type Programs = Awaited<ReturnType<typeof openPrograms>>

/** Everything in a folder, with its kind, permissions and time. */
export const stateOf = (folder: string): Record<string, string> =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .toSorted()
      .map((name) => {
        const at = path.join(folder, name)
        const stats = lstatSync(at)
        const what = stats.isSymbolicLink()
          ? `-> ${readlinkSync(at)}`
          : stats.isFile()
            ? `${readFileSync(at, 'utf8')} ${stats.mtimeMs}`
            : 'folder'
        return [name, `${what} ${(stats.mode & 0o7777).toString(8)}`]
      }),
  )
