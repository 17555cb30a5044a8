import { plainPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.fixture.ts'
import { hostPathOf, shellPath } from '../shell/paths/spelling.ts'
import { versionPaths } from './version-records.ts'

/** Lets the records of versions find files by their own paths, as if nothing had been moved. */
export function giveVersionPaths(filesFolder: string): void {
  const paths = plainPathServices({ filesFolder, hostPathOf, shellPath })
  versionPaths.from(() => paths).give()
}
