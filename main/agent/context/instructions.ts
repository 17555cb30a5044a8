import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { standingInstructionsPath } from '../../shell/file-system/standing-instructions.ts'
import { toldText } from '../../shell/file-system/told-text.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { splitInstructionsByAuthor } from '../turn-changes/agents-instructions.ts'
import { INSTRUCTIONS_BUDGET, instructionsInContext } from '../notes/texts/standing.ts'

/** Reads the person's instructions for all chats and tasks, from the top of the workspace. */
async function readWorkspaceInstructions(): Promise<DataParts['workspaceInstructions']> {
  const onDisk = standingInstructionsPath()
  const file = shellPath(onDisk)
  const text = (await toldText(onDisk, READ_BYTES)) ?? ''
  const { agents, leftByAgent, own } = await splitInstructionsByAuthor(text)
  const [byAgents, instructions] = [agents, own].map((each) => instructionsInContext({ file, instructions: each }))
  return { file, ...(instructions && { instructions }), ...(leftByAgent && { leftByAgent }), ...(byAgents && { byAgents }) }
}

/** More than is ever told of a text, whatever its characters. */
const READ_BYTES = INSTRUCTIONS_BUDGET * 8

/** Stored with every message, so that each request can be rebuilt from the records. */
export const workspaceInstructionsPart: ContextPartMaker = async () => [
  { type: 'data-workspaceInstructions', data: await readWorkspaceInstructions() },
]
