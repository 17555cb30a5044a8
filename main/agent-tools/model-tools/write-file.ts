import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { WriteFileInputSchema, WriteFileOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { inFileTurn, modifiedAt, onFile } from './file-tool.ts'
import { modelTool } from './model-tool.ts'

const DESCRIPTION = `Writes a file, creating parent directories as needed.

Usage:
- The filePath parameter is a path relative to your work folder (e.g. ./sales/report.md), or the full path of a file in one of the user's folders you may change. The folders list in your context says which folders those are.
- Writing to an existing path overwrites it, so read it with \`${TOOL_NAMES.readFile}\` first when you have not seen its current contents.
- Never use this tool to re-emit content you already produced or read from disk, including to move a file somewhere the user can see it. That wastes tokens and corrupts bytes (line endings, whitespace, base64-ish or minified content). Copy or move it instead: \`cp site/foo.html <folder>/foo.html\`.`

export const WriteFile = modelTool(
  defineCapability({
    name: 'files.write',
    summary: "Writes a file in the work folder or one of the user's folders.",
    input: WriteFileInputSchema,
    surfaces: {
      tool: {
        name: TOOL_NAMES.writeFile,
        description: DESCRIPTION,
        readOnly: false,
        output: WriteFileOutputSchema,
        timeoutMs: () => 30_000,
        execute: (call) =>
          onFile(
            call,
            async (disk, resolved) => {
              const file = await disk.existing(resolved)
              return inFileTurn(disk, file, async () => {
                const { content } = call.input
                const isNewFile = !(await disk.fs.exists(file))
                const folder = path.posix.dirname(file)
                if (!(await disk.fs.exists(folder))) await disk.fs.mkdir(folder, { recursive: true })
                await disk.fs.writeFile(file, content)
                return ok({ content, filePath: disk.shown(file), isNewFile, modifiedAt: await modifiedAt(disk, file) })
              })
            },
            { writes: true },
          ),
        toModelOutput: ({ output: { filePath, isNewFile } }) => ({
          type: 'text',
          value: `Successfully ${isNewFile ? 'wrote new' : 'overwrote existing'} file ${filePath}`,
        }),
      },
    },
  }),
)
