import { spawnSync } from 'node:child_process'
import path from 'node:path'

/** An account without any special rights. */
export const ANOTHER = 65534
const PROJECT = path.resolve(import.meta.dirname, '..')

/** Makes root run Node.js as that account. This works even if only root may enter the folders around the project. */
export function runAsAnother(given: string[], { group = ANOTHER }: { group?: number } = {}) {
  const [top, ...below] = PROJECT.split(path.sep)
    .slice(1, -1)
    .map((_, index, names) => `/${names.slice(0, index + 1).join('/')}`)
  // Create them here. If they were created on the way to the project, they would be closed too.
  const open = below.flatMap((folder) => ['--perms', '0755', '--dir', folder])
  const project = ['--cap-add', 'ALL', '--dev-bind', '/', '/', '--tmpfs', top ?? PROJECT, ...open, '--dev-bind', PROJECT, PROJECT]
  const account = ['setpriv', `--reuid=${ANOTHER}`, `--regid=${ANOTHER}`, `--groups=${group}`]
  return spawnSync('bwrap', [...project, ...account, process.execPath, ...given], { encoding: 'utf8' })
}
