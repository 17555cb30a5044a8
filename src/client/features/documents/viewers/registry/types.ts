import type { ReactNode } from 'react'
import type { FileRef } from '../../../../common/files/file-ref.ts'

/** What a view receives to draw one file. */
export type ViewerContext = {
  file: FileRef
  /** True only in the file's own place, where it can be edited and saved. False for a glance at it or for an old version. */
  editable: boolean
  /** The card for a file that cannot be shown. */
  fallback: ReactNode
  /** Whether text breaks long lines at the view's width. */
  wrapLines: boolean
  /** The element for an image view's controls, or null until it exists. */
  imageControlsInto: HTMLElement | null
  imageLoadError: boolean
  onImageError: () => void
}

/** How to draw one type of file. A row keeps no state: the element that it returns does. */
export type ViewerRow = {
  render: (context: ViewerContext) => ReactNode
  /** Where the file can be edited, a live editor shows it, which follows the file on disk and reports other writers' changes itself. */
  isEditedLive?: boolean
  /** Shows the lines of the file itself, which can be wrapped. */
  isText?: boolean
}
