/*
 * Defines a tool that does no work: a call to it fails, and the model reads a fixed error text.
 */
import { fail } from '@tesselwick/shared/result.ts'
import { TOOL_NAMES, TOOL_SCHEMAS } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { modelTool } from './model-tool.ts'

const DESCRIPTION = `A placeholder tool for unknown or unavailable tools.

- This tool is used when a requested tool is not available or not implemented.
- It provides a standardized response for missing functionality.`

export const Unavailable = modelTool(
  defineCapability({
    name: 'tools.unavailable',
    summary: 'Stands in for a recorded call to a tool this build does not have.',
    input: TOOL_SCHEMAS.unavailable.input,
    surfaces: {
      tool: {
        name: TOOL_NAMES.unavailable,
        description: DESCRIPTION,
        readOnly: true,
        output: TOOL_SCHEMAS.unavailable.output,
        timeoutMs: () => 1_000,
        // Fails through a `Result` instead of throwing, so the promise itself resolves.
        execute: () => Promise.resolve(fail(new Error('This tool is not available or not implemented.'))),
        // Ignores the recorded output, so its shape doesn't matter here, and marks the text as an
        // error for the model.
        toModelOutput: () => ({ type: 'error-text', value: 'This tool is not available.' }),
      },
    },
  }),
)
