import { statSync } from 'node:fs'
import path from 'node:path'
import { findSecrets } from '@tesselwick/shared/secrets.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'

// Settings in the home folder without which programs fail, and in which guides tell people to put a token.

const GIT_SETTINGS = ['.gitconfig', '.config/git/config']
const SETTINGS = [
  ...GIT_SETTINGS,
  '.config/pip/pip.conf',
  '.git/config',
  '.cargo/config',
  '.cargo/config.toml',
  '.conda/.condarc',
  '.conda/condarc',
]

type Settings = {
  at: string
  /** What programs see in their place. Git's are empty, as they are for the app's own git. */
  shown: string
  holdsLogin: boolean
}

/** Those that exist. */
export const personsSettings = (home: string): Settings[] =>
  SETTINGS.flatMap((name) => {
    const at = path.join(home, name)
    const text = textOf(at)
    if (text === undefined) return []
    const without = withoutLogins(text)
    return [{ at, shown: GIT_SETTINGS.includes(name) ? '' : without, holdsLogin: without !== text }]
  })

const known = new Map<string, { stamp: string; text: string }>()

/** Read again only if the file has changed, because rules are made for every call. */
function textOf(file: string): string | undefined {
  if (isOnSilentDisk(file)) return undefined
  try {
    const stats = statSync(file, { bigint: true, throwIfNoEntry: false })
    if (!stats?.isFile()) return undefined
    const stamp = [stats.dev, stats.ino, stats.size, stats.ctimeNs].join()
    const before = known.get(file)
    if (before?.stamp === stamp) return before.text
    const text = readWholeNow(file).toString()
    known.set(file, { stamp, text })
    return text
  } catch {
    // Programs can't read it either.
    return undefined
  }
}

/** A string, a comment, a line that goes on, or any other character. */
const TOKEN = /"""[^]*?(?:"""|$)|'''[^]*?(?:'''|$)|"(?:\\.|[^"\\\n])*"|'[^'\n]*'|[#;].*|\\\r?\n|[^]/g

/** The settings without those that hold a login, in the languages of these files. A setting can go on over several lines. */
export function withoutLogins(text: string): string {
  const settings: string[] = []
  let setting = ''
  let depth = 0
  for (const [token] of text.matchAll(TOKEN)) {
    setting += token
    if (token === '[' || token === '{') depth++
    if (token === ']' || token === '}') depth--
    if (token !== '\n' || depth > 0) continue
    settings.push(setting)
    setting = ''
    depth = 0
  }
  return [...settings, setting].filter((each) => !holdsLogin(each)).join('')
}

/** A name and perhaps a password in an address, or a token in one of conda's. */
const LOGIN_IN_ADDRESS = /\bhttps?:\/\/[^/\s"'@]+@|[^/\s"'@:=]+:[^/\s"'@]+@|\/t\/[\w-]{8,}/i
const LOGIN_BY_NAME =
  /(?:token|secret|passw(?:or)?d|passphrase|credential|authorization|extraheader|cookie|(?:api|access|private)[-_]?key)[\w."'-]*\s*[=:]\s*\S/i

const holdsLogin = (setting: string) => LOGIN_IN_ADDRESS.test(setting) || LOGIN_BY_NAME.test(setting) || findSecrets(setting).length > 0
