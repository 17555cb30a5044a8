/** A skill that was found: a folder whose `SKILL.md` tells the agent how some kind of work is done. */
export type SkillRecord = {
  /** The source's id and the folder's name: `claude:pdf`. It stays the same whatever else is installed. */
  id: string
  /** Every id under which the skill was found. */
  aliases: readonly string[]
  /** The folder's name. */
  name: string
  title: string
  description: string
  compatibility?: string
  /** The instructions. */
  content: string
  /** Whether the agent is told of it; by name it can load any. */
  modelInvocable: boolean
  /** Whether it is offered to the person. */
  userInvocable: boolean
  /** Where it really lies, links followed. */
  skillDir: string
  source: string
  sourceId: string
  /** The name that means it alone: the folder's, or with the source before it. */
  qualifiedName: string
}

/** As a source holds it, before it is compared with the others. */
export type FoundSkill = Omit<SkillRecord, 'qualifiedName'>

/** The names of skills that other texts of the app send the agent to. */
export const SKILL_NAMES = {
  agentBrowser: 'agent-browser',
  documentToMarkdown: 'document-to-markdown',
  pdf: 'pdf',
  skillCreator: 'skill-creator',
  tesselwickGuide: 'tesselwick-guide',
} as const
