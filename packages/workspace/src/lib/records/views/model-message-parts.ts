/*
 * Walks the messages of a request and lets a visitor rewrite text and edit media, wherever a
 * message or a tool result holds them. Control descends from message to part to output item, and
 * each level rebuilds its object around what the level below returns. Embedded media is decoded to
 * bytes for the visitor, whose answer decides whether the part stays, becomes a text note or gets
 * new bytes. Items are awaited one at a time, so visitor calls never overlap within one walk. Tool
 * output items are read through a view that also knows how to write them back.
 */
import type { AssistantModelMessage, FilePart, ImagePart, ModelMessage, ToolModelMessage, ToolResultPart, UserModelMessage } from 'ai'

// The one way to go through all text and media in the messages of a request. Every caller sees them in the same order.

export type MediaSlot = {
  /** Missing for links and for files that the provider already has. */
  bytes?: Uint8Array
  mediaType?: string
}
export type MediaEdit =
  | { kind: 'unchanged' }
  /** The note replaces the media. */
  | { kind: 'dropped'; note: string }
  | { kind: 'replaced'; bytes: Uint8Array; mediaType: string }
/**
 * Both callbacks are optional. Without `text` the text stays as it is, and without `media` all
 * media counts as unchanged.
 */
type ModelMessageVisitor = {
  media?: (slot: MediaSlot) => MediaEdit | Promise<MediaEdit>
  text?: (text: string) => string
}

type Output = ToolResultPart['output']
export type ToolOutputItem = Extract<Output, { type: 'content' }>['value'][number]
type AssistantPart = Exclude<AssistantModelMessage['content'], string>[number]
type UserPart = Exclude<UserModelMessage['content'], string>[number]
type FileData = FilePart['data']

/** The content of a tool's output item: text, media, or something that can't be read here. */
type ToolOutputItemView =
  | { kind: 'text'; text: string; replace: (text: string) => ToolOutputItem }
  | {
      kind: 'media'
      /** In base64. */
      data: string
      mediaType: string
      replace: (edit: { bytes: Uint8Array; mediaType: string }) => ToolOutputItem
    }
  | { kind: 'opaque' }

/** Passes all text and media to the visitor and returns new messages with its changes. The original messages aren't modified. */
export async function mapModelMessageParts(messages: readonly ModelMessage[], visitor: ModelMessageVisitor): Promise<ModelMessage[]> {
  return inOrder(messages, (message) => mapMessage(message, visitor))
}

/** The only function that knows which types of output items contain what. */
export function viewToolOutputItem(item: ToolOutputItem): ToolOutputItemView {
  switch (item.type) {
    case 'text':
      return { kind: 'text', text: item.text, replace: (text) => ({ ...item, text }) }
    case 'file-data':
    case 'image-data':
      return {
        kind: 'media',
        data: item.data,
        mediaType: item.mediaType,
        replace: ({ bytes, mediaType }) => ({ ...item, data: base64(bytes), mediaType }),
      }
    case 'file': {
      // Only data inside the item can be read. A link or a reference has no bytes to offer, so the
      // item is passed on without a visit.
      if (item.data.type !== 'data') return { kind: 'opaque' }
      const { data } = item.data
      return {
        kind: 'media',
        data: typeof data === 'string' ? data : base64(bytesOf(data)),
        mediaType: item.mediaType,
        replace: ({ bytes, mediaType }) => ({ ...item, data: { type: 'data', data: base64(bytes) }, mediaType }),
      }
    }
    default:
      return { kind: 'opaque' }
  }
}

async function mapMessage(message: ModelMessage, visitor: ModelMessageVisitor): Promise<ModelMessage> {
  switch (message.role) {
    case 'system':
      return { ...message, content: mapText(message.content, visitor) }
    case 'user': {
      const { content } = message
      const mapped = typeof content === 'string' ? mapText(content, visitor) : await inOrder(content, (part) => mapUserPart(part, visitor))
      return { ...message, content: mapped }
    }
    case 'assistant': {
      const { content } = message
      const mapped =
        typeof content === 'string' ? mapText(content, visitor) : await inOrder(content, (part) => mapAssistantPart(part, visitor))
      return { ...message, content: mapped }
    }
    case 'tool': {
      const mapPart = async (part: ToolModelMessage['content'][number]) =>
        part.type === 'tool-result' ? mapToolResultPart(part, visitor) : part
      return { ...message, content: await inOrder(message.content, mapPart) }
    }
    default:
      return message
  }
}

