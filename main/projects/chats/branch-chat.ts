/*
 * Makes a new chat out of another one's messages up to a chosen reply. It first checks and reads
 * the original, so that a refusal there leaves nothing to undo; only then does it make the new
 * chat and fill it with files, messages, a note of its origin and the title, followed by the
 * context window's reset, the project and the model where the original has them. The order
 * matters: the helpers that copy files and carry the reset write into a chat that must already
 * exist. If any step after the making fails, the whole new chat is removed and the error goes on
 * to the caller.
 */
import { access } from 'node:fs/promises'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { DISK_STATES } from '@tesselwick/shared/system-errors.ts'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatModelURI } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { saveMark, setChatModel } from '@tesselwick/workspace/lib/chats/marks.ts'
import { isUntitledChatSessionTitle } from '@tesselwick/workspace/lib/chats/session-titles.ts'
import { chatDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type MessageId, type SessionId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { isArriving } from '@tesselwick/workspace/lib/records/format/arriving-parts.ts'
import { chatGone } from '@tesselwick/workspace/lib/records/arrivals/follow-arrivals.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { copyOwnFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { BLOB_NAMES, blobPath } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { namesBeside, untakenTitle } from './chat-names.ts'
import { hearDisks, isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { mkdir, rm } from '../../base/files/own-data.ts'
import { whileNoted } from '../../base/files/unfinished-writes.ts'
import { saveNote } from '../../base/turns/session-notes.ts'

/**
 * Creates a new chat from another one's conversation up to one of its replies, in the same project and with the same model. Throws a
 * `TypedError` if there is no such reply, or it is still being written.
 */
export async function branchChat({ chatId, messageId }: { chatId: ChatId; messageId: MessageId }): Promise<ChatId> {
  await hearDisks()
  if (isOnSilentDisk(chatDir(chatId))) throw new TypedError.FileSystem(`The disk with this chat ${DISK_STATES.silent}`)
  const of = sessionOfChat(chatId)
  if (!of) throw new TypedError.NotFound('The chat is no longer there')
  const from = unwrap(await ChatReads.session({ chatId, sessionId: of }))
  const history = unwrap(await ChatReads.history({ chatId, sessionId: of }))
  // This relies on message ids sorting in the order of the conversation. With ids m1, m2, m3 and a
  // branch at m2, m1 and m2 are kept.
  const messages = history.filter(({ id }) => id <= messageId)
  const reply = messages.find(({ id }) => id === messageId)
  // The id of a user's message ends here too, since a branch may end only with a reply.
  if (reply?.role !== 'assistant') throw new TypedError.NotFound('The reply is no longer there')
  if (reply.parts.some(isArriving)) throw new TypedError.Conflict('The reply is still being written')

  const sessionId = StoreId.newSessionId()
  const title = await titleFor(chatId, from)
  const { id } = await ensureChat({ firstWords: title, sessionId })
  // The chat exists from here on, so each step that can fail belongs inside this block.
  try {
    // Files come before messages, so that no saved message of the branch names a file that is
    // still being copied.
    await copyFilesNamed(messages, chatId, id)
    // A failed save comes back as a result rather than an error, so each result is unwrapped once
    // they are all in. Without that, a message could be missing unnoticed.
    const copied = await Promise.all(messages.map((message) => ChatWrites.saveMessageWithParts(inSession(message, sessionId), id)))
    copied.forEach(unwrap)
    // Searches the whole history instead of the copied messages: a branch gets its note after its
    // copied messages, so the note may lie behind the chosen reply.
    const notes = history.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'data-branchedFrom' ? part.data : [])))
    // Nearest original first. If this chat's note names chat B with the originals [A], the new
    // note names this chat, with the originals [B, A].
    const originals = notes.toReversed().flatMap((note) => [note.chat, ...(note.originals ?? [])])
    const source = {
      chat: chatId,
      ...(originals.length > 0 && { originals }),
      title: from.title,
      records: chatDir(chatId),
      work: workDir(chatId),
    }
    await saveNote(id, sessionId, { type: 'data-branchedFrom', data: source })
    await saveMark(id, (row) => ({ ...row, title }))
    // A reset that came after the chosen reply refers to a message that the branch doesn't have.
    // With a reset after m5, a branch at m3 carries nothing, and one at m8 carries it.
    if (from.rolledOverAfterMessageId && from.rolledOverAfterMessageId <= messageId) await carryRollover(id, sessionId, from)
    if (from.project !== undefined) await setChatProject(id, from.project, { byAgent: from.projectByAgent })
    const model = await chatModelURI(chatId)
    if (model !== undefined) await setChatModel(id, model)
    return id
  } catch (error) {
    // An incomplete conversation would look complete.
    await ChatWrites.landed(id)
    // Comes after the wait for pending saves: one failed save ends `Promise.all` while others
    // still run, and a late one could write into the removed folder.
    await rm(chatDir(id), { force: true, recursive: true })
    chatGone(id)
    throw error
  }
}

