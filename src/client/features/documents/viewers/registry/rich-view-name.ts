import { byExtension, extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { kindOfFile, type FileType } from '@tesselwick/shared/kinds-of-file.ts'

type Shown = {
  fileType: FileType
  filename: string
  /** Whether this surface can show the file as a page. */
  hasPage: boolean
}

const DRAWN_FROM_TEXT = byExtension(({ richView, type }) => (type === 'image' ? richView : undefined))

/** Names the view that the button in a file's source leads back to. Returns undefined for a file that only has its text. */
export function richViewName({ fileType, filename, hasPage }: Shown): string | undefined {
  const view = fileType === 'image' ? DRAWN_FROM_TEXT.get(extensionOf(filename)) : kindOfFile(fileType).richView
  return view === 'page' && !hasPage ? undefined : view
}
