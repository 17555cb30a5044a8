/*
 * Gives a branch what its copied messages depend on: the blobs and attachments they name, and the
 * point at which the context window was reset. The two exported functions don't call each other,
 * but both expect the branch to exist, and the one for the reset also needs its session to be
 * readable. Errors other than a missing source file reach the caller, and nothing already copied
 * is removed here.
 */
import { access, copyFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { BLOB_NAMES, blobPath } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'

// A branch is a chat of its own: what its copied messages refer to goes with them.

export async function copyFilesNamed(messages: readonly SessionMessage[], from: ChatId, to: ChatId): Promise<void> {
  const parts = messages.flatMap((message) => message.parts)
  const blobs = new Set(parts.flatMap((part) => JSON.stringify(part).match(BLOB_NAMES) ?? []))
  // A path that `sentPath` refuses becomes an empty list, which `flatMap` drops, so it is left out
  // without an error.
  const sent = new Set(
    parts.flatMap((part) => (part.type === 'data-attachments' ? part.data.files.flatMap(({ filePath }) => sentPath(filePath) ?? []) : [])),
  )
  const attachments = (chat: ChatId) => path.join(chatDir(chat), CHAT_FOLDER_NAMES.attachments)
  const copies = [
    ...Array.from(blobs, (name) => [blobPath(chatDir(from), name), blobPath(chatDir(to), name)] as const),
    ...Array.from(sent, (file) => [path.join(attachments(from), file), path.join(attachments(to), file)] as const),
  ]
  // One after another, so the first failure stops the rest.
  for (const [source, target] of copies) await copyIfThere(source, target)
}

/** Where a sent file lies below the attachments; nothing for what is no such file, or would lead out of them. */
function sentPath(filePath: string): string | undefined {
  // Backslashes become slashes before the split, so paths written on Windows work too. An absolute
  // path begins with an empty name and is refused, as is the attachments folder by itself.
  const [folder, ...names] = path.posix.normalize(filePath.replaceAll('\\', '/')).split('/')
  return folder === CHAT_FOLDER_NAMES.attachments && names.length ? names.join('/') : undefined
}

async function copyIfThere(source: string, target: string): Promise<void> {
  try {
    await access(source)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    throw error
  }
  // Attachments can lie in subfolders, which the branch doesn't have yet.
  await mkdir(path.dirname(target), { recursive: true })
  // Replaces a file that is already there, so copying again does no harm.
  await copyFile(source, target)
}

/** Has the branch send the model what its chat sent, where the window of that was reset before. */
export async function carryRollover(branch: ChatId, sessionId: SessionId, from: SessionRow): Promise<void> {
  const session = unwrap(await ChatReads.session({ chatId: branch, sessionId }))
  const { rolledOverAfterMessageId, rolledOverUnderUsableTokens, rolloverWindows } = from
  // Optional values are left out instead of being set to undefined, which would hide what the
  // branch's own row has. A token count of 0 is still carried.
  const carried = {
    ...session,
    rolledOverAfterMessageId,
    ...(rolledOverUnderUsableTokens !== undefined && { rolledOverUnderUsableTokens }),
    ...(rolloverWindows && { rolloverWindows }),
  }
  unwrap(await ChatWrites.saveSession(carried, branch))
}
