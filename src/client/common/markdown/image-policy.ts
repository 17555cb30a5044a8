import { chatFilePathFromHref, isChatFileHref } from '@tesselwick/shared/chat-file-hrefs.ts'
import { computerFileBeside, hostPathOfComputerFileUrl } from '../../../shared/app-files.ts'

/** Where a picture is loaded from: the text itself, a file on this computer, a chat's folder, or another computer. */
export type ImageKind = 'embedded' | 'computer-file' | 'chat-file' | 'remote' | 'unknown'

/** For the text of an untrusted file that is shown without its folder, such as a notebook's cells. */
export const UNTRUSTED_FILE_IMAGE_KINDS: readonly ImageKind[] = ['embedded']
/** For a Markdown file in a viewer. It may show pictures on this computer, but nothing from other computers. */
export const UNTRUSTED_TASK_FILE_IMAGE_KINDS: readonly ImageKind[] = ['embedded', 'computer-file']

export function resolveImageSource(source: string, documentUrl?: string): { kind: ImageKind; source: string } {
  if (/^data:image\/(?:avif|bmp|gif|jpeg|png|svg\+xml|webp|x-icon)[;,]/i.test(source)) return { kind: 'embedded', source }
  if (/^(?:https?:)?\/\//i.test(source) && hostPathOfComputerFileUrl(source) === undefined) return { kind: 'remote', source }
  if (documentUrl === undefined) return { kind: source && isChatFileHref(source) ? 'chat-file' : 'unknown', source }
  const beside = computerFileBeside(documentUrl, source)
  return beside === undefined ? { kind: 'unknown', source } : { kind: 'computer-file', source: beside }
}

/**
 * Whether a picture may be loaded at once. The text of a chat passes no kinds, and there remote pictures wait for a click, because their
 * URL could leak what the reply has read.
 */
export const isImageKindAllowed = (kind: ImageKind, kinds?: readonly ImageKind[]): boolean =>
  kinds ? kinds.includes(kind) : kind === 'embedded' || kind === 'chat-file'

export const isImageSourceAllowed = (source: string, kinds: readonly ImageKind[]): boolean =>
  isImageKindAllowed(resolveImageSource(source).kind, kinds)

/** The path of the chat's file that a picture refers to, if it does. */
export const chatFilePathFromImageSrc = (source: string): string | undefined =>
  resolveImageSource(source).kind === 'chat-file' ? chatFilePathFromHref(source) : undefined
