import { spawnSync } from 'node:child_process'
import path from 'node:path'

/** The account that has no rights of its own. */
export const ANOTHER = 65534
const PROJECT = path.resolve(import.meta.dirname, '..')

/** Has root run Node.js as that account. It finds the project also where only root may enter the folders around it. */
export function runAsAnother(given: string[], { group = ANOTHER }: { group?: number } = {}) {
  const [, top] = PROJECT.split(path.sep)
  const project = ['--cap-add', 'ALL', '--dev-bind', '/', '/', '--tmpfs', `/${top}`, '--dev-bind', PROJECT, PROJECT]
  const account = ['setpriv', `--reuid=${ANOTHER}`, `--regid=${ANOTHER}`, `--groups=${group}`]
  return spawnSync('bwrap', [...project, ...account, process.execPath, ...given], { encoding: 'utf8' })
}
