import { closeSync, opendirSync, openSync, readdirSync, readSync } from 'node:fs'
import path from 'node:path'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { HEADER_BYTES, HeaderSchema, type LogHeader } from '@tesselwick/workspace/lib/records/format/record-schemas.ts'
import { APP_VERSION } from '../launch/build.ts'

/** How many chats are checked. Their names begin with the date, so those of test builds come first. */
const CHATS_LOOKED_AT = 100

/** Whether a version was a test build from before version 2. */
export function isTestBuild(version: string): boolean {
  const read = /^(\d+)\.(\d+)\.(\d+)(?:-([A-Za-z\d.-]+))?(?:\+[A-Za-z\d.-]+)?$/.exec(version)
  if (!read) return false
  const [major, minor, patch] = read.slice(1, 4).map(Number)
  if (major !== 2) return major < 2
  const prerelease = read[4]
  return prerelease !== undefined && (prerelease.startsWith('beta.') || (minor === 0 && patch === 0))
}

/** Whether a test build created the chat in this folder. Chats of the current build don't count. */
function chatFromTestBuild(chatFolder: string, version: string = APP_VERSION): boolean {
  const names = readdirSync(chatFolder)
  // The format of the earliest builds.
  if (names.includes('chat.db')) return true
  for (const name of names) {
    if (parseRecordFileName(name)?.kind !== 'log') continue
    const header = readHeader(path.join(chatFolder, name))
    if (header && header.parent === undefined) return header.app !== version && isTestBuild(header.app)
  }
  return false
}

/** Returns the first line of a session's log, or nothing if it can't be read. */
function readHeader(file: string): LogHeader | undefined {
  try {
    const descriptor = openSync(file, 'r')
    try {
      const start = Buffer.alloc(HEADER_BYTES)
      const [line] = start.toString('utf8', 0, readSync(descriptor, start, 0, HEADER_BYTES, 0)).split('\n', 1)
      return HeaderSchema.parse(JSON.parse(line))
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return undefined
  }
}

export function workspaceHasChats(chatsDir: string): boolean {
  try {
    const folder = opendirSync(chatsDir)
    try {
      for (let entry = folder.readSync(); entry; entry = folder.readSync()) if (ChatIdSchema.safeParse(entry.name).success) return true
      return false
    } finally {
      folder.closeSync()
    }
  } catch {
    return false
  }
}

/** Whether a test build has already used the workspace. */
export function hasChatOfTestBuild(chatsDir: string): boolean {
  try {
    const chats = readdirSync(chatsDir).filter((name) => ChatIdSchema.safeParse(name).success)
    return chats
      .toSorted()
      .slice(0, CHATS_LOOKED_AT)
      .some((name) => {
        try {
          return chatFromTestBuild(path.join(chatsDir, name))
        } catch {
          return false
        }
      })
  } catch {
    return false
  }
}
