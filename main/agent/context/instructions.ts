import path from 'node:path'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { toldText } from '../../shell/file-system/told-text.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { INSTRUCTIONS_BUDGET, instructionsInContext } from '../notes/texts/standing.ts'

/** The person's standing instructions for every chat and task, from the top of the workspace. */
async function readWorkspaceInstructions(): Promise<{ file: string; instructions?: string }> {
  const onDisk = path.join(getWorkspaceConfig().rootDir, PROJECT_FILE_NAME)
  const file = shellPath(onDisk)
  const text = await toldText(onDisk, READ_BYTES)
  const instructions = instructionsInContext({ file, instructions: text ?? '' })
  return { file, ...(instructions && { instructions }) }
}

/** More than is told of any text, whatever its letters. */
const READ_BYTES = INSTRUCTIONS_BUDGET * 8

/** They go with every message, so that each request can be made again from what is stored. */
export const workspaceInstructionsPart: ContextPartMaker = async () => [
  { type: 'data-workspaceInstructions', data: await readWorkspaceInstructions() },
]
