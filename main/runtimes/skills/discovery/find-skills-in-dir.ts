import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { openJudged } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { logger } from '../../../base/logger.ts'
import { parseFrontmatter, type SkillFrontmatter } from '../front-matter.ts'
import { startOfOpen } from '../package/start-of-file.ts'
import type { FoundSkill } from '../../../base/skills/skill-record.ts'
import type { SkillSource } from '../../../base/skills/skill-sources.ts'
import { forgetRefusedFolder, skillFolderToSkip, type Guard, type SkippedFolder } from './guarded-folders.ts'
import { lookWithin } from './patient-look.ts'
import { realPathByLinks } from './real-path-by-links.ts'

/** A folder that takes longer to answer is skipped this time. */
const SOURCE_LOOK_MS = 1500
/** Long enough for hundreds of skills on a busy computer. Only a dead disk takes longer. */
export const SKILL_READ_MS = 10_000
const SKILL_FILE_NAME = 'SKILL.md'
/** No real instructions are longer. The rest of such a file isn't read. */
const MAX_SKILL_FILE_BYTES = 1024 * 1024

/** For sources that macOS may ask about: what it guards, and the folders skipped so far because the person has to agree first. */
type Guarded = { guard: Guard; skipped: Map<string, SkippedFolder> }

/** The skills of one source as they are there. Duplicates are removed later. */
export async function findSkillsInDir({ dir, id, source }: SkillSource, guarded?: Guarded): Promise<FoundSkill[]> {
  const entries = await listSource(dir, guarded?.guard)
  if (!entries.length) return []
  const sourceDir = await realPathByLinks(dir)
  const found = await Promise.all(
    entries.map(async (entry): Promise<FoundSkill | undefined> => {
      if (!entry.isDirectory() && !entry.isSymbolicLink()) return undefined
      const at = path.join(sourceDir, entry.name)
      if (guarded && entry.isSymbolicLink()) {
        const skip = await skillFolderToSkip(at, guarded.guard, 'skill')
        if (skip) {
          guarded.skipped.set(skip.folder, skip)
          return undefined
        }
      }
      const read = await lookWithin(`read ${at}`, SKILL_READ_MS, async () => {
        const skillDir = entry.isSymbolicLink() ? await realPathByLinks(at) : at
        if (isAtOrIn(skillDir, sourceDir)) throw new Error(`${at} leads to a folder that holds all skills`)
        return { raw: await readSkillFile(skillDir), skillDir }
      })
      if (read.kind === 'failed' && guarded) await forgetRefusedFolder(read.error, at, guarded.guard)
      if (read.kind !== 'found') return undefined
      const { raw, skillDir } = read.found
      const frontmatter = parsedOf(skillDir, raw)
      if (!frontmatter.ok) return undefined
      const { body, compatibility, description, modelInvocable, title = entry.name, userInvocable } = frontmatter
      const skillId = `${id}:${entry.name}`
      return {
        id: skillId,
        aliases: [skillId],
        name: entry.name,
        title,
        description,
        ...(compatibility !== undefined && { compatibility }),
        content: body,
        modelInvocable,
        userInvocable,
        skillDir,
        source,
        sourceId: id,
      }
    }),
  )
  return found.filter((skill) => skill !== undefined)
}

/** The entries of a source's folder. Empty if it can't be listed, or not quickly enough. */
async function listSource(dir: string, guard?: Guard, limitMs: number = SOURCE_LOOK_MS): Promise<Dirent[]> {
  const listed = await lookWithin(`list ${dir}`, limitMs, () => readdir(dir, { withFileTypes: true }))
  if (listed.kind === 'found') return listed.found
  if (listed.kind === 'failed') {
    if (codeOf(listed.error) === 'ENOENT') return []
    if (guard) await forgetRefusedFolder(listed.error, dir, guard)
  }
  const why =
    listed.kind === 'late'
      ? 'its listing hasn’t answered yet (macOS may be asking the person about the folder)'
      : String(listed.error instanceof Error ? listed.error.message : listed.error)
  logger.warn(`Skipping the skills in ${dir}: ${why}`)
  return []
}

/**
 * Reads a skill's `SKILL.md`. It must lie in the skill's folder, given by its real path, because this read isn't bound by the agent's access
 * rules. That is judged once the file is open: an agent's program could swap the file, or the skill's folder, for a link.
 */
export async function readSkillFile(skillDir: string): Promise<string> {
  const judge = (real: string) => {
    if (!isAtOrIn(skillDir, real)) throw new Error(`The ${SKILL_FILE_NAME} of ${skillDir} leads out of the skill`)
  }
  await using file = await openJudged(path.join(skillDir, SKILL_FILE_NAME), { judge })
  return await startOfOpen(file.handle, MAX_SKILL_FILE_BYTES)
}

/** Remembers parsed front matter. Parsing hundreds of files takes far longer than comparing them. */
const parsed = new Map<string, { raw: string; frontmatter: SkillFrontmatter }>()
const MOST_PARSED = 1000

function parsedOf(skillDir: string, raw: string): SkillFrontmatter {
  const known = parsed.get(skillDir)
  if (known?.raw === raw) return known.frontmatter
  if (parsed.size >= MOST_PARSED) parsed.clear()
  const frontmatter = parseFrontmatter(raw)
  parsed.set(skillDir, { raw, frontmatter })
  return frontmatter
}
