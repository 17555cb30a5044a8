import { macosPrivateNote } from '../../../permissions/rules/folder-refusals.ts'
import { programsOnPath, type ProgramSearch } from '../../launch/path-programs/search.ts'

const STARTS_PROGRAM = new Set(['-exec', '-execdir', '-ok', '-okdir'])

/** The positions of the programs that a `find` command line starts. */
export function startedByFind(args: readonly string[]): number[] {
  const found: number[] = []
  for (let at = 0; at < args.length; at++) {
    if (!STARTS_PROGRAM.has(args[at]) || at + 1 >= args.length) continue
    found.push(++at)
    while (at < args.length && args[at] !== ';' && !(args[at] === '+' && args[at - 1] === '{}')) at++
  }
  return found
}

/** The arguments with the full path of each program that `find` starts. Windows needs this. */
export async function findNamingItsPrograms(
  args: readonly string[],
  search: Pick<ProgramSearch, 'isProgram' | 'path' | 'pathExt'>,
): Promise<string[]> {
  const named = [...args]
  for (const at of startedByFind(args)) {
    const [program = args[at]] = await programsOnPath(args[at], { ...search, platform: 'win32' })
    named[at] = program
  }
  return named
}

/** The message about a folder that couldn't be entered, in the various versions of `find`. */
const REFUSED_FOLDER =
  /^(?:find|Error): (?:IO error for operation on )?(?:[‘'"](.+)[’'"]|(.+?)): (Permission denied|Operation not permitted|Access is denied\.?)(?: \(os error \d+\))?\r?$/

type FindComplaints = {
  stderr: string
  /** Whether the rules close a folder, given its host path. */
  isClosed: (hostPath: string) => boolean
  spell: (hostPath: string) => string
  platform?: NodeJS.Platform
}

/** The error output of `find`. Folders that the rules close are only counted and not listed. */
export function quietRefusedFolders({ isClosed, platform = process.platform, spell, stderr }: FindComplaints): string {
  let closed = 0
  const notes: string[] = []
  const kept = stderr.split('\n').filter((line) => {
    const [, quoted, plain, reason] = REFUSED_FOLDER.exec(line) ?? []
    const folder = quoted ?? plain
    if (folder === undefined) return true
    if (isClosed(folder)) closed++
    else if (platform === 'darwin' && reason === 'Operation not permitted')
      notes.push(`find: ${macosPrivateNote(JSON.stringify(spell(folder)))}`)
    else return true
    return false
  })
  if (closed > 0) notes.push(`find: left out ${closed} ${closed === 1 ? 'folder' : 'folders'} the person keeps closed`)
  if (notes.length === 0) return stderr
  const text = kept.join('\n')
  return `${text}${text && !text.endsWith('\n') ? '\n' : ''}${notes.join('\n')}\n`
}
