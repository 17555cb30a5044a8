import type { ListedSkill } from '../../../../main/runtimes/skills/procedures.ts'
import { sourceRank } from '../../../shared/skill-sources.ts'
import type { ComposerSkill } from '../../components/composer/slash-menu/entries.ts'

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

/** Where a skill comes from, in words. */
export const skillSourceLabel = (source: string): string => LABELS[source] ?? source

/** The skills that a person can call, by name and of equal names their own first, as menus over a message offer them. */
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
