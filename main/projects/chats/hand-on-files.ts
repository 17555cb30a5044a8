import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatAttachmentsDir, chatDir, chatTempDir, TEMP_NAMES, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { createPause } from '../../base/pauses.ts'
import { seesOfChat } from '../../file-versions/read-by-rules.ts'
import { entriesAt } from '../../permissions/places/host-paths.ts'
import { renameHeld } from '../../files/actions/exclusive-rename/exclusive-rename.ts'
import { chatsThatName, isNamed, type Beginnings, type Naming } from './named-by-others.ts'

const sees = async ({ chatId }: Naming, place: string) => (await seesOfChat({ chatId }))(place)

export type HandedOn = {
  /** Files and folders that another chat names but that couldn't be moved. */
  left: readonly string[]
  takeBack: () => Promise<void>
}

type Folder = Beginnings & { of: (chatId: ChatId) => string; isCopiedToBranches?: boolean }
const foldersOf = (chatId: ChatId): Folder[] => [
  { of: workDir, anywhere: `/${chatId}/`, inBranch: ['', './'] },
  { of: chatTempDir, anywhere: `/${chatId}/`, inBranch: TEMP_NAMES.map((name) => `${name}/`) },
  { of: (chat) => chatAttachmentsDir(chatDir(chat)), anywhere: `/${chatId}/attachments/`, inBranch: [], isCopiedToBranches: true },
]

/**
 * Moves what other chats name in a chat's folders to one of these chats, because the chat is about to be deleted. They find it by the store
 * of moves. Nothing is copied, since the disk may be full.
 */
export async function handOnFiles(chatId: ChatId): Promise<HandedOn> {
  const moved: Moved[] = []
  const left: string[] = []
  const pause = createPause()
  let naming: Promise<Naming[]> | undefined

  async function handOn(folder: Folder, below = ''): Promise<void> {
    const place = folder.of(chatId)
    for (const entry of await entriesAt(path.join(place, below))) {
      // Can be installed again.
      if (entry.name === 'node_modules') continue
      await pause()
      const relative = path.posix.join(below, entry.name)
      naming ??= chatsThatName(chatId)
      const named = (await naming).filter((chat) => !(folder.isCopiedToBranches && chat.isBranch) && isNamed(relative, folder, chat))
      // An agent could name files that it may not open, to get them.
      const found = await fewAtOnce(named, 1, async (chat) =>
        chat.isBranch || (await sees(chat, path.join(place, relative))) ? [chat] : [],
      )
      const heirs = found.flat()
      if (heirs.length) await moveToOne({ root: place, at: path.join(place, relative) }, placesFor(folder, heirs, relative))
      else if (entry.isDirectory()) await handOn(folder, relative)
    }
  }

  /** First those places at which the chats look for it themselves. */
  const placesFor = (folder: Folder, heirs: readonly Naming[], relative: string) => {
    const roots = heirs.map((heir) => folder.of(heir.chatId))
    return [relative, path.join(chatId, relative)].flatMap((name) => roots.map((root) => ({ root, at: path.join(root, name) })))
  }

  async function moveToOne(from: InChat, places: readonly InChat[]) {
    for (const to of places) {
      try {
        await move({ from, to })
        moved.push({ from, to })
        return
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return
      }
    }
    left.push(from.at)
  }

  for (const folder of foldersOf(chatId)) await handOn(folder)
  return {
    left,
    async takeBack() {
      for (const { from, to } of moved.toReversed()) await move({ from: to, to: from })
    },
  }
}

/** Something in a chat's folder. That folder is the `root`. */
type InChat = { root: string; at: string }
type Moved = { from: InChat; to: InChat }

/** Makes missing folders, and refuses links on the way: the agents there could have put them to lead the file anywhere. */
const move = ({ from, to }: Moved): Promise<void> =>
  atPlaceWithin(path.dirname(from.root), from.at, (source) =>
    atPlaceWithin(path.dirname(to.root), to.at, (target) => renameHeld(source, target), { make: true }),
  )

/** The largest parts of a folder that hold nothing of what stays: the folder itself if nothing in it does. */
export async function partsWithout(place: string, staying: readonly string[]): Promise<string[]> {
  if (staying.includes(place)) return []
  if (!staying.some((each) => hostPathWithin(place, each) !== null)) return [place]
  const parts = await Promise.all((await entriesAt(place)).map(({ name }) => partsWithout(path.join(place, name), staying)))
  return parts.flat()
}
