/*
 * Sets up a workspace for tests in a new folder or a given one, and creates chats in it through
 * the same `ensureChat` that the app code exports. The configuration, the chat index and the
 * record writer are installed for the whole process, so opening another workspace replaces them.
 * `openWorkspace` must therefore finish before `newChat` is called.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '../files/workspace-layout.ts'
import { newDeviceId } from '../ids/device-id.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { StoreId, type SessionId } from '../ids/store-id.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { ChatRecords } from '../records/write/chat-records.ts'
import { installChatRecords } from '../records/write/this-chat-records.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import { loadChatIndex } from './chat-index.ts'
import { ensureChat } from './making.ts'

/** Opens an empty workspace in this process, like the app does when it starts. */
export async function openWorkspace({ rootDir = newFolder() }: { rootDir?: string } = {}) {
  mkdirSync(workspaceLayout(rootDir).dataDir, { recursive: true })
  const chatsDir = path.join(rootDir, 'chats')
  const device = newDeviceId()
  const errors: unknown[] = []
  const config: Partial<WorkspaceConfig> = {
    appVersion: '2.0.0',
    // Errors reported here and those from the records end up in the same array, which a test can
    // inspect.
    captureException: (error) => void errors.push(error),
    chatsDir,
    deviceId: device,
    rootDir,
    workFoldersDir: path.join(rootDir, 'work'),
    workspaceDbFile: path.join(rootDir, 'workspace.db'),
  }
  // Must come before `ensureChat` is used, which reads `chatsDir` from this configuration. Fields
  // not set above are undefined despite the cast.
  setWorkspaceConfig(config as WorkspaceConfig)
  await loadChatIndex()
  const dirOf = (id: ChatId) => path.join(chatsDir, id)
  const records = new ChatRecords({ app: '2.0.0', device, dirOf, onError: (error) => errors.push(error), workspaceRoot: rootDir })
  installChatRecords(records)
  return { chatsDir, device, errors, records }
}

export async function newChat(firstWords = 'Book the launch'): Promise<{ chatId: ChatId; sessionId: SessionId }> {
  const sessionId = StoreId.newSessionId()
  return { chatId: (await ensureChat({ firstWords, sessionId })).id, sessionId }
}
