import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import ignore, { type Ignore } from 'ignore'
import { startOfFile } from './start-of-file.ts'

/** Files left behind by running or testing a skill. */
export const SKILL_ARTIFACT_IGNORE = [
  '.coverage',
  '.mypy_cache',
  '.pytest_cache',
  '.ruff_cache',
  '.turbo',
  '.venv',
  '__pycache__',
  'node_modules',
  'venv',
]

/**
 * Also includes files needed only for developing a skill. Built copies leave all of these out, and so do the fingerprints that name them.
 */
export const SKILL_COPY_IGNORE = ['SKILL.template.md', ...SKILL_ARTIFACT_IGNORE, 'tests', 'vitest.config.ts']

const NOTHING_TO_READ = new Set(['ENOENT', 'EISDIR', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENXIO'])
const MAX_RULES_BYTES = 16 * 1024

/** Reads the file directly. With a check first, the file could disappear between the check and the read. */
async function readGitignore(file: string, signal?: AbortSignal): Promise<string | undefined> {
  try {
    const text = await startOfFile(file, MAX_RULES_BYTES)
    signal?.throwIfAborted()
    return text
  } catch (error) {
    if (NOTHING_TO_READ.has(codeOf(error) ?? '')) return undefined
    throw error
  }
}

/** The ignore rules of a folder itself. Callers can add their own. Names of folders have to end with a slash. */
export async function getIgnore(
  folder: string,
  { includeGit = false, signal }: { includeGit?: boolean; signal?: AbortSignal } = {},
): Promise<Ignore> {
  const rules = ignore().add(quickRules((await readGitignore(path.join(folder, '.gitignore'), signal)) ?? ''))
  return includeGit ? rules : rules.add('.git')
}

/** The longest possible name. Each star in a rule is tried at every place in the name, for every place of the stars before it. */
const PLACES_IN_NAME = 255
const MOST_TRIES = 5_000_000

/** Keeps only rules that can be checked quickly. With a few more stars, a single name could block the app for years. */
function quickRules(text: string): string[] {
  let left = MOST_TRIES
  return text.split(/\r?\n/).filter((rule) => {
    const tries = PLACES_IN_NAME ** (rule.match(/\*+/g)?.length ?? 0)
    if (tries > left) return false
    left -= tries
    return true
  })
}
