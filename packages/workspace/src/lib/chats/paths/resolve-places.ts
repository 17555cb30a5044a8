import { existsSync } from 'node:fs'
import { chatDir, workDir } from '../../files/open-places.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { WINDOW_ID } from '../../ids/window-id.ts'
import { chatHistoryPaths } from './chat-history-paths.ts'
import type { ChatFolders, ChatPathServices } from './path-services.ts'
import { computerHolding } from './path-history.ts'
import { storedPathOnDisk } from './stored-path.ts'

export type Place = {
  /** Where it is on this computer. */
  here?: string
  /** The name of the other computer that has it. */
  on?: string
}
type Asked = { chatId: ChatId | typeof WINDOW_ID; filePaths: readonly string[] }

/** Where the paths that a chat kept are now. Asked for a window that shows no chat, only this computer is looked at. */
export async function resolvePlaces({ chatId: asked, filePaths }: Asked, services: ChatPathServices): Promise<Map<string, Place>> {
  const chatId = asked === WINDOW_ID ? undefined : asked
  const history = await chatHistoryPaths(chatId, filePaths, services)
  const folders: ChatFolders = { chat: { hostRoot: workDir(asked) }, ...(chatId && { record: { hostRoot: chatDir(chatId) } }) }
  const places = new Map<string, Place>()
  for (const given of new Set(filePaths)) {
    const here = await storedPathOnDisk(given, { ...(chatId && { chatId }), folders, history, services })
    const on = here && existsSync(here) ? undefined : computerHolding(services.shellPath(given.trim()), history)
    places.set(given, on ? { on } : here ? { here } : {})
  }
  return places
}
