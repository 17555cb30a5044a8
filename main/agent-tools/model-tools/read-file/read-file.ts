/*
 * Reads a path for the model and answers with lines of text, a folder listing, a media file as
 * base64, or the reason why nothing is shown. The path is resolved first, then its stats tell
 * folders from files, and a file's bytes decide between image, PDF and text, with the name
 * deciding for sound and video. Size and the model's features are checked before media is encoded.
 * Results are plain data with a state field, and a separate last step turns that data into what
 * the model sees.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import type { ToolCall, ToolModelOutput } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import {
  ReadFileInputSchema,
  ReadFileOutputSchema,
  type ReadFileInput,
  type ReadFileOutput,
} from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { ToolFs } from '../../../shell/file-system/tool-fs.ts'
import { defineCapability } from '../../capabilities/capability.ts'
import { exceedsDecodeBudget, isCompleteImage, measureImage, type MeasuredImage } from '../../images/measure-image.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { onFile } from '../file-tool.ts'
import { modelTool } from '../model-tool.ts'
import { isOpenElsewhere, OPEN_ELSEWHERE } from '../open-elsewhere.ts'
import { canTake, describeReadableMedia, MEDIA_CONFIG, playableKind, type MediaKind } from './media.ts'
import { imagePreview, imageViewSize, magnifiedSize, previewImage } from './preview.ts'
import { DEFAULT_READ_LIMIT, MAX_BYTES, MAX_LINE_LENGTH, readLines } from './read-text.ts'
import { aimsSomewhere, cropRegion, describeImageSize } from './region.ts'

const DIRECTORY_LISTING_LIMIT = 200

const DESCRIPTION = `Reads a file, or lists a folder.

Usage:
- The filePath parameter is a path relative to your work folder, or the full path of a file or folder the user's settings open to you.
- Text comes as it stands in the file, up to ${DEFAULT_READ_LIMIT} lines and ${formatBytes(MAX_BYTES)} at once; lines are cut after ${MAX_LINE_LENGTH} characters. Read on with offset and limit.
- To look for something in large files or in many, use \`rg\` in \`${TOOL_NAMES.bash}\`.`

type Call = Pick<ToolCall<ReadFileInput>, 'input' | 'model' | 'signal'>
type File = { filePath: string; isOpenElsewhere?: boolean; modifiedAt: number }

export const ReadFile = modelTool(
  defineCapability({
    name: 'files.read',
    summary: 'Reads a text file, lists a folder, or shows an image or another media file.',
    input: ReadFileInputSchema,
    surfaces: {
      tool: {
        name: TOOL_NAMES.readFile,
        // The description is built for the model at hand, because the list of readable media
        // depends on its features.
        description: (_chatId, model) => `${DESCRIPTION}\n- ${describeReadableMedia(model)}`,
        readOnly: true,
        output: ReadFileOutputSchema,
        timeoutMs: () => 120_000,
        execute: (call) => onFile(call, (disk, resolved) => read(disk, resolved, call)),
        toModelOutput: ({ output }) => describeRead(output),
      },
    },
  }),
)

/**
 * found is the path used for disk access, while filePath is the spelling that goes into results
 * and messages. existing runs outside the try, so an error from it goes to the caller and isn't
 * reported as a missing file.
 */
async function read(disk: ToolFs, resolved: string, call: Call): Promise<Result<ReadFileOutput>> {
  const found = await disk.existing(resolved)
  const filePath = disk.shown(found)
  try {
    const stats = await disk.fs.stat(found)
    const at = { filePath, modifiedAt: stats.mtime.getTime() }
    if (stats.isDirectory) return ok(await listFolder(disk, found, at))
    // The lock files are looked up on the host's disk, hence hostPath. When there are none, false
    // is spread and the key stays absent.
    const file = { ...at, ...((await isOpenElsewhere(await disk.hostPath(found))) && { isOpenElsewhere: true }) }
    // The name is all there is to go by before reading. Images and PDFs are recognized by their
    // bytes, so their refusal has to wait for readContent.
    const playable = playableKind(found)
    // Don't read a file that can't be shown anyway.
    const refusal = playable && refusalOf(playable.kind, stats.size, call.model)
    if (refusal) return ok({ state: 'not-shown', filePath, message: refusal })
    const bytes = await disk.fs.readFileBuffer(found)
    return ok(await readContent(bytes, file, call))
  } catch (error) {
    // A file that disappears between stat and the read ends up here too, and gets the same answer
    // as one that was not there. Other errors are passed on.
    if (codeOf(error) !== 'ENOENT') throw error
    const similar = await disk.similar(found)
    return ok({ state: 'does-not-exist', filePath, ...(similar.length && { similar }) })
  }
}

