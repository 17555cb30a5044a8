import { existsSync } from 'node:fs'
import path from 'node:path'
import { namesIn } from '@tesselwick/workspace/lib/files/names-in.ts'

/** Programs put one of these into folders whose contents they can make again, such as caches and environments of Python. */
const MARKS = ['CACHEDIR.TAG', 'conda-meta', 'pyvenv.cfg']
const OUTPUT_FOLDERS = new Set(['.build', '_build', 'build', 'dist', 'obj', 'out', 'target'])
/** What tells a build how to fill such a folder next to it. */
const BUILD_FILE =
  /^(?:CMakeLists\.txt|Cargo\.toml|GNUmakefile|[Mm]akefile|Package\.swift|build\.gradle(?:\.kts)?|meson\.build|package\.json|pom\.xml|pyproject\.toml|setup\.py|.*\.(?:csproj|sln|xcodeproj))$/

/** Returns a check for whether builds or installers made what is in a folder. Each may replace gigabytes there, which nobody wants back. */
export function createBuildOutputCheck(): (folder: string) => boolean {
  const known = new Map<string, boolean>()
  const look = (folder: string): boolean => {
    const around = path.dirname(folder)
    if (around === folder) return false
    const isOutput = OUTPUT_FOLDERS.has(path.basename(folder)) && namesIn(around).some((name) => BUILD_FILE.test(name))
    return isOutput || MARKS.some((mark) => existsSync(path.join(folder, mark))) || check(around)
  }
  const check = (folder: string): boolean => {
    const answer = known.get(folder) ?? look(folder)
    known.set(folder, answer)
    return answer
  }
  return check
}
