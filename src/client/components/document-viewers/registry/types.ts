import type { ReactNode } from 'react'

/** A file as a surface shows it. Its path is its identity: another file gets a fresh view. */
export type FileRef = {
  /** The name to show, mostly the last of its path. */
  filename: string
  hostPath: string
  /** The address from which the window reads its bytes; it may carry the file's time as `version`. */
  url: string
  mimeType?: string
}

/** What a view is given to draw one file. */
export type ViewerContext = {
  file: FileRef
  /** Only where the file itself stands, and not a glance at it or a version of it: there it may be edited and saved. */
  editable: boolean
  /** The card for a file that cannot be shown. */
  fallback: ReactNode
  /** Whether text breaks long lines at the view's width. */
  wrapLines: boolean
  /** Where a picture's view puts its controls; null while that is not there yet. */
  imageControlsInto: HTMLElement | null
  imageLoadError: boolean
  onImageError: () => void
}

/** How files of one kind are drawn. It keeps no state: that lives in what it answers. */
export type ViewerRow = {
  render: (context: ViewerContext) => ReactNode
  /** Where the file may be edited, it is drawn by an editor that follows the file itself and tells what others write. */
  isEditedLive?: boolean
  /** What it draws are the lines of the file itself, which can be wrapped. */
  isText?: boolean
}
