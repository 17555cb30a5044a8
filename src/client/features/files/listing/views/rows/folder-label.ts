/*
 * Names a folder from the index, or with the root title if absent.
 */
import type { ListingViewProps } from '../../contracts.ts'

export const labelOfFolder = ({ folder, index, rootTitle }: Pick<ListingViewProps, 'folder' | 'index' | 'rootTitle'>): string =>
  index.folders.get(folder)?.name ?? rootTitle
