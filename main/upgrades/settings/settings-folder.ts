/*
 * Joins a workspace's data folder with the names that betas gave its settings and thumbnail
 * folders, so that the settings upgrade and the import of old files use the same places.
 */
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { PAGE_THUMBNAILS_DIR_NAME, SETTINGS_DIR_NAME } from '../old-names.ts'

/** Returns where a beta kept a workspace's settings. */
export const workspaceSettingsDirOf = (workspacePath: string): string =>
  path.join(workspaceLayout(workspacePath).dataDir, SETTINGS_DIR_NAME)

export const workspaceThumbnailsDirOf = (workspacePath: string): string =>
  path.join(workspaceLayout(workspacePath).dataDir, PAGE_THUMBNAILS_DIR_NAME)
