import { byExtension, extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { kindOfFile, type FileType } from '@tesselwick/shared/kinds-of-file.ts'

type Shown = {
  fileType: FileType
  filename: string
  /** Whether this surface can draw the file as its page. */
  hasPage: boolean
}

const DRAWN_FROM_TEXT = byExtension(({ richView, type }) => (type === 'image' ? richView : undefined))

/** What the way back from a file's source leads to; nothing where its text is all there is to see. */
export function richViewName({ fileType, filename, hasPage }: Shown): string | undefined {
  const view = fileType === 'image' ? DRAWN_FROM_TEXT.get(extensionOf(filename)) : kindOfFile(fileType).richView
  return view === 'page' && !hasPage ? undefined : view
}
