/*
 * Exports the version components. The three wrapped in `late` import their modules dynamically, so
 * importing this index doesn't load them right away.
 */
import { late } from '../../../kit/ui/late.tsx'

export { FileVersionRows } from './file-version-rows.tsx'
export { VersionTabMark } from './version-marks.tsx'

export const FileVersionsButton = late(async () => (await import('./versions-popover.tsx')).FileVersionsButton)
export const FileVersionsMenu = late(async () => (await import('./versions-list.tsx')).FileVersionsMenu)
export const VersionLayers = late(async () => (await import('./version-layers.tsx')).VersionLayers)
