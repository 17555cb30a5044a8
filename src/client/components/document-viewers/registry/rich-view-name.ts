import type { FileType } from '../../../lib/file-kinds.ts'

type Shown = {
  fileType: FileType
  filename: string
  /** Whether this surface can draw the file as its page. */
  hasPage: boolean
}

/** What the way back from a file's source leads to; nothing where its text is all there is to see. */
export function richViewName({ fileType, filename, hasPage }: Shown): string | undefined {
  switch (fileType) {
    case 'csv':
    case 'jsonl':
      return 'table'
    case 'excalidraw':
      return 'drawing'
    case 'html':
      return hasPage ? 'page' : undefined
    case 'image':
      return /\.svg$/i.test(filename) ? 'image' : undefined
    case 'markdown':
      return 'document'
    case 'notebook':
      return 'notebook'
    default:
      return undefined
  }
}
