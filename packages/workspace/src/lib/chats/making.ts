import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { nameSkills } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import { redactSecrets, SECRET_MARKER } from '@tesselwick/shared/secrets.ts'
import { randomInt } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { untilDiskAnswers } from '../files/answering-disks.ts'
import { makeFolderInData } from '../files/data-folder.ts'
import { removeFolderLeftEmpty } from '../files/found-files.ts'
import { codeOf } from '../files/own-file.ts'
import { ChatIdSchema, MAX_FOLDER_NAME_LENGTH, type ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { SessionRow } from '../records/write/session-row.ts'
import { fileSystemError, TypedError } from '../typed-error.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { addChat, allChatsFound, chatOfSession, folderOf, forgetChat, resolveChat, sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'
import { ChatWrites } from './chat-writes.ts'
import { generateSessionTitle } from './session-titles.ts'

const SUFFIX_LENGTH = 6
const SUFFIX_CHARACTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'
/** The length that remains in a chat's id after the day and the suffix. */
export const MAX_SLUG_LENGTH = MAX_FOLDER_NAME_LENGTH - '2026-07-03-'.length - SUFFIX_LENGTH - 1

/** The rest of a long pasted text couldn't end up in the name, so it isn't searched. */
const MAX_WORDS_READ = 2000

/** How much of the chat's first message is repeated in the session's header. */
const MAX_OPENING_LENGTH = 120

/**
 * Returns the chat with this session as its own, and creates it if necessary. Concurrent calls for the same session get the same chat.
 * Throws if the chat can't be created.
 */
export async function ensureChat({ firstWords, sessionId }: { firstWords: string; sessionId: SessionId }): Promise<{ id: ChatId }> {
  await allChatsFound()
  await untilDiskAnswers(getWorkspaceConfig().chatsDir)
  const known = chatOfSession(sessionId)
  // While a chat is being created, it is already in the index, but its session can't be written to yet.
  if (known && !underWay.has(sessionId)) return { id: known }
  const making = underWay.get(sessionId) ?? initializeChat(newChatName(firstWords), firstWords, sessionId)
  underWay.set(sessionId, making)
  try {
    return { id: unwrap(await making).chatId }
  } catch (error) {
    const appeared = chatOfSession(sessionId)
    if (appeared) return { id: appeared }
    throw error
  } finally {
    underWay.delete(sessionId)
  }
}

type Made = Result<{ chatId: ChatId }, TypedError>
/** Chats that are being created. If two first messages are sent at once, both wait for the same chat. */
const underWay = new Map<SessionId, Promise<Made>>()

const initializeChat = (chatId: ChatId, opening: string, sessionId: SessionId) =>
  initializeRecord({ place: () => folderOf(chatId), chatId, opening, sessionId })

type NewChat = {
  /** Returns the path for the chat's record folder. */
  place: () => string
  chatId: ChatId
  /** The person's first message. */
  opening?: string
  sessionId: SessionId
}

/** Creates a chat's folder and its first session. The chat is in the index from the start, and removed again if this fails. */
export async function initializeRecord({ chatId, opening, place, sessionId }: NewChat): Promise<Made> {
  let dir: string
  try {
    dir = place()
  } catch (error) {
    return fail(new TypedError.Conflict(messageOf(error), { cause: error }))
  }
  // If the folder belongs to an existing chat, that one stays in the index.
  const isNew = sessionOfChat(chatId) === undefined
  if (isNew) addChat(chatId, sessionId)
  const made = await makeFolder(dir)
  const session = made.ok ? await createSession({ chatId, opening, sessionId }) : made
  if (session.ok) return ok({ chatId })
  if (made.ok) await removeFolderLeftEmpty(dir)
  if (isNew) forgetChat(chatId)
  return session
}

async function makeFolder(dir: string): Promise<Result<void, TypedError>> {
  try {
    await makeFolderInData(path.dirname(dir))
    await mkdir(dir)
    return ok()
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return fail(new TypedError.Conflict(`Chat directory already exists: ${dir}`, { cause: error }))
    return fail(fileSystemError(error))
  }
}

/** Returns the chat's own session. Chats of earlier builds may have none in their records; it is written then. */
export async function ensureChatSession(id: string, opening?: string): Promise<Result<SessionRow, TypedError>> {
  const chatId = resolveChat(id)
  const sessionId = chatId && sessionOfChat(chatId)
  if (!sessionId) return fail(new TypedError.NotFound(`${id} is not a chat.`))
  const session = await ChatReads.session({ chatId, sessionId })
  if (session.ok || session.error.type !== 'workspace-not-found-error') return session
  return createSession({ chatId, opening, sessionId })
}

async function createSession({ chatId, opening, sessionId }: Omit<NewChat, 'place'>): Promise<Result<SessionRow, TypedError>> {
  const now = new Date()
  const row = { id: sessionId, createdAt: now, updatedAt: now, title: await generateSessionTitle(chatId) }
  const startedAs = startOfText(plainWords(opening ?? '').trim(), MAX_OPENING_LENGTH)
  return ChatWrites.saveSession(row, chatId, startedAs || undefined)
}

/** A new id for a chat: the day, a few words of the first message and a random suffix. */
export function newChatName(firstWords: string, now = new Date()): ChatId {
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((number) => String(number).padStart(2, '0'))
  const begin = [...day, folderSlug(firstWords)].filter(Boolean).join('-')
  for (;;) {
    const end = Array.from({ length: SUFFIX_LENGTH }, () => SUFFIX_CHARACTERS[randomInt(SUFFIX_CHARACTERS.length)]).join('')
    const id = ChatIdSchema.parse(`${begin}-${end}`)
    if (!resolveChat(id)) return id
  }
}

/**
 * Turns the beginning of a prompt into part of a folder's name. Secrets are removed, because the name appears in logs and other chats see
 * it. Empty if the prompt has no usable letters or digits.
 */
export function folderSlug(prompt: string, maxLength = MAX_SLUG_LENGTH): string {
  const plain = redactSecrets(startOfText(plainWords(prompt), MAX_WORDS_READ))
    .replaceAll(SECRET_MARKER, ' ')
    .normalize('NFKD')
    .replace(/[\u0300-\u036F]/g, '')
    .toLowerCase()
  let slug = ''
  for (const [word] of plain.matchAll(/[a-z0-9]+/g)) {
    const longer = slug ? `${slug}-${word}` : word
    if (longer.length > maxLength) return slug || word.slice(0, maxLength)
    slug = longer
  }
  return slug
}

const plainWords = (prompt: string) => stripDictatedMarks(nameSkills(prompt))
