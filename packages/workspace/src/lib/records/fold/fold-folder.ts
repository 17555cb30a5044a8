import { readdir } from 'node:fs/promises'
import path from 'node:path'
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

/** The names of a chat's record files, without links and folders. */
export async function recordFilesIn(chatFolder: string): Promise<string[]> {
  const entries = await readdir(chatFolder, { withFileTypes: true })
  return entries
    .filter((entry) => entry.isFile() && parseRecordFileName(entry.name))
    .map(({ name }) => name)
    .toSorted()
}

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
