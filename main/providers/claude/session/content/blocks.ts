import type { ContentBlock, ImageBlock, TextBlock } from '../../driver/frames.ts'
import type { UserPart } from '../prompt.ts'

type FilePart = Extract<UserPart, { type: 'file' }>

/** The formats that are sent to models as pictures. */
const IMAGE_MEDIA_TYPES: ReadonlySet<string> = new Set(['image/gif', 'image/jpeg', 'image/png', 'image/webp'])

export const textBlock = (text: string): TextBlock => ({ type: 'text', text })

export function userPartToBlock(part: UserPart): ContentBlock {
  if (part.type === 'text') return textBlock(part.text)
  const { data, mediaType } = part
  const image = data.type === 'data' || data.type === 'url' ? imageBlock(mediaType, data.type === 'url' ? data.url : data.data) : undefined
  if (image) return image
  if (data.type === 'text') return textBlock(data.text)
  if (mediaType === 'application/pdf' && data.type === 'data') {
    return { type: 'document', source: { type: 'base64', media_type: mediaType, data: base64Of(data.data) } }
  }
  return textBlock(renderUserPart(part))
}

/** Undefined for a format that models don't accept. */
export function imageBlock(mediaType: string, data: Uint8Array | string | URL): ImageBlock | undefined {
  if (!IMAGE_MEDIA_TYPES.has(mediaType)) return undefined
  if (data instanceof URL) return { type: 'image', source: { type: 'url', url: data.href } }
  return { type: 'image', source: { type: 'base64', media_type: mediaType, data: base64Of(data) } }
}

/** A part as text. Files are represented by their names. */
export function renderUserPart(part: UserPart): string {
  return part.type === 'text' ? part.text : fileWords(part)
}

export const fileWords = ({ filename, mediaType }: Pick<FilePart, 'filename' | 'mediaType'>) => `[file: ${filename ?? mediaType}]`

/** A file's data is already base64 if it is a string. */
export function base64Of(data: Uint8Array | string): string {
  return typeof data === 'string' ? data : Buffer.from(data.buffer, data.byteOffset, data.byteLength).toString('base64')
}
