import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { browserOfCalls } from '../bash-call/bash-services.ts'
import type { Capability } from './capability.ts'
import { CAPABILITIES } from './registry.ts'

// An agent that reads about a tool that it lacks tries it, and fails. So every text about a tool or command goes through `ifThere`, and
// appears only if a room provides that tool.

export type Ability = ToolName | `tesselwick ${string}` | 'agent-browser'

/**
 * Whether the agent has this ability in this build. It must not depend on the computer, because neither does the text that the agent gets.
 */
export function canUse(ability: Ability): boolean {
  if (ability === 'agent-browser') return browserOfCalls() !== undefined
  return CAPABILITIES.some((capability) => isWay(ability, capability) && (capability.where?.available?.() ?? true))
}

const isWay = (ability: Ability, { surfaces: { cli, tool } }: Capability) =>
  tool?.name === ability || (cli !== undefined && `tesselwick ${cli.words[0]}` === ability)

/** Returns a text for the agent if the agent has the ability that the text is about, and otherwise an empty one. */
export const ifThere = (ability: Ability, text: string): string => (canUse(ability) ? text : '')
