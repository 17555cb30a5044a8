/*
 * Checks one skill folder in stages and collects what it finds in a report: the package's files,
 * SKILL.md, the front matter, the runtime needs, and last the skill's place among the installed
 * ones. Problems become findings and don't end the check, except that without a readable SKILL.md
 * the report is returned early. The caller passes the installed skills and a signal, and an abort
 * while the files are listed is thrown.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { textTokens } from '../../../base/turns/tokens.ts'
import { readSkillFile } from '../discovery/find-skills-in-dir.ts'
import { parseFrontmatter, type SkillFrontmatter } from '../front-matter.ts'
import { readPackageEntries } from '../package/package-fingerprint.ts'
import { getSkillRuntime } from '../runtime-needs.ts'
import { renderSkillCatalog } from '../skill-catalog.ts'
import { truncateSkillContent } from '../skill-content.ts'
import { SKILL_NAMES, type SkillRecord } from '../../../base/skills/skill-record.ts'
import type { SkillReport } from './format-report.ts'

type AddFinding = (level: 'error' | 'warning', code: string, message: string) => void
type ToCheck = { installed: readonly SkillRecord[]; name: string; signal: AbortSignal; skillDir: string }

/** Reports what keeps a skill from being found, chosen or loaded. A skill with such a problem is missing without any other message. */
export async function validateSkill({ installed, name, signal, skillDir }: ToCheck): Promise<SkillReport> {
  // The report holds this same object, so numbers filled in later show up in it, and those not
  // reached before an early return stay 0.
  const stats = { skillFileLines: 0, skillFileTokens: 0, descriptionChars: 0, fileCount: 0 }
  const report: SkillReport = { name, stats, findings: [] }
  const add: AddFinding = (level, code, message) => void report.findings.push({ level, code, message })
  try {
    const entries = await readPackageEntries(skillDir, signal)
    stats.fileCount = entries.filter(({ kind }) => kind !== 'directory').length
  } catch (error) {
    // Running out of time is no mistake of the skill. Without this line an abort would be reported
    // as unreadable files.
    signal.throwIfAborted()
    add('error', 'unreadable-files', `Some of its files can't be read (${codeOf(error) ?? 'one is too large'}).`)
  }
  const text = await readSkillFile(skillDir).catch((error: unknown) => {
    // Only a missing file gets the first message. Other failures, such as a link that leads out of
    // the skill, get the second.
    const isMissing = codeOf(error) === 'ENOENT'
    add('error', 'no-skill-file', isMissing ? 'It has no SKILL.md.' : 'Its SKILL.md is no file that lies in its own folder.')
    return undefined
  })
  if (text === undefined) return report
  // A final newline ends the last line and starts no new one: "---\nname: Bad\n---\n" splits into
  // 4 parts and counts as 3 lines.
  stats.skillFileLines = text.split('\n').length - (text.endsWith('\n') ? 1 : 0)
  stats.skillFileTokens = textTokens(text)
  const frontmatter = parseFrontmatter(text)
  if (frontmatter.ok) {
    stats.descriptionChars = frontmatter.description.length
    if (!frontmatter.body) add('warning', 'no-instructions', 'Its SKILL.md has no instructions below the front matter.')
    if (truncateSkillContent(frontmatter.body).truncated)
      add(
        'warning',
        'long-instructions',
        'Its instructions are cut when it is loaded. Put what only some cases need into files beside SKILL.md.',
      )
  } else add('error', frontmatter.reason, rejectionOf(frontmatter))
  // This runs even if the front matter was rejected, so a skill with both mistakes has them
  // reported in one go.
  const needs = await getSkillRuntime(skillDir, name)
  if ('error' in needs) add('error', 'invalid-packages', needs.error)
  else if (needs.node && !existsSync(path.join(skillDir, 'pnpm-lock.yaml')))
    add('warning', 'missing-lockfile', 'Its Node.js packages are set up only with a pnpm-lock.yaml. Run `pnpm install` in its folder.')
  // Compares the folder's name, which is what the skill goes by here, whatever its front matter
  // says.
  if (name === SKILL_NAMES.agentBrowser)
    add('error', 'reserved-name', 'The guide to the browser has this name and is loaded in its place. Rename the folder.')
  addCatalogFindings(add, installed, name)
  return report
}

function rejectionOf(rejected: Extract<SkillFrontmatter, { ok: false }>): string {
  switch (rejected.reason) {
    case 'no-frontmatter':
      return 'SKILL.md has to begin with front matter: a line "---", the description, and another line "---".'
    case 'unterminated':
      return 'The front matter of SKILL.md has no line "---" at its end.'
    case 'unparsable':
      return `The front matter of SKILL.md can't be read: ${rejected.detail}.`
    case 'no-description':
      return 'The front matter of SKILL.md has no description. Agents choose a skill by it.'
  }
}

/** Checks what a skill shares with all other installed ones: the names, and the space in the list that agents see. */
function addCatalogFindings(add: AddFinding, installed: readonly SkillRecord[], name: string): void {
  // A skill that discovery rejected isn't among the installed ones, so two namesakes here are two
  // usable skills. Identical copies merged by discovery count once.
  const namesakes = installed.filter((skill) => skill.name === name)
  if (namesakes.length > 1) {
    const ids = namesakes.map(({ id }) => `"${id}"`).join(', ')
    const message = `${namesakes.length} skills are named "${name}", so they are addressed as ${ids}. Rename this one to be reached by the name you gave it.`
    add('warning', 'duplicate-name', message)
  }
  const offered = installed.filter(({ modelInvocable }) => modelInvocable)
  const own = offered.find((skill) => skill.name === name)
  // A skill that was not found, or that the model may not invoke, is never expected in the catalog
  // and gets no warning.
  if (own && !renderSkillCatalog(offered).entries.some((entry) => entry.name === own.id))
    add(
      'warning',
      'catalog-omitted',
      'There are so many skills installed that this one is left out of the catalog entirely. The agent will not choose it on its own.',
    )
}
