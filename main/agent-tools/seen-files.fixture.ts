/*
 * Sets up an agent with real tools and a real shell against a scripted provider, for tests of what
 * happens when others save the same files. openWriter() opens the turns, grants the chat a folder
 * and returns helpers that act as the agent, the person, another agent or another program. Tests
 * build acts with these helpers and pass them to turn(), which queues the model's answers first
 * and then starts the turn. restarted() closes a writer and opens another at the same place with
 * freshly loaded modules.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'
import { plainPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { startProvider } from '../../tests/provider/start-provider.ts'
import { createPrepareMessages } from '../agent/request/prepare-messages.ts'
import { turnRequest } from '../agent/request/turn-request.ts'
import { openTurns, type TurnsOptions } from '../agent/session/turns.fixture.ts'
import { announcePersonsFile } from '../base/files/persons-files.ts'
import { withinCall } from '../base/turns/call-context.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { fileVersionsOfTurns } from '../file-versions/of-turns.ts'
import { beginChanges } from '../file-versions/save-changes.ts'
import { versionPaths } from '../file-versions/version-records.ts'
import { addGrant } from '../permissions/grants/chat-grants.ts'
import { journalOf } from '../shell/changes/journal.ts'
import { toolFs } from '../shell/file-system/tool-fs.ts'
import { sessionLayout } from '../shell/paths/session-layout.ts'
import { hostPathOf, shellPath } from '../shell/paths/spelling.ts'
import { setBashWorkerFactory } from '../shell/worker/remote-bash.ts'
import { startBashWorker } from '../shell/worker/start-worker.ts'
import { BashTool } from './bash-call/bash-tool.ts'
import { EditFile } from './model-tools/edit-file/edit-file.ts'
import { ReadFile } from './model-tools/read-file/read-file.ts'
import { WriteFile } from './model-tools/write-file.ts'

// Runs on import, so the modules that restarted() loads anew get their factory as well.
setBashWorkerFactory(startBashWorker)

/** One call of the agent, or what somebody else does before the model writes the next one. */
export type Act = { tool: string; input: Record<string, unknown> } | (() => unknown)

/** An agent with its real tools and shell, whose model writes what the test wants. It works in one of the person's folders. */
export async function openWriter(again?: TurnsOptions['again']) {
  const tools = [BashTool, EditFile, ReadFile, WriteFile]
  const provider = await startProvider()
  const turns = await openTurns(provider, {
    ...(again && { again }),
    stages: {
      agent: {
        name: 'writer',
        agentTools: Object.fromEntries(tools.map((tool) => [tool.name, tool])),
        getMessages: async () => [],
        getTools: () => tools,
      },
      hooks: [fileVersionsOfTurns],
      prepareModelMessages: createPrepareMessages(),
      turnRequest,
    },
  })
  const folder = path.join(turns.root, 'Book')
  mkdirSync(folder, { recursive: true })
  const paths = plainPathServices({ filesFolder: folder, hostPathOf, shellPath })
  versionPaths.from(() => paths).give()
  // Copies the settings into a new object, so the one in use isn't changed and everything but
  // these two stays as it was.
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: [], nativeSandbox: true }))
  await addGrant(turns.chatId, { path: folder, source: 'card' })
  const at = (name: string) => path.join(folder, name)
  const write = (name: string, text: string) => writeFileSync(at(name), text)
  return {
    at,
    read: (name: string) => readFileSync(at(name), 'utf8'),
    /** Another program saves a file. */
    write,
    /** The person saves a file in the app. */
    save(name: string, text: string) {
      // Both must be read before the write, since the announcement carries what was replaced. Its
      // followers compare `had` with the new bytes to find the lines that the person added. A
      // missing file throws here, so only an existing one can be saved this way.
      const [had, was] = [readFileSync(at(name)), statSync(at(name))]
      write(name, text)
      announcePersonsFile({ at: at(name), saved: { bytes: Buffer.from(text), had, was } })
    },
    /** Another agent, a new one each time, saves a file. */
    async saveAsAgent(name: string, text: string) {
      // The chat is the same but the session is new, so what it writes isn't taken for the
      // writer's own.
      const other = { chatId: turns.chatId, sessionId: StoreId.newSessionId() }
      await beginChanges(other)
      const { fs } = await toolFs(await sessionLayout(other))
      const changes = { journal: journalOf(other.sessionId) ?? '', call: other.sessionId }
      await withinCall({ changes }, () => fs.writeFile(shellPath(at(name)), text))
    },
    // A `cat` of one file still counts as reading all of it behind this `cd`, as the pattern in
    // sent-files.ts allows for one.
    bash: (command: string): Act => ({ tool: 'bash', input: { command: `cd '${folder}' && ${command}`, explanation: 'Runs it' } }),
    // `input` is spread last, so a test can replace `filePath` with a path outside the folder.
    call: (tool: string, name: string, input: object = {}): Act => ({
      tool,
      input: { filePath: at(name), explanation: 'Calls it', ...input },
    }),
    /** Runs one turn with these calls, each in a step of its own. Returns what the model was told of them. */
    async turn(...acts: Act[]): Promise<string[]> {
      // Holds the functions met since the last call, to run before the next one. For cat, save,
      // rewrite, three answers are queued: the cat, the rewrite after running the save, and
      // "Done.". The undefined at the end of the loop makes that last answer, which also runs
      // functions that follow the last call.
      let between: (() => unknown)[] = []
      for (const act of [...acts, undefined]) {
        if (typeof act === 'function') {
          between.push(act)
          continue
        }
        // The answer is only made later, when the model is asked, and `between` has moved on by
        // then. Each answer therefore keeps its own list.
        const first = between
        between = []
        provider.answer(async () => {
          for (const each of first) await each()
          return act ? { parts: [act] } : 'Done.'
        })
      }
      await turns.say('Do it')
      await turns.rest()
      const messages = provider.requests.findLast(({ body }) => body.messages)?.body.messages as { role: string; content: unknown }[]
      // The last request holds the results of earlier turns too, so only as many as this turn had
      // calls are taken from the end. Functions have no result and don't count.
      const results = messages.filter(({ role }) => role === 'tool').slice(-acts.filter((act) => typeof act === 'object').length)
      return results.map(({ content }) => (typeof content === 'string' ? content : JSON.stringify(content)))
    },
    place: { deviceId: turns.deviceId, of: turns, root: turns.root },
    close: () => turns.close(),
  }
}
export type Writer = Awaited<ReturnType<typeof openWriter>>

/** Starts the app anew, without anything that it had in memory. */
export async function restarted({ close, place }: Writer): Promise<Writer> {
  // The old app has to be closed before its modules are dropped, as only they can reach what it
  // has open.
  await close()
  vi.resetModules()
  // The openWriter in scope here belongs to the old modules. Importing again gives one whose
  // modules start with empty maps.
  return (await import('./seen-files.fixture.ts')).openWriter(place)
}
