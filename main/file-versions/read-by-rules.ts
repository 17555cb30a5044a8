import { readlinkSync } from 'node:fs'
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

const MAX_LINKS = 40

/**
 * Tells whether a file of a chat may be put back where its path really leads: the person's own links count, and those that the chat's agent
 * may have made lead only to where it writes itself.
 */
export async function mayLieIn(of: { chatId: ChatId }): Promise<(file: string, real: string) => boolean> {
  const { rules } = await sessionLayout(of)
  const mayWrite = (place: string) => reachOf(rules, place, 'write').level === 'allow'
  /** Where the person's links lead, or nothing with one on the way that an agent may have made. */
  function personsPlace(file: string): string | undefined {
    let place = file
    for (let links = 0; links < MAX_LINKS; links++) {
      const [link] = THIS_SYSTEM.linksOn(place)
      if (link === undefined) return place
      if (mayWrite(path.dirname(link))) return undefined
      place = path.join(path.resolve(path.dirname(link), readlinkSync(link)), path.relative(link, place))
    }
    return undefined
  }
  return (file, real) => real === file || mayWrite(real) || real === personsPlace(file)
}
