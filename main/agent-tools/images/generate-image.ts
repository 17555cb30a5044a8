/*
 * Makes an image for an agent or a script and saves it among the chat's files. `makeImage` does
 * the work in a fixed order: it checks the target and reads the source pictures, then asks for the
 * image, shows previews as temporary files, and saves the finished picture. The tool passes on
 * each result as it comes, while a script's call waits for the last one and gets either its files
 * or an exception. Troubles with paths and files are failed results; a provider's failure is a
 * successful result whose state is `failure`. Both ways put the latter into words with
 * `failureForModel`.
 */
import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { connectionName } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ToolModelOutput } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { GenerateImageInputSchema, GenerateImageOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/generate-image.ts'
import { NO_IMAGE_MODEL } from '@tesselwick/workspace/lib/agent-tools/tools/no-image-model.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { writeNewOwnFile } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { MAX_IMAGE_BYTES } from '../../providers/services/fetch-pictures.ts'
import { getWorkspaceServerURL } from '../../providers/server/server-url.ts'
import { toolFs, type ToolFs } from '../../shell/file-system/tool-fs.ts'
import { FOLDER_VARIABLES } from '../../permissions/places/folder-variables.ts'
import { pathRefusal } from '../../shell/paths/refusals.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { CapabilityFailure, defineCapability } from '../capabilities/capability.ts'
import { inFileTurn, modifiedAt, withoutVariable } from '../model-tools/file-tool.ts'
import { modelTool } from '../model-tools/model-tool.ts'
import type { ImageChunk, ImageError } from './generate-image-stream.ts'
import { mayMakeImages } from './image-options.ts'
import { measureImage } from './measure-image.ts'
import { prepareSourceImage } from './source-images.ts'

const DESCRIPTION = `Makes an image from a description, or changes images that you have.

- Describe what is to be seen: subject, setting, style, light, and any words that it shows, in quotes.
- The image is saved at the filePath, with the extension of its format. Link the file in your reply, so that the user can open it.
- To change an image, or to take up its look, name it in sourceImages and say what is to be different.
- Draw diagrams, charts and exact text with code instead.`

/**
 * Ten minutes, or 600,000 ms.
 */
const TIMEOUT_MS = 10 * 60_000

type Input = z.output<typeof GenerateImageInputSchema>
type Output = z.output<typeof GenerateImageOutputSchema>
type Success = Extract<Output, { state: 'success' }>
type Failure = Extract<Output, { state: 'failure' }>
/** The result for a script. */
type Saved = { images: { path: string; size_bytes: number; width?: number; height?: number }[]; model: string }

export const GenerateImage = modelTool(
  defineCapability<typeof GenerateImageInputSchema, Output | Saved>({
    name: 'images.generate',
    summary: 'Makes an image from a description, or changes images.',
    input: GenerateImageInputSchema,
    where: { available: mayMakeImages },
    async run(input, { asker: { partId }, callingModel, chatId, sessionId, signal = NEVER }) {
      // Previews are results too. Only the last one counts for a script, so the earlier ones are
      // overwritten.
      let last: Result<Output> | undefined
      // A script's call is not part of a reply, so it gets ids of its own.
      const ids = { messageId: StoreId.newMessageId(), partId: partId ?? StoreId.newPartId() }
      const call = { ...ids, chatId, input, model: await callingModel(), sessionId, signal }
      for await (const result of makeImage(call)) last = result
      // A stop ends `makeImage` without a further result, so `last` is then empty or only a
      // preview. The signal is checked as well, because a preview would otherwise pass for the
      // saved picture.
      if (!last || signal.aborted) throw new CapabilityFailure('The image was cancelled.')
      // A failed result carries an `Error` of its own, about a path or a file, and is thrown as it
      // is.
      if (!last.ok) throw last.error
      if (last.value.state === 'failure') throw new CapabilityFailure(failureForModel(last.value))
      const { images, modelId } = last.value
      return {
        images: images.map(({ filePath, height, sizeBytes, width }) => ({
          path: filePath,
          size_bytes: sizeBytes,
          ...(width !== undefined && height !== undefined && { height, width }),
        })),
        model: modelId,
      }
    },
    surfaces: {
      script: { positional: ['prompt', 'filePath'] },
      tool: {
        name: TOOL_NAMES.generateImage,
        description: DESCRIPTION,
        readOnly: false,
        output: GenerateImageOutputSchema,
        timeoutMs: () => TIMEOUT_MS,
        execute: makeImage,
        toModelOutput: ({ input, output }: { input: Input; output: Output; toolCallId: string }) => describe(input, output),
      },
    },
  }),
)
/**
 * A signal that nobody can abort, so that the code below needn't ask whether there is one. It may
 * stand after its use, because the default is read only when `run` is called.
 */
const NEVER = new AbortController().signal

/**
 * What one run needs. The part id also names the folders for previews and for a picture that can't
 * be saved, which keeps the runs of different parts apart.
 */
type Call = {
  chatId: ChatId
  input: Input
  messageId: MessageId
  model: AIGatewayModel | undefined
  partId: PartId
  sessionId: SessionId
  signal: AbortSignal
}

const captureException = captureFor('images')

/**
 * Yields any number of previews, then at most one last result. After a stop it ends without one.
 */
async function* makeImage(call: Call): AsyncGenerator<Result<Output>, void> {
  const { chatId, input, model, sessionId, signal } = call
  // Check everything first, so that nobody pays for a picture that can't be saved or that is based on the wrong source.
  const ready = await prepare(call)
  if (!ready.ok) {
    yield ready
    return
  }
  const { sources, target } = ready.value
  // The target has no extension yet, so its last part is the bare name that previews get too.
  const previews = createPreviews(call, path.posix.basename(target))
  // The output names the source pictures but leaves out their bytes.
  const sourceImages = sources.map(({ filePath, modifiedAt: at }) => ({ filePath, modifiedAt: at }))
  try {
    // Loaded only now, so a call that fails the checks doesn't need the module.
    const { generateImageStream } = await import('./generate-image-stream.ts')
    const making = generateImageStream({
      callingModel: model,
      captureException,
      chatId,
      configs: getWorkspaceConfig().getAIProviderConfigs?.() ?? [],
      count: 1,
      parameters: input.parameters,
      prompt: input.prompt,
      sessionId,
      signal,
      sourceImages: sources.map(({ bytes }) => bytes),
      workspaceServerURL: getWorkspaceServerURL(),
    })
    for await (const made of making) {
      // Leaving the loop also closes the stream, whose own `finally` then records the request as
      // stopped.
      if (signal.aborted) return
      if (!made.ok) {
        // The call itself worked and the provider didn't deliver, so this is an `ok` result with a
        // state of `failure`.
        yield ok(failureOf(made.error))
        return
      }
      const about = { ...aboutOf(made.value), sourceImages }
      if (made.value.kind === 'partial') {
        // A preview that can't be read or written is skipped. The finished picture doesn't depend
        // on it.
        const image = previews.show(made.value)
        if (image) yield ok({ ...about, images: [image] })
        continue
      }
      const images = await save(call, target, made.value)
      yield images.ok ? ok({ ...about, images: images.value }) : images
      return
    }
  } finally {
    // Runs on each way out, including a caller that stops reading, so no preview's file is left
    // behind on purpose.
    await previews.end()
  }
}

const failureOf = ({ message, responseBody, type }: ImageError): Failure => ({
  state: 'failure',
  errorMessage: message,
  errorType: type,
  ...(responseBody !== undefined && { responseBody }),
})

const aboutOf = ({
  appliedParameters,
  config,
  modelId,
  modelIdServed,
  quality,
  usage,
}: ImageChunk): Omit<Success, 'images' | 'sourceImages'> => ({
  state: 'success',
  appliedParameters,
  modelId,
  ...(modelIdServed !== undefined && { modelIdServed }),
  provider: { displayName: connectionName(config), id: config.id, type: config.type },
  ...(quality !== undefined && { quality }),
  ...(usage && { usage }),
})

type Source = { bytes: Uint8Array; filePath: string; modifiedAt: number }

/**
 * The layout depends on the ids of the call, and the disk on the layout, so both are made
 * together.
 */
const openDisk = async (call: Call) => {
  const { chatId, partId, sessionId } = call
  const layout = await sessionLayout({ chatId, partId, sessionId })
  return { disk: await toolFs(layout), layout }
}

/** Returns where to save the picture, without its extension, and the source pictures. */
async function prepare(call: Call): Promise<Result<{ sources: Source[]; target: string }>> {
  const { disk, layout } = await openDisk(call)
  const named = (typed: string) => withoutVariable(typed, call, layout)
  // The extension is taken off because the provider chooses the format: `art/heron.png` becomes
  // `art/heron`, and a JPEG is later saved as `art/heron.jpg`. Spaces go first, as one at the end
  // would hide the extension from the pattern.
  const target = disk.resolve((await named(call.input.filePath)).trim().replace(IMAGE_EXTENSION, ''))
  if (!target.ok) return target
  // The format isn't known yet, so the place is checked with `.png` as the extension.
  const refusal = pathRefusal(layout, `${target.value}.png`, 'write')
  if (refusal) return fail(new Error(refusal))
  try {
    await disk.fs.stat(`${target.value}.png`)
  } catch (error) {
    // A missing file is the usual case, and missing folders are made on saving. Another error,
    // such as a parent that is a file, would make saving fail too, so it ends the call now. A file
    // that exists is no obstacle.
    if (codeOf(error) !== 'ENOENT') return disk.failure(error, target.value)
  }
  const sources: Source[] = []
  // Read one after another, so that the provider gets the pictures in the order in which they were
  // named. The first that can't be used ends the call.
  for (const given of call.input.sourceImages ?? []) {
    const source = await readSource(disk, await named(given), call.signal)
    if (!source.ok) return source
    sources.push(source.value)
  }
  return ok({ sources, target: target.value })
}
const IMAGE_EXTENSION = /\.(?:png|jpe?g|webp|gif)$/i

async function readSource(disk: ToolFs, given: string, signal: AbortSignal): Promise<Result<Source>> {
  const resolved = disk.resolve(given)
  if (!resolved.ok) return resolved
  const found = await disk.existing(resolved.value)
  const filePath = disk.shown(found)
  try {
    const read = await disk.fs.readFileBuffer(found)
    const bytes = await prepareSourceImage({ bytes: read, path: filePath, signal })
    // Failures of the preparation are returned as they are, since they already say what is wrong
    // with the picture. Only exceptions go through `disk.failure`.
    return bytes.ok ? ok({ bytes: bytes.value, filePath, modifiedAt: await modifiedAt(disk, found) }) : bytes
  } catch (error) {
    return disk.failure(error, found)
  }
}

/** Shows a picture while it is being made. Each frame is a file of its own, because a window may still be reading the previous one. */
function createPreviews({ chatId, partId }: Pick<Call, 'chatId' | 'partId'>, name: string) {
  const folder = workDir(chatId)
  const frames: string[] = []
  return {
    show({ images: [frame] }: ImageChunk): Success['images'][number] | undefined {
      // `frame` is missing if the chunk has no pictures. That and unreadable bytes both end in
      // `undefined`, which means that there is nothing to show.
      const bytes = frame && Buffer.from(frame.base64, 'base64')
      const measured = bytes && measureImage(bytes)
      if (!measured) return undefined
      // The number grows with each frame, so the first folder ends in `-1` and the second in `-2`,
      // and each has a path that no window has opened before.
      const frameFolder = `${CHAT_FOLDER_NAMES.toolOutput}/image-${partId}-${frames.length + 1}`
      const filePath = `${frameFolder}/${name}.${measured.format}`
      // Noted before the file is written, so that a folder left by a failed write is removed as
      // well.
      frames.push(path.join(folder, frameFolder))
      try {
        writeNewOwnFile({ file: path.join(folder, filePath), folder }, bytes)
        return { filePath, height: measured.height, modifiedAt: Date.now(), sizeBytes: bytes.length, width: measured.width }
      } catch (error) {
        // Reported but not passed on: a lost preview must not cost the person the picture.
        captureException(error, { chatId })
        return undefined
      }
    },
    // A leftover frame does no harm in the folder for temporary output.
    end: () => Promise.allSettled(frames.map((each) => removeTree(each, folder))),
  }
}

/**
 * Writes the finished pictures and returns what the output tells about them. It stops at the first
 * that can't be read or saved.
 */
async function save(call: Call, target: string, { images }: ImageChunk): Promise<Result<Success['images']>> {
  const { disk } = await openDisk(call)
  const saved: Success['images'] = []
  for (const [index, { base64 }] of images.entries()) {
    const bytes = Buffer.from(base64, 'base64')
    // The size is checked before the bytes are measured, and a picture that is too large is
    // treated like one that can't be read.
    const measured = bytes.length <= MAX_IMAGE_BYTES ? measureImage(bytes) : undefined
    if (!measured) return fail(new Error('The provider answered something that is not readable as an image, so nothing was saved.'))
    const { format, height, width } = measured
    // The first picture gets the plain name, and later ones a number from 2 on: `heron.jpg`, then
    // `heron-2.jpg`. The extension comes from the measured format, not from what the provider or
    // the agent called it.
    const file = `${target}${index ? `-${index + 1}` : ''}.${format === 'jpeg' ? 'jpg' : format}`
    try {
      // The folder, the file and its time are handled in one turn, so the time belongs to this
      // write and not to a later one by another tool.
      const at = await inFileTurn(disk, file, async () => {
        await disk.fs.mkdir(path.posix.dirname(file), { recursive: true })
        await disk.fs.writeFile(file, bytes)
        return modifiedAt(disk, file)
      })
      saved.push({ filePath: disk.shown(file), height, modifiedAt: at, sizeBytes: bytes.length, width })
    } catch (error) {
      const failure = await disk.failure(error, file)
      const kept = keepUnsaved(call, path.posix.basename(file), bytes)
      // If the picture couldn't be kept either, the agent gets the plain reason and no promise of
      // a file.
      if (failure.ok || kept === undefined) return failure
      // The path is given relative to the variable of the work folder, so that the agent can move
      // the file with a command and needn't pay for another picture.
      return fail(new Error(`${failure.error.message}\nThe finished image is in $${FOLDER_VARIABLES.work}/${kept}. Don't make it again.`))
    }
  }
  return ok(saved)
}

/** Puts a picture that can't be saved where the agent wants it among the chat's own files, because it has been paid for. */
function keepUnsaved({ chatId, partId }: Call, name: string, bytes: Uint8Array): string | undefined {
  // Unlike a preview's folder, this one has no number and isn't on the list that `end` removes, so
  // the picture outlives the run.
  const kept = `${CHAT_FOLDER_NAMES.toolOutput}/image-${partId}/${name}`
  const folder = workDir(chatId)
  try {
    writeNewOwnFile({ file: path.join(folder, kept), folder }, bytes)
    return kept
  } catch (error) {
    captureException(error, { chatId })
    return undefined
  }
}

/**
 * Without a model for images, the message of the error is replaced by instructions on what to tell
 * the person. Other failures keep their own words.
 */
const failureForModel = ({ errorMessage, errorType }: Failure): string =>
  errorType === NO_IMAGE_MODEL
    ? 'Nothing connected here makes images. The person sees a note above their message box offering a free Tesselwick account, which makes images in any chat. Say so in one plain sentence and leave the image for now: when they sign in, you are woken to make it.'
    : errorMessage

function describe({ parameters = {} }: Input, output: Output): ToolModelOutput {
  if (output.state === 'failure') return { type: 'error-text', value: failureForModel(output) }
  const { appliedParameters, images } = output
  // One line for each picture, with its path, its size and, if both are known, its width and
  // height.
  const lines = images.map(({ filePath, height, sizeBytes, width }) =>
    [filePath, formatBytes(sizeBytes), ...(width && height ? [`${width}x${height}`] : [])].join(' '),
  )
  if (!lines.length) return { type: 'error-text', value: 'No images were generated' }
  const made =
    lines.length === 1
      ? `Successfully generated image and saved to ${lines[0]}`
      : [`Successfully generated ${lines.length} images:`, ...lines].join('\n')
  // Requested names that are missing from the applied parameters. If `aspect_ratio`, `quality` and
  // `mood` were asked for and only `aspect_ratio` was applied, the note names `quality, mood`, so
  // that the agent can put them into the prompt.
  const dropped = Object.keys(parameters).filter((name) => !Object.hasOwn(appliedParameters, name))
  const note = `Note: these requested parameters were not applied by the selected model (unsupported or invalid value) and had no effect: ${dropped.join(', ')}. Describe those aspects in the prompt if they matter.`
  return { type: 'text', value: dropped.length ? `${made}\n\n${note}` : made }
}
