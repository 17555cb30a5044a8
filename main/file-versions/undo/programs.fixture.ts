import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { plainPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.fixture.ts'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { BashTool } from '../../agent-tools/bash-call/bash-tool.ts'
import { callTool } from '../../agent-tools/model-tools/call-tool.fixture.ts'
import { openTurns, type SmallTool } from '../../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import type { randomFrom } from '../../files/actions/random-actions.fixture.ts'
import { trashIn } from '../../files/actions/trash/system-trash.fixture.ts'
import { recordOf, trashInfo } from '../../files/actions/trash/trash-records.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { hostPathOf, shellPath } from '../../shell/paths/spelling.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { fileVersionsOfTurns } from '../of-turns.ts'
import { versionPaths } from '../version-records.ts'
import { undoableReplies, undoReplyFiles } from './undo-replies.ts'

setBashWorkerFactory(startBashWorker)

/** A command for the agent's real shell, or what somebody else does meanwhile. */
type Call = string | (() => unknown)

/** The turns of an agent whose calls run commands and programs in one of the person's folders. It can have further tools. */
export async function openPrograms(tools: Record<string, SmallTool> = {}) {
  let acts: Exclude<Call, string>[] = []
  const run = async ({ chatId, input, messageId, sessionId }: ToolCall) => {
    const { name: command } = input as { name: string }
    if (command) {
      const wanted = { command: `cd '${folder}' && ${command}`, explanation: 'Tries it', yieldMs: programs.yieldMs }
      const { output, text } = await callTool(BashTool, wanted, { chatId, messageId, sessionId })
      if (output?.exitCode) throw new Error(text)
    } else await acts.shift()?.()
    return ok({ done: true })
  }
  const turns = await openTurns(await startProvider(), {
    tools: { run: { readOnly: false, execute: run }, ...tools },
    stages: { hooks: [fileVersionsOfTurns] },
  })
  const folder = path.join(turns.root, 'person')
  // The chat's records find files by their own paths, as if nothing had been moved.
  const paths = plainPathServices({ filesFolder: folder, hostPathOf, shellPath })
  versionPaths.from(() => paths).give()
  const trashItem = trashIn(turns.root)
  const trash = path.join(process.env.XDG_DATA_HOME ?? '', 'Trash')
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem, tempFolders: [], nativeSandbox: true }))
  mkdirSync(folder)
  await addGrant(turns.chatId, { path: folder, source: 'card' })
  const programs = {
    turns,
    folder,
    trash,
    /** Commands that take longer go on in the background. */
    yieldMs: 60_000,
    at: (name: string) => path.join(folder, name),
    /** Where in the folder everything lay that is in the trash. */
    trashed: () =>
      (existsSync(trash) ? readdirSync(path.join(trash, 'files')) : [])
        .map((name) => path.join(trash, 'files', name))
        .map((thing) => trashInfo(readFileSync(recordOf(thing, 'linux')!, 'utf8'), thing)!.from)
        .map((from) => path.relative(folder, from))
        .toSorted(),
    all: () => stateOf(folder),
    /** Writes files, with the folders around them. */
    put(files: Record<string, string>) {
      for (const [name, text] of Object.entries(files)) {
        mkdirSync(path.dirname(programs.at(name)), { recursive: true })
        writeFileSync(programs.at(name), text)
      }
    },
    /** All files in the folder, with their text. */
    texts: () =>
      Object.fromEntries(
        readdirSync(folder, { recursive: true, withFileTypes: true })
          .map((entry) => [path.relative(folder, path.join(entry.parentPath, entry.name)), entry.isDirectory()] as const)
          .toSorted(([one], [other]) => one.localeCompare(other))
          .map(([name, isFolder]) => [name, isFolder ? null : readFileSync(programs.at(name), 'utf8')]),
      ),
    /** Runs one turn with these calls. */
    async turn(...calls: Call[]) {
      acts = calls.filter((call) => typeof call === 'function')
      const commands = calls.map((call) => (typeof call === 'string' ? call : ''))
      turns.provider.answer(...commands.map((name) => ({ parts: [{ tool: 'run', input: { name } }] })), 'Done.')
      await turns.say('Do it')
      await turns.rest()
      const messageId = (await turns.transcript()).findLast(({ role }) => role === 'assistant')!.id
      return {
        messageId,
        offer: async () => (await undoableReplies(turns.chatId)).find((reply) => reply.messageId === messageId),
        undo: () => undoReplyFiles({ chatId: turns.chatId, messageId }),
      }
    },
    close: () => turns.close(),
  }
  return programs
}
export type Programs = Awaited<ReturnType<typeof openPrograms>>
export type Reply = Awaited<ReturnType<Programs['turn']>>

/** Undoes replies in any order, as often as they offer something. Some have to wait for others. */
export async function undoAll(replies: readonly Reply[], random: ReturnType<typeof randomFrom>): Promise<number[]> {
  const order = Array.from(replies.keys()).toSorted(() => random.below(3) - 1)
  for (let isMore = true, round = 0; isMore && round < 20; round++) {
    isMore = false
    for (const index of order) {
      if (!(await replies[index].offer())?.back.length) continue
      await replies[index].undo().catch(() => undefined)
      isMore = true
    }
  }
  return order
}

/** Everything in a folder, with its kind, permissions and time. */
const stateOf = (folder: string): Record<string, string> =>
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
