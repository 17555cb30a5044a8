import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { listAllChatIds } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatTimestamps } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { originalsOf } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { open, readdir } from '../../base/files/own-data.ts'
import { createPause } from '../../base/pauses.ts'
import { versionPaths } from '../../file-versions/version-records.ts'

/** The words of a chat that may name files of another one. */
export type Naming = {
  chatId: ChatId
  /** Repeats messages of the other chat, so that it names the files as that chat did. */
  isBranch: boolean
  texts: readonly string[]
}

/** The clocks of several computers may differ by this much. */
const CLOCKS_DIFFER_MS = 24 * 60 * 60_000

const READ_AT_ONCE = 8
const BLOCK_BYTES = 256 * 1024

/** Finds the chats that may name files in this chat's folders. All of these paths contain its id, and so does the note of each branch. */
export async function chatsThatName(chatId: ChatId): Promise<Naming[]> {
  const { createdAt } = await chatTimestamps({ id: chatId, dir: chatDir(chatId) })
  const since = createdAt.getTime() - CLOCKS_DIFFER_MS
  const found = await fewAtOnce(await listAllChatIds(), READ_AT_ONCE, async (other): Promise<Naming | undefined> => {
    if (other === chatId || !(await hasLogWith(chatDir(other), chatId, since))) return undefined
    return { chatId: other, isBranch: await isBranchOf(other, chatId), texts: await textsOf(other) }
  })
  return found.filter((naming) => naming !== undefined)
}

/**
 * Reads the logs as they are, because making out all messages of all chats would take long. A chat that can't be read must not keep others
 * from being deleted.
 */
async function hasLogWith(folder: string, words: string, since: number): Promise<boolean> {
  const logs = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.jsonl'))
  for (const name of logs) if (await isInFile(path.join(folder, name), words, since).catch(() => false)) return true
  return false
}

async function isInFile(file: string, words: string, since: number): Promise<boolean> {
  if ((await stat(file)).mtimeMs < since) return false
  await using log = await open(file)
  // A stream would copy each part several times, which takes long with thousands of chats.
  const block = Buffer.allocUnsafe(BLOCK_BYTES)
  for (let kept = 0; ;) {
    const { bytesRead } = await log.read(block, kept)
    if (!bytesRead) return false
    const end = kept + bytesRead
    if (block.subarray(0, end).includes(words)) return true
    kept = Math.min(end, words.length)
    block.copyWithin(0, end - kept, end)
  }
}

async function isBranchOf(chatId: ChatId, original: ChatId): Promise<boolean> {
  for await (const each of originalsOf(chatId, versionPaths()())) if (each === original) return true
  return false
}

async function textsOf(chatId: ChatId): Promise<string[]> {
  const texts = new Set<string>()
  const pause = createPause()
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  for (const { id: sessionId } of sessions.ok ? sessions.value : []) {
    const history = await ChatReads.history({ chatId, sessionId })
    for (const { parts } of history.ok ? history.value : []) {
      JSON.stringify(parts, (_, value: unknown) => {
        if (typeof value === 'string') texts.add(asNamed(value))
        return value
      })
      await pause()
    }
  }
  return Array.from(texts)
}

/** Links spell some characters as numbers, and Windows separates names with backslashes. */
const asNamed = (text: string) =>
  text
    .replaceAll('\\', '/')
    .replace(/(?:%[0-9a-f]{2})+/gi, (spelled) => {
      try {
        return decodeURIComponent(spelled)
      } catch {
        // It only looks like one.
        return spelled
      }
    })
    .normalize('NFC')

/** How a file's path may begin in another chat's words: `anywhere`, or only `inBranch`. */
export type Beginnings = { anywhere: string; inBranch: readonly string[] }

/** Whether a chat names a file or folder, given by its path below the folder whose paths begin like this. */
export function isNamed(relative: string, { anywhere, inBranch }: Beginnings, { isBranch, texts }: Omit<Naming, 'chatId'>): boolean {
  const below = relative.normalize('NFC')
  const spelled = [anywhere, ...(isBranch ? inBranch : [])].map((beginning) => beginning + below)
  return texts.some((text) => text.includes(below) && spelled.some((name) => hasName(text, name)))
}

/** A word without a dot or a slash may be just a word, unless it stands alone or in quotes. */
const isPlainWord = (name: string) => !/[./]/.test(name)

function hasName(text: string, name: string): boolean {
  if (text === name) return true
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const [before, after] = [text.slice(Math.max(0, at - 1), at), text.slice(at + name.length, at + name.length + 2)]
    if (isPlainWord(name) ? /^["'`(]$/.test(before) && /^\/?["'`)]/.test(after) : endsName(after) && beginsName(before, name)) return true
  }
  return false
}

/** What comes before an absolute path or the chat's id belongs to the path. */
const beginsName = (before: string, name: string) => name.startsWith('/') || !/[\p{L}\p{N}_./-]/u.test(before)
const endsName = (after: string) => !/^(?:[\p{L}\p{N}_-]|[./][\p{L}\p{N}_.-])/u.test(after)