async function listFolder(disk: ToolFs, found: string, file: File): Promise<ReadFileOutput> {
  const { entries, truncated } = await disk.list(found, DIRECTORY_LISTING_LIMIT)
  // A cut listing can't tell the full count, so the folder is read again for it. With 200 of 350
  // entries listed, describeRead reports that 150 more are not.
  const totalEntries = truncated ? (await disk.fs.readdir(found)).length : entries.length
  return { state: 'folder', ...file, entries, totalEntries }
}

/**
 * Settles the kind first, then tries text, then checks the limits, and encodes last. A file
 * without a kind that isn't text either ends as not-shown.
 */
async function readContent(bytes: Uint8Array, file: File, call: Call): Promise<ReadFileOutput> {
  const { filePath } = file
  const notShown = (why: string): ReadFileOutput => {
    const message = file.isOpenElsewhere ? `${why} ${OPEN_ELSEWHERE}` : why
    return { state: 'not-shown', filePath, message }
  }
  const measured = measureImage(bytes)
  const isPdf = Buffer.from(bytes.subarray(0, 5)).toString('latin1') === '%PDF-'
  const playable = playableKind(filePath)
  // Contents win over the name: a PNG called a.mp3 counts as an image here. A media kind of either
  // sort also means that the bytes are not tried as text.
  const kind = measured ? 'image' : isPdf ? 'pdf' : playable?.kind
  const text = kind ? undefined : await readLines(bytes, call.input)
  const { region } = call.input
  // An empty file is text as well: readLines returns an object with totalLines 0 for it, not
  // undefined. A region that aims nowhere, such as (0, 0)-(1, 1), draws no remark.
  if (text) return { state: 'text', ...file, ...text, ...(region && aimsSomewhere(region) && { regionIgnored: true }) }
  if (!kind)
    return notShown(`This is not a text file. \`file ${shellQuoted(filePath)}\` tells what it is; get at what it holds with commands.`)

  // For images and PDFs this is the first check. For sound and video it repeats the one in read,
  // now with the number of bytes that were actually read.
  const refusal = refusalOf(kind, bytes.length, call.model)
  if (refusal) return notShown(refusal)
  if (measured) {
    const image = await readImage(bytes, measured, call)
    return image.ok ? { state: 'image', ...file, ...image.value } : notShown(image.error.message)
  }
  // The array may be a view into a larger buffer, so offset and length are needed to encode just
  // this file's bytes.
  const base64Data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
  // With a kind set, no measured image and no PDF, playable must be set. Its test is there for the
  // type checker.
  if (isPdf || !playable) return { state: 'pdf', ...file, base64Data, mimeType: 'application/pdf' }
  return { state: playable.kind, ...file, base64Data, mimeType: playable.mimeType }
}

/**
 * Returns undefined when the file may be shown. The model's ability is checked before the size,
 * and a file of exactly maxBytes passes.
 */
function refusalOf(kind: MediaKind, size: number, model: Pick<AIGatewayModel, 'features'>): string | undefined {
  const { hint, label, maxBytes } = MEDIA_CONFIG[kind]
  if (!canTake(model, kind)) return `${label} files can't be shown to this model. ${hint}`
  return size > maxBytes
    ? `${label} files larger than ${formatBytes(maxBytes)} can't be shown; this one has ${formatBytes(size)}. ${hint}`
    : undefined
}

type ImageRead = Omit<Extract<ReadFileOutput, { state: 'image' }>, 'state' | keyof File>

