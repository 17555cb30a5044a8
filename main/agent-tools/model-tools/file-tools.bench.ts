import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { measure } from '../../../tests/bench/measure.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { EditFile } from './edit-file/edit-file.ts'
import { lastResult, type ModelTool } from './model-tool.ts'
import { ReadFile } from './read-file/read-file.ts'

// Reading and editing a file of 5 MB like the agent does, compared with only reading and writing it.

const root = mkdtempSync(path.join(os.tmpdir(), 'file-tools-'))
const at = (...names: string[]) => path.join(root, ...names)
const chatId = 'a-chat' as ChatId
for (const folder of ['workspace/.tesselwick/chats', 'machine', `work/${chatId}`, 'tmp', 'skills', 'user'])
  mkdirSync(at(folder), { recursive: true })
setWorkspaceConfig({
  rootDir: at('workspace'),
  chatsDir: at('workspace/.tesselwick/chats'),
  userDataDir: at('user'),
  runtimeDir: at('user/runtime'),
  workspaceMachineDir: at('machine'),
  workFoldersDir: at('work'),
  systemSkillsDir: at('skills'),
  tempFolders: [at('tmp')],
} as unknown as WorkspaceConfig)

const file = at('work', chatId, 'large.txt')
const lines = Array.from({ length: 100_000 }, (_, index) => `${String(index).padStart(6, '0')} ${'some text of a line '.repeat(2)}`)
writeFileSync(file, lines.join('\n'))

async function call(tool: ModelTool, input: Record<string, unknown>) {
  const ids = { chatId, sessionId: StoreId.newSessionId(), messageId: StoreId.newMessageId(), partId: StoreId.newPartId() }
  const model = { features: [] } as unknown as AIGatewayModel
  const result = await lastResult(
    tool.execute({ ...ids, model, signal: new AbortController().signal, input: { filePath: 'large.txt', ...input } }),
  )
  if (!result?.ok) throw result?.error ?? new Error('No result')
}

let edits = 0
try {
  await measure({
    name: 'reading 100 lines in the middle of a file of 5 MB',
    ours: () => call(ReadFile, { offset: 50_000, limit: 100 }),
    floor: () => void readFileSync(file, 'utf8').split('\n').slice(50_000, 50_100),
    atMost: 5,
  })
  await measure({
    name: 'editing one line of a file of 5 MB',
    ours: () => call(EditFile, { oldString: `\n05000${edits % 10} `, newString: `\n05000${edits++ % 10}  ` }),
    floor: () => writeFileSync(file, readFileSync(file, 'utf8').replace('\n070000 ', '\n070000 ')),
    atMost: 5,
  })
} finally {
  rmSync(root, { recursive: true, force: true })
}
