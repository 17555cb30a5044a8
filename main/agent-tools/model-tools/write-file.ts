/*
 * Writes a whole file for the model and tells it what happened to the file that was there. A new
 * file is written directly, after its folder is made if need be. An existing one goes through
 * `writeOver`, which refuses when somebody else has saved it since the session last got all of it.
 * After a successful write the new text is recorded with `wroteFile`, and the output carries the
 * facts from which `toModelOutput` builds the sentence for the model.
 */
import path from 'node:path'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { WriteFileInputSchema, WriteFileOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { defineCapability } from '../capabilities/capability.ts'
import type { ToolFs } from '../../shell/file-system/tool-fs.ts'
import { savedByOthersAt, statsOf, wroteFile } from '../seen-files.ts'
import { knowsFile, lastSent, type OfCall } from '../sent-files.ts'
import { inFileTurn, modifiedAt, onFile } from './file-tool.ts'
import { modelTool } from './model-tool.ts'
import { isOpenElsewhere, OPEN_ELSEWHERE } from './open-elsewhere.ts'

const DESCRIPTION = `Writes a file, creating parent directories as needed.

Usage:
- The filePath parameter is a path relative to your work folder (e.g. ./sales/report.md), or the full path of a file in one of the user's folders you may change. The folders list in your context says which folders those are.
- Writing to an existing path overwrites it, so read it with \`${TOOL_NAMES.readFile}\` first when you have not seen its current contents.
- Never use this tool to re-emit content you already produced or read from disk, including to move a file somewhere the user can see it. That wastes tokens and corrupts bytes (line endings, whitespace, base64-ish or minified content). Copy or move it instead: \`cp site/foo.html <folder>/foo.html\`.`

/**
 * Added to the result when a write created a file that the session already knew under this path,
 * so that a renamed file doesn't silently end up existing twice.
 */
export const WAS_GONE =
  'The one that you knew there was gone: if the user has renamed or moved it, change that one and remove this. If they have deleted it, tell them that it is back.'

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
                // This and the facts derived from it must be settled before the write, because
                // afterwards the file exists in either case.
                const isNewFile = !(await disk.fs.exists(file))
                const shown = disk.shown(file)
                const wasGone = isNewFile && (await knowsFile(call, { file, shown }))
                const isOpen = !isNewFile && (await isOpenElsewhere(await disk.hostPath(file)))
                const folder = path.posix.dirname(file)
                // Makes the folder only when `stat` says ENOENT. With any other error the write is
                // tried as it is.
                if (isNewFile && (await isMissing(disk, folder))) await disk.fs.mkdir(folder, { recursive: true })
                // Both branches give the text from before the write: an empty string for a new
                // file, the replaced text for an existing one. `wroteFile` gets it as `before`.
                const written = await (isNewFile ? disk.fs.writeFile(file, content).then(() => ok('')) : writeOver(call, disk, file))
                // A refused overwrite ends here, so nothing is recorded as written.
                if (!written.ok) return written
                await wroteFile(call.sessionId, { before: written.value, hostPath: await disk.hostPath(file), shown, text: content })
                return ok({
                  content,
                  filePath: shown,
                  isNewFile,
                  ...(isOpen && { isOpenElsewhere: true }),
                  modifiedAt: await modifiedAt(disk, file),
                  ...(wasGone && { wasGone }),
                })
              })
            },
            { writes: true },
          ),
        toModelOutput: ({ output: { filePath, isNewFile, isOpenElsewhere: isOpen, wasGone } }) => ({
          type: 'text',
          value: `Successfully ${isNewFile ? 'wrote new' : 'overwrote existing'} file ${filePath}${isOpen ? `. ${OPEN_ELSEWHERE}` : ''}${wasGone ? `. ${WAS_GONE}` : ''}`,
        }),
      },
    },
  }),
)

/** A folder that the agent may not look at isn't missing. A file in it can still have been handed over. */
const isMissing = (disk: ToolFs, folder: string) =>
  disk.fs.stat(folder).then(
    () => false,
    (error: unknown) => codeOf(error) === 'ENOENT',
  )

/**
 * The part of a tool call that `writeOver` needs: what `lastSent` asks for, and the new text.
 */
type Call = OfCall & { input: { content: string } }

/** Overwrites a file, unless somebody else has saved it since the session was last sent all of it. Returns the text that was there. */
async function writeOver(call: Call, disk: ToolFs, file: string): Promise<Result<string>> {
  const { content } = call.input
  const shown = disk.shown(file)
  // Each try looks at the file afresh, including who saved it. If `replaceFile` declines because
  // the file no longer matches `read`, the next round can therefore find a save by somebody else
  // and refuse, instead of overwriting it.
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const hostPath = await disk.hostPath(file)
    const stats = await statsOf(hostPath)
    const read = await disk.fs.readFileBuffer(file).catch(() => undefined)
    const savedAt = stats && (await savedByOthersAt(call, hostPath, stats))
    // A save at exactly the time of the last sending doesn't count as newer. Without stats there
    // is no time to compare, and the write goes on.
    if (savedAt !== undefined && savedAt > (await lastSent(call, { file, shown })).at)
      return fail(
        new Error(
          `Nothing was written: somebody else has saved ${shown} since you last read all of it. Read it with \`${TOOL_NAMES.readFile}\` and keep what they wrote, or change only your part with \`${TOOL_NAMES.editFile}\`.`,
        ),
      )
    // What can't be read has no words to keep.
    if (!read) await disk.fs.writeFile(file, content)
    // Done if the file couldn't be read and was written just above, or if the replacement went
    // through. In the first case the returned old text is empty.
    if (!read || (await disk.fs.replaceFile(file, content, read))) return ok(Buffer.from(read ?? []).toString('utf8'))
  }
  // Reached after ten replacements in a row were declined.
  return fail(new Error(`Nothing was written: another program keeps writing to ${shown}.`))
}
const MOST_TRIES = 10
