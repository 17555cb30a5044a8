import { homedir } from 'node:os'
import path from 'node:path'
import { withoutPlaceInFile } from '@tesselwick/shared/chat-file-hrefs.ts'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { readDeviceName } from '../../files/device-file.ts'
import { chatDir, chatTempDir, currentPlace, workDir } from '../../files/open-places.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '../../ids/folder-name.ts'
import type { PartId } from '../../ids/store-id.ts'
import { WINDOW_ID } from '../../ids/window-id.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { ChatReads } from '../chat-reads.ts'
import { chatHistoryPaths } from './chat-history-paths.ts'
import type { ChatFolders, ChatPathServices, OnDisk } from './path-services.ts'
import { foundAmong, resolvePathWithinChatDir, storedPathOnDisk, type StoredPlace } from './stored-path.ts'

export type Place = {
  /** The path on this computer, whether or not something lies there. Missing if the chat can't reach it. */
  here?: string
  /** What lies there. "unknown" if its disk didn't answer, so that nothing can be said about it. */
  is?: OnDisk['is']
  /** The chat may not open this place. */
  isClosed?: true
  /** The name of the other computer that has the file. */
  on?: string
}
type Asked = {
  chatId: ChatId | typeof WINDOW_ID
  filePaths: readonly string[]
  /** The part of a message that names the files. Only with this can a file be on another computer: the one where it was written. */
  namedIn?: PartId
}

/**
 * Finds the current places of paths that a chat mentions. A path that names a line of a file leads to that file. For a window without a
 * chat, only looks on this computer.
 */
export async function resolvePlaces({ chatId: asked, filePaths, namedIn }: Asked, services: ChatPathServices): Promise<Map<string, Place>> {
  const chatId = asked === WINDOW_ID ? undefined : asked
  const home = services.shellPath(homedir())
  const named = Array.from(new Set(filePaths), (asIs) => ({ asIs, given: expandHomePath(asIs.trim(), home) }))
  const history = await chatHistoryPaths(
    chatId,
    named.map(({ given }) => withoutPlaceInFile(given)),
    services,
  )
  const folders: ChatFolders = { chat: { hostRoot: workDir(asked) }, ...(chatId && { record: { hostRoot: chatDir(chatId) } }) }
  const places = await Promise.all(
    named.map(async ({ asIs, given }) => {
      const find = async (written: string) => {
        const likely = await storedPathOnDisk(written, { ...(chatId && { chatId }), folders, history, services })
        const copied = chatId && likely && !likely.is ? await inChatCopied({ branch: chatId, given: written, likely, services }) : undefined
        return copied ?? likely
      }
      const place = await find(given)
      const file = withoutPlaceInFile(given)
      const around = place?.is || file === given ? undefined : await find(file)
      return [asIs, around?.is === 'file' ? around : place] as const
    }),
  )
  const { rootDir } = getWorkspaceConfig()
  // What is in the workspace reaches every computer.
  const mayBeElsewhere = (place: StoredPlace | undefined) => place && !place.is && hostPathWithin(rootDir, place.at) === null
  const on =
    chatId && namedIn && places.some(([, place]) => mayBeElsewhere(place)) ? await otherComputer(chatId, namedIn, services) : undefined
  return new Map(
    places.map(([asIs, place]) => [
      asIs,
      {
        ...(place && !(place.is && place.isClosed) && { here: place.at }),
        ...(place?.is && { is: place.is }),
        ...(place?.isClosed && { isClosed: true }),
        ...(on !== undefined && mayBeElsewhere(place) && { on }),
      },
    ]),
  )
}

type Copied = { branch: ChatId; given: string; likely: StoredPlace; services: ChatPathServices }

/**
 * A branch repeats messages of the original chat, which name files in that chat's work folder or `/tmp`. The files are still there, unless
 * the chat was deleted and another one got them.
 */
async function inChatCopied({ branch, given, likely, services }: Copied): Promise<StoredPlace | undefined> {
  const folderOf = path.isAbsolute(given) ? chatTempDir : workDir
  const filePath = hostPathWithin(folderOf(branch), likely.at)?.slice(1)
  if (filePath === undefined) return undefined
  for await (const chat of originalsOf(branch, services)) {
    const place = resolvePathWithinChatDir({ dir: folderOf(chat), filePath })
    const found = place && (await foundAmong([place], services))
    if (found) return found
  }
  return undefined
}

/** The chat from which a branch was copied, then the one from which that was, and so on. */
export async function* originalsOf(
  branch: ChatId,
  { toldEnvironments }: Pick<ChatPathServices, 'toldEnvironments'>,
): AsyncGenerator<ChatId> {
  // The loop also visits what is added to the set meanwhile.
  const met = new Set([branch])
  for (const chat of met) {
    if (chat !== branch) yield chat
    const { copied } = await toldEnvironments(chat)
    for (const original of copied ? [copied.chat, ...(copied.originals ?? [])] : []) {
      const { data } = ChatIdSchema.safeParse(original)
      if (data) met.add(data)
    }
  }
}

/** The name of the computer on which a part was written. Undefined if that is this one. */
async function otherComputer(chatId: ChatId, part: PartId, services: ChatPathServices): Promise<string | undefined> {
  const writerIn = async (chat: ChatId): Promise<DeviceId | undefined> => {
    const writers = await ChatReads.writers({ chatId: chat })
    return writers.ok ? writers.value.get(part) : undefined
  }
  let writer = await writerIn(chatId)
  // A branch's own records say only where it was copied.
  for await (const chat of originalsOf(chatId, services)) writer = (await writerIn(chat)) ?? writer
  const { device: here, devicesDir } = currentPlace()
  if (writer === undefined || writer === here) return undefined
  return (await readDeviceName({ device: writer, devicesDir })) ?? 'another computer'
}