const mapText = (text: string, { text: rewrite }: ModelMessageVisitor) => (rewrite ? rewrite(text) : text)

async function mapUserPart(part: UserPart, visitor: ModelMessageVisitor): Promise<UserPart> {
  switch (part.type) {
    case 'text':
      return { ...part, text: mapText(part.text, visitor) }
    case 'image':
      return mapImagePart(part, visitor)
    case 'file':
      return mapFilePart(part, visitor)
    default:
      return part
  }
}

async function mapAssistantPart(part: AssistantPart, visitor: ModelMessageVisitor): Promise<AssistantPart> {
  switch (part.type) {
    case 'text':
      return { ...part, text: mapText(part.text, visitor) }
    case 'file':
      return mapFilePart(part, visitor)
    case 'tool-result':
      return mapToolResultPart(part, visitor)
    default:
      return part
  }
}

async function mapImagePart(part: ImagePart, visitor: ModelMessageVisitor) {
  const edit = await visit({ bytes: decodeMediaData(part.image), mediaType: part.mediaType }, visitor)
  // The note takes the media's place in the list, so the number and order of parts stay the same.
  if (edit.kind === 'dropped') return { type: 'text' as const, text: edit.note }
  if (edit.kind === 'unchanged') return part
  // The new type goes on the part as well as into a data address, so the two agree.
  return { ...part, image: encodeLikeSource(part.image, edit.bytes, edit.mediaType), mediaType: edit.mediaType }
}

async function mapFilePart(part: FilePart, visitor: ModelMessageVisitor) {
  const edit = await visit({ bytes: decodeMediaData(part.data), mediaType: part.mediaType }, visitor)
  if (edit.kind === 'dropped') return { type: 'text' as const, text: edit.note }
  if (edit.kind === 'unchanged') return part
  const { bytes, mediaType } = edit
  if (!isTagged(part.data)) return { ...part, data: encodeLikeSource(part.data, bytes, mediaType), mediaType }
  // This form holds a `URL` object, so the new bytes are put into a `data:` address, even if the
  // old one was an ordinary link.
  if (part.data.type === 'url') return { ...part, data: { type: 'url' as const, url: new URL(dataUrl(bytes, mediaType)) }, mediaType }
  // A tagged reference or text has no `data` whose form could be copied, so it becomes tagged data
  // with raw bytes.
  const held = part.data.type === 'data' ? part.data.data : undefined
  const data = typeof held === 'string' ? encodeLikeSource(held, bytes, mediaType) : bytes
  return { ...part, data: { type: 'data' as const, data }, mediaType }
}

async function mapToolResultPart(part: ToolResultPart, visitor: ModelMessageVisitor): Promise<ToolResultPart> {
  return { ...part, output: await mapOutput(part.output, visitor) }
}

async function mapOutput(output: Output, visitor: ModelMessageVisitor): Promise<Output> {
  switch (output.type) {
    case 'content':
      return { ...output, value: await inOrder(output.value, (item) => mapToolOutputItem(item, visitor)) }
    case 'text':
    case 'error-text':
      return { ...output, value: mapText(output.value, visitor) }
    case 'execution-denied':
      return output.reason === undefined ? output : { ...output, reason: mapText(output.reason, visitor) }
    default:
      return output
  }
}

async function mapToolOutputItem(item: ToolOutputItem, visitor: ModelMessageVisitor): Promise<ToolOutputItem> {
  const view = viewToolOutputItem(item)
  if (view.kind === 'text') return view.replace(mapText(view.text, visitor))
  if (view.kind === 'opaque') return item
  const edit = await visit({ bytes: decodeMediaData(view.data), mediaType: view.mediaType }, visitor)
  if (edit.kind === 'dropped') return { type: 'text', text: edit.note }
  return edit.kind === 'replaced' ? view.replace(edit) : item
}

