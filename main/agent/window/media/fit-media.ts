import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { getProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { mapModelMessageParts, type MediaEdit } from '@tesselwick/workspace/lib/records/views/model-message-parts.ts'
import type { ModelMessage } from 'ai'
import { createPause } from '../../../base/pauses.ts'
import type { PreparedMessages } from '../../contracts.ts'
import { normalizeImage } from './normalize-image.ts'
import {
  limitModelImages,
  mediaDigest,
  mediaIn,
  dropRefusedMedia,
  splitMultipartToolResults,
  filterUnsupportedMedia,
} from './request-media.ts'

type Fitted = { messages: readonly ModelMessage[]; media?: Omit<NonNullable<PreparedMessages['media']>, 'untried'> }

/** Converts a request's media to forms that the model and its provider accept. Also returns how to identify each one if it is refused. */
export async function fitMedia({
  messages,
  model,
  refused,
  renderedIn,
  signal,
}: {
  messages: readonly ModelMessage[]
  model: AIGatewayModel
  refused: ReadonlySet<string>
  renderedIn: string
  signal: AbortSignal
}): Promise<Fitted> {
  if (!messages.some(holdsMedia)) return { messages }
  // Pause in between: a chat can hold megabytes of screenshots, and each request reads them all.
  const pause = createPause()
  const leftOut = new Set<string>()
  /** Maps each converted picture to its original, which is what the next request will find. */
  const originals = new Map<string, string>()
  const fitted = await mapModelMessageParts(messages, {
    async media(slot): Promise<MediaEdit> {
      await pause()
      const { bytes, mediaType } = slot
      const refusal = dropRefusedMedia(refused, slot)
      if (refusal.kind === 'dropped' && bytes) leftOut.add(mediaDigest(bytes))
      if (refusal.kind === 'dropped') return refusal
      const unsupported = filterUnsupportedMedia(model, slot)
      if (unsupported.kind === 'dropped' || !bytes || mediaType?.startsWith('image/') !== true) return unsupported
      const edit = await normalizeImage({ bytes, declaredMediaType: mediaType, renderedIn, signal })
      if (edit.kind === 'replaced') originals.set(mediaDigest(edit.bytes), mediaDigest(bytes))
      return edit
    },
  })
  const kept = await limitModelImages(fitted)
  const sent = (await mediaIn(kept)).map((digest) => originals.get(digest) ?? digest)
  const provider = getProviderMetadata(model.params.provider as AIProviderType)
  return { messages: splitMultipartToolResults({ messages: kept, provider }), media: { leftOut: Array.from(leftOut), sent } }
}

function holdsMedia({ content, role }: ModelMessage): boolean {
  if (typeof content === 'string' || role === 'system') return false
  return content.some((part) => {
    if (part.type === 'tool-result') return part.output.type === 'content' && part.output.value.some(({ type }) => type !== 'text')
    return part.type === 'file' || part.type === 'image'
  })
}
