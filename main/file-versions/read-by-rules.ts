import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { THIS_SYSTEM } from '../permissions/places/host-paths.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { toolFs } from '../shell/file-system/tool-fs.ts'
import { sessionLayout } from '../shell/paths/session-layout.ts'
import { shellPath } from '../shell/paths/spelling.ts'

/** Reads files as the chat's own tools may: a copy never holds what its folder rules close. */
export async function readerOfChat(of: { chatId: ChatId; sessionId?: SessionId }): Promise<(hostPath: string) => Promise<Uint8Array>> {
  const { fs } = await toolFs(await sessionLayout(of))
  return (hostPath) => fs.readFileBuffer(shellPath(hostPath))
}

/** Tells of a path whether a link that the chat's agent may have made leads it to where the agent changes nothing. */
export async function leadsAwayIn(of: { chatId: ChatId }): Promise<(hostPath: string) => boolean> {
  const { rules } = await sessionLayout(of)
  const mayWrite = (place: string | null) => place !== null && reachOf(rules, place, 'write').level === 'allow'
  return (hostPath) =>
    THIS_SYSTEM.linksOn(hostPath).some((link) => mayWrite(path.dirname(link))) && !mayWrite(THIS_SYSTEM.canonical(hostPath))
}