/** A title that no other chat in the list has. */
async function titleFor(chatId: ChatId, { title }: SessionRow): Promise<string> {
  // Untitled chats may share their title, so it gets no number.
  if (isUntitledChatSessionTitle(title)) return title
  // `namesBeside` leaves out the original itself, so its title may not count as taken. That does
  // no harm, because numbers start at 2 in any case: "Plan" becomes "Plan 2", or "Plan 3" if
  // another chat has "Plan 2".
  return untakenTitle(title, (await namesBeside(chatId)).taken)
}

/** Message ids stay the same, since notes and the reset of the context window refer to them. They only need to be unique within a chat. */
const inSession = (message: SessionMessage, sessionId: SessionId): SessionMessage => ({
  ...message,
  metadata: { ...message.metadata, sessionId },
  parts: message.parts.map((part) => ({ ...part, metadata: { ...part.metadata, sessionId } })),
})

// A branch is a chat of its own, so everything that its copied messages refer to is copied too.

async function copyFilesNamed(messages: readonly SessionMessage[], from: ChatId, to: ChatId): Promise<void> {
  const parts = messages.flatMap((message) => message.parts)
  // Searching the part's JSON finds blob names at any depth, whatever the type of the part. The
  // set keeps a blob that several parts name from being copied twice.
  const blobs = new Set(parts.flatMap((part) => JSON.stringify(part).match(BLOB_NAMES) ?? []))
  const sent = new Set(
    parts.flatMap((part) => (part.type === 'data-attachments' ? part.data.files.flatMap(({ filePath }) => sentPath(filePath) ?? []) : [])),
  )
  const attachments = (chat: ChatId) => path.join(chatDir(chat), CHAT_FOLDER_NAMES.attachments)
  const copies = [
    ...Array.from(blobs, (name) => [blobPath(chatDir(from), name), blobPath(chatDir(to), name)] as const),
    ...Array.from(sent, (file) => [path.join(attachments(from), file), path.join(attachments(to), file)] as const),
  ]
  for (const [source, target] of copies) await copyIfThere(source, target)
}

/** The path of a sent file within the attachments. Undefined if it isn't one, or would lead outside. */
function sentPath(filePath: string): string | undefined {
  // Normalizing first resolves `..`, so the check sees where the path really leads. If the folder
  // is called `attachments`, `attachments/a/../b.png` gives `b.png`, while `attachments/../b.png`
  // starts with another name and gives undefined.
  const [folder, ...names] = path.posix.normalize(filePath.replaceAll('\\', '/')).split('/')
  return folder === CHAT_FOLDER_NAMES.attachments && names.length ? names.join('/') : undefined
}

async function copyIfThere(source: string, target: string): Promise<void> {
  try {
    // Asks before making any folder, so a missing source leaves no empty folder in the branch.
    // Only a source that is missing here is skipped; any other error makes the branch fail.
    await access(source)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    throw error
  }
  await mkdir(path.dirname(target), { recursive: true })
  await whileNoted(target, () => copyOwnFile(source, target))
}

/** If the original chat's context window was reset earlier, makes the branch send the model the same shortened conversation. */
async function carryRollover(branch: ChatId, sessionId: SessionId, from: SessionRow): Promise<void> {
  // Starts from the branch's own row, since spreading `from` would bring along the original's
  // title and project.
  const session = unwrap(await ChatReads.session({ chatId: branch, sessionId }))
  const { rolledOverAfterMessageId, rolledOverUnderUsableTokens, rolloverWindows } = from
  const carried = {
    ...session,
    rolledOverAfterMessageId,
    ...(rolledOverUnderUsableTokens !== undefined && { rolledOverUnderUsableTokens }),
    ...(rolloverWindows && { rolloverWindows }),
  }
  unwrap(await ChatWrites.saveSession(carried, branch))
}
