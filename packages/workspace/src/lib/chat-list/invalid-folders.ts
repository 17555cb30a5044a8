import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { forgetChat, sessionOfChat } from '../chats/chat-index.ts'
import { dirsIn, NOT_HERE_YET, sessionIn } from '../chats/own-session.ts'
import { recordChanged } from '../chats/record-changes.ts'
import { codeOf } from '../files/own-file.ts'
import { ChatIdSchema } from '../ids/folder-name.ts'
import { fileSystemError, TypedError } from '../typed-error.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { chatDigest } from './digest.ts'

/** Why the chat list leaves a folder out. */
const REASONS = {
  'bad-name': 'Its name is not that of a chat',
  'no-session': 'It holds no chat',
  unreadable: 'Its messages cannot be read',
} as const

type InvalidChatFolder = { name: string; reason: string }

/** Finds the folders that the chat list silently leaves out. */
export async function listInvalidChatFolders(): Promise<InvalidChatFolder[]> {
  const { chatsDir } = getWorkspaceConfig()
  const invalid: InvalidChatFolder[] = []
  for (const name of await dirsIn(chatsDir)) {
    const problem = await problemOf(name, chatsDir)
    if (problem) invalid.push({ name, reason: REASONS[problem] })
  }
  return invalid
}

async function problemOf(name: string, chatsDir: string): Promise<keyof typeof REASONS | undefined> {
  const id = ChatIdSchema.safeParse(name).data
  if (!id) return 'bad-name'
  // Nothing is wrong with a chat that this computer has yet to download.
  const session = await sessionIn(path.join(chatsDir, name), 'pass')
  if (session === NOT_HERE_YET) return undefined
  if (!session) return 'no-session'
  if (sessionOfChat(id) !== session) return undefined
  return (await chatDigest(id, session)) ? undefined : 'unreadable'
}

type Trash = { trashItem: (path: string) => Promise<void> }

/** Moves such a folder to the system's trash, together with its work folder. Refuses all other names. */
export async function trashInvalidChatFolder(name: string, { trashItem }: Trash): Promise<Result<void, TypedError>> {
  const found = await listInvalidChatFolders()
  if (!found.some((folder) => folder.name === name)) {
    return fail(new TypedError.Parse(`Not a chat folder the app cannot read: ${name}`))
  }
  const { chatsDir, workFoldersDir } = getWorkspaceConfig()
  try {
    const work = path.join(workFoldersDir, name)
    if (await isThere(work)) await trashItem(work)
    await trashItem(path.join(chatsDir, name))
  } catch (error) {
    return fail(fileSystemError(error))
  }
  const id = ChatIdSchema.safeParse(name).data
  if (id) {
    forgetChat(id)
    recordChanged(id, 'session')
  }
  return ok()
}

async function isThere(place: string) {
  try {
    await lstat(place)
    return true
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw error
  }
}
