import { hash } from 'node:crypto'
import type { AIGatewayModel, ModelFeature } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import {
  mapModelMessageParts,
  viewToolOutputItem,
  type MediaEdit,
  type MediaSlot,
} from '@tesselwick/workspace/lib/records/views/model-message-parts.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { FilePart, ModelMessage, ToolResultPart } from 'ai'
import { z } from 'zod'
import { createPause } from '../../../base/pauses.ts'

// Decides which media of a request are sent. The stored history keeps all of them.

type MediaCategory = 'audio' | 'file' | 'image' | 'video'
const MEDIA_LABELS: Record<MediaCategory, string> = { audio: 'Audio', file: 'Document', image: 'Image', video: 'Video' }
const NEEDED: Record<MediaCategory, ModelFeature> = {
  audio: 'inputAudio',
  file: 'inputFile',
  image: 'inputImage',
  video: 'inputVideo',
}

const categoryOf = (mediaType: string): MediaCategory => {
  const kind = mediaType.split('/', 1)[0].toLowerCase()
  return kind === 'audio' || kind === 'image' || kind === 'video' ? kind : 'file'
}

/** Returns what the model reads in place of media that it can't take. */
function createReplacementText(mediaCategory: MediaCategory): string {
  return [
    '<system_note>',
    `${MEDIA_LABELS[mediaCategory]} file removed - your model lacks ${mediaCategory} input capability.`,
    'No format of it will reach this model, so converting it will not help. If you need what it holds, get at that another way (a transcript of audio, the extracted text of a PDF), or ask the user for it as text.',
    '</system_note>',
  ].join('\n')
}

const UNCHANGED: MediaEdit = { kind: 'unchanged' }

/** Leaves out media that the model can't take. */
export function filterUnsupportedMedia({ features }: Pick<AIGatewayModel, 'features'>, { mediaType }: MediaSlot): MediaEdit {
  // For some models, it is unknown what they can read.
  if (mediaType === undefined || !features.length) return UNCHANGED
  const category = categoryOf(mediaType)
  return features.includes(NEEDED[category]) ? UNCHANGED : { kind: 'dropped', note: createReplacementText(category) }
}

/** Identifies a refused file. */
export const mediaDigest = (bytes: Uint8Array): string => hash('sha256', bytes)

export async function mediaIn(messages: readonly ModelMessage[]): Promise<string[]> {
  const pause = createPause()
  const digests: string[] = []
  await mapModelMessageParts(messages, {
    async media({ bytes }) {
      await pause()
      if (bytes) digests.push(mediaDigest(bytes))
      return UNCHANGED
    },
  })
  return digests
}

type Offer = { canonicalId: string; params: Pick<AIGatewayModel['params'], 'providerConfigId'> }

/** Whether a reply was asked of this model on this connection. What one refuses, another may accept. */
const isAskedOf = ({ metadata: { aiGatewayModel, modelId }, role }: SessionMessage, { canonicalId, params }: Offer) =>
  role === 'assistant' && modelId === canonicalId && aiGatewayModel?.params?.providerConfigId === params.providerConfigId

/** The messages whose media the model hasn't accepted yet. The results of a reply's calls are sent only after it. */
export function sinceAccepted(messages: readonly SessionMessage[], model: Offer): readonly SessionMessage[] {
  const accepted = messages.findLastIndex((message) => {
    const { error, finishedAt } = message.metadata
    return isAskedOf(message, model) && finishedAt !== undefined && !error
  })
  return messages.slice(Math.max(accepted, 0))
}

/**
 * Returns the media that requests must leave out because this model's provider refused them: those of the newest reply's failure, and those
 * whose removal made a later request succeed. A file that the person has sent again since then is tried once more.
 */
export function standingRefusals(messages: readonly SessionMessage[], model: Offer): Set<string> {
  const replies = messages.filter((message) => isAskedOf(message, model)).toSorted((one, other) => (one.id < other.id ? -1 : 1))
  const refusedIn = new Map<string, MessageId>()
  for (const [index, { id, metadata }] of replies.entries()) {
    const next = replies.at(index + 1)
    const stands = !next || (next.metadata.finishedAt && !next.metadata.error)
    for (const digest of (stands && metadata.refusedMedia) || []) refusedIn.set(digest, id)
  }
  if (!refusedIn.size) return new Set()
  for (const { digest, sentIn } of sentMedia(messages)) if (sentIn > (refusedIn.get(digest) ?? sentIn)) refusedIn.delete(digest)
  return new Set(refusedIn.keys())
}

