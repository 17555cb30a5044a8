import { closeSync, readdirSync, readSync, type Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { canKeepByName } from '../../files/found-files.ts'
import { openOwnFile } from '../../files/held-folder.ts'
import { READ_FLAGS } from '../../files/own-file.ts'
import { readInSlices, withHandle } from '../../files/whole-lines.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'
import { parseRecordFileName } from '../format/record-file-names.ts'
import { ChatFold } from './chat-fold.ts'
import type { FoldedChat } from './folded-chat.ts'
import type { PartReader } from './session-records.ts'

/** Reads a chat from the record files of all devices. Rejects with the system's error if the folder is missing. */
export async function foldChatInFolder(chatFolder: string, readPart?: PartReader): Promise<FoldedChat> {
  const fold = new ChatFold(readPart, ChatIdSchema.safeParse(path.basename(chatFolder)).data)
  for (const name of await recordFilesIn(chatFolder)) await foldFile(fold, chatFolder, name)
  return fold.chat()
}

/**
 * Like `foldChatInFolder`, for a thread of its own that reads many chats and may wait for their files. Each call that is handed to another
 * thread wakes both.
 */
export async function foldChatHere(chatFolder: string): Promise<FoldedChat> {
  // Some files may have to be downloaded first, which takes too long even for such a thread.
  if (canKeepByName()) return foldChatInFolder(chatFolder)
  const fold = new ChatFold(undefined, ChatIdSchema.safeParse(path.basename(chatFolder)).data)
  for (const name of recordNames(readdirSync(chatFolder, { withFileTypes: true }))) {
    const file = openOwnFile({ file: path.join(chatFolder, name), flags: READ_FLAGS, folder: chatFolder })
    const read = async (bytes: Buffer, start: number, length: number, offset: number) => {
      // While a long log is read, the thread answers others.
      if (offset) await nextTurn()
      return { bytesRead: readSync(file, bytes, start, length, offset) }
    }
    try {
      await readInSlices(
        { read },
        () => fold.cursor(name).offset,
        (bytes) => fold.add(name, bytes),
      )
    } finally {
      closeSync(file)
    }
  }
  return fold.chat()
}

/** The names of a chat's record files, without links and folders. */
export const recordFilesIn = async (chatFolder: string): Promise<string[]> =>
  recordNames(await readdir(chatFolder, { withFileTypes: true }))

/** The names of the records among a chat folder's entries. */
export const recordNames = (entries: readonly Dirent[]): string[] =>
  entries
    .filter((entry) => entry.isFile() && parseRecordFileName(entry.name))
    .map(({ name }) => name)
    .toSorted()

/** Reads what was added to one of the chat's files. */
export async function foldFile(fold: ChatFold, chatFolder: string, name: string): Promise<void> {
  await withHandle(path.join(chatFolder, name), { ownFolder: chatFolder }, (handle) =>
    readInSlices(
      handle,
      () => fold.cursor(name).offset,
      (bytes) => fold.add(name, bytes),
    ),
  )
}
