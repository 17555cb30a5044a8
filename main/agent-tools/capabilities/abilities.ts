import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { browserOfCalls } from '../bash-call/bash-services.ts'
import type { Capability } from './capability.ts'
import { CAPABILITIES } from './registry.ts'

// An agent that reads of something it lacks tries it, and fails. So whatever it is told of tools and commands follows from
// those that are there: a text that names one is told by `ifThere`, and shows up by itself once a room has brought that one.

/** A tool, a command of the app's own program, or the program that drives the browser. */
export type Ability = ToolName | `tesselwick ${string}` | 'agent-browser'

/** Whether the agent has it in this build. The same on every computer, since what is told of it is. */
export function canUse(ability: Ability): boolean {
  if (ability === 'agent-browser') return browserOfCalls() !== undefined
  return CAPABILITIES.some((capability) => isWay(ability, capability) && (capability.where?.available?.() ?? true))
}

const isWay = (ability: Ability, { surfaces: { cli, tool } }: Capability) =>
  tool?.name === ability || (cli !== undefined && `tesselwick ${cli.words[0]}` === ability)

/** A piece of what the agent is told, as long as it has what the piece is about. */
export const ifThere = (ability: Ability, text: string): string => (canUse(ability) ? text : '')
