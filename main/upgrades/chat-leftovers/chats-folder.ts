import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { openChatFolderMoves, readChatFolderMoves } from '@tesselwick/workspace/lib/chats/paths/chat-folder-moves.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { CHAT_FOLDER_NAMES, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import {
  entryExists,
  freeEntryName,
  freeFolderName,
  isDirectorySync,
  moveEntryWhole,
  moveIfMissingTarget,
  readEntries,
} from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder, removeLeftEmpty } from '../move-entries.ts'
import { CHAT_FILE_NAME, CHATS_FOLDER_NAME, LEGACY_HANDOFF_NOTES_PATH } from '../old-names.ts'
import { pause } from '../pause.ts'
import { dropEqual, putAside } from '../replaced.ts'
import { whyLeft, type UpgradeReport } from '../report.ts'
import { readChatLink } from './transcript-link.ts'

type Given = Pick<UpgradeFacts, 'deviceId' | 'filesDir' | 'machineDir' | 'old' | 'rootDir'>
type EmptiedChats = Pick<UpgradeReport, 'left'> & {
  /** How many folders were moved to the person's files. */
  moved: number
  /** How many folders held nothing but a transcript, which is set aside. */
  deleted: number
  /** How many files were returned to their chats. */
  returned: number
}

const HANDOFF_NOTES_FILE_NAME = LEGACY_HANDOFF_NOTES_PATH[1]

/**
 * Empties the folder in which an earlier version showed each chat's files. What the person sent goes back to the chats, and what the chats
 * made goes to the person's files. Folders that don't belong to a chat are the person's, and stay.
 */
export async function moveChatFoldersToFiles(given: Given): Promise<EmptiedChats> {
  const { deviceId, filesDir, machineDir, old, rootDir } = given
  const emptied: EmptiedChats = { moved: 0, deleted: 0, returned: 0, left: [] }
  const top = path.join(rootDir, CHATS_FOLDER_NAME)
  const namesFile = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.chatFolders)
  // Compare with the listing, because a disk that ignores case would also find another folder.
  if (!readEntries(rootDir).includes(CHATS_FOLDER_NAME)) {
    rmSync(namesFile, { force: true })
    return emptied
  }
  const leave = (where: string, error: unknown) => void emptied.left.push({ where, reason: whyLeft(error) })
  let names: string[]
  try {
    names = readdirSync(top).filter((name) => !isFileManagerRecord(name) && old.includes(path.join(top, name)))
  } catch (error) {
    leave(top, error)
    return emptied
  }
  const byName = chatsByFolderName(namesFile)
  const loose: string[] = []
  const folders: { name: string; chat: ChatId }[] = []
  for (const name of names) {
    const place = path.join(top, name)
    if (!isDirectorySync(place)) loose.push(name)
    else {
      const link = readChatLink(path.join(place, CHAT_FILE_NAME))
      const chat = link.kind === 'chat' ? link.chat : byName.get(name.normalize('NFC'))
      if (link.kind === 'unreadable') leave(place, link.error)
      else if (chat) folders.push({ name, chat })
    }
  }
  // If this file exists, an earlier launch started on these folders but didn't finish.
  if (!entryExists(namesFile)) {
    if (!folders.length) return emptied
    replaceOwnFileSync(namesFile, JSON.stringify(Object.fromEntries(folders.map(({ chat, name }) => [chat, name]))))
  }
  for (const name of folders.length ? loose : []) {
    try {
      moveEntryWhole(path.join(top, name), path.join(filesDir, freeEntryName(filesDir, name)))
    } catch (error) {
      leave(path.join(top, name), error)
    }
  }
  const { devicesDir } = workspaceLayout(rootDir)
  const moves = await openChatFolderMoves({ device: DeviceIdSchema.parse(deviceId), devicesDir })
  try {
    for (const folder of folders) {
      await pause()
      try {
        await moveChatFolder({ ...folder, ...given, emptied, moves, place: path.join(top, folder.name) })
      } catch (error) {
        leave(path.join(top, folder.name), error)
      }
    }
  } finally {
    moves.close()
  }
  for (const { chat, to } of readChatFolderMoves(devicesDir).values()) {
    const target = path.join(filesDir, to)
    try {
      if (chat && isDirectorySync(recordsOf(chat, rootDir))) setTranscriptsAside(target, chat, rootDir)
    } catch (error) {
      leave(target, error)
    }
  }
  removeLeftEmpty(top)
  if (!emptied.left.length) rmSync(namesFile, { force: true })
  return emptied
}