async function readImage(bytes: Uint8Array, measured: MeasuredImage, { input, signal }: Call): Promise<Result<ImageRead>> {
  const { height, width } = measured
  // This check and the next come before previewImage, which may have the picture decoded and
  // scaled.
  if (exceedsDecodeBudget(measured))
    return { ok: false, error: new Error(`This image is ${width}x${height} px, too large to decode. Make a smaller copy and read that.`) }
  if (!isCompleteImage(bytes, measured))
    return { ok: false, error: new Error('This image is incomplete: the file ends before the image data does.') }
  // This is the size at which the whole picture is shown, and regions are given in its
  // coordinates, not in pixels of the file.
  const view = imageViewSize(measured)
  const requestedRegion = input.region
  const part = requestedRegion && cropRegion(requestedRegion, view, measured)

  // Without a usable region the whole picture is sent. If one was asked for, the reason for
  // ignoring it goes along.
  if (!part || 'ignored' in part) {
    const preview = await previewImage({ bytes, measured, signal, target: view })
    if (!preview.ok) return preview
    return ok({ ...imagePreview(measured, preview.value), ...(part && { regionIgnored: part.ignored, requestedRegion }) })
  }
  const { crop, region } = part
  // The crop is in pixels of the file, so magnifying starts from full detail. A 100x50 crop
  // reaches the factor limit of 8 and is shown at 800x400.
  const preview = await previewImage({ bytes, measured, region: crop, signal, target: magnifiedSize(crop) })
  if (!preview.ok) return preview
  // Kept apart because the view fields from imagePreview are overwritten below with those of the
  // whole picture.
  const rendered = preview.value.view
  // cropRegion may swap corners or cut off what lies outside. In a view 1549 wide, x2 1700 becomes
  // 1549, and the request is then reported beside the region used.
  const isAsAsked = (['x1', 'y1', 'x2', 'y2'] as const).every((edge) => region[edge] === requestedRegion[edge])
  return ok({
    ...imagePreview(measured, preview.value),
    // The model also names the next region in coordinates of the whole picture.
    viewWidth: view.width,
    viewHeight: view.height,
    region,
    ...(!isAsAsked && { requestedRegion }),
    renderedWidth: rendered.width,
    renderedHeight: rendered.height,
  })
}

/**
 * Works from the output alone. The states not-shown and does-not-exist are successful results of
 * read, yet they reach the model as error text.
 */
function describeRead(output: ReadFileOutput): ToolModelOutput {
  const { filePath } = output
  switch (output.state) {
    case 'text':
      return { type: 'text', value: describeText(output) }
    case 'folder': {
      const { entries, totalEntries } = output
      const rest = totalEntries > entries.length ? `\n(${totalEntries - entries.length} more entries are not listed.)` : ''
      return {
        type: 'text',
        value: entries.length ? `${filePath} holds:\n${entries.join('\n')}${rest}` : `${filePath} is an empty folder.`,
      }
    }
    case 'not-shown':
      return { type: 'error-text', value: `${filePath}: ${output.message}` }
    case 'does-not-exist': {
      const suggestion = output.similar?.length ? ` Did you mean ${output.similar.join(' or ')}?` : ''
      return { type: 'error-text', value: `${filePath}: No such file or directory.${suggestion}` }
    }
    case 'image':
      return withFile(`Image ${filePath}${describeImageSize(output)}`, output)
    case 'pdf':
    case 'audio':
    case 'video':
      return withFile(`${MEDIA_CONFIG[output.state].label} ${filePath}`, output)
  }
}

const withFile = (text: string, { base64Data, mimeType }: { base64Data: string; mimeType: string }): ToolModelOutput => ({
  type: 'content',
  value: [
    { type: 'text', text },
    { type: 'file', data: base64Data, mediaType: mimeType },
  ],
})

/** Returns the text unchanged, so that the model can quote it for an edit. Remarks follow after it. */
function describeText(output: Extract<ReadFileOutput, { state: 'text' }>): string {
  const { content, firstLine, isOpenElsewhere: isOpen, linesCut, regionIgnored, stoppedAt, totalLines } = output
  if (totalLines === 0) return '(The file is empty.)'
  // An offset past the end yields empty content, so this answer has to come before lastLine is
  // worked out from it.
  if (firstLine > totalLines) return `(The file has ${totalLines} lines; there is no line ${firstLine}.)`
  const lastLine = firstLine + content.split('\n').length - 1
  const notes = [
    ...(stoppedAt ? [`Lines ${firstLine} to ${lastLine} of ${totalLines}. Read on with offset ${lastLine + 1}.`] : []),
    ...(linesCut ? [`Lines longer than ${MAX_LINE_LENGTH} characters are cut.`] : []),
    ...(isOpen ? [OPEN_ELSEWHERE] : []),
    ...(regionIgnored ? ['A region is for images; this is a text file.'] : []),
  ]
  return notes.length ? `${content}\n\n(${notes.join(' ')})` : content
}
