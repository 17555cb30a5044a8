/*
 * Maps the key of each listing view to the component that draws it, so a caller can pick a view by
 * key. The gallery's stage is a separate entry beside the gallery itself.
 */
import type { ListingViews } from '../contracts.ts'
import { FileSystemColumnsView } from './columns/columns-view.tsx'
import { FileSystemGalleryStage } from './gallery/gallery-stage.tsx'
import { FileSystemGalleryView } from './gallery/gallery-view.tsx'
import { FileSystemIconsView } from './icons/icons-view.tsx'
import { FileSystemListView, FileSystemTableView } from './table/table-view.tsx'

export const LISTING_VIEWS: ListingViews = {
  columns: FileSystemColumnsView,
  gallery: FileSystemGalleryView,
  icons: FileSystemIconsView,
  list: FileSystemListView,
  stage: FileSystemGalleryStage,
  table: FileSystemTableView,
}
