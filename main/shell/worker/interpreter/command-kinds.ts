import { existsSync } from 'node:fs'
import { getCommandNames } from 'just-bash'
import type { ShellCommand } from '../../contracts.ts'
import { SHELL_PATH_DIRS } from '../../paths/refusals.ts'
import type { CommandKind, KindOf } from './rewrite.ts'

/** What the interpreter answers before it looks at any list of commands. */
const BUILTINS = new Set(
  '. : [ alias bg break builtin cd command compgen complete compopt continue declare dirs disown eval exec exit export false getopts hash help history let local mapfile popd pushd read readarray readonly return set shift shopt source test times trap true type typeset ulimit umask unalias unset wait'.split(
    ' ',
  ),
)

const INTERPRETERS_OWN = new Set<string>(getCommandNames())

/** Commands that read and write as they go. The interpreter's own take all at once, which a program may never end to give. */
const FILTERS = new Set(
  'awk base64 cat column comm cut egrep expand fgrep fold grep gunzip gzip head join md5sum nl od paste rev sed sha1sum sha256sum sort strings tac tail tee tr unexpand uniq wc zcat'.split(
    ' ',
  ),
)
/** Ends only when nobody reads it any more. */
const ENDLESS = new Set(['yes'])

/** How the names of a shell with these commands of the app are answered. */
export function commandKinds(commands: ReadonlyMap<string, ShellCommand>): KindOf {
  return (name): CommandKind => {
    if (name.includes('/')) return 'program'
    if (BUILTINS.has(name)) return 'shell'
    const own = commands.get(name)
    if (own) return own.acceptsPipeHandoff ? 'program' : 'shell'
    if (ENDLESS.has(name) && systemProgram(name)) return 'program'
    if (FILTERS.has(name) && systemProgram(name)) return 'filter'
    return INTERPRETERS_OWN.has(name) ? 'shell' : 'program'
  }
}

export const isShells = (name: string, commands: ReadonlyMap<string, ShellCommand>): boolean =>
  BUILTINS.has(name) || commands.has(name) || INTERPRETERS_OWN.has(name)

const known = new Map<string, string | undefined>()

/** The system's own program of a name that the interpreter also answers. */
export function systemProgram(name: string): string | undefined {
  if (process.platform === 'win32') return undefined
  if (!known.has(name))
    known.set(
      name,
      SHELL_PATH_DIRS.map((folder) => `${folder}/${name}`).find((file) => existsSync(file)),
    )
  return known.get(name)
}
