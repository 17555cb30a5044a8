import { getComputerThumbnailUrl } from '../../../../shared/app-files.ts'
import type { FileType } from '../../../lib/file-kinds.ts'
import { late } from '../../late.tsx'
import type { ViewerContext, ViewerRow } from './types.ts'

const CodeView = late(async () => (await import('../text/text-views.tsx')).CodeView)
const PlainTextView = late(async () => (await import('../text/text-views.tsx')).PlainTextView)
const MarkdownPreview = late(async () => (await import('../text/text-views.tsx')).MarkdownPreview)
const MarkdownDocument = late(async () => (await import('../../markdown/document/markdown-document.tsx')).MarkdownDocument)
const ImageViewer = late(async () => (await import('../picture/image-viewer.tsx')).ImageViewer)

/** How each kind of file is drawn. A kind without a row gets the card of a file that is not shown. */
export const VIEWERS: Readonly<Partial<Record<FileType, ViewerRow>>> = {
  code: {
    render: ({ file: { filename, hostPath, url }, wrapLines }) => (
      <CodeView filename={filename} key={hostPath} url={url} wrapLines={wrapLines} />
    ),
  },
  text: { render: ({ file: { hostPath, url }, wrapLines }) => <PlainTextView key={hostPath} url={url} wrapLines={wrapLines} /> },
  image: { render: renderImage },
  markdown: {
    render: ({ file: { hostPath, url } }) => (
      <MarkdownDocument key={hostPath}>
        <MarkdownPreview url={url} />
      </MarkdownDocument>
    ),
  },
}

function renderImage({ fallback, file, imageControlsInto, imageLoadError, onImageError }: ViewerContext) {
  const version = URL.parse(file.url, location.href)?.searchParams.get('version') ?? undefined
  const previewUrl = getComputerThumbnailUrl({ hostPath: file.hostPath, size: 1024, theme: 'light', version })
  if (imageLoadError || !previewUrl) return fallback
  return <ImageViewer controlsInto={imageControlsInto} file={file} key={file.hostPath} onError={onImageError} previewUrl={previewUrl} />
}
