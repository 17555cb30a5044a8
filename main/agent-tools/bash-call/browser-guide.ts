import { BashOutputSchema, type BrowserSkill } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { LoadSkillOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/load-skill.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { systemNote } from '../../base/turns/system-note.ts'
import { ifThere } from '../capabilities/abilities.ts'
import { BROWSER_COMMAND } from './call-shell.ts'

// Gives a session the instructions for all browser commands with its first one.

/** Whether a message holds the guide, either in a `bash` call whose guide passes `counts` or loaded as a skill. */
function carries({ parts }: Pick<SessionMessage, 'parts'>, counts: (skill: BrowserSkill) => boolean): boolean {
  return parts.some((part) => {
    if (!isToolPart(part) || part.state !== 'output-available') return false
    if (part.type === `tool-${TOOL_NAMES.bash}`) {
      const skill = DeliveredSchema.safeParse(part.output).data?.browserSkill
      return skill !== undefined && counts(skill)
    }
    if (part.type !== `tool-${TOOL_NAMES.loadSkill}`) return false
    const loaded = LoadSkillOutputSchema.safeParse(part.output).data
    return loaded?.state === 'success' && loaded.name === BROWSER_COMMAND && loaded.origin === 'tesselwick'
  })
}

const DeliveredSchema = BashOutputSchema.pick({ browserSkill: true })
const isWhole = (skill: BrowserSkill) => !skill.earlier

/** Decides how much of the guide goes with a call: all of it, a reminder if the model no longer sees it, or nothing. */
export function guideToDeliver(
  guide: Omit<BrowserSkill, 'earlier'>,
  { history, window }: { history: readonly SessionMessage[]; window: readonly SessionMessage[] },
): BrowserSkill | undefined {
  if (window.some((message) => carries(message, () => true))) return undefined
  if (!history.some((message) => carries(message, isWhole))) return guide
  return { name: guide.name, content: '', contentTruncated: false, earlier: true }
}

/** Returns the text to put before the output of the call that brings the guide. */
export function browserSkillText({ content, contentTruncated, earlier, name }: BrowserSkill): string {
  if (earlier)
    return systemNote`You were given the \`agent-browser\` guide earlier in this session, in turns no longer shown here. Keep working the way you were${ifThere(TOOL_NAMES.loadSkill, `; \`${TOOL_NAMES.loadSkill}\` with \`${name}\` shows it again if you need it`)}.`
  const rest = contentTruncated
    ? ' Only the beginning of the guide fits here. Run `agent-browser skills get core` for the rest before relying on it.'
    : ''
  return `${systemNote`This is your first \`agent-browser\` command in this session, so its guide comes with the output below. Follow it for the rest of your browser work; there is no need to load it. \`agent-browser skills get core --full\` prints the references it links to.${rest}`}\n\n${content}`
}