/** Yields what the agent was shown of files that the person had sent, each with the latest message that brought the file. */
function* sentMedia(messages: readonly SessionMessage[]): Generator<{ digest: string; sentIn: MessageId }> {
  const sent = new Map<string, MessageId>()
  for (const { id, parts } of messages) {
    for (const part of parts) {
      if (part.type === 'data-attachments') for (const { agentPath } of part.data.files) sent.set(agentPath, id)
      if (part.type !== `tool-${TOOL_NAMES.readFile}` || !('output' in part)) continue
      const { data: read } = ShownFileSchema.safeParse(part.output)
      const sentIn = read && sent.get(read.filePath)
      if (sentIn) yield { digest: read.blob?.replace('blob-', '') ?? mediaDigest(Buffer.from(read.base64Data ?? '', 'base64')), sentIn }
    }
  }
}
/** Records have the name of the file's bytes, which includes their digest. */
const ShownFileSchema = z
  .object({ filePath: z.string(), base64Data: z.string().optional(), blob: z.string().optional() })
  .refine(({ base64Data, blob }) => base64Data !== undefined || blob !== undefined)

/** Leaves out media that a provider refused. */
export function dropRefusedMedia(refused: ReadonlySet<string>, { bytes, mediaType = 'Media' }: MediaSlot): MediaEdit {
  if (!bytes || !refused.size || !refused.has(mediaDigest(bytes))) return UNCHANGED
  const note = `[${mediaType} omitted: the model's provider refused it, so it was left out of this conversation. Tell the user it could not be sent.]`
  return { kind: 'dropped', note }
}

// Providers accept about a hundred pictures and a few dozen megabytes per request. When a limit is passed, pictures are left out until the
// request is well below it, so that the following requests can begin in the same way.
const MEGABYTE = 1024 * 1024
export const IMAGE_COUNT_TRIGGER = 90
export const IMAGE_COUNT_TARGET = 50
export const IMAGE_BYTES_TRIGGER = 20 * MEGABYTE
const IMAGE_BYTES_TARGET = 10 * MEGABYTE
const DROPPED_NOTE = '[An older image stood here. It was left out to keep the request small; open its file again if you need it.]'

/** Returns how many of the oldest pictures to leave out, given the size of each as it is sent. */
export function firstKept(sizes: readonly number[]): number {
  let cut = 0
  let total = 0
  for (const [index, size] of sizes.entries()) {
    total += size
    const isOver = (count: number, bytes: number) => index + 1 - cut > count || total > bytes
    if (!isOver(IMAGE_COUNT_TRIGGER, IMAGE_BYTES_TRIGGER)) continue
    while (cut <= index && isOver(IMAGE_COUNT_TARGET, IMAGE_BYTES_TARGET)) total -= sizes[cut++]
  }
  return cut
}

const encodedSize = (bytes: Uint8Array) => Math.ceil(bytes.length / 3) * 4
const isHeldImage = (slot: MediaSlot): slot is MediaSlot & { bytes: Uint8Array } =>
  slot.bytes !== undefined && slot.mediaType?.startsWith('image/') === true

export async function limitModelImages(messages: readonly ModelMessage[]): Promise<readonly ModelMessage[]> {
  const pause = createPause()
  const sizes: number[] = []
  await mapModelMessageParts(messages, {
    async media(slot) {
      await pause()
      if (isHeldImage(slot)) sizes.push(encodedSize(slot.bytes))
      return UNCHANGED
    },
  })
  const kept = firstKept(sizes)
  if (!kept) return messages
  let index = 0
  return mapModelMessageParts(messages, {
    async media(slot) {
      await pause()
      return isHeldImage(slot) && index++ < kept ? { kind: 'dropped', note: DROPPED_NOTE } : UNCHANGED
    },
  })
}

/** For providers that accept only text as a tool's result. The media follow in a message of the person. */
export function splitMultipartToolResults({
  messages,
  provider,
}: {
  messages: readonly ModelMessage[]
  provider: Pick<ProviderMetadata, 'quirks'>
}): readonly ModelMessage[] {
  if (provider.quirks.supportsMultipartToolResults) return messages
  return messages.flatMap((message): ModelMessage[] => {
    if (message.role !== 'tool') return [message]
    const media: FilePart[] = []
    const content = message.content.map((part) => {
      if (part.type !== 'tool-result' || part.output.type !== 'content') return part
      return { ...part, output: { type: 'text' as const, value: textsOf(part.output, media).join('\n') } }
    })
    return media.length
      ? [
          { ...message, content },
          { role: 'user', content: media },
        ]
      : [message]
  })
}

/** Returns the texts of an output, and adds its media to `media`. */
function textsOf(output: Extract<ToolResultPart['output'], { type: 'content' }>, media: FilePart[]): string[] {
  return output.value.flatMap((item) => {
    const view = viewToolOutputItem(item)
    if (view.kind === 'media') media.push({ type: 'file', data: view.data, mediaType: view.mediaType })
    return view.kind === 'text' ? view.text : []
  })
}
