/** A skill: a folder whose `SKILL.md` tells the agent how to do some kind of work. */
export type SkillRecord = {
  /** The source's id and the folder's name, as in `claude:pdf`. It doesn't depend on what else is installed. */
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
  /** Whether the agent is told about the skill. It can load any skill by name. */
  modelInvocable: boolean
  /** Whether the skill is offered to the person. */
  userInvocable: boolean
  /** The folder's real path, with links resolved. */
  skillDir: string
  source: string
  sourceId: string
  /** An unambiguous name: the folder's name, with the source in front if necessary. */
  qualifiedName: string
}

/** A skill as found in its source, before it is compared with the others. */
export type FoundSkill = Omit<SkillRecord, 'qualifiedName'>

/** The names of skills that the app's texts tell the agent to load. */
export const SKILL_NAMES = {
  agentBrowser: 'agent-browser',
  documentToMarkdown: 'document-to-markdown',
  pdf: 'pdf',
  skillCreator: 'skill-creator',
  tesselwickGuide: 'tesselwick-guide',
} as const