/**
 * Keys without a value are left out of the slot, so a visitor can test for their presence. An
 * empty array is truthy and still counts as known bytes.
 */
const visit = async ({ bytes, mediaType }: MediaSlot, { media }: ModelMessageVisitor): Promise<MediaEdit> =>
  media ? media({ ...(bytes && { bytes }), ...(mediaType !== undefined && { mediaType }) }) : { kind: 'unchanged' }

/** The bytes, if they are in the message itself. */
function decodeMediaData(data: FileData): Uint8Array | undefined {
  // Tagged data is unwrapped and decoded again by its inner form. A tagged `data:` address gives
  // bytes, a tagged ordinary link gives undefined.
  if (isTagged(data)) return data.type === 'data' ? decodeMediaData(data.data) : data.type === 'url' ? decodeMediaData(data.url) : undefined
  // Files in stored messages are `data:` URLs.
  if (data instanceof URL) return data.protocol === 'data:' ? decodeMediaData(data.href) : undefined
  // An object that is neither bytes nor tagged, such as a provider's own file id, ends here as
  // undefined.
  if (typeof data !== 'string') return isBytes(data) ? bytesOf(data) : undefined
  if (!data.startsWith('data:')) return Buffer.from(data, 'base64')
  const marker = data.indexOf(BASE64_MARKER)
  // In `data:image/png;base64,b2xk` the marker is at 14 and is 8 characters long, so decoding
  // starts at 22 with `b2xk`, which gives `old`. Without the marker the content isn't base64, and
  // the bytes count as unknown.
  return marker < 0 ? undefined : Buffer.from(data.slice(marker + BASE64_MARKER.length), 'base64')
}

const BASE64_MARKER = ';base64,'

/** Encodes new bytes in the same form as the old ones. */
function encodeLikeSource(source: FileData, bytes: Uint8Array, mediaType: string): string | Uint8Array {
  // Copies, so that the message doesn't share memory with the visitor's array. A Buffer also
  // becomes a plain Uint8Array this way.
  if (isBytes(source)) return new Uint8Array(bytes)
  const isDataUrl = source instanceof URL || (typeof source === 'string' && source.startsWith('data:'))
  return isDataUrl ? dataUrl(bytes, mediaType) : base64(bytes)
}

const dataUrl = (bytes: Uint8Array, mediaType: string) => `data:${mediaType}${BASE64_MARKER}${base64(bytes)}`

type Tagged = Extract<FileData, { type: 'data' | 'reference' | 'text' | 'url' }>

/**
 * Byte arrays and URLs are objects too, so they are ruled out first. A provider's record like `{
 * openai: 'file-1' }` has no `type` key and counts as untagged.
 */
function isTagged(data: FileData): data is Tagged {
  return typeof data === 'object' && !isBytes(data) && !(data instanceof URL) && 'type' in data
}

const isBytes = (data: FileData): data is ArrayBuffer | Uint8Array => data instanceof ArrayBuffer || data instanceof Uint8Array
/**
 * Neither branch copies, so the bytes given to a visitor can be the message's own memory. A
 * visitor must return new bytes instead of writing into these.
 */
const bytesOf = (data: ArrayBuffer | Uint8Array) => (data instanceof Uint8Array ? data : new Uint8Array(data))

/**
 * Encodes only the range that the view covers. Small Buffers in Node can share one larger block of
 * memory, and encoding all of `bytes.buffer` would include their neighbours' bytes.
 */
function base64(bytes: Uint8Array) {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}

/** Runs one after the other, because a visitor's decisions may depend on earlier items. */
async function inOrder<Each, Mapped>(all: readonly Each[], map: (each: Each) => Promise<Mapped>): Promise<Mapped[]> {
  const mapped: Mapped[] = []
  // If the visitor fails, the walk stops here and later items aren't visited.
  for (const each of all) mapped.push(await map(each))
  return mapped
}
