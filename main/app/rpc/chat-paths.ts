import path from 'node:path'
import type { ChatPathServices, OnDisk } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { toldEnvironments } from '../../agent/context/computer.ts'
import { placesAfter } from '../../base/files/moves.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { findOnDisk } from '../../files/disk/find-on-disk.ts'
import { filesFolderPath } from '../../permissions/places/output-folder.ts'
import type { Layout } from '../../shell/contracts.ts'
import { hostPathIn } from '../../shell/paths/layout.ts'
import { unsandboxedOperandRefusal } from '../../shell/paths/refusals.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { hostPathOf, shellPath } from '../../shell/paths/spelling.ts'
import { movedOutputOf } from '../../upgrades/layout/moved-outputs.ts'

/** Creates the services for one question about a chat's paths. The chat's folder rules are read only once, and each place is looked at once. */
export function chatPathServices(): ChatPathServices {
  let layout: Promise<Layout> | undefined
  const looks = new Map<string, Promise<OnDisk | undefined>>()
  const find = (place: string) => {
    const look = looks.get(place) ?? findOnDisk(place)
    looks.set(place, look)
    return look
  }
  return {
    find,
    placesAfter,
    toldEnvironments,
    movedOutputOf: (chatId, relative) => movedOutputOf({ chatId, relative, rootDir: getWorkspaceConfig().rootDir }),
    filesFolder: filesFolderPath(),
    shellPath,
    hostPathOf,
    async absoluteOnDisk(given, chatId: ChatId | undefined) {
      // The folder in which tasks of earlier builds kept their files.
      if (chatId && given.startsWith('/tasks/')) return { at: path.join(workDir(chatId), given), isClosed: false }
      layout ??= sessionLayout({ chatId: chatId ?? WINDOW_ID })
      const folders = await layout
      const at = hostPathIn(folders, given)
      // The rules follow links, which blocks this process if the disk doesn't answer.
      const isAnswering = (await find(at))?.is !== 'unknown'
      return { at, isClosed: isAnswering && unsandboxedOperandRefusal(folders, given, 'read', { evenIfMissing: true }) !== undefined }
    },
  }
}
