import { chatFilePathFromHref, isChatFileHref } from '@tesselwick/shared/chat-file-hrefs.ts'
import { computerFileBeside, hostPathOfComputerFileUrl } from '../../../shared/app-files.ts'

/** Where a picture's bytes come from: the text itself, a file of this computer, a chat's folder, or another computer. */
export type ImageKind = 'embedded' | 'computer-file' | 'chat-file' | 'remote' | 'unknown'

/** Text of an untrusted file that is drawn without its folder, such as a notebook's cells. */
export const UNTRUSTED_FILE_IMAGE_KINDS: readonly ImageKind[] = ['embedded']
/** A Markdown file in a viewer: its own pictures, and nothing from other computers. */
export const UNTRUSTED_TASK_FILE_IMAGE_KINDS: readonly ImageKind[] = ['embedded', 'computer-file']

export function resolveImageSource(source: string, documentUrl?: string): { kind: ImageKind; source: string } {
  if (/^data:image\/(?:avif|bmp|gif|jpeg|png|svg\+xml|webp|x-icon)[;,]/i.test(source)) return { kind: 'embedded', source }
  if (/^(?:https?:)?\/\//i.test(source) && hostPathOfComputerFileUrl(source) === undefined) return { kind: 'remote', source }
  if (documentUrl === undefined) return { kind: source && isChatFileHref(source) ? 'chat-file' : 'unknown', source }
  const beside = computerFileBeside(documentUrl, source)
  return beside === undefined ? { kind: 'unknown', source } : { kind: 'computer-file', source: beside }
}

/** In the text of a chat, which passes no kinds, pictures from elsewhere wait for a click: their address could carry off what the reply read. */
export const isImageKindAllowed = (kind: ImageKind, kinds?: readonly ImageKind[]): boolean =>
  kinds ? kinds.includes(kind) : kind === 'embedded' || kind === 'chat-file'

export const isImageSourceAllowed = (source: string, kinds: readonly ImageKind[]): boolean =>
  isImageKindAllowed(resolveImageSource(source).kind, kinds)

/** The path of a chat's file that a picture names, or nothing. */
export const chatFilePathFromImageSrc = (source: string): string | undefined =>
  resolveImageSource(source).kind === 'chat-file' ? chatFilePathFromHref(source) : undefined
