import { isThereForSure } from '@tesselwick/shared/processes/is-there.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { forgetChat, isClosed, isWithheld } from '../chats/chat-index.ts'
import { dirsIn } from '../chats/own-session.ts'
import { recordChanged } from '../chats/record-changes.ts'
import { atPlaceWithin, type Place } from '../files/held-folder.ts'
import { ChatIdSchema } from '../ids/folder-name.ts'
import { fileSystemError, TypedError } from '../typed-error.ts'
import { CHAT_FOLDER_NAMES, PRIVATE_FOLDER_NAME } from '../files/workspace-layout.ts'
import { BLOBS_FOLDER_NAME } from '../records/format/blobs.ts'
import { parseRecordFileName } from '../records/format/record-file-names.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'

/** Why the chat list leaves a folder out. */
const REASONS = {
  'bad-name': 'Its name is not that of a chat',
  'no-session': 'It holds no chat',
} as const

type InvalidChatFolder = { name: string; reason: string }

/** Finds the folders among the chats in which nothing of a chat can be found. */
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
  const folder = path.join(chatsDir, name)
  // A name that begins with a dot is that of a chat which is still being prepared.
  if (name.startsWith('.') || isWithheld(name) || isClosed(folder)) return undefined
  // The folder can't be read now, so nobody knows what it holds.
  const names = await readdir(folder).catch(() => undefined)
  if (!names || names.some(isOfChat) || (await mayStillArrive(folder))) return undefined
  return ChatIdSchema.safeParse(name).success ? 'no-session' : 'bad-name'
}

const CHAT_ENTRIES: ReadonlySet<string> = new Set([BLOBS_FOLDER_NAME, CHAT_FOLDER_NAMES.attachments, PRIVATE_FOLDER_NAME, 'settings.json'])

/** Whether a name is that of a chat's records, of a database in which earlier builds kept them, or of something that belongs to them. */
const isOfChat = (name: string) =>
  parseRecordFileName(name) !== undefined || CHAT_ENTRIES.has(name) || /\.db\b/.test(name) || DEVICE_ID.test(name)
/** Sync services put a file that isn't here yet under its name with something before or after it. */
const DEVICE_ID = /dev_[0-9A-Z]{26}/

/** Sync services create a chat's folder long before its files, if there is much to bring. Deleting it would delete the chat everywhere. */
const ARRIVES_WITHIN_MS = 24 * 60 * 60_000
const mayStillArrive = (folder: string): Promise<boolean> =>
  stat(folder).then(
    ({ ctimeMs }) => Date.now() - ctimeMs < ARRIVES_WITHIN_MS,
    () => true,
  )

type Trash = { trashItem: (thing: Place) => Promise<void> }

/** Moves such a folder to the system's trash, together with its work folder. Refuses all other names. */
export async function trashInvalidChatFolder(name: string, { trashItem }: Trash): Promise<Result<void, TypedError>> {
  const found = await listInvalidChatFolders()
  if (!found.some((folder) => folder.name === name)) {
    return fail(new TypedError.Parse(`Not a chat folder the app cannot read: ${name}`))
  }
  const { chatsDir, workFoldersDir } = getWorkspaceConfig()
  try {
    const work = path.join(workFoldersDir, name)
    if (await isThereForSure(work)) await atPlaceWithin(workFoldersDir, work, trashItem)
    await atPlaceWithin(chatsDir, path.join(chatsDir, name), trashItem)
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
