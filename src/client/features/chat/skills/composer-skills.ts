import type { ListedSkill } from '../../../../../main/runtimes/skills/procedures.ts'
import { sourceRank } from '../../../../shared/skill-sources.ts'
import type { ComposerSkill } from '../composer/slash-menu/entries.ts'

const LABELS: Readonly<Record<string, string>> = {
  agents: 'Agents',
  antigravity: 'Antigravity',
  claude: 'Claude',
  codex: 'Codex',
  copilot: 'Copilot',
  cursor: 'Cursor',
  gemini: 'Gemini',
  goose: 'Goose',
  kiro: 'Kiro',
  opencode: 'OpenCode',
  system: 'Tesselwick',
  tesselwick: 'Tesselwick',
  windsurf: 'Windsurf',
  workspace: 'Yours',
}

export const skillSourceLabel = (source: string): string => LABELS[source] ?? source

/**
 * Returns the skills that a person can call, for the menus above a message. Sorted by name; of those with the same name, the person's own
 * come first.
 */
export const composerSkills = (skills: readonly ListedSkill[]): ComposerSkill[] =>
  skills
    .filter(({ userInvocable }) => userInvocable)
    .toSorted((one, other) => one.name.localeCompare(other.name) || sourceRank(one.source) - sourceRank(other.source))
    .map(({ aliases, description, id, name, path, qualifiedName, source }) => ({
      id,
      aliases,
      name,
      description,
      qualifiedName,
      source: { label: skillSourceLabel(source), location: path },
    }))
