import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { placeByLinks } from '../permissions/places/host-paths.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { toolFs } from '../shell/file-system/tool-fs.ts'
import { sessionLayout } from '../shell/paths/session-layout.ts'
import { shellPath } from '../shell/paths/spelling.ts'

/** Reads files as the chat's own tools may: a copy never holds what its folder rules close. */
export async function readerOfChat(of: { chatId: ChatId; sessionId?: SessionId }): Promise<(hostPath: string) => Promise<Uint8Array>> {
  const { fs } = await toolFs(await sessionLayout(of))
  return (hostPath) => fs.readFileBuffer(shellPath(hostPath))
}

/**
 * Tells whether a file of a chat may be put back where its path really leads: the person's own links count, and those that the chat's agent
 * may have made lead only to where it writes itself.
 */
export async function mayLieIn(of: { chatId: ChatId }): Promise<(file: string, real: string) => boolean> {
  const { rules } = await sessionLayout(of)
  const mayWrite = (place: string) => reachOf(rules, place, 'write').level === 'allow'
  const isPersons = (link: string) => !mayWrite(path.dirname(link))
  return (file, real) => real === file || mayWrite(real) || real === placeByLinks(file, isPersons, false)
}
