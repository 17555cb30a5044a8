import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { Ignore } from 'ignore'
import { getIgnore, SKILL_ARTIFACT_IGNORE } from './package/ignore-rules.ts'

/** In UTF-16 code units. */
const SKILL_CONTENT_LIMIT = 40_000
const MOST_FILES = 50

/** As much of the instructions as fits into one answer, cut at the end of a line. */
export function truncateSkillContent(content: string): { content: string; truncated: boolean } {
  if (content.length <= SKILL_CONTENT_LIMIT) return { content, truncated: false }
  const start = startOfText(content, SKILL_CONTENT_LIMIT)
  const end = start.lastIndexOf('\n')
  return { content: (end < 0 ? start : start.slice(0, end)).trimEnd(), truncated: true }
}

/** The files in a skill's folder for the agent to use. Links are listed but not followed. Rejects only if it is aborted. */
export async function listSkillFiles(destDir: string, signal?: AbortSignal): Promise<{ files: string[]; truncated: boolean }> {
  const rules = (await getIgnore(destDir, { signal })).add('.*').add(SKILL_ARTIFACT_IGNORE)
  const files: string[] = []
  await addFiles({ below: '', destDir, files, rules, signal })
  return { files, truncated: files.length === MOST_FILES }
}

type Walk = { below: string; destDir: string; files: string[]; rules: Ignore; signal: AbortSignal | undefined }

async function addFiles(walk: Walk): Promise<void> {
  const { below, destDir, files, rules, signal } = walk
  signal?.throwIfAborted()
  // A folder that can't be read contains nothing that the agent could use.
  const entries = await readdir(path.join(destDir, below), { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    if (files.length === MOST_FILES) return
    const at = below ? `${below}/${entry.name}` : entry.name
    if (entry.isDirectory()) {
      if (!rules.ignores(`${at}/`)) await addFiles({ ...walk, below: at })
    } else if (!rules.ignores(at)) files.push(at)
  }
}
