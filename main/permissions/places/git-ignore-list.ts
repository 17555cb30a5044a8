import { statSync } from 'node:fs'
import path from 'node:path'
import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads'
import { outputNow } from '@tesselwick/shared/processes/start-program.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'

const GIT_MS = 3000

type Known = Map<string, { stamp: string; list: string | undefined }>
const KNOWN = 'git-ignore-lists'
/** By home. A thread starts with what is known to the one that starts it. */
const known = (getEnvironmentData(KNOWN) as Known | undefined) ?? (new Map() as Known)
setEnvironmentData(KNOWN, known)

/**
 * The person's own list of files that git ignores in every repository. Agents' git doesn't read the person's settings, but it must leave out
 * the same files, because they often hold keys. Returns nothing if there is no such file.
 */
export function gitIgnoreList(home: string, { XDG_CONFIG_HOME }: NodeJS.ProcessEnv = process.env): string | undefined {
  const folder = path.join(XDG_CONFIG_HOME || path.join(home, '.config'), 'git')
  const settings = [path.join(home, '.gitconfig'), path.join(folder, 'config')]
  const stamp = settings.map(stampOf).join()
  let found = known.get(home)
  // Git is only asked again if the settings have changed, because rules are made for every call.
  if (found?.stamp !== stamp) {
    known.set(home, (found = { stamp, list: undefined }))
    if (stamp !== ',') found.list = listInSettings(home)
  }
  const list = found.list ?? path.join(folder, 'ignore')
  return path.isAbsolute(list) && fileAt(list) ? list : undefined
}

/** What the settings name, with all that they include. Empty if they turn the list off. */
function listInSettings(home: string): string | undefined {
  try {
    // Outside of all repositories, whose settings aren't the person's.
    const options = { cwd: path.parse(home).root, env: { ...process.env, HOME: home }, isPersons: true, timeout: GIT_MS }
    return outputNow('git', ['config', '--includes', '--path', '--get', 'core.excludesFile'], options).replace(/\r?\n$/, '')
  } catch {
    // They name none, or there is no git that could read them.
    return undefined
  }
}

function fileAt(place: string) {
  if (isOnSilentDisk(place)) return undefined
  try {
    const found = statSync(place, { bigint: true, throwIfNoEntry: false })
    return found?.isFile() ? found : undefined
  } catch {
    // Git can't read it either.
    return undefined
  }
}

function stampOf(file: string): string {
  const found = fileAt(file)
  return found ? [found.ino, found.size, found.ctimeNs].join('-') : ''
}
