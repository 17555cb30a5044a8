import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { canonicalizeThroughMissing } from '../permissions/places/host-paths.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { toolFs } from '../shell/file-system/tool-fs.ts'
import { sessionLayout } from '../shell/paths/session-layout.ts'
import { shellPath } from '../shell/paths/spelling.ts'
import { realPathOfEntry } from './places/on-disk.ts'

/** Reads files as the chat's own tools may, so that a copy never holds what the chat's folder rules close. */
export async function readerOfChat(of: { chatId: ChatId; sessionId?: SessionId }): Promise<(hostPath: string) => Promise<Uint8Array>> {
  const { fs } = await toolFs(await sessionLayout(of))
  return (hostPath) => fs.readFileBuffer(shellPath(hostPath))
}

/** Returns whether the chat's own tools find something at a path. */
export async function seesOfChat(of: { chatId: ChatId }): Promise<(hostPath: string) => Promise<boolean>> {
  const { fs } = await toolFs(await sessionLayout(of))
  return (hostPath) =>
    fs.lstat(shellPath(hostPath)).then(
      () => true,
      () => false,
    )
}

/** Returns a check for whether the chat may now write to a real path, or read what is there. */
export async function accessOfChat(of: { chatId: ChatId }, access: 'read' | 'write'): Promise<(real: string) => boolean> {
  const { rules } = await sessionLayout(of)
  return (real) => reachOf(rules, real, access).level === 'allow'
}

/** Returns whether no agent may ever write at a real path, whatever the person has opened to it. */
export async function closedToAgents(of: { chatId: ChatId }): Promise<(real: string) => boolean> {
  const { rules } = await sessionLayout(of)
  return (real) => {
    const { level, rule } = reachOf(rules, real, 'write')
    return level === 'never' && rule?.source === 'system'
  }
}

/**
 * Which places the chat may write to, and which are its own: what only it has, or what is only there for a while, is nobody's concern. A folder
 * that was opened to the chat may lie in one for such things.
 */
export async function placesFor(of: { chatId: ChatId; sessionId?: SessionId }) {
  const { chat, folders, ownTemp, rules, temp, tools } = await sessionLayout(of)
  const own = [chat, ...temp].map(({ hostRoot }) => hostRoot).concat(Object.values(tools ?? {}), ownTemp ?? [])
  const [owned, opened] = [own, folders.map(({ hostRoot }) => hostRoot)].map((all) => all.map(realPathOfEntry))
  const innermost = (all: readonly string[], place: string) =>
    Math.max(0, ...all.filter((folder) => isAtOrIn(folder, place)).map(({ length }) => length))
  return {
    isOwn: (place: string) => innermost(owned, place) > innermost(opened, place),
    mayWrite: (place: string) => reachOf(rules, place, 'write').level === 'allow',
  }
}

/** Returns a function that gives a file's real path if the chat may write there. A link in the file's place isn't followed. */
export function placesOfChat(of: { chatId: ChatId }): (hostPath: string) => Promise<string | undefined> {
  let mayWrite: ReturnType<typeof accessOfChat> | undefined
  return async (hostPath) => {
    const folder = canonicalizeThroughMissing(path.dirname(hostPath))
    if (folder === null) return undefined
    const real = path.join(folder, path.basename(hostPath))
    if (mayWrite && (await mayWrite)(real)) return real
    // The person may have opened the folder to the chat since.
    mayWrite = accessOfChat(of, 'write')
    return (await mayWrite)(real) ? real : undefined
  }
}
