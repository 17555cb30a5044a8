import type { ChatPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { hostPathOf, shellPath } from '../shell/paths/spelling.ts'
import { versionPaths } from './version-records.ts'

/** Lets the records of versions find files by their own paths, as if nothing had been moved. */
export function giveVersionPaths(filesFolder: string): void {
  const paths: ChatPathServices = {
    absoluteOnDisk: async (given) => given,
    filesFolder,
    hostPathOf,
    movedOutputOf: () => undefined,
    shellPath,
    toldEnvironments: async () => ({ told: [] }),
  }
  versionPaths.from(() => paths).give()
}
