import type { FileType } from '../../../lib/file-kinds.ts'
import { late } from '../../late.tsx'
import type { ViewerRow } from './types.ts'

const CodeView = late(async () => (await import('../text/text-views.tsx')).CodeView)
const PlainTextView = late(async () => (await import('../text/text-views.tsx')).PlainTextView)
const MarkdownPreview = late(async () => (await import('../text/text-views.tsx')).MarkdownPreview)

/** How each kind of file is drawn. A kind without a row gets the card of a file that is not shown. */
export const VIEWERS: Readonly<Partial<Record<FileType, ViewerRow>>> = {
  code: {
    render: ({ file: { filename, hostPath, url }, wrapLines }) => (
      <CodeView filename={filename} key={hostPath} url={url} wrapLines={wrapLines} />
    ),
  },
  text: { render: ({ file: { hostPath, url }, wrapLines }) => <PlainTextView key={hostPath} url={url} wrapLines={wrapLines} /> },
  markdown: { render: ({ file: { hostPath, url } }) => <MarkdownPreview key={hostPath} url={url} /> },
}
