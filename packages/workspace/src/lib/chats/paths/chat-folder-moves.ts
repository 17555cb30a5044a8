import { z } from 'zod'
import { ChatIdSchema, type ChatId } from '../../ids/folder-name.ts'
import { CHAT_FOLDER_MOVES_DOMAIN } from '../../synced/domains.ts'
import { foldSyncedFiles, type SyncedPlace } from '../../synced/synced-files.ts'
import { openSyncedStore } from '../../synced/synced-store.ts'

/** A folder that was moved from the workspace's `Chats` folder into its `Files` folder, by its name in each. */
type ChatFolderMove = {
  from: string
  to: string
  /** The chat to which the folder belonged, if any. */
  chat?: ChatId
}

const KEY_PREFIX = 'move:'
/** Other computers also write this list. Only plain names are accepted, so that no name can lead a chat's paths elsewhere. */
const NameSchema = z.string().refine((name) => name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name))
const MoveSchema = z.object({ to: NameSchema, chat: ChatIdSchema.optional() })

/** Opens the list of moved folders for writing. */
export async function openChatFolderMoves(place: SyncedPlace) {
  const store = await openSyncedStore({ ...place, domain: CHAT_FOLDER_MOVES_DOMAIN, watch: false })
  return {
    record: (moves: readonly ChatFolderMove[]) =>
      store.apply(moves.map(({ from, ...value }) => ({ t: 'set', key: KEY_PREFIX + from, value: MoveSchema.parse(value) }))),
    forget: (from: string) => store.apply([{ t: 'del', key: KEY_PREFIX + from }]),
    close: () => store.close(),
  }
}

/** All moves that any computer of the workspace has recorded, by the folder's old name. */
export function readChatFolderMoves(devicesDir: string): Map<string, ChatFolderMove> {
  const moves = new Map<string, ChatFolderMove>()
  for (const [key, value] of foldSyncedFiles({ devicesDir, domain: CHAT_FOLDER_MOVES_DOMAIN }).entries(KEY_PREFIX)) {
    const from = key.slice(KEY_PREFIX.length)
    const move = MoveSchema.safeParse(value).data
    if (move && NameSchema.safeParse(from).success) moves.set(from, { from, ...move })
  }
  return moves
}
