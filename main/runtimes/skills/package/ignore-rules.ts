import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import ignore, { type Ignore } from 'ignore'

/** What running or testing a skill leaves behind. */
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

/** With what only a skill's development needs: neither a built copy nor the fingerprint that names it has any of it. */
export const SKILL_COPY_IGNORE = ['SKILL.template.md', ...SKILL_ARTIFACT_IGNORE, 'tests', 'vitest.config.ts']

const NOTHING_TO_READ = new Set(['ENOENT', 'EISDIR', 'ENOTDIR', 'EACCES', 'EPERM'])

/** Reads at once: in a live folder the file can go between a look at it and the read. */
export async function readGitignore(file: string, signal?: AbortSignal): Promise<string | undefined> {
  try {
    return await readFile(file, { encoding: 'utf8', signal })
  } catch (error) {
    if (NOTHING_TO_READ.has(codeOf(error) ?? '')) return undefined
    throw error
  }
}

/** What a folder's own rules leave out. Callers add their lists to it. A folder is asked about with a slash at its end. */
export async function getIgnore(
  folder: string,
  { includeGit = false, signal }: { includeGit?: boolean; signal?: AbortSignal } = {},
): Promise<Ignore> {
  const rules = ignore().add((await readGitignore(path.join(folder, '.gitignore'), signal)) ?? '')
  return includeGit ? rules : rules.add('.git')
}
