import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { chatDir, chatTempDir, workDir } from '../../files/open-places.ts'
import { ChatIdSchema, type ChatId } from '../../ids/folder-name.ts'
import { WINDOW_ID } from '../../ids/window-id.ts'
import { chatHistoryPaths } from './chat-history-paths.ts'
import type { ChatFolders, ChatPathServices } from './path-services.ts'
import { computerHolding } from './path-history.ts'
import { resolvePathWithinChatDir, spelledOnDisk, storedPathOnDisk } from './stored-path.ts'

type Place = {
  /** The path on this computer. */
  here?: string
  /** The name of the other computer that has the file. */
  on?: string
}
type Asked = { chatId: ChatId | typeof WINDOW_ID; filePaths: readonly string[] }

/** Finds the current places of paths that a chat mentions. For a window without a chat, only looks on this computer. */
export async function resolvePlaces({ chatId: asked, filePaths }: Asked, services: ChatPathServices): Promise<Map<string, Place>> {
  const chatId = asked === WINDOW_ID ? undefined : asked
  const home = services.shellPath(homedir())
  const named = Array.from(new Set(filePaths), (asIs) => ({ asIs, given: expandHomePath(asIs.trim(), home) }))
  const history = await chatHistoryPaths(
    chatId,
    named.map(({ given }) => given),
    services,
  )
  const folders: ChatFolders = { chat: { hostRoot: workDir(asked) }, ...(chatId && { record: { hostRoot: chatDir(chatId) } }) }
  const places = new Map<string, Place>()
  for (const { asIs, given } of named) {
    const kept = await storedPathOnDisk(given, { ...(chatId && { chatId }), folders, history, services })
    const here = (chatId && kept && (await inChatCopied({ branch: chatId, given, kept, services }))) ?? kept
    const on = here && existsSync(here) ? undefined : computerHolding(services.shellPath(given), history)
    places.set(asIs, on ? { on } : here ? { here } : {})
  }
  return places
}

type Copied = { branch: ChatId; given: string; kept: string; services: ChatPathServices }

/** A branch repeats messages of the original chat, which name files in that chat's work folder or `/tmp`. The files are still there. */
async function inChatCopied({ branch, given, kept, services }: Copied): Promise<string | undefined> {
  const folderOf = path.isAbsolute(given) ? chatTempDir : workDir
  const filePath = hostPathWithin(folderOf(branch), kept)?.slice(1)
  if (filePath === undefined || existsSync(kept)) return undefined
  const met = new Set<string>()
  for (let chat: ChatId | undefined = branch; chat && !met.has(chat);) {
    met.add(chat)
    chat = ChatIdSchema.safeParse((await services.toldEnvironments(chat)).copied?.chat).data
    const place = chat && resolvePathWithinChatDir({ dir: folderOf(chat), filePath })
    const found = place && spelledOnDisk(place)
    if (found) return found
  }
  return undefined
}
