import { closeSync, lstatSync, openSync, readSync } from 'node:fs'
import { SCHEMES, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { keptByNameOnly } from '@tesselwick/workspace/lib/files/found-files.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { PlainError } from '../../base/plain-error.ts'

type ChatLink = { kind: 'chat'; chat: ChatId } | { kind: 'none' } | { kind: 'absent' } | { kind: 'unreadable'; error: unknown }

const NOT_HERE = 'It isn’t on this computer. Let your sync service download it.'
/** Enough for the front matter and the line below it, however long the transcript is. */
const LINK_HEAD_BYTES = 8192

/** Returns the chat to which a transcript file belongs. */
export function readChatLink(file: string): ChatLink {
  try {
    const stats = lstatSync(file)
    if (!stats.isFile()) return { kind: 'none' }
    // Reading the file would download it.
    if (keptByNameOnly(stats)) return { kind: 'unreadable', error: new PlainError(NOT_HERE) }
    const chat = chatLinkedInText(startOf(file))
    return chat ? { kind: 'chat', chat } : { kind: 'none' }
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? { kind: 'absent' } : { kind: 'unreadable', error }
  }
}

function startOf(file: string): string {
  const handle = openSync(file, 'r')
  try {
    const head = Buffer.alloc(LINK_HEAD_BYTES)
    return head.subarray(0, readSync(handle, head)).toString()
  } finally {
    closeSync(handle)
  }
}

/** Reads the chat from the front matter's `chat` field, or from the first link to a chat in the line below. */
export function chatLinkedInText(text: string): ChatId | undefined {
  const front = /^---\r?\n(?<block>.*?)\r?\n---[ \t]*(?:\r?\n|$)/s.exec(text)
  const named = /^chat:[ \t]*["']?(?<chat>[^\s"']+)/m.exec(front?.groups?.block ?? '')?.groups?.chat
  const below = text.slice(front?.[0].length ?? 0).trimStart()
  const [line = ''] = below.split('\n', 1)
  const linked = Array.from(line.matchAll(/[a-z][a-z\d+.-]*:[^\s)"'>]+/gi), ([address]) => address)
  for (const each of [named, ...linked]) {
    if (each === undefined) continue
    const isAddress = SCHEMES.has((/^[a-z][a-z\d+.-]*:/i.exec(each)?.[0] ?? '').toLowerCase())
    const link = isAddress ? tesselwickLinkOf(each) : undefined
    const chat = ChatIdSchema.safeParse(link?.kind === 'chat' ? link.name : each)
    if (chat.success) return chat.data
  }
  return undefined
}
