/*
 * Replaces text in an existing file without overwriting what another program saves meanwhile.
 * `edit` repeats `tryEdit`, which reads the file, finds the place, and writes only if the file
 * still holds the text it read. Matching and the diff work on text with `\n` endings, and the
 * file's own ending is put back just before the write. The write is reported to the session's
 * record of files only after it succeeded.
 */
import { isUtf8 } from 'node:buffer'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import {
  EditFileInputSchema,
  EditFileOutputSchema,
  type EditFileInput,
  type EditFileOutput,
} from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import type { OfSession } from '../../../base/turns/turn-hook.ts'
import type { ToolFs } from '../../../shell/file-system/tool-fs.ts'
import { defineCapability } from '../../capabilities/capability.ts'
import { savedByOthersAt, statsOf, wroteFile } from '../../seen-files.ts'
import { inFileTurn, modifiedAt, onFile } from '../file-tool.ts'
import { modelTool } from '../model-tool.ts'
import { isOpenElsewhere, OPEN_ELSEWHERE } from '../open-elsewhere.ts'
import { editDiff, trimDiff } from './diff.ts'
import { findReplaced, withReplaced } from './replace.ts'

const DESCRIPTION = `Replaces text in an existing file.

Usage:
- The filePath parameter is a path relative to your work folder, or the full path of a file in one of the user's folders you may change.
- Read the file with \`${TOOL_NAMES.readFile}\` first, and give oldString as it stands there, with its indentation.
- The edit fails when oldString is not in the file, or stands there more than once. Give more of the lines around it then, or set replaceAll to change every occurrence.
- To write a new file, or a whole file anew, use \`${TOOL_NAMES.writeFile}\`.`

export const EditFile = modelTool(
  defineCapability({
    name: 'files.edit',
    summary: 'Replaces text in a file.',
    input: EditFileInputSchema,
    surfaces: {
      tool: {
        name: TOOL_NAMES.editFile,
        description: DESCRIPTION,
        readOnly: false,
        output: EditFileOutputSchema,
        timeoutMs: () => 30_000,
        execute: (call) =>
          onFile(
            call,
            async (disk, resolved) => {
              const file = await disk.existing(resolved)
              return inFileTurn(disk, file, () => edit(disk, file, call))
            },
            { writes: true },
          ),
        toModelOutput: ({ output: { filePath, isOpenElsewhere: isOpen } }) => ({
          type: 'text',
          value: `Successfully edited ${filePath}${isOpen ? `. ${OPEN_ELSEWHERE}` : ''}`,
        }),
      },
    },
  }),
)

type Call = OfSession & { input: EditFileInput }

/** Begins again with the new text whenever somebody else saves the file at the same moment. */
async function edit(disk: ToolFs, file: string, call: Call): Promise<Result<EditFileOutput>> {
  // The time is checked between tries, so a try that has begun is always finished.
  for (const begun = Date.now(); Date.now() - begun < MOST_TRIED_MS;) {
    const edited = await tryEdit(disk, file, call)
    // A failure is a result too and ends the loop, for instance when `oldString` isn't found. Only
    // undefined leads to another try, which reads the file afresh.
    if (edited) return edited
  }
  return fail(new Error(`Nothing was changed: another program keeps writing to ${disk.shown(file)}.`))
}
/**
 * Shorter than the 30 seconds the tool call gets, which leaves room to answer with the error
 * above.
 */
const MOST_TRIED_MS = 10_000

/** Returns nothing if the text has changed meanwhile. */
async function tryEdit(disk: ToolFs, file: string, call: Call): Promise<Result<EditFileOutput> | undefined> {
  const { input, sessionId } = call
  const hostPath = await disk.hostPath(file).catch(() => file)
  // Taken before the write, because afterwards the stats would describe this edit and no longer
  // the file it started from.
  const stats = await statsOf(hostPath)
  const text = await readText(disk, file)
  if (!text.ok) return text
  const content = normalizeLineEndings(text.value)
  const ending = detectLineEnding(text.value)
  // The model may quote a line with the `\r` of its `\r\n` ending.
  const [oldString, newString] = [input.oldString, input.newString].map((given) =>
    normalizeLineEndings(ending === '\r\n' ? given.replace(/\r$/, '') : given),
  )
  // The match can differ from `oldString`, so `found.value` carries the text that was really
  // matched and its places. The replacement and the diff both use it and therefore agree.
  const found = findReplaced(content, oldString, newString, input.replaceAll)
  if (!found.ok) return found
  const filePath = disk.shown(file)
  const edited = convertToLineEnding(withReplaced(content, found.value, newString), ending)
  // The third argument is the content this edit is based on. `readText` let only valid UTF-8
  // through, so turning the string back into bytes gives exactly what was read. The original text
  // has to be used here, not `content`, whose line endings may have changed.
  if (!(await disk.fs.replaceFile(file, edited, Buffer.from(text.value)))) return undefined
  // The model still hasn't read what somebody else wrote around its edit.
  const savedAt = stats && (await savedByOthersAt(call, hostPath, stats))
  // Both texts have the file's own line endings, as they stand on disk.
  await wroteFile(sessionId, { before: text.value, hostPath, savedAt, shown: filePath, text: edited })
  // Built from the `\n` form, which is also the form in which the places were counted. Offsets
  // into the original text would be off by one for each `\r\n` before them.
  const diff = trimDiff(editDiff(filePath, content, found.value, newString))
  return ok({
    diff,
    filePath,
    ...((await isOpenElsewhere(await disk.hostPath(file))) && { isOpenElsewhere: true }),
    modifiedAt: await modifiedAt(disk, file),
  })
}

async function readText(disk: ToolFs, file: string): Promise<Result<string>> {
  let bytes: Uint8Array
  try {
    bytes = await disk.fs.readFileBuffer(file)
  } catch (error) {
    // Only a missing file becomes an answer with suggestions. Other errors, such as denied access,
    // are thrown on.
    if (codeOf(error) !== 'ENOENT') throw error
    const similar = await disk.similar(file)
    const suggestion = similar.length ? ` Did you mean ${similar.join(' or ')}?` : ''
    return fail(new Error(`${disk.shown(file)}: No such file or directory.${suggestion}`))
  }
  // Refuse other files: written back as text, they would be damaged.
  if (isUtf8(bytes) && !bytes.includes(0)) return ok(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('utf8'))
  const shown = disk.shown(file)
  return fail(
    new Error(
      `${shown} is not UTF-8 text, so editing it here would damage it. \`file ${shellQuoted(shown)}\` tells what it is; change it with a command or a script.`,
    ),
  )
}

type LineEnding = '\n' | '\r\n'

/**
 * A single `\r\n` decides for the whole text, and a text without line breaks counts as `\n`.
 */
const detectLineEnding = (text: string): LineEnding => (text.includes('\r\n') ? '\r\n' : '\n')

/**
 * Takes one `\r` from each ending: `a\r\r\nb` becomes `a\r\nb`, and `convertToLineEnding` turns
 * that back into `a\r\r\nb`.
 */
const normalizeLineEndings = (text: string): string => text.replaceAll('\r\n', '\n')

/** Restores the file's line endings. Normalizing the text again here would break lines that end in more than one `\r`. */
const convertToLineEnding = (text: string, ending: LineEnding): string => text.replaceAll('\n', ending)