const recordsOf = (chat: ChatId, rootDir: string) => path.join(workspaceLayout(rootDir).chatsDir, chat)

/** Returns the names that this computer had given to the chats' folders. */
function chatsByFolderName(file: string): Map<string, ChatId> {
  const read = readJsonRecordSync(file)
  const entries = read.kind === 'read' ? Object.entries(read.record) : []
  return new Map(
    entries.flatMap(([id, name]) => {
      const chat = ChatIdSchema.safeParse(id)
      return chat.success && typeof name === 'string' && name ? [[name.normalize('NFC'), chat.data]] : []
    }),
  )
}

type Emptying = Given & {
  name: string
  chat: ChatId
  place: string
  emptied: EmptiedChats
  moves: Awaited<ReturnType<typeof openChatFolderMoves>>
}

/** Moves the folder with its transcript, which stays until all folders have moved, because an interrupted launch finds the chat by it. */
async function moveChatFolder({ chat, emptied, filesDir, moves, name, old, place, rootDir }: Emptying): Promise<void> {
  const records = recordsOf(chat, rootDir)
  const hasRecords = isDirectorySync(records)
  // Later, agents could have written these files. The chat's messages also find them among the person's.
  if (hasRecords && old.isFirstLook) emptied.returned += returnToRecords(place, records)
  const others = readdirSync(place).filter((entry) => !isFileManagerRecord(entry) && !(hasRecords && isTranscript(place, entry, chat)))
  if (!others.length) {
    setTranscriptsAside(place, chat, rootDir)
    rmSync(place, { recursive: true })
    emptied.deleted++
    return
  }
  const to = freeFolderName(filesDir, name)
  const target = path.join(filesDir, to)
  // Record the move first, so that the chat's messages still find its files if the launch is interrupted.
  await moves.record([{ from: name, to, chat }])
  try {
    moveEntryWhole(place, target)
  } catch (error) {
    // Another computer that uses the same disk has just moved the folder to the same place.
    if (!entryExists(place)) return
    await moves.forget(name)
    throw error
  }
  emptied.moved++
}

function returnToRecords(place: string, records: string): number {
  const [from, to] = [place, records].map((folder) => path.join(folder, CHAT_FOLDER_NAMES.attachments))
  // Don't follow a link, which could lead anywhere on the computer.
  const isOwn = isDirectorySync(to) || !entryExists(to)
  const attached = isOwn && isDirectorySync(from) ? readEntries(from).filter((name) => !isFileManagerRecord(name)) : []
  const pairs = attached.map((name) => [path.join(from, name), path.join(to, name)] as const)
  const notes = [place, records].map((folder) => path.join(folder, HANDOFF_NOTES_FILE_NAME)) as [string, string]
  let count = 0
  for (const [source, target] of [...pairs, notes]) {
    try {
      if (!dropEqual(source, target) && moveIfMissingTarget(source, target)) count++
    } catch {
      // The file stays in the folder, and moves to the person's files with it.
    }
  }
  if (isDirectorySync(from) && readEntries(from).every(isFileManagerRecord)) {
    for (const name of readEntries(from)) rmSync(path.join(from, name), { force: true })
    removeEmptyFolder(from)
  }
  return count
}

function setTranscriptsAside(folder: string, chat: ChatId, rootDir: string) {
  const aside = path.join(workspaceLayout(rootDir).setAsideDir, 'transcripts', chat)
  const names = isDirectorySync(folder) ? readEntries(folder) : []
  for (const name of names) if (isTranscript(folder, name, chat)) putAside(path.join(folder, name), aside)
}

/** Matches a transcript, an unfinished version of it, and the names that sync services give to copies of it. Other names are the person's. */
const TRANSCRIPT = new RegExp(
  [
    String.raw`^\.~CHAT\.md\..*tmp$`,
    String.raw`^CHAT(?: \d+| \(\d+\)| [(\[][^)\]]*conflict[^)\]]*[)\]]|\.(?:sync-)?conflict.*|_(?:.+_)?conflict.*|-(?:DESKTOP|LAPTOP)-\w+)?\.md$`,
  ].join('|'),
  'is',
)

/** Whether a file is a transcript of the chat that the app wrote. */
function isTranscript(folder: string, name: string, chat: ChatId): boolean {
  const link = TRANSCRIPT.test(name) ? readChatLink(path.join(folder, name)) : undefined
  return link?.kind === 'chat' && link.chat === chat
}
